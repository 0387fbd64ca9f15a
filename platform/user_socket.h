// Local stream sockets between processes of one user, at paths where every user may make files.
// Both ends check whose process the other one is. Every descriptor is non-blocking and closed on
// exec; after a failure errno tells why.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "platform/unique_fd.h"

namespace platform {

// Longer paths give ENAMETOOLONG.
inline constexpr size_t kLongestSocketPath = 103;

// `timeout` matters only while the listener's queue is full (EAGAIN). Another user's listener gives
// EACCES, and then `stranger` is set, when it is given.
UniqueFd ConnectToOwnUser(const std::string& path, std::chrono::milliseconds timeout,
                          bool* stranger = nullptr);

// The file is open to this user only. EADDRINUSE when there is one already.
UniqueFd ListenForOwnUser(const std::string& path);

// The next waiting connection of this user; those of others are closed. Not valid without one.
UniqueFd AcceptOwnUser(int listener);

// Raises no SIGPIPE. ETIMEDOUT when the peer doesn't take it all in time.
[[nodiscard]] bool SendAll(int socket, std::string_view bytes, std::chrono::milliseconds timeout);

enum class Received { kBytes, kNothing, kEnd, kError };

// Appends to `bytes` what has arrived, after waiting for at most `timeout` for any.
Received Receive(int socket, std::string& bytes, std::chrono::milliseconds timeout = {});

}  // namespace platform
