// The link between one file system and the kernel.
#pragma once

#include <functional>
#include <string>

#include "common/aerror.h"
#include "filesystem/base/notifier.h"
#include "filesystem/file_system_api.h"
#include "platform/unique_fd.h"

struct IFileSystemImpl;

struct MountParameter {
  MOUNTTYPE type = 0;
  std::string mount_path;
  std::string volume_name;
  std::string icon_path;
  // Called once, with the mount path, on the loop's thread, when the volume has gone.
  std::function<void(const std::string&)> finalize;
};

struct IExportService {
  virtual ~IExportService() = default;

  virtual void SetFileSystem(IFileSystemImpl* file_system) = 0;
  // 0 when volumes can be mounted on this machine.
  virtual int GetDriverState() = 0;
  virtual AERROR Mount(MountParameter& parameter) = 0;
  // After Mount: the folder below the volume, for tskeep::KeepStrays. May be empty.
  virtual platform::UniqueFd TakeBareFolder() = 0;
  // Serves the kernel's requests until the volume has gone.
  virtual void Wait() = 0;
  // Forces the volume off; programs that wait for it are freed with an error.
  virtual void Unmount() = 0;
  // Never waits. False when the volume is not mounted.
  virtual bool NotifyDirectoryChange(const std::string& path, NOTIFYEVENT event) = 0;
};
