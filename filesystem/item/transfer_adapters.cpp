#include "filesystem/item/transfer_adapters.h"

#include <algorithm>
#include <cstring>

#include "common/log.h"

AERROR PreventTimeoutCacheIO::Read(_READDATA* request) {
  if (!object_) return AERROR::ACCESS_VIOLATION;
  return object_->Read(request);
}

AERROR PreventTimeoutCacheIO::Write(_WRITEDATA* request) {
  return object_ ? object_->Write(request) : AERROR::ACCESS_VIOLATION;
}

AERROR FetchToBuffer::FetchWrite(long long offset, const char* data, long length, long* written) {
  const long long relative = offset - base_;
  if (relative < 0 || length < 0) {
    TS_LOG(
        ERROR, kLogFileSystem,
        "FetchToBuffer::FetchWrite - offset %lld precedes base %lld (length %ld); dropping chunk "
        "to avoid buffer underflow",
        offset, base_, length);
    return AERROR::INVALID_PARAMETER;
  }
  if (const long long fitting = std::min<long long>(length, capacity_ - relative); fitting > 0) {
    std::memcpy(buffer_ + relative, data, fitting);
    total_written_ = std::max(total_written_, relative + fitting);
  }
  if (written) *written = length;
  return AERROR::SUCCESS;
}
