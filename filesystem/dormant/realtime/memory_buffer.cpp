#include "filesystem/dormant/realtime/memory_buffer.h"

#include <algorithm>

AERROR MemoryBuffer::Write(_WRITEDATA* request) {
  if (!request || !request->buffer || request->length < 0) return AERROR::INVALID_PARAMETER;
  std::lock_guard lock(mutex_);
  if (request->offset < consumed_ || request->length > total_ - request->offset) {
    return AERROR::FILE_WRITE_FAILED;
  }
  if (request->length > 0) insertInOrder(request->offset, request->buffer, request->length);
  request->done = request->length;
  changed_.notify_all();
  return AERROR::SUCCESS;
}

AERROR MemoryBuffer::Read(_READDATA* request) {
  if (!request || !request->buffer || request->length < 0) return AERROR::INVALID_PARAMETER;
  request->done = 0;
  std::unique_lock lock(mutex_);
  if (request->offset != consumed_) return AERROR::FILE_READ_FAILED;
  if (consumed_ == total_) return AERROR::SUCCESS;

  const long long length = std::min(request->length, total_ - consumed_);
  while (!aborted_ && !isDataAvailable(consumed_, length)) {
    if (changed_.wait_for(lock, wait_) == std::cv_status::timeout) return AERROR::TIMEDOUT;
  }
  if (aborted_) return AERROR::UPLOAD_CANCELED;

  SplitAt(consumed_ + length);
  while (request->done < length) {
    const std::string& chunk = chunks_.begin()->second;
    request->done += chunk.copy(request->buffer + request->done, chunk.size());
    chunks_.erase(chunks_.begin());
  }
  consumed_ += length;
  MarkRead(consumed_);
  return AERROR::SUCCESS;
}

void MemoryBuffer::insertInOrder(long long offset, const char* data, long long length) {
  SplitAt(offset);
  SplitAt(offset + length);
  auto old = chunks_.lower_bound(offset);
  for (; old != chunks_.end() && old->first < offset + length; old = chunks_.erase(old)) {
    written_ -= std::ssize(old->second);
  }
  chunks_.try_emplace(offset, data, length);
  written_ += length;
}

// `offset` is where the reader stands, so no chunk begins before it.
bool MemoryBuffer::isDataAvailable(long long offset, long long length) const {
  long long covered = offset;
  for (const auto& [start, chunk] : chunks_) {
    if (start != covered || covered >= offset + length) break;
    covered += std::ssize(chunk);
  }
  return covered >= offset + length;
}

// Afterwards no chunk reaches across that offset.
void MemoryBuffer::SplitAt(long long offset) {
  const auto next = chunks_.lower_bound(offset);
  if (next == chunks_.begin()) return;
  auto& [start, chunk] = *std::prev(next);
  if (start + std::ssize(chunk) <= offset) return;
  chunks_.emplace(offset, chunk.substr(offset - start));
  chunk.resize(offset - start);
}
