// The loopback ports that tests give to their servers. Those above belong to the users' account
// servers, and from 32768 on the kernel gives them to outgoing connections.
#pragma once

namespace test {

inline constexpr int kFirstPort = 15000, kLastPort = 22999;
// Apart, as some of the programs in tests/servers/ run as a user of their own: he would be
// distrusted at a port that a test's own server has had.
inline constexpr int kFirstProgramPort = 10000, kLastProgramPort = kFirstPort - 1;

}  // namespace test
