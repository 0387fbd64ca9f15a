#pragma once

#include <curl/curl.h>

#include <cstddef>
#include <memory>

#include "common/host_interfaces.h"
#include "common/records.h"

// `length` bytes from `offset` of an upload source, as the body of one request: a whole file or
// one part of it. Used by one thread at a time.
class _UPLOADCTX {
 public:
  // `handle` may be null: then nobody can cancel.
  _UPLOADCTX(std::shared_ptr<_FS_HANDLE> handle, ICacheIO* source, long long offset,
             long long length);

  // Reads the next bytes and moves the handle's position along: their count, 0 at the end, or -1
  // when the handle was closed or the source failed or ended early.
  long long Read(char* buffer, size_t capacity);

  // Goes to `position`, counted from the body's first byte. False outside the body.
  bool Seek(long long position);

  const std::shared_ptr<_FS_HANDLE>& handle() const { return handle_; }
  long long start() const { return start_; }
  long long length() const { return length_; }
  long long left() const { return length_ - position_; }
  // Whether Read was called, so that the server has begun to store the file.
  bool begun() const { return begun_; }

 private:
  std::shared_ptr<_FS_HANDLE> handle_;
  ICacheIO* source_;
  long long start_;
  long long length_;
  long long position_ = 0;
  bool begun_ = false;
};

// libcurl read and seek functions over an _UPLOADCTX. What Read refuses ends the transfer with
// CURLE_ABORTED_BY_CALLBACK, so a server never sees a short body as a whole one.
size_t read_callback_cache_func(char* buffer, size_t size, size_t count, void* context);
int read_callback_cache_seek_func(void* context, curl_off_t offset, int origin);

// A body in memory, which the caller keeps alive, with its libcurl read and seek functions.
struct MemoryBody {
  const char* data = nullptr;
  long long position = 0;
  long long length = 0;
};
size_t read_callback_buf_func(char* buffer, size_t size, size_t count, void* body);
int read_callback_buf_seek_func(void* body, curl_off_t offset, int origin);
