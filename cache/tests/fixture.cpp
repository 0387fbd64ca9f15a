#include "cache/tests/fixture.h"

#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <filesystem>

#include "platform/disk.h"

namespace cache {
namespace {

constexpr long long kKernelReadSize = 128 * kKiB;

File::Result Read(ICacheObj& object, Range range, _READDATA request) {
  std::string bytes(range.length(), '?');
  request.buffer = bytes.data();
  request.offset = range.begin;
  request.length = range.length();
  const AERROR code = object.Read(&request);
  bytes.resize(request.done);
  return {code, std::move(bytes)};
}

// Whether that thread of this process is blocked.
bool IsAsleep(pid_t thread) {
  const std::string status = test::ReadFile("/proc/self/task/" + std::to_string(thread) + "/stat");
  return status.find(") S ") != std::string::npos;
}

}  // namespace

File::Result File::TryRead(Range range, std::shared_ptr<_FS_HANDLE> handle, long long budget_ms) {
  return Read(*object, range, {.handle = handle, .fetch = &source, .wait_budget_ms = budget_ms});
}

File::Result File::TryReadOffline(Range range) { return Read(*object, range, {}); }

AERROR File::Write(long long offset, const std::string& bytes) {
  _WRITEDATA request = {.buffer = bytes.data(), .offset = offset, .length = std::ssize(bytes)};
  const AERROR code = object->Write(&request);
  EXPECT_EQ(request.done, code == AERROR::SUCCESS ? request.length : 0);
  return code;
}

testing::AssertionResult File::Reads(Range range) {
  return Holds(TryRead(range), OnServer(range)) << " at " << range.begin;
}

testing::AssertionResult File::ReadsInOrder(Range range) {
  for (long long at = range.begin; at < range.end; at += kKernelReadSize) {
    if (auto result = Reads(range.Within({at, at + kKernelReadSize})); !result) return result;
  }
  return testing::AssertionSuccess();
}

std::string File::OnServer(Range range) const {
  return source.content()->substr(range.begin, range.length());
}

std::string File::CompletePath() {
  char path[PATH_MAX];
  return object->GetCompleteFilePath(path, sizeof path) ? path : "";
}

testing::AssertionResult Holds(const File::Result& result, const std::string& expected) {
  if (result.code != AERROR::SUCCESS) return testing::AssertionFailure() << GetAERRORA(result.code);
  if (result.bytes == expected) return testing::AssertionSuccess();
  return testing::AssertionFailure()
         << result.bytes.size() << " bytes for " << expected.size() << ", different from byte "
         << std::ranges::mismatch(result.bytes, expected).in2 - expected.begin();
}

void ManualQueue::Uninitialize() {
  while (IAsyncObj* job = Take()) job->Canceled(nullptr);
}

AERROR ManualQueue::Queue(IAsyncObj* job, void*, ASYNCQ_PRIORITY) {
  std::lock_guard lock(mutex_);
  jobs_.push_back(job);
  return AERROR::SUCCESS;
}

void ManualQueue::RunAll() {
  while (IAsyncObj* job = Take()) job->Process(nullptr);
}

size_t ManualQueue::size() {
  std::lock_guard lock(mutex_);
  return jobs_.size();
}

IAsyncObj* ManualQueue::Take() {
  std::lock_guard lock(mutex_);
  if (jobs_.empty()) return nullptr;
  IAsyncObj* job = jobs_.front();
  jobs_.pop_front();
  return job;
}

CacheTest::~CacheTest() {
  Unstick();
  ReleaseCache(folder_.path().c_str());
  Cache_UnbindDataAsyncQ();
  platform::SetFreeSpaceForTest(std::nullopt);
}

void CacheTest::Restart(long long limit) {
  EXPECT_EQ(ReleaseCache(folder_.path().c_str()), AERROR::SUCCESS);
  EXPECT_EQ(InitCache(folder_.path().c_str(), limit, &cache_), AERROR::SUCCESS);
  Cache_BindDataAsyncQ(&queue_);
}

void CacheTest::UseRealQueue() {
  IAsyncQ* queue = nullptr;
  InitAsyncQ(4, &queue, 2);
  EXPECT_TRUE(Cache_BindDataAsyncQ(queue));
  real_queue_ = ShareRefObject(queue);
}

File& CacheTest::Open(long long size, char mode) {
  File& file = files_.emplace_back(test::RandomBytes(size, files_.size() + 1));
  file.object = cache_->Open("file" + std::to_string(files_.size()), mode, size, &file.source);
  return file;
}

AERROR CacheTest::SetMode(File& file, char mode) {
  return cache_->SetCacheMode(file.object, mode, file.object->GetFileSize(), &file.source);
}

void CacheTest::Stick(File& file, Range range) {
  stuck_ = true;
  file.source.SetHook([this, range](Range asked, _FS_HANDLE&, IFetchCallback&) {
    if (asked.Overlaps(range)) stuck_.wait(true);
    return std::nullopt;
  });
}

std::future<File::Result> CacheTest::StartWaitingRead(File& file, Range range,
                                                      std::shared_ptr<_FS_HANDLE> handle) {
  const auto thread = std::make_shared<std::atomic<pid_t>>(0);
  auto result = std::async(std::launch::async, [=, &file] {
    *thread = gettid();
    return file.TryRead(range, handle);
  });
  // Asleep at several looks in a row: not just held up by a lock on its way in.
  int asleep = 0;
  EXPECT_TRUE(test::Eventually([&] {
    asleep = *thread && file.source.running() > 0 && IsAsleep(*thread) ? asleep + 1 : 0;
    return asleep == 5;
  }));
  return result;
}

long long CacheTest::BytesOnDisk() const {
  long long bytes = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder_.path())) {
    struct stat status;
    if (stat(entry.path().c_str(), &status) == 0) bytes += status.st_blocks * S_BLKSIZE;
  }
  return bytes;
}

}  // namespace cache
