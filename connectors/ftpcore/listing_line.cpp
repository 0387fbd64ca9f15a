#include "connectors/ftpcore/listing_line.h"

#include <utility>
#include <vector>

#include "common/rfc3339.h"
#include "connectors/ftpcore/line_scanner.h"
#include "connectors/ftpcore/month_names.h"

namespace _FTP {
namespace {

using Kind = ListedItem::Kind;
using Precision = ListedItem::Precision;
constexpr size_t npos = std::string_view::npos;

// "+i8388621.48594,m825718503,r,s280,\tindex.html"
std::optional<ListedItem> ParseEplf(std::string_view line) {
  const size_t tab = line.find('\t');
  if (tab == npos) return std::nullopt;
  ListedItem item{.name = std::string(line.substr(tab + 1))};
  LineScanner facts(line.substr(1, tab - 1));
  for (std::string_view fact = facts.Field(','); !facts.cut_short(); fact = facts.Field(',')) {
    if (fact.starts_with('/')) item.kind = Kind::kFolder;
    if (fact.starts_with('s')) item.size = LeadingNumber(fact.substr(1));
    if (fact.starts_with('m')) {
      item.time = LeadingNumber(fact.substr(1));
      item.precision = Precision::kExact;
    }
  }
  return item;
}

long long GuessYear(WallClock date, time_t now) {
  constexpr time_t kOldestWithoutYear = 350 * 24 * 60 * 60;
  tm today{};
  gmtime_r(&now, &today);
  date.year = today.tm_year + 1900 - 1;
  while (now - date.AsUtc() >= kOldestWithoutYear) ++date.year;
  return date.year;
}

// `last` is the word after month and day: "12:30", "9:05" or the year.
bool ReadUnixTime(WallClock clock, std::string_view last, time_t now, ListedItem& item) {
  if (last.size() < 4) return false;
  if (last.size() <= 5 && last[last.size() - 3] == ':') {
    clock.year = GuessYear(clock, now);
    clock.SetTimeOfDay(last);
    item.precision = Precision::kMinute;
  } else {
    // The end of that day: "rsync -u" is not to take its older file for the newer one.
    clock.year = LeadingNumber(last);
    clock.SetTimeOfDay("23:59");
    item.precision = Precision::kDay;
  }
  item.time = clock.AsUtc();
  return true;
}

// Some SFTP gateways write "1234 Tue, 15 Dec 2026 10:00:00 GMT name", which puts other words where
// day and year are expected. `words` are those before the month.
bool HasHttpDate(const std::vector<std::string_view>& words, std::string_view last,
                 std::string_view name) {
  return name.starts_with("GMT ") && last.size() == std::string_view("10:00:00").size() &&
         words.size() >= 3 && words[words.size() - 2].ends_with(',');
}

// "5 Jan 12:30" in place of "Jan  5 12:30". `next` is the word after the month.
bool HasDayFirst(const std::vector<std::string_view>& words, std::string_view next) {
  constexpr long long kLongestMonth = 31;
  const bool is_day_next = next.size() < std::string_view("2026").size();
  return !is_day_next && words.size() > 1 && !words[words.size() - 2].ends_with(',') &&
         LeadingNumber(words.back()) <= kLongestMonth;
}

void ReadHttpTime(WallClock clock, std::string_view time_of_day, ListedItem& item) {
  clock.SetTimeOfDay(time_of_day);
  item.time = clock.AsUtc();
  item.precision = Precision::kExact;
}

std::optional<int> ReadMode(std::string_view word) {
  constexpr std::string_view kSet[] = {"r", "w", "xst"};
  if (word.size() < std::string_view("-rwxrwxrwx").size()) return std::nullopt;
  int mode = 0;
  for (size_t bit = 0; bit < 9; ++bit)
    mode = mode << 1 | (kSet[bit % 3].find(word[1 + bit]) != npos);
  return mode;
}

// "-rw-r--r--   1 owner    group        1024 Jan  5 12:30 notes.txt"
std::optional<ListedItem> ParseUnix(std::string_view line, time_t now) {
  LineScanner scanner(line);
  const std::string_view permissions = scanner.Word();
  const std::string_view links = scanner.Word();
  // One server for the Macintosh writes "folder" in place of link count and owner.
  if (links.size() != 6 || !links.starts_with('f')) scanner.Word();

  // The group may be missing or hold blanks: the size is whatever stands before the month.
  std::vector<std::string_view> words = {scanner.Word()};
  std::optional<int> month;
  for (std::string_view word = scanner.Word(); !(month = MonthByName(word));
       word = scanner.Word()) {
    if (scanner.cut_short()) return std::nullopt;
    words.push_back(word);
  }
  std::string_view day = scanner.Word(), last;
  if (HasDayFirst(words, day)) {
    last = std::exchange(day, words.back());
    words.pop_back();
    // "5 Jan 2026" is shorter than with a time of day, and filled up.
    if (scanner.rest().starts_with("  ") && last.find(':') == npos) scanner.Skip(' ');
  } else {
    last = scanner.Word();
  }
  const long long number = LeadingNumber(day);
  if (!scanner.Skip(' ')) return std::nullopt;
  std::string_view name = scanner.rest();

  ListedItem item{.mode = ReadMode(permissions)};
  if (HasHttpDate(words, last, name)) {
    ReadHttpTime({.year = number, .month = *month, .day = LeadingNumber(words.back())}, last, item);
    words.resize(words.size() - 2);
    name.remove_prefix(std::string_view("GMT ").size());
  } else if (!ReadUnixTime({.month = *month, .day = number}, last, now, item)) {
    return std::nullopt;
  }
  item.size = LeadingNumber(words.back());

  if (line[0] == 'd') item.kind = Kind::kFolder;
  if (line[0] == 'l') {
    item.kind = Kind::kLink;
    constexpr std::string_view kArrow = " -> ";
    if (const size_t arrow = name.find(kArrow); arrow != name.npos) {
      const std::string_view target = name.substr(arrow + kArrow.size());
      item.leads_up =
          target.find_first_not_of("./") == target.npos && target.find("...") == target.npos;
      name = name.substr(0, arrow);
    }
  }
  const bool netware = line[1] == ' ' || line[1] == '[';
  if (netware && name.size() > 3 && name.starts_with("   ")) name.remove_prefix(3);
  item.name = name;
  return item;
}

// "CORE.DIR;1          1  8-SEP-1996 16:09 [SYSTEM] (RWE,RWE,RE,RE)"
std::optional<ListedItem> ParseVms(std::string_view line) {
  constexpr std::string_view kFolderEnding = ".DIR";
  LineScanner scanner(line);
  ListedItem item{.name = std::string(scanner.Until(";")), .precision = Precision::kMinute};
  if (item.name.size() > kFolderEnding.size() && item.name.ends_with(kFolderEnding)) {
    item.name.resize(item.name.size() - kFolderEnding.size());
    item.kind = Kind::kFolder;
  }
  scanner.Field(' ');  // version
  scanner.Field(' ');  // size in blocks, which says too little
  WallClock clock{.day = LeadingNumber(scanner.Field('-'))};
  const std::optional<int> month = MonthByName(scanner.Field('-'));
  clock.year = LeadingNumber(scanner.Field(' '));
  clock.hour = LeadingNumber(scanner.Field(':'));
  clock.minute = LeadingNumber(scanner.Until(": "));
  if (!month || scanner.cut_short()) return std::nullopt;
  clock.month = *month;
  item.time = clock.AsUtc();
  return item;
}

// "04-27-00  09:09PM       <DIR>          licensed"
std::optional<ListedItem> ParseMsDos(std::string_view line) {
  LineScanner scanner(line);
  WallClock clock;
  clock.month = LeadingNumber(scanner.Field('-'));
  clock.day = LeadingNumber(scanner.Field('-'));
  clock.year = LeadingNumber(scanner.Field(' '));
  if (clock.year < 50) clock.year += 2000;
  if (clock.year < 1000) clock.year += 1900;
  clock.hour = LeadingNumber(scanner.Field(':')) % 12;
  // The blank ends a 24-hour time, so that no letter of the name is taken for "AM" or "PM".
  clock.minute = LeadingNumber(scanner.Until("AP "));
  if (scanner.Skip('P')) {
    clock.hour += 12;
  } else if (!scanner.Skip('A')) {
    return std::nullopt;
  }
  scanner.Skip('M');
  scanner.SkipAll(' ');
  const std::string_view size = scanner.Field(' ');
  if (scanner.rest().empty()) return std::nullopt;
  return ListedItem{.name = std::string(scanner.rest()),
                    .kind = size.starts_with('<') ? Kind::kFolder : Kind::kFile,
                    .size = LeadingNumber(size),
                    .time = clock.AsUtc(),
                    .precision = Precision::kMinute};
}

}  // namespace

std::optional<ListedItem> ParseListingLine(std::string_view line, time_t now) {
  if (line.size() < 2) return std::nullopt;
  if (line[0] == '+') return ParseEplf(line);
  if (std::string_view("bcdlps-").find(line[0]) != npos) return ParseUnix(line, now);
  // A semicolon marks VMS, unless it only stands in the name on an MS-DOS line.
  if (line.find(';') != npos) {
    if (std::optional<ListedItem> item = ParseVms(line)) return item;
  }
  if (line[0] >= '0' && line[0] <= '9') return ParseMsDos(line);
  return std::nullopt;
}

// Some servers leave out the time of what is only seconds old.
time_t TrueTime(const ListedItem& item, time_t offset, time_t now) {
  constexpr time_t kDay = 24 * 60 * 60;
  const time_t time = item.time - offset;
  const bool is_today = item.precision == Precision::kDay && now < time && time < now + kDay;
  return is_today ? now - now % 60 : time;
}

void SetTimes(_FS_FILE_V2& record, time_t time) {
  record.ctime = record.atime = record.mtime = TimeToRFC3339(time);
}

}  // namespace _FTP
