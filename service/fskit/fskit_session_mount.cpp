// How an FSKit drive comes up.
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "common/control/result_codes.h"
#include "common/files.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/module_loader.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/mounts.h"
#include "platform/system.h"
#include "platform/system_values.h"
#include "service/drives/mount_point_client.h"
#include "service/fskit/drive_config.h"
#include "service/fskit/fskit_session.h"
#include "service/settings.h"

namespace {

using namespace std::chrono_literals;

constexpr auto kTimeToMount = 60s;
constexpr auto kTimeToAppear = 5s;
constexpr auto kPauseBetweenLooks = 250ms;

const MountFailure kCancelled = {ret_code::kMountFailed};

FSKitOAuthEndpoints BrokerEndpoints() {
  const std::string broker = GetSignInBroker();
  return {JoinPath(broker, "oauth/"), JoinPath(broker, "token/"), GetSDKName()};
}

// The extension runs in a sandbox and can't read the file itself.
void AddFileSystemSettings(JsonObject& config) {
  const std::string path = GetTsfsIniPath();
  const TsfsIniFilterResult settings = FilterTsfsIniText(ReadWholeFile(path).value_or(""));
  if (AddTsfsIniToDriveConfig(config, settings)) {
    TS_LOG(MESSAGE, kLogService,
           "FSKit session: tsfs.ini for the extension from %s (%zu bytes, %zu non-ASCII line(s) "
           "dropped)",
           path.c_str(), settings.text.size(), settings.dropped_lines);
  } else {
    TS_LOG(WARNING, kLogService,
           "FSKit session: tsfs.ini %s is larger than %zu bytes after filtering -- not passed to "
           "the extension (defaults apply)",
           path.c_str(), kLongestTsfsIni);
  }
}

MountFailure ConfigFailure(const std::string& error) {
  TS_LOG(ERROR, kLogService, "FSKit session: %s", error.c_str());
  return {ret_code::kMountFailed, "Could not write the drive configuration: " + error};
}

}  // namespace

bool CFSKitSession::Init(const std::string&, const std::string&) {
  if (mount_point_name_) return true;
  TS_LOG(ERROR, kLogService, "FSKit session: mount path is not /Volumes/<name>: %s",
         mount_point_.c_str());
  return false;
}

int CFSKitSession::Mount() {
  const MountFailure failure = TryMount();
  if (failure.code != ret_code::kSuccess) {
    EditRecord([&](JsonObject& record) {
      if (!failure.message.empty()) record.Insert("last_error_message", failure.message);
      if (!failure.reason.empty()) record.Insert("last_error_reason", failure.reason);
    });
    SetState(State::kUnmounted);
  } else if (LogEnabled(LOGLEVEL::VERBOSE)) {
    const int result = SendJsonReceiveInt(
        JsonOf({{"cmd", "set_loglevel"}, {"data", JsonOf({{"level", "VERBOSE"}})}}));
    TS_LOG(MESSAGE, kLogService, "FSKit session: set_loglevel %s after mount -> %d", "VERBOSE",
           result);
  }
  return failure.code;
}

void CFSKitSession::TerminateChild() {
  const std::lock_guard lock(GetLock());
  if (GetState() != State::kMounting) return;
  cancelled_.Stop();
  TS_LOG(MESSAGE, kLogService,
         "FSKit session: TerminateChild while mounting %s -- requested cancel, Mount() will roll "
         "back",
         mount_point_.c_str());
}

MountFailure CFSKitSession::TryMount() {
  if (cancelled_.IsStopped()) return kCancelled;
  if (platform::IsMounted(mount_point_)) {
    TS_LOG(ERROR, kLogService, "FSKit session: %s already mounted", mount_point_.c_str());
    return {ret_code::kAlreadyMounted,
            "Another volume is already mounted at " + mount_point_ + "."};
  }
  MountFailure failure = WriteDriveConfig();
  if (failure.code == ret_code::kSuccess) failure = CreateMountPoint();
  if (failure.code != ret_code::kSuccess) {
    RemoveDriveConfig();
    return failure;
  }
  failure = RunMountWithRetry();
  if (failure.code == ret_code::kSuccess) failure = AdoptVolume();
  if (failure.code != ret_code::kSuccess) TeardownAfterFailure();
  return failure;
}

MountFailure CFSKitSession::WriteDriveConfig() const {
  const std::string type = TextAt("type");
  const std::string library = ProtocolLibraryBasename(type);
  if (library.empty()) return ConfigFailure("no protocol library for type " + type);
  JsonObject config = BuildFSKitDriveConfig(CopyRecord(), library, BrokerEndpoints());
  AddFileSystemSettings(config);
  const std::string text = config.ToText();
  if (!CreateDirectoryRecursively(DriveConfigDir(), S_IRWXU) ||
      !ReplaceFile(config_path_, text, S_IRUSR | S_IWUSR, Durability::kSurvivesProcess)) {
    const std::string cause = platform::ErrorText(errno);
    return ConfigFailure("open " + config_path_ + ": " + cause);
  }
  TS_LOG(DEBUG, kLogService, "FSKit session: drive config written (%zu bytes) %s", text.size(),
         config_path_.c_str());
  return {};
}

