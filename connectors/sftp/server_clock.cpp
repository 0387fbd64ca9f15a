#include "connectors/sftp/server_clock.h"

#include <algorithm>
#include <cstdlib>

#include "common/log.h"

namespace _SFTP {

using namespace _FTP;

namespace {

constexpr time_t kHour = 60 * 60, kDay = 24 * kHour;
// Between two changes of the clocks. America's winter has 18 weeks.
constexpr time_t kShortestSeason = 17 * 7 * kDay;
// For one listing. They find the day of a change among half a year's files.
constexpr int kMostQuestions = 10;

// The first entry of that kind whose listed time can be compared with its true one.
const ListedItem* Witness(const std::vector<ListedItem>& items, ListedItem::Kind kind) {
  const auto found = std::ranges::find_if(items, [&](const ListedItem& item) {
    const bool has_time = item.precision == ListedItem::Precision::kMinute ||
                          item.precision == ListedItem::Precision::kExact;
    return item.kind == kind && has_time && item.name != "..";
  });
  return found == items.end() ? nullptr : &*found;
}

bool IsTimeZone(time_t offset) {
  constexpr time_t kQuarterHour = kHour / 4, kFarthest = 14 * kHour;
  return offset % kQuarterHour == 0 && std::abs(offset) <= kFarthest;
}

// Otherwise the file has been changed since it was listed.
bool MayBeSummerTime(time_t difference) {
  return difference % (kHour / 2) == 0 && std::abs(difference) <= 2 * kHour;
}

}  // namespace

void ServerClock::Study(const std::vector<ListedItem>& items, const Ask& ask) {
  if (!HasBegun(items, ask)) return;
  std::vector<const ListedItem*> files;
  for (const ListedItem& item : items) {
    const bool tells_hours = item.precision == ListedItem::Precision::kMinute;
    if (item.kind == ListedItem::Kind::kFile && tells_hours) files.push_back(&item);
  }
  std::ranges::sort(files, {}, &ListedItem::time);
  int questions = kMostQuestions;
  StudyFiles(files, ask, questions);
}

// A folder's time costs one round trip and a file's four. But some servers make up the times of
// folders, so a file has the last word unless the folder shows a time zone.
bool ServerClock::HasBegun(const std::vector<ListedItem>& items, const Ask& ask) {
  {
    const std::lock_guard lock(mutex_);
    if (!offsets_.empty()) return true;
  }
  const ListedItem* const file = Witness(items, ListedItem::Kind::kFile);
  for (const ListedItem* witness : {Witness(items, ListedItem::Kind::kFolder), file}) {
    const std::optional<time_t> utc = witness ? ask(*witness) : std::nullopt;
    if (!utc) continue;
    const time_t offset = OffsetInWholeMinutes(witness->time, *utc);
    if (file && witness != file && !IsTimeZone(offset)) continue;
    Learn(witness->time, offset);
    return true;
  }
  return false;
}

void ServerClock::StudyFiles(Files by_time, const Ask& ask, int& questions) {
  const auto is_placed = [this](const ListedItem* file) { return Find(file->time).certain; };
  if (std::ranges::all_of(by_time, is_placed)) return;
  for (const ListedItem* file : {by_time.back(), by_time.front()}) {
    if (is_placed(file)) continue;
    if (questions-- <= 0) return;
    const std::optional<time_t> utc = ask(*file);
    if (!utc) {
      questions = 0;  // The server may be gone, and each of them would wait for it as long.
      return;
    }
    const time_t nearest = OffsetAt(file->time);
    const time_t offset = OffsetInWholeMinutes(file->time, *utc);
    Learn(file->time, MayBeSummerTime(offset - nearest) ? offset : nearest);
  }
  const size_t middle = by_time.size() / 2;
  StudyFiles(by_time.subspan(middle), ask, questions);
  StudyFiles(by_time.first(middle + 1), ask, questions);
}

ServerClock::Offset ServerClock::Find(time_t listed) const {
  const std::lock_guard lock(mutex_);
  if (offsets_.empty()) return {};
  auto after = offsets_.lower_bound(listed);
  const auto before = after == offsets_.begin() ? after : std::prev(after);
  if (after == offsets_.end()) after = before;
  const time_t since = std::abs(listed - before->first), until = std::abs(after->first - listed);
  const bool one_season = before != after && before->second == after->second &&
                          after->first - before->first < kShortestSeason;
  return {.seconds = since < until ? before->second : after->second,
          .certain = one_season || std::min(since, until) < kDay};
}

void ServerClock::Learn(time_t listed, time_t offset) {
  TS_LOG(DEBUG, kLogProtocol, "the server's clock is ahead by %ld s at %ld", offset, listed);
  const std::lock_guard lock(mutex_);
  offsets_[listed] = offset;
}

}  // namespace _SFTP
