#pragma once

#include <functional>
#include <mutex>
#include <string>

#include "common/json_object.h"

// A drive as the service knows it: the whole "connect" request that mounted it. The getters answer
// an empty text or false for what is missing. Any thread.
class DriveRecord {
 public:
  explicit DriveRecord(const JsonObject& request) : record_(request.Copy()) {}

  JsonObject CopyRecord() const;
  // `edit` runs under the record's lock, so it must not call a getter.
  void EditRecord(const std::function<void(JsonObject& record)>& edit);

  std::string GetLabel() const { return TextAt("mount_info/name"); }
  std::string GetRemotePath() const { return TextAt("mount_info/remote_path"); }
  std::string GetItemType() const { return TextAt("protocol_info/item_type"); }
  bool IsTeamDriveItem() const { return GetItemType() == "team"; }
  std::string GetDeviceID() const { return TextAt("protocol_info/device_id"); }
  std::string GetUserToken() const { return TextAt("protocol_info/user_token"); }
  bool IsSupportTFLS() const { return BoolAt("protocol_info/tfls_support"); }
  bool GetDriveUnlock() const { return BoolAt("protocol_info/drive_unlock"); }

  // The number by which the lock service knows the drive: the id's leading digits; -1 without an
  // id.
  int GetDriveID() const;
  std::string GetDriveIDText() const { return TextAt("protocol_info/drive_id"); }
  // What the drive keeps when it moves between its user's computer and the account, and its id
  // changes. The id of a drive that came without.
  std::string GetDriveGuid() const;
  // Either of the two. Whole numbers are compared as numbers, other ids as texts; an empty id
  // equals nothing.
  bool HasDriveID(const std::string& id) const;
  bool IsSameDrive(const DriveRecord& other) const {
    return HasDriveID(other.GetDriveIDText()) || HasDriveID(other.GetDriveGuid());
  }

  // The name of the drive's file-lock channel; empty without a user token.
  std::string GetPushChannel() const;

 protected:
  std::string TextAt(const char* path) const;
  bool BoolAt(const char* path) const;

 private:
  mutable std::mutex mutex_;
  JsonObject record_;
};
