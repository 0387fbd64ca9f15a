#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <system_error>

#include "cache/cache.h"
#include "cache/data_queue.h"
#include "cache/drive_cache.h"
#include "common/log.h"

namespace {

std::mutex caches_mutex;
// Never destroyed: a process that exits without ReleaseCache must not wait for its downloads.
auto& caches = *new std::map<std::string, std::unique_ptr<cache::DriveCache>>;

}  // namespace

AERROR InitCache(const char* folder, unsigned long long limit, ICache_V2** out) {
  if (!folder || !out) return AERROR::INVALID_PARAMETER;
  std::error_code ignored;
  if (!std::filesystem::is_directory(folder, ignored)) return AERROR::PATH_NOT_FOUND;
  if (access(folder, W_OK | X_OK) != 0) return AERROR::ACCESS_DENIED;

  std::lock_guard lock(caches_mutex);
  std::unique_ptr<cache::DriveCache>& drive = caches[folder];
  try {
    limit = std::min<unsigned long long>(limit, kAnyFile.end);
    if (!drive) drive = std::make_unique<cache::DriveCache>(folder, limit);
  } catch (const std::system_error& error) {
    TS_LOG(ERROR, kLogCache, "Cannot start the cache in %s: %s", folder, error.what());
    return AERROR::FAILED;
  }
  *out = drive.get();
  return AERROR::SUCCESS;
}

AERROR ReleaseCache(const char* folder) {
  std::unique_lock lock(caches_mutex);
  const auto released = caches.extract(folder ? folder : "");
  lock.unlock();  // Ending it waits for its downloads.
  return AERROR::SUCCESS;
}

bool Cache_BindLogger(ILog* log) { return BindModuleLogger(log); }

void Cache_UnbindLogger() { UnbindModuleLogger(); }

bool Cache_BindDataAsyncQ(IAsyncQ* queue) {
  if (queue) cache::SetDataQueue(queue);
  return queue != nullptr;
}

void Cache_UnbindDataAsyncQ() { cache::SetDataQueue(nullptr); }

// The cache moves nothing but content, so it has no job for this queue.
bool Cache_BindMetaAsyncQ(IAsyncQ* queue) { return queue != nullptr; }

void Cache_UnbindMetaAsyncQ() {}
