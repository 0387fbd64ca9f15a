#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <future>
#include <optional>
#include <thread>

#include "platform/helper_channel.h"
#include "platform/linux/tsfuse/channel.h"
#include "platform/linux/tsfuse/dispatcher.h"
#include "platform/linux/tsfuse/request_loop.h"
#include "platform/mounts.h"
#include "platform/own_folder.h"
#include "platform/process.h"
#include "platform/system.h"
#include "platform/tsfuse.h"
#include "platform/unique_fd.h"

namespace platform::tsfuse {
namespace {

constexpr std::string_view kVolumesFolder = "/Volumes/";
constexpr std::chrono::seconds kWriteBackLimit{2};
// A bare mount point takes no files. After the death of a drive's process they would seem saved,
// and the next mount would hide them.
constexpr mode_t kBareMode = 0555, kModeToMount = 0755;

// Any other folder is the user's own.
bool LiesInVolumes(const std::string& path) {
  return path.starts_with(kVolumesFolder) && path.rfind('/') < kVolumesFolder.size();
}

// Only root makes and removes the folders in /Volumes; for other users the helper does.
std::optional<std::string> NameForHelper(const std::string& path) {
  if (errno != EACCES || !path.starts_with(kVolumesFolder)) return std::nullopt;
  return path.substr(kVolumesFolder.size());
}

// 0 or an errno.
int MakeMountPoint(const std::string& path) {
  if (mkdir(path.c_str(), 0700) == 0) return 0;
  // A user can mount only on a folder that they may write to; the helper takes back one of root's.
  const bool exists = errno == EEXIST;
  if (exists && LiesInVolumes(path)) static_cast<void>(chmod(path.c_str(), kModeToMount));
  if (exists && access(path.c_str(), W_OK) == 0) return 0;
  const int error = exists ? 0 : errno;
  const std::optional<std::string> name = NameForHelper(path);
  return name ? CallMountPointHelper(HelperOperation::kCreate, *name).value_or(error) : error;
}

// A folder that stays behind harms nobody.
void RemoveMountPoint(const std::string& path) {
  if (rmdir(path.c_str()) == 0) return;
  if (const auto name = NameForHelper(path)) CallMountPointHelper(HelperOperation::kRemove, *name);
}

std::string OptionList(const std::string& path, const MountOptions& options) {
  // The kernel hands out releases as background requests, and those that wait are lost at an
  // unmount. auto_unmount takes the volume off when this process dies, if root may look at it.
  std::string list = "fsname=" + options.source_name + ",subtype=" + options.subtype +
                     ",big_writes,max_background=10000,auto_unmount";
  // Without default_permissions any local user would act with this process's rights.
  if (options.allow_other_users) list += ",allow_other,default_permissions";
  if (options.read_only) list += ",ro";
  // Files that were saved into a bare mount point must not keep the drive off; any other folder is
  // the user's own, and is not to be hidden.
  if (LiesInVolumes(path)) list += ",nonempty";
  return list;
}

// The kernel reads 128 KiB ahead unless root says otherwise; for other users it stays at that.
void WidenReadAhead(const MountEntry& volume) {
  std::ofstream("/sys/class/bdi/0:" + std::to_string(volume.device_minor) + "/read_ahead_kb")
      << Channel::kMaxTransfer / 1024;
}

// The first call sends the changed pages of all files on their way, but only the second waits for
// the answers. Another process does it: one that waits for its own volume can't be killed, and
// would keep every program on that volume from ending.
void WriteBack(const std::string& mount_point, const std::vector<std::string>& files) {
  std::vector<std::string> paths{"--"};
  for (const std::string& path : files) paths.push_back(mount_point + path);
  RunTool("sync", {"--file-system", "--", mount_point}, kNoToolTimeout);
  RunTool("sync", paths, kNoToolTimeout);
}

class FuseVolume final : public Volume {
 public:
  FuseVolume(std::string path, UniqueFd bare_folder)
      : path_(std::move(path)), bare_folder_(std::move(bare_folder)) {}
  ~FuseVolume() override;

  bool Mount(const MountOptions& options, Operations& operations);

  UniqueFd TakeBareFolder() override { return std::move(bare_folder_); }
  void Serve() override;
  void WriteBackMappedPages() override;
  int ForceOff() override;
  int DeviceNumber() const override { return entry_ ? entry_->device_minor : -1; }
  void Invalidate(const std::string& path, Stale what) override {
    dispatcher_->Invalidate(path, what);
  }

 private:
  bool TryMount(const MountOptions& options, Operations& operations);
  bool StartSession(fuse_args& arguments, Operations& operations);
  bool MayBeMounted() const;
  bool IsStillMounted() const;