MountFailure CFSKitSession::CreateMountPoint() const {
  const int error = MountPoint_Create(*mount_point_name_);
  if (error == 0) return {};
  if (error == ret_code::kHelperUnreachable) {
    return {error,
            "The Tessara mount point helper (tsmountd) is not running. Reinstall Tessara, or start "
            "the helper, and try again."};
  }
  TS_LOG(ERROR, kLogService, "FSKit session: tsmountd create %s -> errno %d",
         mount_point_name_->c_str(), error);
  const std::string path = "/Volumes/" + *mount_point_name_;
  MountPointObservation found;
  if (error == EEXIST) {
    found = ObserveMountPoint(path);
    TS_LOG(ERROR, kLogService, "FSKit session: %s exists=%d dir=%d link=%d owner=%u(%s) empty=%d",
           path.c_str(), found.exists, found.is_folder, found.is_link, found.owner,
           found.owner_name.c_str(), found.empty ? *found.empty : -1);
  }
  return DescribeMountPointCreateFailure(error, path, getuid(), found);
}

MountFailure CFSKitSession::RunMountWithRetry() const {
  const auto [run, attempts] = RunFSKitMountWithRetry(
      [this] { return RunMount(); }, [this](int attempt) { return MayRetryMount(attempt); },
      [](std::chrono::milliseconds pause) { std::this_thread::sleep_for(pause); });
  if (attempts > 1) {
    TS_LOG(WARNING, kLogService,
           "FSKit session: mount %s finished after %d attempts -> exit=%d timed_out=%d "
           "(tessara3#1276)",
           mount_point_.c_str(), attempts, run.status, run.timed_out);
  }
  const bool stale_record = run.status != 0 && !run.timed_out && HasStaleMountRecord();
  MountFailure failure = ClassifyMountFailure(run, stale_record);
  if (failure.code != ret_code::kSuccess) {
    TS_LOG(ERROR, kLogService,
           "FSKit session: mount %s failed: exit=%d timed_out=%d stale_record=%d boot_uuid=%s "
           "stderr=%s -> %d",
           mount_point_.c_str(), run.status, run.timed_out, stale_record,
           platform::BootId().c_str(), run.output.c_str(), failure.code);
  }
  return failure;
}

platform::ToolResult CFSKitSession::RunMount() const {
  std::vector<std::string> arguments = {"-F", "-t", kFSKitVolumeType};
  if (CopyRecord()["mount_info"]["read_only"]) arguments.insert(arguments.end(), {"-o", "rdonly"});
  arguments.insert(arguments.end(), {config_path_, mount_point_});
  platform::ToolResult run =
      platform::RunTool(platform::ToolPath(platform::Tool::kMount), arguments, kTimeToMount);
  if (run.status < 0 && run.output.empty()) {
    run.output = platform::ErrorText(errno).insert(0, "posix_spawn: ");
  }
  return run;
}

bool CFSKitSession::MayRetryMount(int attempt) const {
  const bool cancelled = cancelled_.IsStopped(), mounted = platform::IsMounted(mount_point_);
  if (cancelled || mounted) {
    TS_LOG(WARNING, kLogService,
           "FSKit session: mount %s got extensionKit error 2 -- not retrying (cancelled=%d "
           "mounted=%d) (tessara3#1276)",
           mount_point_.c_str(), cancelled, mounted);
    return false;
  }
  TS_LOG(WARNING, kLogService,
         "FSKit session: mount %s got extensionKit error 2 -- retrying in %lld ms (attempt %d of "
         "%d) (tessara3#1276)",
         mount_point_.c_str(), static_cast<long long>(kPauseBetweenMountAttempts.count()), attempt,
         kMountAttempts);
  return true;
}

bool CFSKitSession::HasStaleMountRecord() const {
  const std::string settings = ReadWholeFile(platform::LiveFsSettingsPath()).value_or("");
  return LiveFSSettingsHasMountRecord(settings, mount_point_, platform::BootId()) &&
         !platform::IsMounted(mount_point_);
}

MountFailure CFSKitSession::AdoptVolume() {
  for (const Deadline deadline(kTimeToAppear); !HasOwnVolume();) {
    if (deadline.HasPassed()) {
      TS_LOG(ERROR, kLogService, "FSKit session: mount(8) succeeded but %s never appeared",
             mount_point_.c_str());
      return {
          ret_code::kMountFailed,
          "The volume did not appear at " + mount_point_ +
              " after mounting. Check that the file system extension is enabled and try again."};
    }
    std::this_thread::sleep_for(kPauseBetweenLooks);
  }
  const std::lock_guard lock(GetLock());
  if (cancelled_.IsStopped()) {
    TS_LOG(MESSAGE, kLogService,
           "FSKit session: %s mounted but the session was cancelled -- rolling back",
           mount_point_.c_str());
    return kCancelled;
  }
  StartWatching();
  return {};
}

void CFSKitSession::TeardownAfterFailure() const {
  if (HasOwnVolume()) {
    TS_LOG(WARNING, kLogService,
           "FSKit session: mount reported failure but %s is mounted -- forcing unmount",
           mount_point_.c_str());
    UnmountVolume(/*force=*/true);
  }
  RemoveMountPointAndConfig();
}
