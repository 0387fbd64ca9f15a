#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "service/drives/drive_session.h"

class TFLSession;

// The file locks of one drive. The list that counts is its file system's; none is kept here. Every
// change that has reached the file system is published. A server path begins with the drive's
// remote root. Any thread.
class DriveLocks final : public DriveSession::Companion {
 public:
  // Belongs to `drive`.
  explicit DriveLocks(DriveSession& drive) : drive_(drive) {}
  static DriveLocks& Of(const DriveSession& drive) {
    return static_cast<DriveLocks&>(drive.companion());
  }

  std::string ToServerPath(const std::string& inside) const;
  // The storage's id of the file at that local path; empty when the drive gives none.
  std::string GetFileID(const std::string& path) const;

  // Tell the file system of a lock or unlock, announced or our own, and then the clients.
  int AddLockedUnlockedFile(const std::string& op, const std::string& server_path,
                            const std::string& operated_by, const std::string& device_guid,
                            bool notice);
  int Lock_Unlock_File(const std::string& op, const std::string& server_path,
                       const std::string& device_guid, bool force, bool notice);
  // Makes the file system's locks those of the lock service, and gives its list. Nothing, with the
  // locks as they were, when there is no list to be had.
  std::optional<std::string> FetchAndApplyLocks(TFLSession& session);
  // The same in the background: for a change of which only the list can tell whether it was made,
  // or whose it is.
  void FetchLocksInBackground(const std::shared_ptr<TFLSession>& session);

  // After a mount: takes hold of the drive's lock channel. The drive's end releases it.
  void TFLS_Open();
  // The channel's news. The first blocks while the list is fetched.
  void TFLS_Connected(TFLSession& session);
  void TFLS_Disconnected();

 private:
  // An entry of the lock service's list that lies inside the drive.
  struct ServiceLock {
    std::string server_path, inside, operated_by, device_guid;
    bool is_own = false;  // This user's, taken on this device.

    const char* op() const { return is_own ? "file_lock" : "file_locked"; }
  };

  void OnLockedFileRemoved(const std::string& path, const std::string& file_id) override;
  void OnDriveIsOff() override;

  // INVALID_PARAMETER for a path outside the root.
  int ToLocalPath(const std::string& server_path, std::string& inside) const;
  int ApplyLockedFileList(const std::string& service_list);  // 0, or 1, as the next two.
  int ApplyLocks(const std::vector<ServiceLock>& locks);
  int ApplyLocksAtOnce(const std::vector<ServiceLock>& locks);
  // Tells the file system. `notice`: it is no part of a list. Negative when that did not answer.
  int SendLockChange(const std::string& op, const JsonObject& data, bool notice);
  // For when the file system may lack a lock: a colleague's file would stay open to changes.
  void FetchLocksLater();
  void ReleaseLocksOtherThan(const std::vector<ServiceLock>& locks);
  void FS_File_Unlock(std::string path, const std::string& file_id);
  void ReleaseLocksOfThisDevice();
  void TFLS_Publish(const std::string& op, const std::string& server_path,
                    const std::string& operated_by, const std::string& device_guid, bool notice);
  void TFLS_Publish_ClearLockedList(bool clear_all);
  JsonObject ChannelEvent(const char* op) const;

  DriveSession& drive_;
  std::atomic<bool> holds_lock_channel_ = false, locks_are_due_ = false;
  std::atomic<unsigned> lock_changes_ = 0;  // Counts those that were no part of a list.
};
