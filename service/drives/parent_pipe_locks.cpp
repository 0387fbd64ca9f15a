// The lock list that counts is the file system's; the parent keeps none. Every change that has
// reached the file system is published.
#include <algorithm>
#include <set>

#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/http/backoff.h"
#include "common/path.h"
#include "platform/unicode.h"
#include "service/drives/events.h"
#include "service/drives/parent_pipe.h"
#include "service/drives/tfls_session_manager.h"
#include "service/locks/step_timer.h"

namespace {

constexpr std::chrono::seconds kSlowServer{15}, kSlowFileSystem{5};
constexpr std::chrono::seconds kPauseBeforeNextList{60};
constexpr int kMostListsAtOnce = 20;
constexpr char kStalled[] = " (SLOW - child pipe stalled?)";

}  // namespace

int CParentPipe::ToLocalPath(const std::string& server_path, std::string& inside) const {
  const auto below = PathBelow(GetRemotePath(), server_path);
  if (!below) return AERROR::INVALID_PARAMETER;
  inside = *below;
  return AERROR::SUCCESS;
}

std::string CParentPipe::ToServerPath(const std::string& inside) const {
  return JoinPath(GetRemotePath(), inside.starts_with('/') ? inside.substr(1) : inside);
}

std::string CParentPipe::GetFileID(const std::string& path) {
  const auto reply = JsonObject::Parse(
      SendJsonReceiveString(JsonOf({{"cmd", "get_file_id"}, {"data", JsonOf({{"path", path}})}})));
  return reply ? reply->TextAt("result") : "";
}

int CParentPipe::AddLockedUnlockedFile(const std::string& op, const std::string& server_path,
                                       const std::string& operated_by,
                                       const std::string& device_guid, bool notice) {
  if (server_path.size() <= GetRemotePath().size()) return AERROR::INVALID_PARAMETER;
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return ret_code::kSuccess;
  const int result =
      SendLockChange(op, JsonOf({{"file_id", inside}, {"operated_by", operated_by}}), notice);
  if (result == ret_code::kSuccess) {
    TFLS_Publish(op, server_path, operated_by, device_guid, notice);
  } else {
    TS_LOG(ERROR, kLogService, "Failed to send message via pipe");
  }
  return result;
}

int CParentPipe::Lock_Unlock_File(const std::string& op, const std::string& server_path,
                                  const std::string& device_guid, bool force, bool notice) {
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return ret_code::kSuccess;
  const int result = SendLockChange(op, JsonOf({{"file_id", inside}, {"force", force}}), notice);
  if (result == ret_code::kSuccess) TFLS_Publish(op, server_path, "", device_guid, notice);
  return result;
}

// What comes from a list needs no notice, and no list is older than that.
int CParentPipe::SendLockChange(const std::string& op, const JsonObject& data, bool notice) {
  if (notice) ++lock_changes_;
  const int result = SendJsonReceiveInt(JsonOf({{"cmd", op}, {"data", data}}));
  if (result < 0) FetchLocksLater();
  // Nothing was left to unlock: the file system forgets all locks when the channel drops.
  return result == AERROR::FILE_NOT_FOUND ? ret_code::kSuccess : result;
}

int CParentPipe::ApplyLockedFileList(const std::string& service_list) {
  const JsonObject list = JsonObject::Parse(service_list).value_or(JsonObject());
  if (!list.IsObject()) TS_LOG(ERROR, kLogService, "Exception occurred");
  if (!list.IsObject() || list.NumberAt("AERROR") != 0) return AERROR::FAILED;

  std::vector<ServiceLock> locks;
  for (const JsonObject& file : list.ItemsAt("files")) {
    ServiceLock lock{.server_path = file.TextAt("file_id"),
                     .operated_by = file.TextAt("operated_by"),
                     .device_guid = file.TextAt("device_guid")};
    lock.is_own = file.BoolAt("lock_owner") && lock.device_guid == GetDeviceID();
    if (ToLocalPath(lock.server_path, lock.inside) == AERROR::SUCCESS && lock.inside.size() > 1) {
      locks.push_back(std::move(lock));
    }
  }
  ReleaseLocksOtherThan(locks);
  return ApplyLocks(locks);
}

