#include "common/http/upload_context.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

_UPLOADCTX::_UPLOADCTX(std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source, long long offset,
                       long long length)
    : handle_(std::move(handle)), source_(source), start_(offset), length_(length) {}

long long _UPLOADCTX::Read(char* buffer, size_t capacity) {
  begun_ = true;
  if (left() <= 0) return 0;
  if (handle_ && !handle_->IsOpened()) return -1;

  _READDATA request;
  request.buffer = buffer;
  request.offset = start_ + position_;
  request.length = std::min<long long>(capacity, left());
  request.handle = handle_;
  try {
    if (source_->Read(&request) != AERROR::SUCCESS) return -1;
  } catch (...) {  // nothing may unwind through libcurl
    return -1;
  }
  if (request.done <= 0 || request.done > request.length) return -1;

  position_ += request.done;
  if (handle_) handle_->position = start_ + position_;
  return request.done;
}

bool _UPLOADCTX::Seek(long long position) {
  if (position < 0 || position > length_) return false;
  position_ = position;
  return true;
}

size_t read_callback_cache_func(char* buffer, size_t size, size_t count, void* context) {
  const long long read = static_cast<_UPLOADCTX*>(context)->Read(buffer, size * count);
  return read < 0 ? CURL_READFUNC_ABORT : static_cast<size_t>(read);
}

int read_callback_cache_seek_func(void* context, curl_off_t offset, int origin) {
  // libcurl only ever seeks from the beginning.
  const bool done = origin == SEEK_SET && static_cast<_UPLOADCTX*>(context)->Seek(offset);
  return done ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
}

size_t read_callback_buf_func(char* buffer, size_t size, size_t count, void* body) {
  auto& memory = *static_cast<MemoryBody*>(body);
  const size_t taken = std::min<size_t>(size * count, memory.length - memory.position);
  if (taken > 0) std::memcpy(buffer, memory.data + memory.position, taken);
  memory.position += taken;
  return taken;
}

int read_callback_buf_seek_func(void* body, curl_off_t offset, int origin) {
  if (!body) return CURL_SEEKFUNC_FAIL;
  auto& memory = *static_cast<MemoryBody*>(body);
  long long position = memory.position;
  if (origin == SEEK_SET) position = offset;
  if (origin == SEEK_CUR) position += offset;
  if (origin == SEEK_END) position = memory.length + offset;
  memory.position = std::clamp(position, 0LL, memory.length);
  return CURL_SEEKFUNC_OK;
}
