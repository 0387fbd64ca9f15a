// How an FSKit drive goes off, by request or by itself.
#include <unistd.h>

#include "common/control/result_codes.h"
#include "common/log.h"
#include "platform/mounts.h"
#include "platform/system_values.h"
#include "service/drives/events.h"
#include "service/drives/mount_point_client.h"
#include "service/fskit/fskit_session.h"
#include "service/fskit/token_write_back.h"

namespace {

constexpr std::chrono::seconds kDiskutilLimit{10}, kForcedDiskutilLimit{60};

}  // namespace

int CFSKitSession::Unmount(bool force, bool all) {
  std::unique_lock lock(GetLock());
  if (!IsMounted()) return ret_code::kNoSession;
  SetState(State::kUnmounting);
  PublishStep("try_to_disconnect", ret_code::kSuccess);
  lock.unlock();  // The state keeps others away.

  StopWatching();
  const std::optional<JsonObject> renewed = FetchRenewedProtocolInfo();
  if (force) {
    const int result = SendJsonReceiveInt(JsonOf({{"cmd", "force_unmount"}}));
    TS_LOG(MESSAGE, kLogService, "FSKit session: %s notice before unmount -> %d -- %s",
           "force_unmount", result, mount_point_.c_str());
  }
  if (!UnmountVolume(force)) {
    lock.lock();
    StartWatching();
    PublishStep("failed_to_disconnect", ret_code::kMountFailed);
    return force ? ret_code::kMountFailed : ret_code::kUploadsRunning;
  }
  RemoveMountPointAndConfig();
  SetState(State::kUnmounted);
  RemoveSelfFromChildList();
  // The tokens first: the lock server may be slow, and the old ones may no longer be valid.
  PublishProtocolInfoForUnmount(renewed);
  companion().OnDriveIsOff();
  PublishStep("disconnected", ret_code::kSuccess, all ? "disconnect_all" : nullptr);
  return ret_code::kSuccess;
}

void CFSKitSession::OnVolumeGone(bool requested) {
  WaitForMountAttempt();  // The clients hear of the mount before they hear of its end.
  std::unique_lock lock(GetLock());
  if (!IsMounted()) return;
  TS_LOG(MESSAGE, kLogService, "FSKit session: volume gone behind our back (%s) -- %s, cleaning up",
         requested ? "DiskArbitration unmount -- eject/diskutil, no remount"
                   : "no unmount request -- extension crash?",
         mount_point_.c_str());
  RemoveMountPointAndConfig();
  RemoveSelfFromChildList();
  NotifyDisconnected(requested ? "by_finder" : "unexpected");
  lock.unlock();
  StopWatching();
  companion().OnDriveIsOff();
}

std::optional<JsonObject> CFSKitSession::FetchRenewedProtocolInfo() const {
  const auto live = HasOwnVolume() ? FetchProtocolInfo(channel_, ProtocolInfo()) : std::nullopt;
  if (!live) return std::nullopt;
  if (live->changed > 0) return live->info;
  TS_LOG(
      DEBUG, kLogService,
      "FSKit session: unmount protocol_info -- no changed keys (values=%zu), echo fallback -- %s",
      live->values, mount_point_.c_str());
  return std::nullopt;
}

bool CFSKitSession::UnmountVolume(bool force) const {
  if (!HasOwnVolume()) return true;
  if (const int error = platform::Unmount(mount_point_, force); error != 0 && HasOwnVolume()) {
    TS_LOG(DEBUG, kLogService, "FSKit session: unmount(2) %s errno=%d -> diskutil",
           mount_point_.c_str(), error);
    RunDiskutilUnmount(force);
  }
  return !HasOwnVolume();
}

// The mount table tells whether it has worked.
void CFSKitSession::RunDiskutilUnmount(bool force) const {
  std::vector<std::string> arguments = {"unmount", mount_point_};
  if (force) arguments.insert(arguments.begin() + 1, "force");
  const auto limit = force ? kForcedDiskutilLimit : kDiskutilLimit;
  if (platform::RunTool(platform::ToolPath(platform::Tool::kDiskutil), arguments, limit)
          .timed_out) {
    TS_LOG(MESSAGE, kLogService,
           "FSKit session: diskutil unmount%s %s did not finish in %d s -- volume in use "
           "(tessara3#1247)",
           force ? " force" : "", mount_point_.c_str(), static_cast<int>(limit.count()));
  }
}

void CFSKitSession::RemoveDriveConfig() const { unlink(config_path_.c_str()); }

// The helper leaves a mount point alone that another volume is using.
void CFSKitSession::RemoveMountPointAndConfig() const {
  MountPoint_Remove(*mount_point_name_);
  RemoveDriveConfig();
}

void CFSKitSession::PublishStep(const char* method, int result, const char* state) const {
  JsonObject data = JsonOf(
      {{"method", method}, {"name", GetLabel()}, {"drive", mount_point_}, {"ret_code", result}});
  if (state) data.Insert("state", state);
  PublishEvent(FsEventMessage(data));
}

void CFSKitSession::PublishProtocolInfoForUnmount(const std::optional<JsonObject>& renewed) const {
  const JsonObject info = renewed.value_or(ProtocolInfo());
  if (!info.IsValid()) return;
  PublishEvent(WriteProtocolInfoMessage("unmount", /*force=*/renewed.has_value(), info));
  TS_LOG(DEBUG, kLogService, "FSKit session: write_protocol_info(unmount) published live=%d -- %s",
         renewed.has_value(), mount_point_.c_str());
}
