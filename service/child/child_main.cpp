#include "service/child/child_main.h"

#include <clocale>
#include <csignal>
#include <filesystem>

#include "cache/cache.h"
#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/log_settings.h"
#include "common/places.h"
#include "common/scope_exit.h"
#include "platform/standard_streams.h"
#include "service/child/cache_folder.h"
#include "service/child/child_pipe.h"
#include "service/child/mounter.h"
#include "taskq/taskq.h"

namespace {

constexpr int kUploadRetryCount = 2;
constexpr long long kDefaultCacheGiB = 4, kLargestCacheGiB = 1 << 30;
constexpr unsigned long long kGiB = 1ull << 30;
constexpr int kDataThreads = 4, kDataJobsAtOnce = 2;
constexpr int kMetaThreads = 16, kNoCap = 0;

std::optional<std::string> InitLog_Child(const std::string& drive_name) {
  auto name = OpenProcessLog("ts3svc_" + drive_name);
  TS_LOG(MESSAGE, kLogService, "[-------------------------------------------]");
  TS_LOG(MESSAGE, kLogService, "[ Tessara3 SDK - Child ts3svc : %-10s ]", kProductVersion);
  TS_LOG(MESSAGE, kLogService, "[-------------------------------------------]");
  FS_BindLogger(kFileSystemLoggerKind, ModuleLogger());
  Cache_BindLogger(ModuleLogger());
  AsyncQ_BindLogger(ModuleLogger());
  return name;
}

void CloseLog_Child(const std::optional<std::string>& name) {
  FS_UnbindLogger();
  Cache_UnbindLogger();
  AsyncQ_UnbindLogger();
  UnbindModuleLogger();
  if (name) ReleaseLogger(name->c_str());
}

void KeepFilesOf(const std::string& drive_name) {
  FS_SetUploadKeepPath(GetSettingsPath("Recovered").c_str(), drive_name.c_str());
}

// Leaves the keep folder set to this drive, whose own folder is the last to be rescued.
std::optional<CacheFolder> ClaimCacheFolder(const JsonObject& drive, const std::string& drive_name,
                                            CChildPipe& pipe) {
  if (GetSDKName().empty()) TS_LOG(ERROR, kLogService, "Failed to get sdk name");
  const std::string default_root = GetDefaultCachePath();
  const std::string chosen_root = drive.TextAt("cache_info/path");
  const std::string root = chosen_root.empty() ? default_root : chosen_root;
  if (LiesOnADrive(root)) {
    TS_LOG(ERROR, kLogService, "The cache folder %s lies on a drive", root.c_str());
    return {};
  }
  std::error_code error;
  return CacheFolder::Claim({
      .root = root,
      .is_default_root =
          root == default_root || std::filesystem::equivalent(root, default_root, error),
      .drive_name = drive_name,
      .rescue =
          [](const std::string& folder, const std::string& name) {
            KeepFilesOf(name);
            FS_KeepLeftovers(folder.c_str());
          },
      .roots_file = GetSettingsPath("cache_roots"),
      .give_up = [&pipe] { return pipe.ParentIsLost(); },
  });
}

unsigned long long CacheLimit(const JsonObject& drive) {
  const long long size = drive.NumberAt("cache_info/size");
  return (size > 0 ? std::min(size, kLargestCacheGiB) : kDefaultCacheGiB) * kGiB;
}

// Empty when it can't be started; its jobs then run on the caller's thread.
std::shared_ptr<IAsyncQ> StartQueue(int threads, int running_cap) {
  IAsyncQ* queue = nullptr;
  InitAsyncQ(threads, &queue, running_cap);
  return ShareRefObject(queue);
}

// The cache and the two task queues, bound into the libraries for as long as the object lives.
class DriveResources {
 public:
  DriveResources() = default;
  DriveResources(const DriveResources&) = delete;
  DriveResources& operator=(const DriveResources&) = delete;

  ~DriveResources() {
    FS_UnbindCache();
    FS_UnbindDataAsyncQ();
    FS_UnbindMetaAsyncQ();
    ReleaseCache(folder_ ? folder_->path().c_str() : "");
    if (folder_) FS_KeepLeftovers(folder_->path().c_str());  // Now that nobody changes them.
    Cache_UnbindDataAsyncQ();
    Cache_UnbindMetaAsyncQ();
  }

  bool StartCache(std::optional<CacheFolder> folder, unsigned long long limit) {
    folder_ = std::move(folder);
    ICache_V2* cache = nullptr;
    if (!folder_ || InitCache(folder_->path().c_str(), limit, &cache) != AERROR::SUCCESS) {
      return false;
    }
    FS_BindCache(cache);
    data_queue_ = StartQueue(kDataThreads, kDataJobsAtOnce);
    meta_queue_ = StartQueue(kMetaThreads, kNoCap);
    FS_BindDataAsyncQ(data_queue_.get());
    FS_BindMetaAsyncQ(meta_queue_.get());
    Cache_BindDataAsyncQ(data_queue_.get());
    Cache_BindMetaAsyncQ(meta_queue_.get());
    TS_LOG(
        MESSAGE, kLogService,
        "ASYNCQ-SPLIT: data=%d (cap=%d) meta=%d (cap=%d) (B-3 pool separation + B-1 inflight cap)",
        kDataThreads, kDataJobsAtOnce, kMetaThreads, kNoCap);
    return true;
  }

 private:
  std::optional<CacheFolder> folder_;
  std::shared_ptr<IAsyncQ> meta_queue_, data_queue_;
};

void ServeDrive(CChildPipe& pipe, const JsonObject& drive, const std::string& drive_name) {
  FS_Initialize(GetSDKName().c_str());
  FS_SetDefaultUploadRetryCount(kUploadRetryCount);
  // Outlives the cache and the queues, whose threads may be inside its connector.
  CMounter mounter(drive, [&pipe](const JsonObject& message) { pipe.SendFileEvent(message); });
  DriveResources resources;
  int result = ret_code::kException;
  RunGuarded(kLogService, "TryMount", [&] {
    if (resources.StartCache(ClaimCacheFolder(drive, drive_name, pipe), CacheLimit(drive))) {
      result = mounter.TryMount();
    } else {
      TS_LOG(ERROR, kLogService, "%s: Invalid cache path", "StartChild");
      result = ret_code::kCacheUnusable;
    }
  });
  TS_LOG(DEBUG, kLogService, "%s: session->Mount returned %d", "StartChild", result);
  pipe.SendMountResponse(result, mounter.mount_point());
  if (result == ret_code::kSuccess) {
    pipe.ReceiveParentRequests(mounter);
  } else if (mounter.IsMounted()) {
    mounter.TryUnmount(true);
  }
}

}  // namespace

void StartChild(const std::string& pipe_id, const std::string& drive_name) {
  if (pipe_id.empty()) return;
  // A shutdown sends it to all processes at once. The parent heeds it, and has the drive save what
  // programs are still writing; without a parent the drive does that by itself.
  std::signal(SIGTERM, SIG_IGN);
  std::setlocale(LC_CTYPE, "");  // For connectors that convert names to the local character set.
  platform::SilenceStreams({STDERR_FILENO});
  const ScopeExit close_log([name = InitLog_Child(drive_name)] { CloseLog_Child(name); });
  CChildPipe pipe(pipe_id);
  if (!pipe.Open()) return;
  if (const auto drive = pipe.RequestDriveInfo()) ServeDrive(pipe, *drive, drive_name);
}
