#include "cache/download.h"

#include "common/log.h"

namespace cache {
namespace {

// Nearer and sooner than this, a second request would gain nothing.
constexpr long long kLeastFar = 256 * kKiB;
constexpr Seconds kLongestWaitBehind{1};

}  // namespace

Download::Download(IFetch& source, Range range, Content& content, LinkMeter& link,
                   std::function<void()> on_piece)
    : source_(source),
      range_(range),
      content_(content),
      link_(link),
      on_piece_(std::move(on_piece)),
      next_(range.begin),
      end_(range.end) {}

AERROR Download::Run() {
  if (IsCanceled()) return AERROR::READ_CANCELED;
  thread_ = std::this_thread::get_id();
  const Clock::time_point began = Clock::now();
  const AERROR result = CallSource();
  if (store_result_ == AERROR::CACHE_WRITE_FAILED) return store_result_;
  if (store_result_ != AERROR::SUCCESS) return AERROR::FILE_READ_FAILED;
  if (result != AERROR::SUCCESS && next_ < end_) return result;
  Measure(began);
  // The source vouches that the rest lies beyond the end of the server's copy.
  const Range rest = {next_, end_};
  if (!rest.empty() && Store(rest, nullptr) != AERROR::SUCCESS) return AERROR::FILE_READ_FAILED;
  return AERROR::SUCCESS;
}

Range Download::Outstanding() const { return IsCanceled() ? Range{} : Range{next_, end_}; }

bool Download::IsFarFrom(long long offset) const {
  const Range outstanding = Outstanding();
  const long long distance = offset - outstanding.begin;
  if (!outstanding.Contains(offset) || distance < kLeastFar) return false;
  const Seconds elapsed = Clock::now() - claimed_;
  // Cutting this one may cost its session, and a second one signs in.
  const Seconds longest_wait = std::max(kLongestWaitBehind, 3 * link_.latency());
  // Signing in and opening the file take their time, which tells nothing of the pace.
  if (elapsed < longest_wait) {
    const auto rate = link_.bytes_per_second();
    return rate && Seconds(static_cast<double>(distance) / *rate) > longest_wait;
  }
  // The next piece may be all but complete.
  const long long moved_at_most = outstanding.begin - range_.begin + kFetchPieceSize;
  return elapsed * distance / moved_at_most > longest_wait;
}

AERROR Download::FetchWrite(long long offset, const char* data, long length, long* written) {
  if (written) *written = 0;
  link_.NoteArrival();
  const Range piece = Range{offset, offset + length}.Within({next_, range_.end});
  if (!piece.empty() && store_result_ == AERROR::SUCCESS) {
    if (!first_piece_) first_piece_ = {Clock::now(), piece.end};
    store_result_ = data ? Store(piece, data + (piece.begin - offset)) : AERROR::INVALID_PARAMETER;
  }
  // Any other code would be shown to the user as a failure of the server, once for every read.
  if (store_result_ != AERROR::SUCCESS) return AERROR::READ_CANCELED;
  if (next_ >= end_ && next_ < range_.end) Cancel();  // The rest is another download's.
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
  link_.NoteWhole(next_ - range_.begin, Clock::now() - began);
}

}  // namespace cache
