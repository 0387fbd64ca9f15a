#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>

namespace _FTP {

// How many bytes of an SFTP download are asked for ahead. Too few leave the line idle; too many are
// wasted, because libssh2 asks past the end of a range and all of that must arrive before the file
// is closed. So the window follows what the line holds, as the last reads showed it, whichever
// session they used. Thread-safe.
class ReadWindow {
 public:
  // libssh2 asks for this many of libcurl's buffers at a time.
  static constexpr long long kBuffersAhead = 4;

  // A range that fits into one request is asked for with just that one.
  long BufferFor(long long length) const {
    const long long ahead = std::min(length, bytes_.load());
    return std::max(kSmallestBuffer, (ahead + kBuffersAhead - 1) / kBuffersAhead);
  }

  // After a read of `size` bytes, which took `opening` for its two round trips before the data and
  // `rest` from there on.
  void Learn(long long size, std::chrono::microseconds opening, std::chrono::microseconds rest) {
    if (rest.count() <= 0) return;
    // A multiple, so that a read which the window has held back makes it grow.
    constexpr double kHeadroom = 3;
    const double in_one_round_trip = static_cast<double>(size) * opening.count() / 2 / rest.count();
    const auto wanted =
        static_cast<long long>(std::clamp(kHeadroom * in_one_round_trip, kSmallest, kLargest));
    // TCP begins slowly, so a read of few round trips doesn't show all that the line holds.
    constexpr int kSlowStart = 10;
    if (wanted > bytes_ || rest > kSlowStart * opening / 2) bytes_ = wanted;
  }

 private:
  static constexpr long long kSmallestBuffer = 1024;  // that libcurl takes
  static constexpr double kSmallest = 64 * 1024;
  // Answers wait in memory while libssh2 decrypts, and that is its limit before the line is.
  static constexpr double kLargest = 4 * 1024 * 1024;

  std::atomic<long long> bytes_ = 2 * 1024 * 1024;
};

}  // namespace _FTP
