// A mounted FSKit drive: its requests, its events and its locks.
#include "service/fskit/fskit_session.h"
#include "service/drives/child_monitor.h"

#include <cctype>

#include "common/control/result_codes.h"
#include "common/log.h"
#include "common/path.h"
#include "service/drives/drive_list.h"
#include "service/drives/events.h"
#include "service/fskit/drive_config.h"
#include "service/fskit/stale_mounts.h"
#include "service/fskit/token_write_back.h"
#include "service/fskit/volume_watcher.h"

namespace {

std::string ConfigPath(int drive_id, std::string session_id) {
  std::erase_if(session_id,
                [](unsigned char c) { return !std::isalnum(c) && c != '_' && c != '-'; });
  return JoinPath(DriveConfigDir(), std::to_string(drive_id) + "-" + session_id + ".json");
}

}  // namespace

CFSKitSession::CFSKitSession(const std::string& session_id, const JsonObject& request)
    : DriveSession(request),
      mount_point_(GetMountedPath()),
      mount_point_name_(MountPointBasename(mount_point_)),
      config_path_(ConfigPath(GetDriveID(), session_id)),
      channel_(mount_point_) {}

void CFSKitSession::ReleaseAllForExit() {
  const Sessions sessions =
      DriveList::Instance().Select([](DriveSession& session) { return !session.IsFuseDrive(); });
  if (sessions.empty()) return;
  TS_LOG(MESSAGE, kLogService, "FSKit session: releasing %zu session(s) before exit",
         sessions.size());
  // All are told first, so that stuck ones share one wait: the launcher's patience is short.
  std::vector<std::shared_ptr<CtlEventPoller>> pollers;
  for (const SessionPtr& session : sessions) {
    DriveList::Instance().Remove(*session);
    auto& fskit = static_cast<CFSKitSession&>(*session);
    const std::lock_guard lock(fskit.poller_mutex_);
    if (fskit.poller_) pollers.emplace_back(fskit.poller_)->RequestStop();
  }
  const Deadline deadline(CtlEventPoller::kTimeToStop);
  for (const auto& poller : pollers) poller->Stop(deadline);
}

bool CFSKitSession::HasOwnVolume() const {
  const auto volume = platform::FindMount(mount_point_);
  return volume && IsMountedFrom(*volume, config_path_);
}

std::weak_ptr<CFSKitSession> CFSKitSession::WeakSelf() {
  return std::static_pointer_cast<CFSKitSession>(shared_from_this());
}

JsonObject CFSKitSession::ProtocolInfo() const { return CopyRecord()["protocol_info"].Copy(); }

int CFSKitSession::CtlRequest(const JsonObject& request, JsonObject& reply) {
  // Requests carry tokens, which are not for another drive's extension.
  return HasOwnVolume() ? channel_.Request(request, reply) : ret_code::kNoSession;
}

std::optional<std::string> CFSKitSession::SendJsonReceiveResult(const JsonObject& request) {
  JsonObject reply;
  if (CtlRequest(request, reply) != ret_code::kSuccess) return std::nullopt;
  return reply.ToText();
}

int CFSKitSession::SendJsonReceiveInt(const JsonObject& request) {
  JsonObject reply;
  if (const int result = CtlRequest(request, reply); result != ret_code::kSuccess) return result;
  return static_cast<int>(reply.NumberAt("data/result", ret_code::kNoAnswer));
}

void CFSKitSession::StartWatching() {
  SetState(State::kMounted);
  VolumeWatcher::Instance().Track(mount_point_, [session = WeakSelf()](bool requested) {
    if (const auto alive = session.lock()) alive->OnVolumeGone(requested);
  });
  auto poller = StartPoller();
  const std::lock_guard lock(poller_mutex_);
  poller_ = std::move(poller);
}

void CFSKitSession::StopWatching() {
  // Else the watcher has dropped the entry, or will; one at this mount point may be another's.
  if (HasOwnVolume()) VolumeWatcher::Instance().Untrack(mount_point_);
  std::unique_lock lock(poller_mutex_);
  const auto poller = std::move(poller_);
  lock.unlock();
  if (poller) poller->Stop(Deadline(CtlEventPoller::kTimeToStop));
}

std::unique_ptr<CtlEventPoller> CFSKitSession::StartPoller() {
  const auto unlock = [session = WeakSelf(), mount_point = mount_point_](
                          const std::string& path, const std::string& file_id) {
    if (const auto alive = session.lock())
      return alive->companion().OnLockedFileRemoved(path, file_id);
    TS_LOG(WARNING, kLogService,
           "FSKit session: fs_file_unlock %s after the session ended -- dropped -- %s",
           path.c_str(), mount_point.c_str());
  };
  // Now and then the system leaves a dead extension's volume in place; the watcher would wait for
  // ever.
  const auto drain = [channel = channel_, mount_point = mount_point_,
                      config = config_path_](std::string& text) {
    const int result = channel.DrainEvents(text);
    if (result == 0) return result;
    const auto volume = platform::FindMount(mount_point);
    if (volume && IsMountedFrom(*volume, config)) ChildMonitor::ClearDeadVolume(mount_point);
    return result;
  };
  return std::make_unique<CtlEventPoller>(
      mount_point_,
      CtlEventPoller::Hooks{
          .drain = drain,
          .publish = [](const std::string& text) { CZServerSession::GetInstance().Publish(text); },
          .file_unlock = unlock,
          .protocol_info_changed = TokenWriteBack(channel_, ProtocolInfo(), PublishEvent)});
}
