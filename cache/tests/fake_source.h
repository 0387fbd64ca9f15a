#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "cache/cache.h"
#include "common/range_set.h"

namespace cache {

// A file on a server, delivered as a connector does, that remembers what it was asked.
class FakeSource final : public IFetch {
 public:
  // Runs first in every fetch; a result ends the fetch with it.
  using Hook = std::function<std::optional<AERROR>(Range, _FS_HANDLE&, IFetchCallback&)>;

  explicit FakeSource(std::string content) { SetContent(std::move(content)); }

  AERROR Fetch(long long offset, long long length, std::shared_ptr<_FS_HANDLE> handle,
               IFetchCallback* sink) override {
    const Range range = {offset, offset + length};
    std::unique_lock lock(mutex_);
    requests_.push_back(range);
    const Hook hook = hook_;
    lock.unlock();

    ++running_;
    const std::optional<AERROR> early = hook ? hook(range, *handle, *sink) : std::nullopt;
    const AERROR result = early ? *early : Deliver(range, *sink);
    --running_;
    return handle->IsOpened() ? result : AERROR::INVALID_HANDLE;
  }

  std::string GetContext() override { return {}; }

  AERROR Deliver(Range range, IFetchCallback& sink) {
    const auto bytes = content();
    range = range.Within({0, std::ssize(*bytes)});
    for (long long at = range.begin; at < range.end; at += kFetchPieceSize) {
      const long length = std::min(kFetchPieceSize, range.end - at);
      if (const AERROR failure = sink.FetchWrite(at, bytes->data() + at, length, nullptr)) {
        return failure;
      }
    }
    return AERROR::SUCCESS;
  }

  void SetHook(Hook hook) {
    std::lock_guard lock(mutex_);
    hook_ = std::move(hook);
  }

  void SetDelay(std::chrono::microseconds delay) {
    SetHook([delay](Range, _FS_HANDLE&, IFetchCallback&) {
      std::this_thread::sleep_for(delay);
      return std::nullopt;
    });
  }

  void SetContent(std::string content) {
    std::lock_guard lock(mutex_);
    content_ = std::make_shared<const std::string>(std::move(content));
  }

  std::shared_ptr<const std::string> content() const {
    std::lock_guard lock(mutex_);
    return content_;
  }

  std::vector<Range> requests() const {
    std::lock_guard lock(mutex_);
    return requests_;
  }

  long long bytes_requested() const {
    long long bytes = 0;
    for (const Range range : requests()) bytes += range.length();
    return bytes;
  }

  int running() const { return running_; }

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<const std::string> content_;
  Hook hook_;
  std::vector<Range> requests_;
  std::atomic<int> running_ = 0;
};

}  // namespace cache
