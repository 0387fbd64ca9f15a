#include "cache/cache_object.h"

#include <chrono>
#include <cstring>

namespace cache {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

std::shared_ptr<Content> MakeContent(const std::shared_ptr<Resources>& resources, long long size,
                                     bool writable) {
  // Whoever holds the content last, the resources outlive it.
  struct Holder {
    std::shared_ptr<Resources> resources;
    Content content;

    Holder(const std::shared_ptr<Resources>& shared, long long size, bool writable)
        : resources(shared), content(shared->folder, shared->space, size, writable) {}
  };
  const auto holder = std::make_shared<Holder>(resources, size, writable);
  std::shared_ptr<Content> content(holder, &holder->content);
  resources->space.Add(content);
  return content;
}

template <class Request>
bool IsValid(const Request* request) {
  return request && (request->buffer || request->length == 0) && IsValidSize(request->offset) &&
         IsValidSize(request->length) && IsValidSize(request->offset + request->length);
}

// For who may get the bytes past the cache.
AERROR AsRead(AERROR failure) {
  return failure == AERROR::CACHE_WRITE_FAILED ? AERROR::FILE_READ_FAILED : failure;
}

}  // namespace

bool IsValidSize(long long size) { return kAnyFile.Contains(size); }

CacheObject::CacheObject(std::shared_ptr<Resources> resources, std::string index, long long size,
                         bool writable)
    : content_(MakeContent(resources, size, writable)),
      fetcher_(std::make_shared<Fetcher>(std::move(resources), content_)),
      index_(std::move(index)) {}

CacheObject::~CacheObject() { fetcher_->CancelAndWait(); }

AERROR CacheObject::Read(_READDATA* request) {
  if (!IsValid(request)) return AERROR::INVALID_PARAMETER;
  request->done = 0;
  if (request->fetch && IsValidSize(request->file_size)) {
    content_->FollowServerSize(request->file_size);
  }
  const Range range = {request->offset, request->offset + request->length};
  const Fetcher::Client client = {request->fetch, request->handle.get(),
                                  milliseconds(request->wait_budget_ms)};
  const Content::Pin pin(*content_, range);
  for (;;) {
    if (const AERROR failure = fetcher_->Obtain(range, client)) return AsRead(failure);
    const AERROR result = content_->Read(range, request->buffer, &request->done);
    if (result != AERROR::RETRY) return result;
  }
}

AERROR CacheObject::Write(_WRITEDATA* request) {
  if (!IsValid(request)) return AERROR::INVALID_PARAMETER;
  const AERROR result =
      content_->Write({request->offset, request->offset + request->length}, request->buffer);
  request->done = result == AERROR::SUCCESS ? request->length : 0;
  return result;
}

AERROR CacheObject::Truncate(long long size) {
  return IsValidSize(size) ? content_->Truncate(size) : AERROR::INVALID_PARAMETER;
}

AERROR CacheObject::FillEmptySectors(IFetch* fetch, std::shared_ptr<_FS_HANDLE> handle,
                                     long long limit_ms) {
  const Content::Pin pin(*content_, kAnyFile);
  const auto end = steady_clock::now() + milliseconds(limit_ms);
  const auto give_up = [&] { return limit_ms > 0 && steady_clock::now() >= end; };
  const AERROR result =
      fetcher_->ObtainAll(kAnyFile, {.source = fetch, .handle = handle.get(), .give_up = give_up});
  return result == AERROR::CANCEL ? AERROR::TIMEDOUT : AsRead(result);
}

AERROR CacheObject::FillUpTo(long long end, IFetch* fetch, const std::function<bool()>& give_up,
                             long long longest_silence_ms) {
  const Range range = kAnyFile.Within({0, end});
  const Content::Pin pin(*content_, range);
  return fetcher_->ObtainAll(
      range,
      {.source = fetch, .longest_silence = milliseconds(longest_silence_ms), .give_up = give_up});
}

std::string CacheObject::GetHashIndex() {
  std::lock_guard lock(index_mutex_);
  return index_;
}

void CacheObject::Close(bool remove) {
  // In this order, so that no fetch can start behind the cancelled ones.
  if (remove) {
    content_->Remove();
  } else {
    content_->Close();
  }
  fetcher_->CancelAndWait();
}

char CacheObject::GetMode() {
  if (content_->is_detached()) return kCacheDetached;
  return content_->is_writable() ? kCacheWrite : kCacheRead;
}

bool CacheObject::GetCompleteFilePath(char* buffer, unsigned long capacity) {
  const std::string path = content_->CompleteFilePath();
  if (path.empty() || !buffer || path.size() >= capacity) return false;
  std::memcpy(buffer, path.c_str(), path.size() + 1);
  return true;
}

void CacheObject::SetHashIndex(std::string index) {
  std::lock_guard lock(index_mutex_);
  index_ = std::move(index);
}

AERROR CacheObject::Reopen(char mode, long long size) {
  if (!content_->Reopen()) return AERROR::CACHE_NOT_OPENED;
  if (mode == kCacheWrite) return content_->MakeWritable(size);
  if (content_->is_writable() || content_->size() == size) return AERROR::SUCCESS;
  fetcher_->Cancel();
  return content_->StartOver(size);
}

AERROR CacheObject::SetMode(char mode, long long size) {
  if (mode == kCacheWrite) return content_->MakeWritable(size);
  if (mode == kCacheRead) {
    // A download from before the upload would bring the old content.
    if (content_->is_writable()) fetcher_->Cancel();
    return content_->MakeReadOnly(size);
  }
  content_->SetDetached(true);
  fetcher_->CancelAndWait();
  return AERROR::SUCCESS;
}

}  // namespace cache
