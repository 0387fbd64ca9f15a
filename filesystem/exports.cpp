#include <algorithm>
#include <mutex>

#include "common/log.h"
#include "common/text.h"
#include "filesystem/base/bindings.h"
#include "filesystem/engine/node_queue.h"
#include "filesystem/file_system_api.h"
#include "filesystem/keep/keep_store.h"
#include "filesystem/keep/leftovers.h"
#include "filesystem/mount_manager.h"

bool FS_BindLogger(int kind, ILog* log) {
  return kind == kFileSystemLoggerKind ? BindModuleLogger(log) : log != nullptr;
}

bool FS_BindCache(ICache_V2* cache) {
  std::lock_guard lock(g_cache_lock);
  if (cache) g_cache_system = cache;
  return cache != nullptr;
}

bool FS_BindDataAsyncQ(IAsyncQ* queue) {
  if (queue) BindDataQueue(queue);
  return queue != nullptr;
}

bool FS_BindMetaAsyncQ(IAsyncQ* queue) {
  if (queue) BindMetaQueue(queue);
  return queue != nullptr;
}

void FS_UnbindLogger() { UnbindModuleLogger(); }

void FS_UnbindCache() {
  std::lock_guard lock(g_cache_lock);
  g_cache_system = nullptr;
}

void FS_UnbindDataAsyncQ() { BindDataQueue(nullptr); }

void FS_UnbindMetaAsyncQ() { BindMetaQueue(nullptr); }

AERROR FS_Initialize(const char* product_name) {
  TS_LOG(MESSAGE, kLogFileSystem, "FS_Initialize");
  if (!product_name) return AERROR::INVALID_PARAMETER;
  MountManager::GetInstance().SetProductName(product_name);
  return AERROR::SUCCESS;
}

void FS_SetDefaultUploadRetryCount(int count) {
  count = std::max(count, 0);
  MountManager::GetInstance().SetDefaultUploadRetryCount(count);
  TS_LOG(MESSAGE, kLogFileSystem, "%s: %d (tsfs.ini upload_retry_count still wins when present)",
         __func__, count);
}

void FS_SetUploadKeepPath(const char* keep_root, const char* drive_name) {
  tskeep::Configure(OrEmpty(keep_root), OrEmpty(drive_name));
}

int FS_KeepLeftovers(const char* cache_folder) {
  return tskeep::KeepLeftovers(OrEmpty(cache_folder));
}

AERROR Mount(const char* mount_path, const char* volume_name, MOUNTTYPE type, IFileSystem_V2** out,
             _LUID*, const char*, const char* icon_path, const char*) {
  return MountManager::GetInstance().Mount(mount_path, volume_name, type, out, icon_path);
}

AERROR Unmount(const char* mount_path, bool cancel_uploads) {
  return MountManager::GetInstance().Unmount(
      mount_path, cancel_uploads ? UnmountRule::kCancelUploads : UnmountRule::kOnlyWithoutUploads);
}

AERROR FS_FinishUploadsAndUnmount(const char* mount_path) {
  return MountManager::GetInstance().Unmount(mount_path, UnmountRule::kFinishUploads);
}

IFileSystem_V2* FS_GetFileSystemImpl(const char* mount_path) {
  return MountManager::GetInstance().GetFileSystem(OrEmpty(mount_path));
}

bool TSFSSetPickHoldForTest(int hold) { return NodeQueue::SetPickHoldForTest(hold != 0); }
