// What the system tells about volumes: that they come and go, and that somebody is about to eject
// one. On Linux only our own eject tool says the latter.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "platform/unique_fd.h"

namespace platform {

// For one thread, and one such object a user.
class VolumeEvents {
 public:
  // Nothing when the system has no news to give.
  static std::optional<VolumeEvents> Open();

  // Returns when the mount table has changed, a request has come, or the time is over.
  void Wait(std::chrono::milliseconds timeout) const;
  // The mount point of the oldest request not taken yet. Never waits. Only this user's requests and
  // root's count.
  std::optional<std::string> NextUnmountRequest() const;

 private:
  VolumeEvents(UniqueFd table, UniqueFd requests)
      : table_(std::move(table)), requests_(std::move(requests)) {}

  UniqueFd table_;
  UniqueFd requests_;
};

// Tells the watcher of the volume's owner, if there is one. Call it before the unmount.
void AnnounceUnmount(const std::string& mount_point);

}  // namespace platform
