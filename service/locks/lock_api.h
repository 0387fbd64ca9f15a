#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "common/json_object.h"
#include "common/stop_signal.h"

struct LockProxy {
  std::string uri;  // Empty: none.
  std::string user;
  std::string password;
};

struct LockRequest {
  std::string op;  // "file_lock" or "file_unlock"
  std::string device_guid;
  int drive_id = 0;
  std::string server_path;
  std::string item_id;
  bool force = false;  // An unlock of somebody else's lock.
};

// The REST side of the file-lock service, at GetApiServer(), for one account. Any thread;
// the calls block.
class LockApi {
 public:
  LockApi(std::string token, LockProxy proxy)
      : token_(std::move(token)), proxy_(std::move(proxy)) {}

  LockProxy GetProxy() const;
  void SetProxy(LockProxy proxy);

  // The lock service's own result, 0 when it is done. kNoAnswer when the call failed, kBadArgument
  // when the reply can't be read.
  int LockUnlock(const LockRequest& request);
  // Releases all that the device has locked on the drive.
  bool UnlockDrive(const std::string& device_guid, int drive_id);
  // The drive's locks as the service lists them. Tries five times, 3 s apart.
  std::optional<std::string> GetLockedFileListFromServer(int drive_id);

  // Whether a notice only tells of a change that was asked for here. True once for each request.
  bool IsEcho(const JsonObject& notice);

  // Ends the calls that are running, and fails all later ones.
  void Cancel() { cancelled_.Stop(); }

 private:
  std::optional<std::string> PostChange(JsonObject body);
  std::optional<std::string> APIRequest(const char* method, const JsonObject& body);

  const std::string token_;
  StopSignal cancelled_;
  mutable std::mutex mutex_;
  LockProxy proxy_;
  std::set<std::string> pending_request_ids_;
};
