#include "cache/space.h"

#include <algorithm>

#include "common/range_set.h"
#include "platform/disk.h"

namespace cache {
namespace {

constexpr long long kSlackShare = 16;
constexpr long long kLeastForFullDisk = 32 * kMiB;
// What the cache leaves free: as much as the keep folder insists on, but less of a small disk.
constexpr unsigned long long kSpareBytes = 256 * kMiB;
constexpr int kSpareShare = 10;
constexpr int kLastShare = 4;  // Of that, what unsent content leaves.

long long SpareOn(const platform::DiskSpace& disk) {
  return std::min(kSpareBytes, disk.total / kSpareShare);
}

}  // namespace

Space::Reservation::Reservation(Space& space, long long bytes) : space_(space), bytes_(bytes) {
  if ((space.used_ += bytes) > space.trim_above_) {
    std::lock_guard lock(space.evict_mutex_);
    if (space.used_ > space.trim_above_) space.TrimLocked();
  }
  space.SpareDisk(bytes);
}

Space::Space(long long limit, std::function<void()> wake_watch, std::string folder)
    : limit_(limit),
      wake_watch_(std::move(wake_watch)),
      folder_(std::move(folder)),
      trim_above_(limit) {}

long long Space::slack() const { return limit_ / kSlackShare; }

void Space::Add(const std::shared_ptr<SpaceUser>& user) {
  std::lock_guard lock(users_mutex_);
  users_[user.get()] = user;
}

void Space::Remove(const SpaceUser* user) {
  std::lock_guard lock(users_mutex_);
  users_.erase(user);
}

void Space::NoteRelief() {
  if (used_ <= limit_ / 2) at_limit_ = false;
  spare_disk_above_ = 0;
  if (trim_above_.exchange(limit_) > limit_ || used_ > limit_) wake_watch_();
}

void Space::Trim() {
  std::lock_guard lock(evict_mutex_);
  trim_above_ = limit_;
  if (used_ > limit_) TrimLocked();
}

bool Space::MayGrow(long long bytes) const {
  const auto disk = folder_.empty() ? std::nullopt : platform::GetDiskSpace(folder_);
  if (!disk || used_ <= SpareOn(*disk)) return true;
  return static_cast<long long>(disk->available) >= SpareOn(*disk) / kLastShare + bytes;
}

bool Space::EvictForFullDisk(long long bytes) {
  wake_watch_();
  const long long used_before = used_;
  std::lock_guard lock(evict_mutex_);
  // Another thread may have evicted all there was while this one waited.
  return EvictLocked(std::max(bytes, kLeastForFullDisk)) > 0 || used_ < used_before - bytes;
}

void Space::SpareDisk(long long bytes) {
  if (folder_.empty() || used_ <= spare_disk_above_) return;
  const auto missing = [&]() -> long long {
    const auto disk = platform::GetDiskSpace(folder_);
    return disk ? SpareOn(*disk) + bytes - static_cast<long long>(disk->available) : 0;
  };
  if (missing() <= 0) return;
  std::lock_guard lock(evict_mutex_);
  const long long wanted = missing();
  if (wanted > 0 && EvictLocked(wanted) == 0) spare_disk_above_ = used_ + kMiB;
}

void Space::TrimLocked() {
  if (!at_limit_.exchange(true)) {
    ++crossings_;
    wake_watch_();
  }
  const long long excess = used_ - (limit_ - slack());
  const bool enough = EvictLocked(excess) >= excess;
  trim_above_ = enough ? limit_ : std::max(limit_, used_ + slack());
}

long long Space::EvictLocked(long long bytes) {
  struct Candidate {
    SpaceUser* user;
    SpaceUser::Chunk chunk;
  };
  const auto users = Users();
  std::vector<Candidate> candidates;
  for (const auto& user : users) {
    for (const auto& chunk : user->EvictableChunks()) candidates.push_back({user.get(), chunk});
  }
  std::ranges::sort(candidates, {}, [](const Candidate& one) { return one.chunk.last_use; });

  long long freed = 0;
  for (const Candidate& candidate : candidates) {
    if (freed >= bytes) break;
    freed += candidate.user->Evict(candidate.chunk.number);
  }
  return freed;
}

std::vector<std::shared_ptr<SpaceUser>> Space::Users() {
  std::vector<std::shared_ptr<SpaceUser>> users;
  std::lock_guard lock(users_mutex_);
  users.reserve(users_.size());
  for (const auto& entry : users_) {
    if (auto user = entry.second.lock()) users.push_back(std::move(user));
  }
  return users;
}

}  // namespace cache
