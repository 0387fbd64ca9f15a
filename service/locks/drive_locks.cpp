#include "service/locks/drive_locks.h"

#include <algorithm>
#include <set>
#include <thread>

#include "common/control/result_codes.h"
#include "common/guarded.h"
#include "common/http/backoff.h"
#include "common/path.h"
#include "platform/unicode.h"
#include "service/drives/events.h"
#include "service/locks/step_timer.h"
#include "service/locks/tfls_session_manager.h"

namespace {

constexpr std::chrono::seconds kSlowServer{15}, kSlowFileSystem{5};
constexpr std::chrono::seconds kPauseBeforeNextList{60};
constexpr int kMostListsAtOnce = 20;
constexpr char kStalled[] = " (SLOW - child pipe stalled?)";

}  // namespace

int DriveLocks::ToLocalPath(const std::string& server_path, std::string& inside) const {
  const auto below = PathBelow(drive_.GetRemotePath(), server_path);
  if (!below) return AERROR::INVALID_PARAMETER;
  inside = *below;
  return AERROR::SUCCESS;
}

std::string DriveLocks::ToServerPath(const std::string& inside) const {
  return JoinPath(drive_.GetRemotePath(), inside.starts_with('/') ? inside.substr(1) : inside);
}

std::string DriveLocks::GetFileID(const std::string& path) const {
  const auto reply = JsonObject::Parse(drive_.SendJsonReceiveString(
      JsonOf({{"cmd", "get_file_id"}, {"data", JsonOf({{"path", path}})}})));
  return reply ? reply->TextAt("result") : "";
}

