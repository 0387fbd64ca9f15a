#include "filesystem/mount_manager.h"

#include <atomic>
#include <thread>

#include "common/log.h"
#include "common/text.h"
#include "filesystem/base/bindings.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/fuse/export_service_fuse.h"
#include "filesystem/fuse/notify_export_service.h"
#include "filesystem/keep/leftovers.h"
#include "platform/mounts.h"

namespace {

FS_FEATURE FeaturesOf(MOUNTTYPE type) {
  // Linux leaves a written file's time to the file system.
  FS_FEATURE features = FF_STAMP_WRITE_TIME;
  if (!(type & MT_SYNC_UPLOAD)) features |= FF_ASYNC_UPLOAD;
  for (const MountFlag& option : kMountFlags) {
    if (type & option.flag) features |= option.feature;
  }
  return features;
}

void LogFlags(const MountParameter& mount) {
  const char* path = mount.mount_path.c_str();
  for (const MountFlag& option : kMountFlags) {
    const char* const text = mount.type & option.flag ? option.when_set : option.when_clear;
    if (text) TS_LOG(MESSAGE, kLogFileSystem, "%s: %s", path, text);
  }
  TS_LOG(MESSAGE, kLogFileSystem, "%s: Volume name: %s", path, mount.volume_name.c_str());
}

}  // namespace

// One drive. Its thread serves the volume and, however that goes away, takes the drive down.
class MountManager::MountData {
 public:
  MountData(const MountParameter& mount, int default_upload_retry_count)
      : file_system_(mount.volume_name, mount.mount_path, FeaturesOf(mount.type),
                     default_upload_retry_count),
        notifier_(service_, file_system_) {}
  ~MountData() { WaitUntilGone(); }

  FileSystem& file_system() { return file_system_; }
  bool IsVolumeGone() const { return volume_gone_; }

  AERROR Start(MountParameter mount);
  AERROR ForceOff(UnmountRule rule);
  void WaitUntilGone();

 private:
  AERROR MountVolume(MountParameter& mount);
  void TakeDown();

  ExportServiceFUSE service_;
  FileSystem file_system_;
  NotifyExportService notifier_;

  std::mutex unmount_mutex_;  // Keeps TakeDown waiting while ForceOff works on the drive.
  std::atomic<bool> volume_gone_ = false;
  std::mutex join_mutex_;
  std::thread loop_;
};

AERROR MountManager::MountData::Start(MountParameter mount) {
  mount.finalize = [this](const std::string&) { TakeDown(); };
  if (const AERROR result = MountVolume(mount)) {
    TakeDown();
    return result;
  }
  file_system_.SetNotifier(&notifier_);
  tskeep::StartCopyingLeftovers(service_.TakeBareFolder());
  loop_ = std::thread([this] {
    service_.Wait();
    TS_LOG(MESSAGE, kLogFileSystem, "%s unmounted", file_system_.GetMountPoint().c_str());
  });
  return AERROR::SUCCESS;
}

AERROR MountManager::MountData::MountVolume(MountParameter& mount) {
  if (!file_system_.StartWorkers()) return AERROR::FS_INITIALIZE_FIRST;
  service_.SetFileSystem(&file_system_);
  if (service_.GetDriverState() != 0) return AERROR::FS_DRIVER_ERROR;
  if (const AERROR result = service_.Mount(mount)) {
    TS_LOG(ERROR, kLogFileSystem, "Mount failed : %d(%s, %s)", result, mount.mount_path.c_str(),
           mount.volume_name.c_str());
    return AERROR::FS_MOUNT_ERROR;
  }
  return AERROR::SUCCESS;
}

AERROR MountManager::MountData::ForceOff(UnmountRule rule) {
  const bool cancel_uploads = rule == UnmountRule::kCancelUploads;
  std::lock_guard lock(unmount_mutex_);
  if (rule == UnmountRule::kFinishUploads) file_system_.HurryUploads();  // Those of an eject, too.
  if (volume_gone_ && cancel_uploads) {
    TS_LOG(MESSAGE, kLogFileSystem, "Unmount: %s already unmounted while cancelling uploads",
           file_system_.GetMountPoint().c_str());
  }
  if (volume_gone_) return AERROR::FS_INVALID_LETTER;
  if (const int uploads = file_system_.CountUploadings()) {
    TS_LOG(MESSAGE, kLogFileSystem, "Unmount: %d uploading(s) in progress (cancel=%d)", uploads,
           cancel_uploads);
    if (rule == UnmountRule::kOnlyWithoutUploads) return AERROR::FS_UNMOUNT_EXIST_UPLOADING;
  }

  // The volume goes before the files are kept: that frees the programs at once, and none of them
  // changes a file while it is copied.
  const std::string path = file_system_.GetMountPoint();
  if (cancel_uploads) file_system_.StopUploads();
  TS_LOG(MESSAGE, kLogFileSystem, "Unmounting %s begin", path.c_str());
  service_.Unmount();
  TS_LOG(MESSAGE, kLogFileSystem, "Unmounting %s end", path.c_str());
  tskeep::StopCopyingLeftovers();
  if (cancel_uploads) file_system_.CancelUploadings();
  file_system_.AskForWaitingUploads();
  // A program's request may be waiting, and the drive is taken down only after its end.
  file_system_.EndIdleServiceWaits();
  return AERROR::SUCCESS;
}

