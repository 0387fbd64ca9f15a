// Small objects between a node and a connector's transfer. Each serves one call.
#pragma once

#include <memory>
#include <utility>

#include "cache/cache.h"

// The source of an upload: reads a cache object, which may be null.
class PreventTimeoutCacheIO final : public ICacheIO {
 public:
  explicit PreventTimeoutCacheIO(std::shared_ptr<ICacheObj> object) : object_(std::move(object)) {}

  AERROR Read(_READDATA* request) override;
  AERROR Write(_WRITEDATA* request) override;

 private:
  const std::shared_ptr<ICacheObj> object_;
};

// Receives a download into a buffer that stands for `capacity` bytes of the file from `base` on.
class FetchToBuffer final : public IFetchCallback {
 public:
  FetchToBuffer(char* buffer, long long base, long long capacity)
      : buffer_(buffer), base_(base), capacity_(capacity) {}

  // What lies beyond the buffer is dropped; a piece before it gives INVALID_PARAMETER.
  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override;
  long long GetTotalWritten() const { return total_written_; }

 private:
  char* const buffer_;
  const long long base_;
  const long long capacity_;
  long long total_written_ = 0;
};
