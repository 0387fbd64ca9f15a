#include "common/http/download_context.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

// Whoever waits for the bytes must see that they are coming.
constexpr std::chrono::milliseconds kLongestStay{250};

}  // namespace

_RAWRITECTX::_RAWRITECTX(std::shared_ptr<_FS_HANDLE> handle, IFetchCallback* sink, long long offset,
                         long long length)
    : handle_(std::move(handle)),
      sink_(sink),
      start_(offset),
      length_(std::max(length, 0LL)),
      capacity_(length_ > 0 ? std::min<size_t>(length_, kFetchPieceSize) : kFetchPieceSize),
      piece_(std::make_unique_for_overwrite<char[]>(capacity_)) {}

void _RAWRITECTX::Restart() {
  filled_ = 0;
  delivered_ = 0;
  to_skip_ = 0;
  overrun_ = false;
  holds_back_ = false;
}

bool _RAWRITECTX::BeginAt(long long position) {
  if (position > start_) return false;
  to_skip_ = start_ - position;
  return true;
}

bool _RAWRITECTX::Write(const char* data, size_t size) {
  const size_t skipped = std::min<size_t>(size, to_skip_);
  to_skip_ -= skipped;
  data += skipped;
  size -= skipped;

  while (sink_error_ == AERROR::SUCCESS && (!handle_ || handle_->IsOpened())) {
    const size_t piece_size =
        length_ > 0 ? std::min<size_t>(capacity_, length_ - delivered_) : capacity_;
    if (size == 0) return true;
    if (piece_size == 0) {
      overrun_ = true;
      return true;
    }
    if (filled_ == 0) piece_begun_ = Clock::now();
    const size_t taken = std::min(size, piece_size - filled_);
    std::memcpy(piece_.get() + filled_, data, taken);
    filled_ += taken;
    data += taken;
    size -= taken;
    const bool is_due = size == 0 && !holds_back_ && Clock::now() - piece_begun_ >= kLongestStay;
    if (filled_ == piece_size || is_due) Flush();
  }
  return false;
}

AERROR _RAWRITECTX::Flush() {
  if (filled_ == 0 || sink_error_ != AERROR::SUCCESS) return sink_error_;
  try {
    sink_error_ = sink_->FetchWrite(start_ + delivered_, piece_.get(), filled_, nullptr);
  } catch (...) {  // nothing may unwind through libcurl
    sink_error_ = AERROR::FILE_READ_FAILED;
  }
  if (sink_error_ == AERROR::SUCCESS) delivered_ += filled_;
  filled_ = 0;
  return sink_error_;
}

size_t write_callback_cache_func(char* data, size_t size, size_t count, void* context) {
  return static_cast<_RAWRITECTX*>(context)->Write(data, size * count) ? size * count : 0;
}

AERROR FlushRest(_RAWRITECTX& context) { return context.Flush(); }

AERROR ReadResult(const _RAWRITECTX& context, AERROR result) {
  return context.sink_error() != AERROR::SUCCESS ? context.sink_error() : result;
}
