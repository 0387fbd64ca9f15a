#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "filesystem/dormant/realtime/realtime_buffer.h"
#include "filesystem/item/file_handles.h"

struct evbuffer;

// A stream of `total` bytes that is written and read strictly in order, and only once.
class EvCache : public IRealtimeBuffer {
 public:
  // `handle` is the upload's, and not null.
  EvCache(long long total, std::shared_ptr<_FS_HANDLE_EXT> handle);

  // Gives what is there as soon as there is anything; nothing at the end. FILE_READ_FAILED out of
  // order; FAILED once the handle is closed or the request's budget is spent.
  AERROR Read(_READDATA* request) override;
  // FILE_WRITE_FAILED out of order or beyond the end.
  AERROR Write(_WRITEDATA* request) override;
  bool AbortUpload() override;
  long long Unconsumed() override;
  bool IsAllWritten() override;

 protected:
  // Repeats `attempt` under the lock, after each write and from time to time, until it succeeds.
  AERROR WaitToRead(_READDATA& request, const std::function<bool()>& attempt);
  // Notes on the handle how far the data reaches, unless that is its end.
  void MarkRead(long long position);

  const long long total_;
  const std::shared_ptr<_FS_HANDLE_EXT> handle_;
  std::mutex mutex_;  // For all that follows, also in derived classes.
  std::condition_variable changed_;
  bool aborted_ = false;
  long long consumed_ = 0;
  long long written_ = 0;

 private:
  const std::unique_ptr<evbuffer, void (*)(evbuffer*)> queue_;
};
