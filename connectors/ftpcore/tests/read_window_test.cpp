#include "connectors/ftpcore/read_window.h"

#include <gtest/gtest.h>

#include <tuple>

namespace _FTP {
namespace {

using namespace std::chrono_literals;

TEST(ReadWindow, FollowsWhatTheLineHolds) {
  constexpr long long kKiB = 1024;
  ReadWindow window;
  // Each with two round trips before the data.
  for (const auto& [size, opening, rest, expected] :
       {std::tuple{256 * kKiB, 20ms, 10ms, 2048 * kKiB},  // too short to tell
        {128 * kKiB, 200ms, 400ms, 2048 * kKiB},          // TCP's slow start
        {256 * kKiB, 120ms, 2560ms, 64 * kKiB},           // 100 KB/s
        {4 * kKiB, 120ms, 60ms, 64 * kKiB},
        {512 * kKiB, 20ms, 20ms, 768 * kKiB}}) {
    window.Learn(size, opening, rest);
    EXPECT_EQ(window.BufferFor(8192 * kKiB) * ReadWindow::kBuffersAhead, expected);
  }
}

}  // namespace
}  // namespace _FTP
