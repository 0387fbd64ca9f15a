#pragma once

#include "filesystem/dormant/realtime/ev_cache.h"

// For an upload that reads the file twice, first for its hash: the bytes lie in `source`, and a
// read waits until they have been written there.
class FileCacheForHash final : public EvCache {
 public:
  FileCacheForHash(long long total, std::shared_ptr<ICacheIO> source,
                   std::shared_ptr<_FS_HANDLE_EXT> handle)
      : EvCache(total, std::move(handle)), source_(std::move(source)) {}

  // FAILED once the handle is closed or the request's budget is spent.
  AERROR Read(_READDATA* request) override;
  AERROR Write(_WRITEDATA* request) override;

 private:
  const std::shared_ptr<ICacheIO> source_;
};