void CParentPipe::ReleaseLocksOtherThan(const std::vector<ServiceLock>& locks) {
  std::set<std::string> still_locked;  // As the file system keeps them: in lower case.
  for (const ServiceLock& lock : locks) still_locked.insert(platform::ToLower(lock.inside));
  const JsonObject reply =
      JsonObject::Parse(SendJsonReceiveString(JsonOf({{"cmd", "get_file_lock_list_of_local"}})))
          .value_or(JsonObject());
  const JsonObject held = JsonObject::Parse(reply.TextAt("result")).value_or(JsonObject());
  for (const JsonObject& file : held.ItemsAt("files")) {
    const std::string path = "/" + remove_head_slashes(file.TextAt("path"));
    if (still_locked.contains(platform::ToLower(path))) continue;
    const int result = Lock_Unlock_File("file_unlock", ToServerPath(path), GetDeviceID(),
                                        /*force=*/true, /*notice=*/false);
    if (result < 0) return;  // Each of the others would wait as long.
  }
}

int CParentPipe::ApplyLocks(const std::vector<ServiceLock>& locks) {
  for (const ServiceLock& lock : locks) {
    const int result = AddLockedUnlockedFile(lock.op(), lock.server_path, lock.operated_by,
                                             lock.device_guid, /*notice=*/false);
    if (result < 0) return AERROR::FAILED;
  }
  return AERROR::SUCCESS;
}

void CParentPipe::UnlockInBackground(const std::string& path, const std::string& file_id) {
  RunDetached(kLogService, "FS_File_Unlock",
              std::bind_front(&CParentPipe::FS_File_Unlock, shared_from_this(), path, file_id));
}

void CParentPipe::FS_File_Unlock(std::string path, const std::string& file_id) {
  const auto session = TFLSessionManager::GetInstance().FindSession(GetPushChannel());
  if (!session) {
    TS_LOG(ERROR, kLogService, "Couldn't find channel");
    return;
  }
  std::ranges::replace(path, '\\', '/');
  const LockRequest unlock{"file_unlock", GetDeviceID(), GetDriveID(),
                           ToServerPath(unicodeNFC(path)), file_id};
  if (session->api().LockUnlock(unlock) != ret_code::kSuccess) {
    TS_LOG(ERROR, kLogService, "fs_file_unlock is failed : path = %s , file_id = %s",
           unlock.server_path.c_str(), file_id.c_str());
    return;
  }
  Lock_Unlock_File(unlock.op, unlock.server_path, unlock.device_guid, /*force=*/false,
                   /*notice=*/true);
  TS_LOG(DEBUG, kLogService, "fs_file_unlock is done : path = %s , file_id = %s",
         unlock.server_path.c_str(), file_id.c_str());
}

void CParentPipe::TFLS_Open() {
  if (!IsSupportTFLS()) return;
  TFLSessionManager& channels = TFLSessionManager::GetInstance();
  // A channel that connects from now on finds the drive by itself.
  const auto earlier = channels.FindSession(GetPushChannel());
  const bool was_connected = earlier && earlier->IsConnected();
  const auto session = channels.CreateSession(GetPushChannel(), GetUserToken());
  holds_lock_channel_ = true;
  // An unmount that has overtaken us found nothing to release.
  if (state_ == State::kUnmounted) return TFLS_Close();
  if (was_connected) FetchLocksInBackground(session);
}

void CParentPipe::FetchLocksInBackground(const std::shared_ptr<TFLSession>& session) {
  RunDetached(kLogService, __func__,
              [self = shared_from_this(), session] { self->FetchAndApplyLocks(*session); });
}

void CParentPipe::TFLS_Close() {
  if (!holds_lock_channel_.exchange(false)) return;
  if (GetDriveUnlock()) ReleaseLocksOfThisDevice();
  TFLSessionManager::GetInstance().CloseSession(GetPushChannel());
}

