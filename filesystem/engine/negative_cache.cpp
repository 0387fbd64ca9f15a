#include "filesystem/engine/negative_cache.h"

#include <algorithm>

bool NegativeCache::IsMissing(const std::string& path) const {
  std::lock_guard lock(mutex_);
  const auto entry = expiries_.find(path);
  return entry != expiries_.end() && platform::Now() < entry->second;
}

unsigned long long NegativeCache::Generation() const {
  std::lock_guard lock(mutex_);
  return generation_;
}

void NegativeCache::RecordNotFound(const std::string& path, unsigned long long generation,
                                   platform::TimePoint next_listing) {
  const platform::TimePoint now = platform::Now(), latest = now + kTimeToLive;
  std::lock_guard lock(mutex_);
  if (generation != generation_) return;
  // One that is overdue has been waited for in vain.
  expiries_[path] = next_listing > now ? std::min(next_listing, latest) : latest;
  if (expiries_.size() > kCapacity) PruneToCapacity();
}

void NegativeCache::PruneToCapacity() {
  std::erase_if(expiries_, [now = platform::Now()](const auto& e) { return e.second <= now; });
  if (expiries_.size() <= kCapacity) return;
  expiries_.erase(std::ranges::min_element(expiries_, {}, [](const auto& e) { return e.second; }));
}

void NegativeCache::InvalidateExact(const std::string& path) {
  std::lock_guard lock(mutex_);
  ++generation_;
  expiries_.erase(path);
}

void NegativeCache::InvalidateChildren(const std::string& path) {
  const std::string prefix = path.empty() ? path : path + '/';
  std::lock_guard lock(mutex_);
  ++generation_;
  auto entry = expiries_.lower_bound(prefix);
  while (entry != expiries_.end() && entry->first.starts_with(prefix))
    entry = expiries_.erase(entry);
}