int DriveLocks::AddLockedUnlockedFile(const std::string& op, const std::string& server_path,
                                      const std::string& operated_by,
                                      const std::string& device_guid, bool notice) {
  if (server_path.size() <= drive_.GetRemotePath().size()) return AERROR::INVALID_PARAMETER;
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

int DriveLocks::Lock_Unlock_File(const std::string& op, const std::string& server_path,
                                 const std::string& device_guid, bool force, bool notice) {
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return ret_code::kSuccess;
  const int result = SendLockChange(op, JsonOf({{"file_id", inside}, {"force", force}}), notice);
  if (result == ret_code::kSuccess) TFLS_Publish(op, server_path, "", device_guid, notice);
  return result;
}

// What comes from a list needs no notice, and no list is older than that.
int DriveLocks::SendLockChange(const std::string& op, const JsonObject& data, bool notice) {
  if (notice) ++lock_changes_;
  const int result = drive_.SendJsonReceiveInt(JsonOf({{"cmd", op}, {"data", data}}));
  if (result < 0) FetchLocksLater();
  // Nothing was left to unlock: the file system forgets all locks when the channel drops.
  return result == AERROR::FILE_NOT_FOUND ? ret_code::kSuccess : result;
}

int DriveLocks::ApplyLockedFileList(const std::string& service_list) {
  const JsonObject list = JsonObject::Parse(service_list).value_or(JsonObject());
  if (!list.IsObject()) TS_LOG(ERROR, kLogService, "Exception occurred");
  if (!list.IsObject() || list.NumberAt("AERROR") != 0) return AERROR::FAILED;

  std::vector<ServiceLock> locks;
  for (const JsonObject& file : list.ItemsAt("files")) {
    ServiceLock lock{.server_path = file.TextAt("file_id"),
                     .operated_by = file.TextAt("operated_by"),
                     .device_guid = file.TextAt("device_guid")};
    lock.is_own = file.BoolAt("lock_owner") && lock.device_guid == drive_.GetDeviceID();
    if (ToLocalPath(lock.server_path, lock.inside) == AERROR::SUCCESS && lock.inside.size() > 1) {
      locks.push_back(std::move(lock));
    }
  }
  ReleaseLocksOtherThan(locks);
  return ApplyLocks(locks);
}

void DriveLocks::ReleaseLocksOtherThan(const std::vector<ServiceLock>& locks) {
  std::set<std::string> still_locked;  // As the file system keeps them: in lower case.
  for (const ServiceLock& lock : locks) still_locked.insert(platform::ToLower(lock.inside));
  const JsonObject reply = JsonObject::Parse(drive_.SendJsonReceiveString(
                                                 JsonOf({{"cmd", "get_file_lock_list_of_local"}})))
                               .value_or(JsonObject());
  const JsonObject held = JsonObject::Parse(reply.TextAt("result")).value_or(JsonObject());
  for (const JsonObject& file : held.ItemsAt("files")) {
    const std::string path = "/" + remove_head_slashes(file.TextAt("path"));
    if (still_locked.contains(platform::ToLower(path))) continue;
    const int result = Lock_Unlock_File("file_unlock", ToServerPath(path), drive_.GetDeviceID(),
                                        /*force=*/true, /*notice=*/false);
    if (result < 0) return;  // Each of the others would wait as long.
  }
}

int DriveLocks::ApplyLocks(const std::vector<ServiceLock>& locks) {
  if (drive_.TakesWholeLockLists()) return ApplyLocksAtOnce(locks);
  for (const ServiceLock& lock : locks) {
    const int result = AddLockedUnlockedFile(lock.op(), lock.server_path, lock.operated_by,
                                             lock.device_guid, /*notice=*/false);
    if (result < 0) return AERROR::FAILED;
  }
  return AERROR::SUCCESS;
}

int DriveLocks::ApplyLocksAtOnce(const std::vector<ServiceLock>& locks) {
  if (locks.empty()) return AERROR::SUCCESS;
  JsonObject files;
  for (const ServiceLock& lock : locks) {
    files.InsertArrayItem(JsonOf(
        {{"file_id", lock.inside}, {"operated_by", lock.operated_by}, {"by_self", lock.is_own}}));
  }
  const JsonObject data = JsonOf({{"files", files}, {"number_of_files", locks.size()}});
  const JsonObject request = JsonOf({{"cmd", "apply_locked_file_list"}, {"data", data}});
  if (drive_.SendJsonReceiveInt(request) != ret_code::kSuccess) return AERROR::FAILED;
  for (const ServiceLock& lock : locks) {
    TFLS_Publish(lock.op(), lock.server_path, lock.operated_by, lock.device_guid, /*notice=*/false);
  }
  return AERROR::SUCCESS;
}

// The lock server may be slow, and the drive's other events must not wait for it.
void DriveLocks::OnLockedFileRemoved(const std::string& path, const std::string& file_id) {
  RunDetached(
      kLogService, "FS_File_Unlock",
      [this, drive = drive_.shared_from_this(), path, file_id] { FS_File_Unlock(path, file_id); });
}

void DriveLocks::FS_File_Unlock(std::string path, const std::string& file_id) {
  const auto session = TFLSessionManager::GetInstance().FindSession(drive_.GetPushChannel());
  if (!session) {
    TS_LOG(ERROR, kLogService, "Couldn't find channel");
    return;
  }
  std::ranges::replace(path, '\\', '/');
  const LockRequest unlock{"file_unlock", drive_.GetDeviceID(), drive_.GetDriveID(),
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

void DriveLocks::TFLS_Open() {
  if (!drive_.IsSupportTFLS()) return;
  TFLSessionManager& channels = TFLSessionManager::GetInstance();
  // A channel that connects from now on finds the drive by itself.
  const auto earlier = channels.FindSession(drive_.GetPushChannel());
  const bool was_connected = earlier && earlier->IsConnected();
  const auto session = channels.CreateSession(drive_.GetPushChannel(), drive_.GetUserToken());
  holds_lock_channel_ = true;
  // An unmount that has overtaken us found nothing to release.
  if (drive_.GetState() == DriveSession::State::kUnmounted) return OnDriveIsOff();
  if (was_connected) FetchLocksInBackground(session);
}

void DriveLocks::FetchLocksInBackground(const std::shared_ptr<TFLSession>& session) {
  RunDetached(kLogService, __func__,
              [this, drive = drive_.shared_from_this(), session] { FetchAndApplyLocks(*session); });
}

void DriveLocks::OnDriveIsOff() {
  if (!holds_lock_channel_.exchange(false)) return;
  if (drive_.GetDriveUnlock()) ReleaseLocksOfThisDevice();
  TFLSessionManager::GetInstance().CloseSession(drive_.GetPushChannel());
}

void DriveLocks::ReleaseLocksOfThisDevice() {
  const auto session = TFLSessionManager::GetInstance().FindSession(drive_.GetPushChannel());
  if (!session) {
    TS_LOG(ERROR, kLogService, "Couldn't find session for channel");
  } else if (session->api().UnlockDrive(drive_.GetDeviceID(), drive_.GetDriveID())) {
    TS_LOG(DEBUG, kLogService, "drive_unlock was requested.");
  } else {
    TS_LOG(ERROR, kLogService, "Failed to request drive_unlock");
  }
  TFLS_Publish_ClearLockedList(/*clear_all=*/false);
}

void DriveLocks::TFLS_Connected(TFLSession& session) {
  const auto generation = session.generation();
  FetchAndApplyLocks(session);
  if (!session.IsConnected() || session.generation() != generation) return;
  JsonObject event = ChannelEvent("connected");
  event.Insert("drive_id", drive_.GetDriveID());
  PublishEvent(event);
  TS_LOG(DEBUG, kLogService, "Published tfls connected message");
}

std::optional<std::string> DriveLocks::FetchAndApplyLocks(TFLSession& session) {
  const auto generation = session.generation();
  std::optional<std::string> list;
  for (int tries = 0; tries < kMostListsAtOnce; ++tries) {
    const unsigned changes = lock_changes_;
    const StepTimer fetching(kSlowServer);
    list = session.api().GetLockedFileListFromServer(drive_.GetDriveID());
    fetching.Log("TFLS_Connected: filelock HTTP drive=%d result=%d", drive_.GetDriveID(),
                 list ? 0 : 1);
    if (!session.IsConnected() || session.generation() != generation) return std::nullopt;
    if (!list) break;
    // Applied, a list that a change has overtaken would free a file that was locked meanwhile.
    if (changes != lock_changes_) continue;
    const StepTimer applying(kSlowFileSystem, kStalled);
    ApplyLockedFileList(*list);
    applying.Log("TFLS_Connected: ApplyLockedFileList(child pipe) drive=%d", drive_.GetDriveID());
    if (changes == lock_changes_) return list;
  }
  FetchLocksLater();
  return list;
}

void DriveLocks::FetchLocksLater() {
  if (!drive_.IsMounted() || locks_are_due_.exchange(true)) return;
  RunDetached(kLogService, __func__, [this, drive = drive_.shared_from_this()] {
    std::this_thread::sleep_for(RetryPause(kPauseBeforeNextList));
    locks_are_due_ = false;
    // A channel that is down brings the list when it connects.
    const auto session = TFLSessionManager::GetInstance().FindSession(drive->GetPushChannel());
    if (session && session->IsConnected() && drive->IsMounted()) FetchAndApplyLocks(*session);
  });
}

void DriveLocks::TFLS_Disconnected() {
  const StepTimer clearing(kSlowFileSystem, kStalled);
  if (drive_.SendJsonReceiveInt(JsonOf({{"cmd", "clear_locked_file"}})) == ret_code::kSuccess) {
    TFLS_Publish_ClearLockedList(/*clear_all=*/true);
  }
  clearing.Log("TFLS_Disconnected: ClearLockedFileList(child pipe) drive=%d", drive_.GetDriveID());
  PublishEvent(ChannelEvent("disconnected"));
  TS_LOG(DEBUG, kLogService, "Published tfls disconnected message");
}

JsonObject DriveLocks::ChannelEvent(const char* op) const {
  const JsonObject record = drive_.CopyRecord();
  return JsonOf({{"cmd", "tfls"},
                 {"op", op},
                 {"path", drive_.GetMountedPath()},
                 {"luid", record["mount_info"]["luid"]}});
}

void DriveLocks::TFLS_Publish(const std::string& op, const std::string& server_path,
                              const std::string& operated_by, const std::string& device_guid,
                              bool notice) {
  std::string inside;
  if (ToLocalPath(server_path, inside) != AERROR::SUCCESS) return;
  JsonObject event = LockEventMessage(op, device_guid, drive_.GetDriveID(), server_path);
  event.Insert("path", drive_.GetMountedPath() + inside);
  event.Insert("operated_by", operated_by);
  if (notice) event.Insert("noti_message", true);
  PublishEvent(event);
}

void DriveLocks::TFLS_Publish_ClearLockedList(bool clear_all) {
  PublishEvent(JsonOf({{"cmd", "tfls"},
                       {"op", "clear_locked_file"},
                       {"clear_all", clear_all},
                       {"drive_id", drive_.GetDriveID()},
                       {"path", drive_.GetMountedPath()}}));
}
