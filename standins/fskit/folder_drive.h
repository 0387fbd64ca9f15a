#pragma once

#include <mutex>
#include <string>

#include "common/json_object.h"
#include "filesystem/engine/lock_table.h"
#include "service/fskit/tsfsctl_serving.h"

namespace tsfsext {

// A local folder as a drive: what may be done to its files, and its answers to the service. Paths
// are inside the drive and begin with "/". Any thread.
class FolderDrive {
 public:
  explicit FolderDrive(const JsonObject& config);

  const std::string& folder() const { return folder_; }
  bool read_only() const { return read_only_; }
  std::string OnDisk(const std::string& path) const;

  // 0, or the errno that refuses a change at or below `path`. This user's own lock allows changes
  // to the file, but not that it is moved or made anew.
  enum class OwnLock { kAllows, kRefuses };
  int CheckChange(const std::string& path, OwnLock own_lock) const;
  // Has the service release the lock of a file that is gone.
  void OnFileRemoved(const std::string& path);

  // The reply to one request of the control channel.
  JsonObject Answer(const JsonObject& request);
  std::string DrainEvents();

 private:
  AERROR Perform(const std::string& method, const JsonObject& request);
  AERROR ChangeLock(const std::string& method, const JsonObject& data);
  AERROR UpdateTokens(const std::string& protocol_info);
  JsonObject CurrentValues();
  bool Exists(const std::string& path) const;

  const std::string folder_;
  const std::string label_;
  const bool read_only_;
  LockTable locks_;

  std::mutex mutex_;  // Guards the rest.
  JsonObject tokens_ = JsonObject::GetEmptyObject();
  tsfsctl::EventRing events_;
  std::string scripted_events_;  // As they were last queued.
};

}  // namespace tsfsext
