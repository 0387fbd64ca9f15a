#include "cache/download.h"

#include "common/log.h"

namespace cache {

Download::Download(IFetch& source, Range range, Content& content, LinkMeter& link,
                   std::function<void()> on_piece)
    : source_(source),
      range_(range),
      content_(content),
      link_(link),
      on_piece_(std::move(on_piece)),
      next_(range.begin) {}

AERROR Download::Run() {
  if (IsCanceled()) return AERROR::READ_CANCELED;
  thread_ = std::this_thread::get_id();
  const Clock::time_point began = Clock::now();
  const AERROR result = CallSource();
  if (store_result_ != AERROR::SUCCESS) return AERROR::FILE_READ_FAILED;
  if (result != AERROR::SUCCESS) return result;
  Measure(began);
  // The source vouches that the rest lies beyond the end of the server's copy.
  const Range rest = {next_, range_.end};
  if (!rest.empty() && Store(rest, nullptr) != AERROR::SUCCESS) return AERROR::FILE_READ_FAILED;
  return AERROR::SUCCESS;
}

Range Download::Outstanding() const { return IsCanceled() ? Range{} : Range{next_, range_.end}; }

AERROR Download::FetchWrite(long long offset, const char* data, long length, long* written) {
  if (written) *written = 0;
  const Range piece = Range{offset, offset + length}.Within({next_, range_.end});
  if (!piece.empty() && store_result_ == AERROR::SUCCESS) {
    if (!first_piece_) first_piece_ = {Clock::now(), piece.end};
    store_result_ = data ? Store(piece, data + (piece.begin - offset)) : AERROR::INVALID_PARAMETER;
  }
  // Any other code would be shown to the user as a failure of the server, once for every read.
  if (store_result_ != AERROR::SUCCESS) return AERROR::READ_CANCELED;
  if (written) *written = length;
  return AERROR::SUCCESS;
}

AERROR Download::CallSource() {
  try {
    return source_.Fetch(range_.begin, range_.length(), handle_, this);
  } catch (AERROR thrown) {
    return thrown == AERROR::SUCCESS ? AERROR::FAILED : thrown;
  } catch (...) {
    return AERROR::FAILED;
  }
}

AERROR Download::Store(Range piece, const char* data) {
  if (piece.begin != next_) {
    TS_LOG(ERROR, kLogCache, "A download skipped from %lld to %lld", next_.load(), piece.begin);
    return AERROR::FILE_READ_FAILED;
  }
  if (const AERROR failure = content_.Fill(piece, data, *handle_)) return failure;
  next_ = piece.end;
  on_piece_();
  return AERROR::SUCCESS;
}

void Download::Measure(Clock::time_point began) const {
  if (!first_piece_) return;
  link_.NoteFirstPiece(first_piece_->time - began);
  link_.NoteRest(next_ - first_piece_->end, Clock::now() - first_piece_->time);
}

}  // namespace cache