void CParentPipe::ReleaseLocksOfThisDevice() {
  const auto session = TFLSessionManager::GetInstance().FindSession(GetPushChannel());
  if (!session) {
    TS_LOG(ERROR, kLogService, "Couldn't find session for channel");
  } else if (session->api().UnlockDrive(GetDeviceID(), GetDriveID())) {
    TS_LOG(DEBUG, kLogService, "drive_unlock was requested.");
  } else {
    TS_LOG(ERROR, kLogService, "Failed to request drive_unlock");
  }
  TFLS_Publish_ClearLockedList(/*clear_all=*/false);
}

void CParentPipe::TFLS_Connected(TFLSession& session) {
  const auto generation = session.generation();
  FetchAndApplyLocks(session);
  if (!session.IsConnected() || session.generation() != generation) return;
  JsonObject event = ChannelEvent("connected");
  event.Insert("drive_id", GetDriveID());
  PublishEvent(event);
  TS_LOG(DEBUG, kLogService, "Published tfls connected message");
}

std::optional<std::string> CParentPipe::FetchAndApplyLocks(TFLSession& session) {
  const auto generation = session.generation();
  std::optional<std::string> list;
  for (int tries = 0; tries < kMostListsAtOnce; ++tries) {
    const unsigned changes = lock_changes_;
    const StepTimer fetching(kSlowServer);
    list = session.api().GetLockedFileListFromServer(GetDriveID());
    fetching.Log("TFLS_Connected: filelock HTTP drive=%d result=%d", GetDriveID(), list ? 0 : 1);
    if (!session.IsConnected() || session.generation() != generation) return std::nullopt;
    if (!list) break;
    // Applied, a list that a change has overtaken would free a file that was locked meanwhile.
    if (changes != lock_changes_) continue;
    const StepTimer applying(kSlowFileSystem, kStalled);
    ApplyLockedFileList(*list);
    applying.Log("TFLS_Connected: ApplyLockedFileList(child pipe) drive=%d", GetDriveID());
    if (changes == lock_changes_) return list;
  }
  FetchLocksLater();
  return list;
}

void CParentPipe::FetchLocksLater() {
  if (!IsMounted() || locks_are_due_.exchange(true)) return;
  RunDetached(kLogService, __func__, [self = shared_from_this()] {
    std::this_thread::sleep_for(RetryPause(kPauseBeforeNextList));
    self->locks_are_due_ = false;
    // A channel that is down brings the list when it connects.
    const auto session = TFLSessionManager::GetInstance().FindSession(self->GetPushChannel());
    if (session && session->IsConnected() && self->IsMounted()) self->FetchAndApplyLocks(*session);
  });
}

void CParentPipe::TFLS_Disconnected() {
  const StepTimer clearing(kSlowFileSystem, kStalled);
  if (SendJsonReceiveInt(JsonOf({{"cmd", "clear_locked_file"}})) == ret_code::kSuccess) {
    TFLS_Publish_ClearLockedList(/*clear_all=*/true);
  }
  clearing.Log("TFLS_Disconnected: ClearLockedFileList(child pipe) drive=%d", GetDriveID());
  PublishEvent(ChannelEvent("disconnected"));
  TS_LOG(DEBUG, kLogService, "Published tfls disconnected message");
}

JsonObject CParentPipe::ChannelEvent(const char* op) const {
  const JsonObject record = CopyRecord();
  return JsonOf({{"cmd", "tfls"},
                 {"op", op},
                 {"path", GetMountedPath()},
                 {"luid", record["mount_info"]["luid"]}});
}

void CParentPipe::TFLS_Publish(const std::string& op, const std::string& server_path,
                               const std::string& operated_by, const std::string& device_guid,
                               bool notice) {
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return;
  JsonObject event = LockEventMessage(op, device_guid, GetDriveID(), server_path);
  event.Insert("path", GetMountedPath() + inside);
  event.Insert("operated_by", operated_by);
  if (notice) event.Insert("noti_message", true);
  PublishEvent(event);
}

void CParentPipe::TFLS_Publish_ClearLockedList(bool clear_all) {
  PublishEvent(JsonOf({{"cmd", "tfls"},
                       {"op", "clear_locked_file"},
                       {"clear_all", clear_all},
                       {"drive_id", GetDriveID()},
                       {"path", GetMountedPath()}}));
}
