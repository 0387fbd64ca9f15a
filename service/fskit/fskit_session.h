#pragma once

#include "common/stop_signal.h"
#include "service/drives/drive_session.h"
#include "service/fskit/ctl_channel.h"
#include "service/fskit/ctl_event_poller.h"
#include "service/fskit/mount_failure.h"

// The session with a drive that the FSKit extension serves. There is no child: it writes a
// configuration file, has the system mount that, watches the volume, and talks to the extension
// over the control channel. It touches only a volume that was mounted from its own file, because
// anybody may have mounted something else at the mount point meanwhile.
class CFSKitSession final : public DriveSession {
 public:
  CFSKitSession(const std::string& session_id, const JsonObject& request);

  // At the service's end. The volumes stay mounted; the next start removes them (stale_mounts.h).
  static void ReleaseAllForExit();

  bool IsFuseDrive() const override { return false; }
  bool TakesWholeLockLists() const override { return true; }

  // ---- fskit_session_mount.cpp ----

  // False unless the mount point is "/Volumes/<name>".
  bool Init(const std::string& session_id, const std::string& label) override;
  // A failure leaves "last_error_message" and perhaps "last_error_reason" in the record.
  int Mount() override;
  void TerminateChild() override;

  // ---- fskit_session_unmount.cpp ----

  // When the volume stays: kUploadsRunning, or kMountFailed in spite of `force`.
  int Unmount(bool force, bool all) override;

  // ---- fskit_session.cpp ----

  std::optional<std::string> SendJsonReceiveResult(const JsonObject& request) override;
  int SendJsonReceiveInt(const JsonObject& request) override;

 private:
  int CtlRequest(const JsonObject& request, JsonObject& reply);
  bool HasOwnVolume() const;
  std::weak_ptr<CFSKitSession> WeakSelf();
  JsonObject ProtocolInfo() const;

  // The steps of Mount.
  MountFailure TryMount();
  MountFailure WriteDriveConfig() const;
  MountFailure CreateMountPoint() const;
  MountFailure RunMountWithRetry() const;
  platform::ToolResult RunMount() const;
  bool MayRetryMount(int attempt) const;
  bool HasStaleMountRecord() const;
  MountFailure AdoptVolume();
  void TeardownAfterFailure() const;

  // The volume is in service from the first, which needs the drive lock, to the second.
  void StartWatching();
  void StopWatching();
  std::unique_ptr<CtlEventPoller> StartPoller();

  // Nothing unless the extension has values that the record lacks.
  std::optional<JsonObject> FetchRenewedProtocolInfo() const;
  // Whether the volume is off.
  bool UnmountVolume(bool force) const;
  void RunDiskutilUnmount(bool force) const;
  void RemoveDriveConfig() const;
  void RemoveMountPointAndConfig() const;
  void OnVolumeGone(bool requested);
  void PublishStep(const char* method, int result, const char* state = nullptr) const;
  void PublishProtocolInfoForUnmount(const std::optional<JsonObject>& renewed) const;

  const std::string mount_point_;
  const std::optional<std::string> mount_point_name_;
  const std::string config_path_;
  const CtlChannel channel_;
  StopSignal cancelled_;

  std::mutex poller_mutex_;  // Only for the pointer.
  std::shared_ptr<CtlEventPoller> poller_;
};
