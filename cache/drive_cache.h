#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "cache/cache.h"
#include "cache/cache_object.h"
#include "cache/resources.h"

namespace cache {

// The objects of one drive, by key. Its lock is never held over the disk or a wait.
class DriveCache final : public ICache_V2 {
 public:
  DriveCache(const std::string& folder, long long limit);
  ~DriveCache();

  long long GetLimit() override { return resources_->space.limit(); }
  std::shared_ptr<ICacheObj> Open(const std::string& key, char mode, long long size,
                                  IFetch* fetch) override;
  int Close(std::shared_ptr<ICacheObj> object) override;
  AERROR Rehash(const std::string& index, const std::string& new_key,
                const std::string& name) override;
  AERROR SetCacheMode(std::shared_ptr<ICacheObj> object, char mode, long long size,
                      IFetch* fetch) override;
  void SetFSEventInformation(std::shared_ptr<IFSEvent> sink,
                             const std::string& volume_name) override;

 private:
  struct Entry {
    std::shared_ptr<CacheObject> object;
    bool detached = false;
  };
  using Table = std::unordered_map<std::string, Entry>;

  std::shared_ptr<CacheObject> OpenAttached(const std::string& key, char mode, long long size);
  AERROR Detach(ICacheObj& object);

  // With mutex_.
  Table::iterator Find(ICacheObj& object);
  Table::iterator FindAttached(const std::string& key);
  void MoveAside(Table::iterator entry);

  const std::shared_ptr<Resources> resources_;

  std::mutex mutex_;
  Table table_;  // By index. Detached objects are in it too, so that an index names one object.
};

}  // namespace cache
