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
    return item.kind == kind && item.precision != ListedItem::Precision::kDay && item.name != "..";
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
  if (by_time.empty()) return;
  const time_t first = by_time.front()->time, last = by_time.back()->time;
  for (const ListedItem* file : {by_time.back(), by_time.front()}) {
    if (Knows(file->time) || questions-- <= 0) continue;
    const std::optional<time_t> utc = ask(*file);
    if (!utc) {
      questions = 0;  // The server may be gone, and each of them would wait for it as long.
      return;
    }
    const time_t nearest = OffsetAt(file->time);
    const time_t offset = OffsetInWholeMinutes(file->time, *utc);
    Learn(file->time, MayBeSummerTime(offset - nearest) ? offset : nearest);
  }
  const bool one_season = OffsetAt(first) == OffsetAt(last) && last - first < kShortestSeason;
  if (one_season || by_time.size() < 3 || questions <= 0) return;
  const size_t middle = by_time.size() / 2;
  StudyFiles(by_time.subspan(middle), ask, questions);
  StudyFiles(by_time.first(middle + 1), ask, questions);
}

bool ServerClock::Knows(time_t listed) const {
  const std::lock_guard lock(mutex_);
  const auto after = offsets_.lower_bound(listed);
  const auto before = after == offsets_.begin() ? offsets_.end() : std::prev(after);
  const bool has_after = after != offsets_.end(), has_before = before != offsets_.end();
  if (has_after && after->first - listed < kDay) return true;
  if (has_before && listed - before->first < kDay) return true;
  return has_after && has_before && after->second == before->second &&
         after->first - before->first < kShortestSeason;
}

time_t ServerClock::OffsetAt(time_t listed) const {
  const std::lock_guard lock(mutex_);
  if (offsets_.empty()) return 0;
  const auto after = offsets_.lower_bound(listed);
  if (after == offsets_.begin()) return after->second;
  const auto before = std::prev(after);
  const bool is_nearer = after == offsets_.end() || listed - before->first < after->first - listed;
  return is_nearer ? before->second : after->second;
}

void ServerClock::Learn(time_t listed, time_t offset) {
  TS_LOG(DEBUG, kLogProtocol, "the server's clock is ahead by %ld s at %ld", offset, listed);
  const std::lock_guard lock(mutex_);
  offsets_[listed] = offset;
}

}  // namespace _SFTP
