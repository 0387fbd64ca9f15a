#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <optional>
#include <string>

#include "common/aerror.h"
#include "common/host_interfaces.h"
#include "common/records.h"

// One ranged download on its way into a sink. The bytes are handed on in order, in pieces of
// kFetchPieceSize or, on a slow line, what has come within 250 ms; and never one outside the range.
// Used by one thread at a time.
class _RAWRITECTX {
 public:
  // A `length` of 0 takes all that comes. `handle` may be null: then nobody can cancel.
  _RAWRITECTX(std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, long long offset,
              long long length);

  // Forgets what was received, for another attempt at the same range.
  void Restart();

  // Says that the coming bytes begin at `position` of the file instead of the range's start, as
  // they do when a server ignores the range. False when they begin too late to be of use.
  bool BeginAt(long long position);

  // For bytes of which only the end of the answer tells that they are the file's: they are handed
  // on in full pieces only. Until then the sink is told that they come.
  void HoldBack() { holds_back_ = true; }

  void TellVersion(long long size, const std::string& tag) { sink_->FetchVersion(size, tag); }

  // Takes the next bytes. False when the transfer must end: cancelled, or the sink failed.
  bool Write(const char* data, size_t size);

  // Hands on the partly filled piece: SUCCESS or the sink's first failure.
  AERROR Flush();

  const std::shared_ptr<_FS_HANDLE>& handle() const { return handle_; }
  long long start() const { return start_; }
  long long length() const { return length_; }
  long long delivered() const { return delivered_; }
  bool complete() const { return delivered_ + static_cast<long long>(filled_) >= length_; }
  bool overrun() const { return overrun_; }  // bytes came after the range was complete
  AERROR sink_error() const { return sink_error_; }

 private:
  using Clock = std::chrono::steady_clock;

  AERROR HandOn(size_t size);

  const std::shared_ptr<_FS_HANDLE> handle_;
  IFetchCallback* const sink_;
  const long long start_;
  const long long length_;
  const size_t capacity_;
  const std::unique_ptr<char[]> piece_;
  size_t filled_ = 0;
  long long delivered_ = 0;
  long long to_skip_ = 0;
  bool overrun_ = false;
  bool holds_back_ = false;
  std::optional<Clock::time_point> unseen_since_;  // What has come since the sink last heard.
  AERROR sink_error_ = AERROR::SUCCESS;
};

// libcurl write function over a _RAWRITECTX. A cancelled handle or a failing sink ends the
// transfer with CURLE_WRITE_ERROR; bytes beyond the range are dropped.
size_t write_callback_cache_func(char* data, size_t size, size_t count, void* context);

// To be called after a transfer that succeeded: hands on the rest. SUCCESS or the sink's code.
AERROR FlushRest(_RAWRITECTX& context);

// The last line of a connector's Read: the sink's code when it failed, else `result`. Without it a
// full disk would look like a cancelled read.
AERROR ReadResult(const _RAWRITECTX& context, AERROR result);
