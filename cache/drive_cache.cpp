#include "cache/drive_cache.h"

#include "common/log.h"

namespace cache {
namespace {

AERROR CheckModeAndSize(char mode, long long size) {
  if (mode != kCacheRead && mode != kCacheWrite && mode != kCacheDetached) {
    return AERROR::CACHE_INVALID_OPEN_MODE;
  }
  return IsValidSize(size) ? AERROR::SUCCESS : AERROR::INVALID_PARAMETER;
}

}  // namespace

DriveCache::DriveCache(const std::string& folder, long long limit)
    : resources_(std::make_shared<Resources>(folder, limit)) {}

DriveCache::~DriveCache() {
  resources_->watch.Stop();
  for (const auto& [index, entry] : table_) entry.object->Close(false);
  resources_->threads.Stop();
}

std::shared_ptr<ICacheObj> DriveCache::Open(const std::string& key, char mode, long long size,
                                            IFetch*) {
  if (const AERROR refusal = CheckModeAndSize(mode, size)) {
    TS_LOG(ERROR, kLogCache, "%s: %s (mode %d, size %lld): %s", __func__, key.c_str(), mode, size,
           GetAERRORA(refusal));
    return nullptr;
  }
  const std::shared_ptr<CacheObject> object = OpenAttached(key, mode, size);
  if (object && mode == kCacheDetached && Detach(*object) != AERROR::SUCCESS) return nullptr;
  return object;
}

int DriveCache::Close(std::shared_ptr<ICacheObj> object) {
  if (!object) return 0;
  std::lock_guard lock(mutex_);
  if (const auto entry = Find(*object); entry != table_.end()) table_.erase(entry);
  return 0;
}

AERROR DriveCache::Rehash(const std::string& index, const std::string& new_key,
                          const std::string& name) {
  std::shared_ptr<CacheObject> replaced;
  Entry moved;
  {
    std::lock_guard lock(mutex_);
    auto node = table_.extract(index);
    if (!node) return AERROR::CACHE_NOT_OPENED;
    moved = node.mapped();
    if (const auto other = FindAttached(new_key); other != table_.end()) {
      replaced = other->second.object;
    }
    table_[new_key] = {moved.object};
    moved.object->SetHashIndex(new_key);
  }
  TS_LOG(DEBUG, kLogCache, "%s: Rehash cache : %s to %s", name.c_str(), index.c_str(),
         new_key.c_str());
  if (moved.detached) moved.object->Attach();
  if (replaced) replaced->Close(true);
  return AERROR::SUCCESS;
}

AERROR DriveCache::SetCacheMode(std::shared_ptr<ICacheObj> object, char mode, long long size,
                                IFetch*) {
  if (!object) return AERROR::INVALID_PARAMETER;
  if (mode == kCacheDetached) return Detach(*object);
  if (const AERROR refusal = CheckModeAndSize(mode, size)) return refusal;
  return static_cast<CacheObject&>(*object).SetMode(mode, size);
}

void DriveCache::SetFSEventInformation(std::shared_ptr<IFSEvent> sink,
                                       const std::string& volume_name) {
  resources_->watch.SetSink(std::move(sink), volume_name);
}

std::shared_ptr<CacheObject> DriveCache::OpenAttached(const std::string& key, char mode,
                                                      long long size) {
  for (;;) {
    std::unique_lock lock(mutex_);
    const auto entry = FindAttached(key);
    if (entry == table_.end()) {
      auto object = std::make_shared<CacheObject>(resources_, key, size, mode == kCacheWrite);
      table_[key] = {object};
      return object;
    }
    const std::shared_ptr<CacheObject> object = entry->second.object;
    lock.unlock();
    const AERROR result = object->Reopen(mode, size);
    if (result != AERROR::CACHE_NOT_OPENED) return result == AERROR::SUCCESS ? object : nullptr;
    Close(object);  // It was removed, and its holder has not handed it back yet.
  }
}

AERROR DriveCache::Detach(ICacheObj& object) {
  {
    std::lock_guard lock(mutex_);
    const auto entry = Find(object);
    if (entry == table_.end() || entry->second.detached) return AERROR::SUCCESS;
    entry->second.detached = true;
    MoveAside(entry);
  }
  return static_cast<CacheObject&>(object).SetMode(kCacheDetached, 0);
}

DriveCache::Table::iterator DriveCache::Find(ICacheObj& object) {
  const auto entry = table_.find(object.GetHashIndex());
  return entry != table_.end() && entry->second.object.get() == &object ? entry : table_.end();
}

// A detached object whose index happens to be the key makes way.
DriveCache::Table::iterator DriveCache::FindAttached(const std::string& key) {
  const auto entry = table_.find(key);
  if (entry == table_.end() || !entry->second.detached) return entry;
  MoveAside(entry);
  return table_.end();
}

void DriveCache::MoveAside(Table::iterator entry) {
  auto node = table_.extract(entry);
  do {
    node.key() += kCacheDetached;
  } while (table_.contains(node.key()));
  node.mapped().object->SetHashIndex(node.key());
  table_.insert(std::move(node));
}

}  // namespace cache
