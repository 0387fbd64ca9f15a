// TCP on 127.0.0.1 between processes of one machine, and who is at the other end.
// Every descriptor made here is non-blocking and closed on exec.
#pragma once

#include <sys/socket.h>
#include <sys/types.h>

#include <memory>
#include <optional>
#include <string>

#include "platform/unique_fd.h"

namespace platform {

// Not valid when the port is taken; errno tells why.
UniqueFd ListenOnLoopback(int port);

// The next waiting connection; not valid when there is none.
UniqueFd AcceptConnection(int listener);

// The user who owns the other end of an accepted connection, also of one to ::1. Nothing when that
// end has already been closed: the system no longer knows whose it was.
std::optional<uid_t> PeerUid(int connection);

// The user whose socket would take a connection to the port. Nothing when nobody listens.
std::optional<uid_t> ListenerUid(int port);
std::optional<uid_t> Ip6ListenerUid(int port);  // On ::1.
std::optional<uid_t> ListenerUid(const sockaddr& address);

// Whether it is one of this machine's: any of its users can listen there.
bool IsOwnAddress(const sockaddr& address);

// Whether that user, and nobody else, would take a connection to the port of "localhost", which has
// two addresses.
bool IsOnlyListener(uid_t user, int port);

// A place for a local socket that only this process can reach. Have a listener bound to `path()`,
// then call `Seal()`: it takes the name off the disk, so that a crash leaves nothing behind and a
// cleaner of temporary files can't cut the connection.
class PrivateSocket {
 public:
  // Null when no temporary folder can be made.
  static std::unique_ptr<PrivateSocket> Create();
  ~PrivateSocket();

  std::string path() const { return folder_ + "/socket"; }
  bool Seal();
  // After `Seal()`, from any thread. Not valid on failure.
  UniqueFd Connect() const;

 private:
  explicit PrivateSocket(std::string folder) : folder_(std::move(folder)) {}
  void RemoveName() const;

  const std::string folder_;
  UniqueFd socket_file_;
};

}  // namespace platform