  const std::string path_;
  UniqueFd bare_folder_;
  std::optional<MountEntry> entry_;
  fuse_chan* device_ = nullptr;  // Only owns the descriptor.
  std::optional<Channel> channel_;
  fuse_chan* replies_ = nullptr;
  fuse_session* session_ = nullptr;  // Owns `replies_`.
  std::optional<Dispatcher> dispatcher_;
  std::optional<RequestLoop> loop_;
  std::thread write_back_;
};

bool FuseVolume::Mount(const MountOptions& options, Operations& operations) {
  if (TryMount(options, operations)) return true;
  if (device_ || !options.allow_other_users) return false;
  // Unless root has said otherwise in fuse.conf, a plain user may not let others in.
  MountOptions private_options = options;
  private_options.allow_other_users = false;
  return TryMount(private_options, operations);
}

bool FuseVolume::TryMount(const MountOptions& options, Operations& operations) {
  fuse_args arguments = FUSE_ARGS_INIT(0, nullptr);
  if (fuse_opt_add_arg(&arguments, "tessara") == 0 &&
      fuse_opt_add_arg(&arguments, ("-o" + OptionList(path_, options)).c_str()) == 0) {
    device_ = fuse_mount(path_.c_str(), &arguments);
  }
  if (device_ && bare_folder_) static_cast<void>(fchmod(bare_folder_.get(), kBareMode));
  const bool serving = device_ && StartSession(arguments, operations);
  fuse_opt_free_args(&arguments);
  return serving;
}

bool FuseVolume::StartSession(fuse_args& arguments, Operations& operations) {
  // A program that inherited the descriptor would keep the volume alive after this one's death.
  fcntl(fuse_chan_fd(device_), F_SETFD, FD_CLOEXEC);
  entry_ = FindMount(path_);
  if (!entry_) return false;
  WidenReadAhead(*entry_);

  replies_ = channel_.emplace(fuse_chan_fd(device_)).NewLibfuseChannel();
  if (!replies_) return false;
  session_ = fuse_lowlevel_new(&arguments, &Dispatcher::Handlers(), sizeof(fuse_lowlevel_ops),
                               &dispatcher_.emplace(operations, replies_));
  if (!session_) return false;
  fuse_session_add_chan(session_, replies_);
  loop_.emplace(*channel_, session_, replies_);
  return true;
}

FuseVolume::~FuseVolume() {
  // These two may be waiting for an answer of the loop's.
  if (write_back_.joinable()) write_back_.join();
  dispatcher_.reset();
  loop_.reset();
  if (session_) {
    fuse_session_destroy(session_);
  } else if (replies_) {
    fuse_chan_destroy(replies_);
  }
  if (device_) fuse_chan_destroy(device_);
  // A volume whose connection was aborted, or never served, is still in the mount table.
  if (MayBeMounted() && IsDead(path_) && Unmount(path_, /*force=*/true) != 0) return;
  RemoveMountPoint(path_);
}

bool FuseVolume::MayBeMounted() const {
  const std::optional<MountEntry> now = FindMount(path_);
  return entry_ && now && now->device_minor == entry_->device_minor;
}

// The device number is ours only while the connection lives: the next volume gets the same one.
bool FuseVolume::IsStillMounted() const { return MayBeMounted() && channel_->IsConnected(); }

void FuseVolume::Serve() { loop_->Run(); }

void FuseVolume::WriteBackMappedPages() {
  // A mapped file counts as open.
  std::vector<std::string> files = dispatcher_->OpenPaths();
  if (files.empty() || write_back_.joinable() || !IsStillMounted()) return;
  std::packaged_task<void()> task([this, files = std::move(files)] { WriteBack(path_, files); });
  const std::future<void> finished = task.get_future();
  write_back_ = std::thread(std::move(task));
  finished.wait_for(kWriteBackLimit);
}

int FuseVolume::ForceOff() {
  dispatcher_->SetVolumeGone();
  int error = 0;
  if (IsStillMounted()) {
    error = Unmount(path_, /*force=*/true);
  } else if (channel_->IsConnected()) {
    // Somebody has detached it lazily, and a program may be keeping it alive.
    static_cast<void>(AbortFuseConnection(*entry_));
  }
  loop_->Refuse();  // The kernel's own abort is a right that a plain user may lack.
  return error;
}

}  // namespace

std::unique_ptr<Volume> Volume::Mount(const std::string& path, const MountOptions& options,
                                      Operations& operations, std::string* error) {
  // Linux would stack the two, and an unmount by path would then hit the wrong one.
  if (IsMounted(path)) {
    *error = "the folder is a mount point already";
    return nullptr;
  }
  if (const int failure = MakeMountPoint(path)) {
    *error = "the folder cannot be made: " + ErrorText(failure);
    return nullptr;
  }
  UniqueFd folder = OpenOwnOrRootsFolder(path);
  if (!folder) {
    *error = "the folder cannot be used: " + ErrorText(errno);
    return nullptr;
  }
  if (!LiesInVolumes(path)) folder.reset();
  auto volume = std::make_unique<FuseVolume>(path, std::move(folder));
  if (volume->Mount(options, operations)) return volume;
  *error = "FUSE refused the mount";
  return nullptr;
}

std::string LibraryVersion() {
  const int version = fuse_version();
  return "libfuse " + std::to_string(version / 10) + "." + std::to_string(version % 10);
}

}  // namespace platform::tsfuse
