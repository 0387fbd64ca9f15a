#include "connectors/ftp/listing_formats.h"

#include "common/text.h"
#include "connectors/ftpcore/line_scanner.h"
#include "connectors/ftpcore/month_names.h"

namespace _FTP {
namespace {

// "20260105123000", perhaps with a fraction.
void ReadModifyFact(std::string_view value, ListedItem& item) {
  if (value.size() < std::string_view("YYYYMMDDhhmm").size()) return;
  const auto digits = [&](size_t first, size_t count) {
    return LeadingNumber(value.substr(first, count));
  };
  const WallClock clock{digits(0, 4), digits(4, 2),  digits(6, 2),
                        digits(8, 2), digits(10, 2), digits(12, 2)};
  item.time = clock.AsUtc();
  item.precision = ListedItem::Precision::kExact;
}

}  // namespace

std::optional<ListedItem> ParseMlsdLine(std::string_view line) {
  const size_t blank = line.find(' ');
  if (blank == line.npos) return std::nullopt;
  ListedItem item{.name = std::string(line.substr(blank + 1))};
  const std::string lowered = AsciiLower(line.substr(0, blank));
  for (LineScanner facts(lowered); !facts.rest().empty();) {
    LineScanner fact(facts.Field(';'));
    const std::string_view name = fact.Field('='), value = fact.rest();
    if (name == "modify") ReadModifyFact(value, item);
    if (name == "size" || name == "sizd") item.size = LeadingNumber(value);
    if (name == "unique") item.mark = value;
    if (name != "type" || value == "file") continue;
    // The listed folder and its parent, which some servers call by their real names.
    if (value == "pdir") return std::nullopt;
    if (value == "cdir") item.name = ".";
    const bool link = value.starts_with("os.unix=slink") || value.starts_with("os.unix=symlink");
    item.kind = link ? ListedItem::Kind::kLink : ListedItem::Kind::kFolder;
    item.size = 0;
  }
  return item;
}

bool IsVxWorksHeader(std::string_view line) {
  LineScanner words(line);
  return words.Word() == "size" && words.Word() == "date" && words.Word() == "time" &&
         words.Word() == "name";
}

std::optional<ListedItem> ParseVxWorksLine(std::string_view line) {
  constexpr std::string_view kFolderMark = "<DIR>";
  LineScanner words(line);
  ListedItem item{.size = LeadingNumber(words.Word()), .precision = ListedItem::Precision::kMinute};
  LineScanner date(words.Word());
  const std::string_view time_of_day = words.Word();
  const std::optional<int> month = MonthByName(date.Field('-'));
  if (!month || words.cut_short()) return std::nullopt;
  WallClock clock{.month = *month, .day = LeadingNumber(date.Field('-'))};
  clock.year = LeadingNumber(date.rest());
  clock.SetTimeOfDay(time_of_day);
  item.time = clock.AsUtc();

  item.name = Trimmed(words.rest());
  if (item.name.ends_with(kFolderMark)) {
    item.name = Trimmed(item.name.substr(0, item.name.size() - kFolderMark.size()));
    item.kind = ListedItem::Kind::kFolder;
  }
  return item;
}

bool IsUnreadItem(std::string_view line, bool others_are_read) {
  constexpr std::string_view kKinds = "-bcdlps", kRights = "-rwxsStTlL", kDigits = "0123456789";
  constexpr size_t kRightsLength = 9, npos = std::string_view::npos;
  LineScanner words(line);
  const std::string_view first = words.Word();
  if (first.size() > kRightsLength && kKinds.find(first[0]) != npos &&
      first.substr(1, kRightsLength).find_first_not_of(kRights) == npos)
    return true;
  // An item has a size and a date, or at least a date and a time.
  int numbers = 0;
  for (std::string_view word = first; !word.empty(); word = words.Word())
    numbers += kDigits.find(word[0]) != npos;
  return !others_are_read && numbers > 1;
}

}  // namespace _FTP
