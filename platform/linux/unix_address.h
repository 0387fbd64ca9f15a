#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <string>

namespace platform {

// The address of a local socket, for `bind` and `connect`. A path that is too long is cut.
class UnixAddress {
 public:
  explicit UnixAddress(const std::string& path) {
    address_.sun_family = AF_UNIX;
    path.copy(address_.sun_path, sizeof address_.sun_path - 1);
  }

  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address_); }
  socklen_t size() const { return sizeof address_; }

 private:
  sockaddr_un address_{};
};

}  // namespace platform
