#include "filesystem/dormant/realtime/file_cache_for_hash.h"

AERROR FileCacheForHash::Read(_READDATA* request) {
  if (!request) return AERROR::INVALID_PARAMETER;
  request->done = 0;
  if (request->offset == total_) return AERROR::SUCCESS;
  return WaitToRead(*request, [&] {
    if (source_->Read(request) != AERROR::SUCCESS) return false;
    MarkRead(request->offset + request->done);
    return true;
  });
}

AERROR FileCacheForHash::Write(_WRITEDATA* request) {
  if (!request) return AERROR::INVALID_PARAMETER;
  std::lock_guard lock(mutex_);
  if (source_->Write(request) != AERROR::SUCCESS) return AERROR::FILE_WRITE_FAILED;
  written_ += request->done;
  consumed_ += request->done;  // Nothing is held here.
  changed_.notify_all();
  return AERROR::SUCCESS;
}
