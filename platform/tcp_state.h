// What the system knows of the way between this machine and the other end of a TCP connection.
// To whoever reads from it a cut line and a slow server look the same.
#pragma once

#include <chrono>

#include "platform/unique_fd.h"

namespace platform {

// Bytes that were written and that the other machine hasn't acknowledged yet.
long long UnacknowledgedBytes(int socket);
// Those of them that this machine has not sent yet.
long long UnsentBytes(int socket);

// Whether an open connection leads nowhere: this machine no longer has the address that it starts
// from, as after a change of network, or something was sent and the other machine has acknowledged
// nothing at all for `time`, or it has answered neither two keep-alive probes in turn nor what was
// sent again five times.
bool IsLineCut(int socket, std::chrono::milliseconds time);

// Whether this machine no longer has the address that an open connection starts from, and has a way
// to the other end from another one. Without any network the old address may still come back.
bool HasNewWay(int socket);

// Tells when this machine gets or loses a network address. Asking costs much less than IsLineCut.
class AddressChanges {
 public:
  AddressChanges();

  // Whether there has been one since the last call, or may have been.
  bool Happened();

 private:
  UniqueFd news_;
};

}  // namespace platform
