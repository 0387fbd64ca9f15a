// Whether the server has the very content that is here.
#pragma once

#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include "common/host_interfaces.h"
#include "common/protocol_call.h"

// Receives a download and ends it at the first piece that differs from an upload's source.
class ContentComparison final : public IFetchCallback {
 public:
  ContentComparison(ICacheIO& ours, std::shared_ptr<_FS_HANDLE> handle, long long size)
      : ours_(ours), handle_(std::move(handle)), size_(size) {}

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override {
    buffer_.resize(length);
    _READDATA read = {.buffer = buffer_.data(), .offset = offset, .length = length};
    read.handle = handle_;
    read.file_size = size_;
    if (const AERROR result = ours_.Read(&read)) return result;
    differs_ = read.done != length || memcmp(buffer_.data(), data, length) != 0;
    if (differs_) return AERROR::CANCEL;
    if (written) *written = length;
    return AERROR::SUCCESS;
  }

  // Otherwise a download that has failed says nothing about the content.
  bool differs() const { return differs_; }

 private:
  ICacheIO& ours_;
  const std::shared_ptr<_FS_HANDLE> handle_;
  const long long size_;
  std::string buffer_;
  bool differs_ = false;
};

// Compares the server's file from `begin` to its end, which is at `size`. ALREADY_EXISTS when it
// differs, FILE_READ_FAILED when the server doesn't give it.
inline AERROR CompareContent(IProtocol_V2& protocol, const std::string& id, long long begin,
                             long long size, ICacheIO& ours,
                             const std::shared_ptr<_FS_HANDLE>& handle) {
  if (size == begin) return AERROR::SUCCESS;
  ContentComparison comparison(ours, handle, size);
  const AERROR result = CallProtocol(protocol, nullptr, [&](char** msg) {
    return protocol.Read(id.c_str(), begin, size - begin, handle, &comparison, msg);
  });
  if (comparison.differs()) return AERROR::ALREADY_EXISTS;
  return result == AERROR::SUCCESS ? result : AERROR::FILE_READ_FAILED;
}
