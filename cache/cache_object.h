#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "cache/cache.h"
#include "cache/content.h"
#include "cache/fetcher.h"
#include "cache/resources.h"

namespace cache {

// One file of the cache: its content, and the fetcher that completes it.
class CacheObject final : public ICacheObj {
 public:
  CacheObject(std::shared_ptr<Resources> resources, std::string index, long long size,
              bool writable);
  ~CacheObject() override;

  AERROR Read(_READDATA* request) override;
  AERROR Write(_WRITEDATA* request) override;
  AERROR Truncate(long long size) override;
  AERROR FillEmptySectors(IFetch* fetch, std::shared_ptr<_FS_HANDLE> handle,
                          long long limit_ms) override;
  AERROR FillUpTo(long long end, IFetch* fetch, const std::function<bool()>& give_up,
                  long long longest_silence_ms) override;
  void FetchHead(IFetch* fetch) override { fetcher_->FetchHead(*fetch); }
  void EndReadAhead() override { fetcher_->EndReadAhead(); }
  std::string GetHashIndex() override;
  void Close(bool remove) override;
  long long GetFileSize() override { return content_->size(); }
  char GetMode() override;
  long long GetCachedBytes() override { return content_->stored_bytes(); }
  bool IsComplete() override { return content_->missing_bytes() == 0; }
  bool GetCompleteFilePath(char* buffer, unsigned long capacity) override;
  std::shared_ptr<const void> HoldFile() override { return content_->HoldFile(); }

  void SetHashIndex(std::string index);

  // For the next holder of the key. CACHE_NOT_OPENED once the object is removed.
  AERROR Reopen(char mode, long long size);

  AERROR SetMode(char mode, long long size);
  void Attach() { content_->SetDetached(false); }

 private:
  const std::shared_ptr<Content> content_;
  const std::shared_ptr<Fetcher> fetcher_;

  std::mutex index_mutex_;
  std::string index_;
};

bool IsValidSize(long long size);

}  // namespace cache
