// The loopback ports that tests give to their servers. Those above belong to the users' account
// servers, and from 32768 on the kernel gives them to outgoing connections.
#pragma once

namespace test {

inline constexpr int kFirstPort = 10000, kLastPort = 22999;

}  // namespace test