void MountManager::MountData::TakeDown() {
  TS_LOG(MESSAGE, kLogFileSystem, "UnmountFinalize");
  {
    std::lock_guard lock(unmount_mutex_);
    volume_gone_ = true;
  }
  tskeep::StopCopyingLeftovers();
  file_system_.AskForWaitingUploads();
  file_system_.ReleaseLeftHandles();
  file_system_.Finalize();
  StopBoundQueues();
  file_system_.Destroy();
}

void MountManager::MountData::WaitUntilGone() {
  std::lock_guard lock(join_mutex_);
  if (loop_.joinable()) loop_.join();
}

MountManager& MountManager::GetInstance() {
  // Never destroyed: a process that exits with a drive mounted must not wait for its loop.
  static auto* const instance = new MountManager;
  return *instance;
}

void MountManager::SetProductName(std::string name) {
  std::lock_guard lock(mutex_);
  product_name_ = std::move(name);
}

void MountManager::SetDefaultUploadRetryCount(int count) {
  std::lock_guard lock(mutex_);
  default_upload_retry_count_ = count;
}

AERROR MountManager::Mount(const char* mount_path, const char* volume_name, MOUNTTYPE type,
                           IFileSystem_V2** out, const char* icon_path) {
  TS_LOG(MESSAGE, kLogFileSystem, "Mount Drive %s", OrEmpty(mount_path));
  std::lock_guard lock(mutex_);
  if (product_name_.empty()) return AERROR::FS_INITIALIZE_FIRST;
  if (!mount_path || !volume_name || !out) return AERROR::INVALID_PARAMETER;

  if (const auto known = mounts_.find(mount_path); known != mounts_.end()) {
    if (!known->second->IsVolumeGone()) {
      TS_LOG(WARNING, kLogFileSystem, "%s already mounted", mount_path);
      *out = &known->second->file_system();
      return AERROR::FS_ALREADY_MOUNTED;
    }
    known->second->WaitUntilGone();
    mounts_.erase(known);
  }

  if (platform::IsMounted(mount_path)) {
    TS_LOG(WARNING, kLogFileSystem, "%s already mounted", mount_path);
    *out = nullptr;
    return AERROR::FS_ALREADY_MOUNTED;
  }

  const MountParameter parameter = {type, mount_path, volume_name, OrEmpty(icon_path)};
  LogFlags(parameter);
  const auto mount = std::make_shared<MountData>(parameter, default_upload_retry_count_);
  *out = nullptr;
  if (const AERROR result = mount->Start(parameter)) return result;
  mounts_[mount_path] = mount;
  *out = &mount->file_system();
  return AERROR::SUCCESS;
}

AERROR MountManager::Unmount(const char* mount_path, UnmountRule rule) {
  std::unique_lock lock(mutex_);
  if (product_name_.empty()) return AERROR::FS_INITIALIZE_FIRST;
  if (!mount_path) return AERROR::INVALID_PARAMETER;
  const auto known = mounts_.find(mount_path);
  if (known == mounts_.end()) {
    TS_LOG(MESSAGE, kLogFileSystem, "%s not mounted", mount_path);
    return AERROR::FS_INVALID_LETTER;
  }
  const std::shared_ptr<MountData> mount = known->second;
  lock.unlock();

  const AERROR result = mount->ForceOff(rule);
  if (result == AERROR::FS_UNMOUNT_EXIST_UPLOADING) return result;
  mount->WaitUntilGone();

  lock.lock();
  std::erase_if(mounts_, [&](const auto& entry) { return entry.second == mount; });
  return result;
}

IFileSystem_V2* MountManager::GetFileSystem(const std::string& mount_path) {
  std::lock_guard lock(mutex_);
  const auto known = mounts_.find(mount_path);
  if (known == mounts_.end() || known->second->IsVolumeGone()) return nullptr;
  return &known->second->file_system();
}
