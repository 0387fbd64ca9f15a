// The mounted drives of this process, by mount path.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "filesystem/file_system_api.h"

// What an unmount means for the uploads that are outstanding.
enum class UnmountRule { kOnlyWithoutUploads, kCancelUploads, kFinishUploads };

// Thread-safe. The results are those of the exports of the same names.
class MountManager {
 public:
  static MountManager& GetInstance();

  void SetProductName(std::string name);
  void SetDefaultUploadRetryCount(int count);

  AERROR Mount(const char* mount_path, const char* volume_name, MOUNTTYPE type,
               IFileSystem_V2** out, const char* icon_path);
  AERROR Unmount(const char* mount_path, UnmountRule rule);
  IFileSystem_V2* GetFileSystem(const std::string& mount_path);

 private:
  class MountData;

  std::mutex mutex_;
  std::string product_name_;
  int default_upload_retry_count_ = 0;
  // A drive that the system has ejected stays until Unmount, or the next Mount of its path.
  std::map<std::string, std::shared_ptr<MountData>> mounts_;
};
