// Receives a download and ends it at the first piece that differs from an upload's source.
#pragma once

#include <cstring>
#include <memory>
#include <string>
#include <utility>

#include "common/host_interfaces.h"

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
