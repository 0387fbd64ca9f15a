#include "filesystem/dormant/realtime/ev_cache.h"

#include <event2/buffer.h>

namespace {

// With less than this queued, the reader is about to catch up with the writer.
constexpr long long kLowWater = 2 << 20;

}  // namespace

EvCache::EvCache(long long total, std::shared_ptr<_FS_HANDLE_EXT> handle)
    : total_(total), handle_(std::move(handle)), queue_(evbuffer_new(), evbuffer_free) {
  if (!queue_) throw std::bad_alloc();
}

AERROR EvCache::Write(_WRITEDATA* request) {
  if (!request || !request->buffer || request->length < 0) return AERROR::INVALID_PARAMETER;
  std::lock_guard lock(mutex_);
  if (request->offset != written_ || request->length > total_ - written_ ||
      evbuffer_add(queue_.get(), request->buffer, request->length) != 0) {
    return AERROR::FILE_WRITE_FAILED;
  }
  request->done = request->length;
  written_ += request->length;
  changed_.notify_all();
  return AERROR::SUCCESS;
}

AERROR EvCache::Read(_READDATA* request) {
  if (!request || !request->buffer || request->length < 0) return AERROR::INVALID_PARAMETER;
  request->done = 0;
  {
    std::lock_guard lock(mutex_);
    // First: an upload that starts over must not take the used-up stream for an empty file.
    if (request->offset != consumed_) return AERROR::FILE_READ_FAILED;
    if (consumed_ == total_) return AERROR::SUCCESS;
  }
  int count = 0;
  const AERROR result = WaitToRead(*request, [&] {
    if (written_ == consumed_) return false;
    count = evbuffer_remove(queue_.get(), request->buffer, request->length);
    if (count <= 0) return true;
    consumed_ += count;
    request->done = count;
    if (written_ - consumed_ < kLowWater) MarkRead(written_);
    return true;
  });
  return result == AERROR::SUCCESS && count <= 0 ? AERROR::FILE_READ_FAILED : result;
}

AERROR EvCache::WaitToRead(_READDATA& request, const std::function<bool()>& attempt) {
  using std::chrono::steady_clock;
  const std::chrono::milliseconds budget(request.wait_budget_ms);
  const steady_clock::time_point start = steady_clock::now();
  std::unique_lock lock(mutex_);
  while (handle_->IsOpened() && (budget.count() <= 0 || steady_clock::now() - start < budget)) {
    if (attempt()) return AERROR::SUCCESS;
    changed_.wait_for(lock, kRealtimeCheck);  // Others close the handle without telling us.
  }
  return AERROR::FAILED;
}

void EvCache::MarkRead(long long position) {
  if (position < total_) handle_->upload_read_mark = position;
}

bool EvCache::AbortUpload() {
  std::lock_guard lock(mutex_);
  aborted_ = true;
  const bool was_open = handle_->IsOpened();
  handle_->SetClose();
  changed_.notify_all();
  return was_open;
}

long long EvCache::Unconsumed() {
  std::lock_guard lock(mutex_);
  return written_ - consumed_;
}

bool EvCache::IsAllWritten() {
  std::lock_guard lock(mutex_);
  return written_ == total_;
}
