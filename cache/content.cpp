#include "cache/content.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <utility>

#include "common/log.h"

namespace cache {
namespace {

constexpr long long kChunkSize = kMiB;  // The unit of eviction.
constexpr long long kLongestRefetch = 256 * kKiB;

Range ChunkRange(long long chunk) { return {chunk * kChunkSize, (chunk + 1) * kChunkSize}; }

AERROR WriteResult(int error) {
  if (!error) return AERROR::SUCCESS;
  TS_LOG(ERROR, kLogCache, "Cannot write to the cache: %s", std::strerror(error));
  const bool full = error == ENOSPC || error == EDQUOT;
  return full ? AERROR::CACHE_WRITE_FAILED : AERROR::FILE_WRITE_FAILED;
}

}  // namespace

Content::Pin::Pin(Content& content, Range range) : content_(content), range_(range) {
  std::lock_guard lock(content_.mutex_);
  content_.pins_.push_back(range_);
}

Content::Pin::~Pin() {
  std::lock_guard lock(content_.mutex_);
  content_.pins_.erase(std::ranges::find(content_.pins_, range_));
}

Content::Content(Folder& folder, Space& space, long long size, bool writable)
    : space_(space), file_(folder), writable_(writable), size_(size) {}

Content::~Content() {
  space_.Remove(this);
  space_.Account(-stored_.total());
  // Unsent content is deleted only on request.
  if (!writable_) file_.Remove();
}

long long Content::size() const {
  std::lock_guard lock(mutex_);
  return size_;
}

long long Content::stored_bytes() const {
  std::lock_guard lock(mutex_);
  return stored_.total();
}

long long Content::missing_bytes() const {
  std::lock_guard lock(mutex_);
  return size_ - present_.total();
}

bool Content::is_open() const {
  std::lock_guard lock(mutex_);
  return state_ == State::kOpen;
}

bool Content::is_writable() const {
  std::lock_guard lock(mutex_);
  return writable_;
}

bool Content::is_detached() const {
  std::lock_guard lock(mutex_);
  return detached_;
}

Range Content::FirstMissing(Range within) const {
  std::lock_guard lock(mutex_);
  return present_.FirstGap(within.Within({0, size_}));
}

Range Content::WorthFetching(Range within) const {
  std::lock_guard lock(mutex_);
  within = within.Within({0, size_});
  Range range = present_.FirstGap(within);
  while (!range.empty()) {
    const Range next = present_.FirstGap({range.end, within.end});
    if (next.empty() || next.begin - range.end > kLongestRefetch) break;
    range.end = next.end;
  }
  return range;
}

AERROR Content::Read(Range range, char* buffer, long long* done) {
  std::unique_lock lock(mutex_);
  if (state_ != State::kOpen) return AERROR::CACHE_NOT_OPENED;
  range = range.Within({0, size_});
  if (range.empty()) return AERROR::SUCCESS;
  if (!present_.FirstGap(range).empty()) return AERROR::RETRY;
  Touch(range);
  const unsigned long long cuts = cuts_;
  lock.unlock();

  const int error = file_.Read(range, buffer);

  lock.lock();
  if (cuts != cuts_) return AERROR::RETRY;
  lock.unlock();
  if (error) {
    TS_LOG(ERROR, kLogCache, "Cannot read from the cache: %s", std::strerror(error));
    return AERROR::FILE_READ_FAILED;
  }
  *done = range.length();
  return AERROR::SUCCESS;
}

AERROR Content::Fill(Range range, const char* data, const _FS_HANDLE& download) {
  bool canceled = false;
  const int error = WithRoomFor(data ? range.length() : 0, [&] {
    canceled = state_ == State::kRemoved || !download.IsOpened();
    return canceled ? 0 : FillGaps(range, data);
  });
  return canceled ? AERROR::READ_CANCELED : WriteResult(error);
}

AERROR Content::Write(Range range, const char* data) {
  AERROR refusal = AERROR::SUCCESS;
  const int error = WithRoomFor(range.length(), [&] {
    refusal = CheckWritable();
    if (refusal != AERROR::SUCCESS || range.empty()) return 0;
    if (!stored_.FirstGap(range).empty() && !space_.MayGrow(range.length())) return ENOSPC;
    if (const int failure = WriteOrLeaveAlone(range, data)) return failure;
    std::lock_guard lock(mutex_);
    MarkLocal({std::min(range.begin, size_), range.end});
    MarkStored(range);
    size_ = std::max(size_, range.end);
    changed_ = true;
    return 0;
  });
  return refusal != AERROR::SUCCESS ? refusal : WriteResult(error);
}

AERROR Content::Truncate(long long size) {
  std::lock_guard change(change_mutex_);
  if (const AERROR refusal = CheckWritable()) return refusal;
  // Growing the file now, though reads don't need it, refuses a size that the disk can't hold.
  int error = size > size_ ? CutTail() : 0;
  if (!error && size > size_) error = file_.SetLength(size);
  if (error) return WriteResult(error);
  std::lock_guard lock(mutex_);
  MarkLocal({size_, size});
  changed_ = true;
  return Resize(size);
}

AERROR Content::MakeWritable(long long size) {
  std::lock_guard change(change_mutex_);
  std::lock_guard lock(mutex_);
  if (state_ == State::kRemoved) return AERROR::CACHE_NOT_OPENED;
  // Of several writers, one may come with a size that another has already left behind.
  if (writable_) size = std::max(size, size_);
  if (const int error = size > size_ ? CutTail() : 0) return WriteResult(error);
  MarkLocal({size_, size});
  changed_ |= size != size_;
  const AERROR result = Resize(size);
  if (result == AERROR::SUCCESS) writable_ = true;
  return result;
}

AERROR Content::MakeReadOnly(long long size) {
  std::lock_guard change(change_mutex_);
  std::lock_guard lock(mutex_);
  if (state_ == State::kRemoved) return AERROR::CACHE_NOT_OPENED;
  if (const AERROR failure = Resize(size)) return failure;
  local_ = {};
  changed_ = false;
  if (std::exchange(writable_, false)) space_.NoteRelief();
  return AERROR::SUCCESS;
}

std::string Content::CompleteFilePath() {
  std::lock_guard change(change_mutex_);
  if (CheckWritable() != AERROR::SUCCESS || present_.total() != size_) return {};
  return WriteResult(file_.SetLength(size_)) == AERROR::SUCCESS ? file_.Path() : std::string();
}

void Content::FollowServerSize(long long size) {
  if (size <= this->size()) return;
  std::lock_guard change(change_mutex_);
  std::lock_guard lock(mutex_);
  if (!writable_ && state_ == State::kOpen) size_ = std::max(size_, size);
}

AERROR Content::StartOver(long long size) {
  std::lock_guard change(change_mutex_);
  std::lock_guard lock(mutex_);
  if (writable_) return AERROR::SUCCESS;
  file_.Remove();
  if (const AERROR failure = Resize(0)) return failure;
  return Resize(size);
}

void Content::SetDetached(bool detached) {
  std::lock_guard change(change_mutex_);
  std::lock_guard lock(mutex_);
  detached_ = detached;
}

void Content::Close() {
  std::lock_guard change(change_mutex_);
  file_.Close();
  std::lock_guard lock(mutex_);
  if (state_ == State::kOpen) state_ = State::kClosed;
}

bool Content::Reopen() {
  if (is_open()) return true;
  std::lock_guard change(change_mutex_);
  std::lock_guard lock(mutex_);
  if (state_ == State::kClosed) state_ = State::kOpen;
  return state_ == State::kOpen;
}

void Content::Remove() {
  std::lock_guard change(change_mutex_);
  {
    std::lock_guard lock(mutex_);
    state_ = State::kRemoved;
    ++cuts_;
    Forget(kAnyFile);
  }
  file_.Remove();
  space_.NoteRelief();
}

std::vector<SpaceUser::Chunk> Content::EvictableChunks() {
  std::vector<Chunk> chunks;
  std::lock_guard lock(mutex_);
  if (!MayEvict()) return chunks;
  for (const auto& [number, time] : last_use_) {
    if (!local_.FirstGap(ChunkRange(number)).empty()) chunks.push_back({number, time});
  }
  return chunks;
}

long long Content::Evict(long long chunk) {
  const Range range = ChunkRange(chunk);
  std::lock_guard change(change_mutex_);
  const long long stored_before = stored_.total();
  const std::vector<Range> clean_parts = local_.Gaps(range);
  {
    std::lock_guard lock(mutex_);
    const auto overlaps = [&](Range pin) { return pin.Overlaps(range); };
    if (!MayEvict() || std::ranges::any_of(pins_, overlaps)) return 0;
    for (const Range part : clean_parts) Forget(part);
  }
  for (const Range part : clean_parts) {
    if (const int error = file_.Punch(part)) {
      TS_LOG(WARNING, kLogCache, "Cannot free cache space: %s", std::strerror(error));
    }
  }
  if (!writable_ && stored_.total() == 0) file_.Remove();
  return stored_before - stored_.total();
}

int Content::WithRoomFor(long long bytes, const std::function<int()>& change) {
  const Space::Reservation room(space_, bytes);
  for (;;) {
    std::unique_lock lock(change_mutex_);
    const int error = change();
    lock.unlock();
    const bool disk_full = error == ENOSPC || error == EDQUOT;
    if (!disk_full || !space_.EvictForFullDisk(bytes)) return error;
  }
}

int Content::FillGaps(Range range, const char* data) {
  for (const Range gap : present_.Gaps(range.Within({0, size_}))) {
    const int error = data ? file_.Write(gap, data + (gap.begin - range.begin)) : file_.Punch(gap);
    if (error) return error;
    std::lock_guard lock(mutex_);
    present_.Add(gap);
    if (data) MarkStored(gap);
  }
  return 0;
}

// What needs new space is written first: a full disk then leaves no half-overwritten bytes behind.
// Some disks need new space for those too. They must not pass for the server's, and the server
// still has what was there, unless the file has changed.
int Content::WriteOrLeaveAlone(Range range, const char* data) {
  if (const int error = CutTail()) return error;
  const long long old_length = file_.length();
  std::vector<Range> parts = stored_.Gaps(range);
  std::ranges::copy(stored_.Parts(range), std::back_inserter(parts));
  for (const Range part : parts) {
    const int error = file_.Write(part, data + (part.begin - range.begin));
    if (!error) continue;
    if (stored_.FirstGap(part).empty()) {
      std::lock_guard lock(mutex_);
      if (changed_ || detached_) {
        MarkLocal(part);
      } else {
        ++cuts_;
        Forget(range);
      }
    }
    int undo_error = file_.SetLength(old_length);
    for (const Range gap : stored_.Gaps(range)) {
      if (!undo_error) undo_error = file_.Punch(gap);
    }
    return undo_error ? undo_error : error;
  }
  return 0;
}

int Content::CutTail() { return file_.SetLength(std::min(file_.length(), size_)); }

AERROR Content::CheckWritable() const {
  if (state_ != State::kOpen) return AERROR::CACHE_NOT_OPENED;
  return writable_ ? AERROR::SUCCESS : AERROR::CACHE_INVALID_OPEN_MODE;
}

AERROR Content::Resize(long long size) {
  if (size < size_) {
    if (const int error = file_.SetLength(std::min(size, file_.length())))
      return WriteResult(error);
    ++cuts_;
    Forget({size, kAnyFile.end});
    space_.NoteRelief();
  }
  size_ = size;
  return AERROR::SUCCESS;
}

void Content::MarkLocal(Range range) {
  present_.Add(range);
  local_.Add(range);
}

void Content::MarkStored(Range range) {
  const long long before = stored_.total();
  stored_.Add(range);
  space_.Account(stored_.total() - before);
  const Time now = Time::clock::now();
  for (long long chunk = range.begin / kChunkSize; chunk * kChunkSize < range.end; ++chunk) {
    last_use_[chunk] = now;
  }
}

void Content::Forget(Range range) {
  const long long before = stored_.total();
  present_.Remove(range);
  local_.Remove(range);
  stored_.Remove(range);
  space_.Account(stored_.total() - before);
  auto chunk = last_use_.lower_bound(range.begin / kChunkSize);
  while (chunk != last_use_.end() && chunk->first * kChunkSize < range.end) {
    const Range whole = ChunkRange(chunk->first);
    chunk = stored_.FirstGap(whole) == whole ? last_use_.erase(chunk) : std::next(chunk);
  }
}

// Writable content that is complete stays so: an upload reads it without a fetch source, its path
// may have been handed out, and a cut upload may have destroyed the server's copy. Of a detached
// file the server may have nothing left.
bool Content::MayEvict() const { return !detached_ && !(writable_ && present_.total() == size_); }

void Content::Touch(Range range) {
  const Time now = Time::clock::now();
  for (auto chunk = last_use_.lower_bound(range.begin / kChunkSize);
       chunk != last_use_.end() && chunk->first * kChunkSize < range.end; ++chunk) {
    chunk->second = now;
  }
}

}  // namespace cache
