#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <deque>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "cache/cache.h"
#include "cache/tests/fake_source.h"
#include "tests/support/support.h"

namespace cache {

// A cache object with the server's file behind it.
struct File {
  struct Result {
    AERROR code;
    std::string bytes;
  };

  explicit File(std::string content) : source(std::move(content)) {}

  Result TryRead(Range range, std::shared_ptr<_FS_HANDLE> handle = {}, long long budget_ms = 0);
  Result TryReadOffline(Range range);  // Without a fetch source, as an upload reads.
  AERROR Write(long long offset, const std::string& bytes);

  // Whether the range reads as the server has it.
  [[nodiscard]] testing::AssertionResult Reads(Range range);
  [[nodiscard]] testing::AssertionResult ReadsInOrder(Range range);

  bool IsCached(Range range) { return TryReadOffline(range).code == AERROR::SUCCESS; }
  std::string OnServer(Range range) const;
  std::string CompletePath();  // Empty without one.

  FakeSource source;
  std::shared_ptr<ICacheObj> object;
};

// Compares without printing megabytes.
testing::AssertionResult Holds(const File::Result& result, const std::string& expected);

// A data queue whose jobs run when the test says so.
class ManualQueue final : public IAsyncQ {
 public:
  ~ManualQueue() { Uninitialize(); }

  void Release() override {}
  void Uninitialize() override;
  AERROR Queue(IAsyncObj* job, void* context, ASYNCQ_PRIORITY priority) override;

  void RunAll();
  size_t size();

 private:
  IAsyncObj* Take();

  std::mutex mutex_;
  std::deque<IAsyncObj*> jobs_;
};

class CacheTest : public testing::Test {
 protected:
  CacheTest() { Restart(1024 * kMiB); }
  ~CacheTest() override;

  void Restart(long long limit);
  void UseRealQueue();  // In place of queue_.

  File& Open(long long size, char mode = kCacheRead);
  AERROR SetMode(File& file, char mode);

  // Fetches that touch the range hang, deaf to their handle, until Unstick or the test's end.
  void Stick(File& file, Range range = kAnyFile);
  void Unstick() {
    stuck_ = false;
    stuck_.notify_all();
  }

  // A read on another thread; returns when it is waiting for a stuck fetch.
  std::future<File::Result> StartWaitingRead(File& file, Range range,
                                             std::shared_ptr<_FS_HANDLE> handle = {});

  long long BytesOnDisk() const;

  test::TempDir folder_;
  ICache_V2* cache_ = nullptr;
  ManualQueue queue_;

 private:
  std::shared_ptr<IAsyncQ> real_queue_;
  std::atomic<bool> stuck_ = false;
  std::deque<File> files_;
};

}  // namespace cache
