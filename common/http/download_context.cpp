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
  unseen_since_.reset();
}

bool _RAWRITECTX::BeginAt(long long position) {
  if (position > start_) return false;
  to_skip_ = start_ - position;
  return true;
}

bool _RAWRITECTX::Write(const char* data, size_t size) {
  if (!unseen_since_) unseen_since_ = Clock::now();
  const size_t skipped = std::min<size_t>(size, to_skip_);
  to_skip_ -= skipped;
  data += skipped;
  size -= skipped;

  while (sink_error_ == AERROR::SUCCESS && (!handle_ || handle_->IsOpened())) {
    const size_t piece_size =
        length_ > 0 ? std::min<size_t>(capacity_, length_ - delivered_) : capacity_;
    if (size == 0) {
      if (!unseen_since_ || Clock::now() - *unseen_since_ < kLongestStay) return true;
      HandOn(holds_back_ ? 0 : filled_);
      continue;
    }
    if (piece_size == 0) {
      overrun_ = true;
      return true;
    }
    const size_t taken = std::min(size, piece_size - filled_);
    std::memcpy(piece_.get() + filled_, data, taken);
    filled_ += taken;
    data += taken;
    size -= taken;
    if (filled_ == piece_size) Flush();
  }
  return false;
}

AERROR _RAWRITECTX::Flush() { return filled_ == 0 ? sink_error_ : HandOn(filled_); }

// All that the piece holds, or only the word that bytes come.
AERROR _RAWRITECTX::HandOn(size_t size) {
  if (sink_error_ != AERROR::SUCCESS) return sink_error_;
  unseen_since_.reset();
  try {
    sink_error_ = sink_->FetchWrite(start_ + delivered_, piece_.get(), size, nullptr);
  } catch (...) {  // nothing may unwind through libcurl
    sink_error_ = AERROR::FILE_READ_FAILED;
  }
  if (sink_error_ == AERROR::SUCCESS) delivered_ += size;
  filled_ -= size;
  return sink_error_;
}

size_t write_callback_cache_func(char* data, size_t size, size_t count, void* context) {
  return static_cast<_RAWRITECTX*>(context)->Write(data, size * count) ? size * count : 0;
}

AERROR FlushRest(_RAWRITECTX& context) { return context.Flush(); }

AERROR ReadResult(const _RAWRITECTX& context, AERROR result) {
  return context.sink_error() != AERROR::SUCCESS ? context.sink_error() : result;
}
