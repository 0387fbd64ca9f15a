// The life of the volume.
#include "filesystem/fuse/export_service_fuse.h"

#include <mutex>

#include "common/log.h"
#include "filesystem/base/file_system_impl.h"
#include "platform/system.h"

namespace {

using platform::tsfuse::Stale;

constexpr char kSourceName[] = "Vozovid";
constexpr char kSubtype[] = "tessara";

Stale StaleAfter(NOTIFYEVENT event) {
  switch (event) {
    case NE_DELETE:
    case NE_RMDIR:
    case NE_RENAMEITEM:
    case NE_RENAMEFOLDER:
      return Stale::kName;
    case NE_UPDATECONTENT:
      return Stale::kContent;
    default:
      return Stale::kAttributes;
  }
}

}  // namespace

int ExportServiceFUSE::GetDriverState() {
  TS_LOG(MESSAGE, kLogFileSystem, "Tessara filesystem(%s) installed",
         platform::tsfuse::LibraryVersion().c_str());
  return 0;
}

AERROR ExportServiceFUSE::Mount(MountParameter& parameter) {
  if (!file_system_) return AERROR::FS_INITIALIZE_FIRST;
  parameter_ = parameter;
  TS_LOG(MESSAGE, kLogFileSystem, "%s: mount_to_: %s, %s", __func__, parameter.mount_path.c_str(),
         parameter.volume_name.c_str());
  const platform::tsfuse::MountOptions options = {
      .source_name = kSourceName,
      .subtype = kSubtype,
      .allow_other_users = (parameter.type & MT_LOCAL_DRIVE) != 0,
      .read_only = (parameter.type & MT_READ_ONLY) != 0,
  };
  std::string error;
  volume_ = platform::tsfuse::Volume::Mount(parameter.mount_path, options, *this, &error);
  if (volume_) return AERROR::SUCCESS;
  TS_LOG(ERROR, kLogFileSystem, "%s: %s: %s", __func__, parameter.mount_path.c_str(),
         error.c_str());
  return AERROR::FS_MOUNT_ERROR;
}

void ExportServiceFUSE::Wait() {
  volume_->Serve();
  {
    // Now, not after the uploads: by then the folder may be another mount's.
    std::unique_ptr<platform::tsfuse::Volume> gone;
    std::lock_guard lock(volume_mutex_);
    gone.swap(volume_);
  }
  if (parameter_.finalize) parameter_.finalize(parameter_.mount_path);
}

void ExportServiceFUSE::Unmount() {
  TS_LOG(MESSAGE, kLogFileSystem, "%s: %s", __func__, parameter_.mount_path.c_str());
  std::shared_lock lock(volume_mutex_);
  if (!volume_) return;
  volume_->WriteBackMappedPages();
  file_system_->SetForcedUnmount(true);
  if (const int error = volume_->ForceOff()) {
    TS_LOG(ERROR, kLogFileSystem, "%s: %s cannot be forced off: %s", __func__,
           parameter_.mount_path.c_str(), platform::ErrorText(error).c_str());
  } else {
    TS_LOG(MESSAGE, kLogFileSystem,
           "RejectPendingKernelRequests: ended the requests still waiting on tsfuse%d after the "
           "forced unmount of %s (tessara3#1237)",
           volume_->DeviceNumber(), parameter_.mount_path.c_str());
  }
}

bool ExportServiceFUSE::NotifyDirectoryChange(const std::string& path, NOTIFYEVENT event) {
  std::shared_lock lock(volume_mutex_);
  if (!volume_) return false;
  // The kernel keeps no missing names, so a new one needs no notice.
  if (event != NE_CREATE && event != NE_MKDIR) volume_->Invalidate(path, StaleAfter(event));
  return true;
}
