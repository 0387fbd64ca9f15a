#include "connectors/gdrive/new_ids.h"

namespace GOOGLE {

AERROR NewIds::IdFor(const Place& place, std::string& id) {
  std::unique_lock lock(mutex_);
  if (spare_.empty() && !reserved_.contains(place)) {
    lock.unlock();
    std::vector<std::string> ids;
    if (const AERROR result = generate_(ids); result != AERROR::SUCCESS) return result;
    if (ids.empty()) return AERROR::FAILED;
    lock.lock();
    spare_.insert(spare_.end(), ids.begin(), ids.end());
  }
  std::string& reserved = reserved_[place];
  if (reserved.empty()) {
    reserved = std::move(spare_.back());
    spare_.pop_back();
  }
  id = reserved;
  return AERROR::SUCCESS;
}

void NewIds::Forget(const Place& place) {
  const std::lock_guard lock(mutex_);
  reserved_.erase(place);
}

}  // namespace GOOGLE
