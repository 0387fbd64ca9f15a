// The channel between the mount service and the privileged helper that makes and removes the
// folders under /Volumes.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "platform/unique_fd.h"

namespace platform {

inline constexpr char kMountPointHelperName[] = "com.orvel.Tessara3.mountpoint";

enum class HelperOperation : char { kCreate = 'c', kRemove = 'r' };

// Asks the helper to act on the folder /Volumes/<name>: this user's own, which listens as
// "com.orvel.Tessara3.<uid>.mountpoint", or else the machine's. Returns its answer, 0 or an errno
// value. Returns nothing, with errno set, when the helper is absent, refuses this program or is
// silent. Any thread; each call has a connection of its own.
std::optional<int> CallMountPointHelper(
    HelperOperation operation, const std::string& name,
    std::chrono::milliseconds timeout = std::chrono::seconds(5));

struct HelperRequest {
  uid_t uid;  // the caller's, as the system tells it
  pid_t pid;
  HelperOperation operation;
  std::string name;
};
using HelperHandler = std::function<int(const HelperRequest&)>;

class HelperListener {
 public:
  // Takes the socket that the service manager has passed, or else the service name, replacing a
  // listener that had it. Nothing, with errno, on failure.
  static std::optional<HelperListener> Open(const std::string& service_name);

  // Serves for the life of the process. Only requests of processes that run the program file
  // `admitted_program` reach `handler`, each on a thread of its own.
  [[noreturn]] void Serve(const std::string& admitted_program, const HelperHandler& handler) const;

 private:
  explicit HelperListener(UniqueFd socket) : socket_(std::move(socket)) {}

  UniqueFd socket_;
};

}  // namespace platform
