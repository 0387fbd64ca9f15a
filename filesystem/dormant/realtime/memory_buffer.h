#pragma once

#include <map>
#include <string>

#include "filesystem/dormant/realtime/ev_cache.h"

// The same stream for a program that writes its pieces in any order.
class MemoryBuffer final : public EvCache {
 public:
  MemoryBuffer(long long total, std::shared_ptr<_FS_HANDLE_EXT> handle,
               std::chrono::milliseconds wait)
      : EvCache(total, std::move(handle)), wait_(wait) {}

  // Gives the whole range, as far as the stream goes. TIMEDOUT when nothing is written for the time
  // of `wait`, UPLOAD_CANCELED after an abort, FILE_READ_FAILED out of order.
  AERROR Read(_READDATA* request) override;
  // Later bytes replace earlier ones. FILE_WRITE_FAILED for those that have been read already, and
  // beyond the end.
  AERROR Write(_WRITEDATA* request) override;

 private:
  void insertInOrder(long long offset, const char* data, long long length);
  bool isDataAvailable(long long offset, long long length) const;
  void SplitAt(long long offset);

  const std::chrono::milliseconds wait_;
  std::map<long long, std::string> chunks_;  // By offset. None is empty, and no two overlap.
};
