#include "cache/space.h"

#include <algorithm>

#include "cache/range_set.h"

namespace cache {
namespace {

constexpr long long kSlackShare = 16;
constexpr long long kLeastForFullDisk = 32 * kMiB;

}  // namespace

Space::Reservation::Reservation(Space& space, long long bytes) : space_(space), bytes_(bytes) {
  if ((space.used_ += bytes) <= space.trim_above_) return;
  std::lock_guard lock(space.evict_mutex_);
  if (space.used_ > space.trim_above_) space.TrimLocked();
}

Space::Space(long long limit, std::function<void()> wake_watch)
    : limit_(limit), wake_watch_(std::move(wake_watch)), trim_above_(limit) {}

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
  if (trim_above_.exchange(limit_) > limit_ || used_ > limit_) wake_watch_();
}

void Space::Trim() {
  std::lock_guard lock(evict_mutex_);
  trim_above_ = limit_;
  if (used_ > limit_) TrimLocked();
}

bool Space::EvictForFullDisk(long long bytes) {
  wake_watch_();
  const long long used_before = used_;
  std::lock_guard lock(evict_mutex_);
  // Another thread may have evicted all there was while this one waited.
  return EvictLocked(std::max(bytes, kLeastForFullDisk)) > 0 || used_ < used_before - bytes;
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
