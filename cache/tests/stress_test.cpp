// Readers, writers, truncations, uploads, evictions and bad fetches at once, against a plain model.
#include <deque>
#include <random>
#include <shared_mutex>
#include <thread>

#include "cache/tests/fixture.h"

namespace cache {
namespace {

using namespace std::chrono_literals;

constexpr int kFiles = 5;
constexpr int kThreads = 12;
constexpr long long kLargestFile = 4 * kMiB;
constexpr long long kLimit = 6 * kMiB;
constexpr long long kLane = 256 * kKiB;
constexpr AERROR kInjected = AERROR::SOCK_TIMEOUT;

long long Below(long long bound) {
  thread_local std::mt19937_64 random(std::random_device{}());
  return static_cast<long long>(random() % bound);
}

// Reads and writes run side by side unless they meet in one lane; only what changes the size or
// the mode has the file to itself. Fetches and evictions run beside all of them.
class Model {
 public:
  Model(ICache_V2& cache, File& file) : cache_(cache), file_(file), bytes_(*file.source.content()) {
    file.source.SetHook([&file](Range range, auto&, auto& sink) -> std::optional<AERROR> {
      const long long luck = Below(12);
      if (luck < 3) std::this_thread::sleep_for(std::chrono::microseconds(Below(4000)));
      if (luck % 8 != 0) return std::nullopt;
      file.source.Deliver({range.begin, range.begin + Below(range.length())}, sink);
      return kInjected;
    });
  }

  void Step() {
    const long long choice = Below(100);
    if (choice < 60) return Read(1);
    if (choice < 75) return Read(12);
    if (choice < 90) return Overwrite();
    std::lock_guard lock(whole_);
    if (choice < 92) return Append();
    if (choice < 94) return Truncate();
    Upload();
  }

  void Upload() {
    if (file_.object->GetMode() != kCacheWrite) return;
    AERROR filled = kInjected;
    while (filled == kInjected) filled = file_.object->FillEmptySectors(&file_.source);
    ASSERT_EQ(filled, AERROR::SUCCESS);
    ASSERT_TRUE(Holds(file_.TryReadOffline({0, size() + 1}), bytes_));
    ASSERT_TRUE(test::ReadFile(file_.CompletePath()) == bytes_);
    file_.source.SetContent(bytes_);
    SetMode(kCacheRead);
  }

  int reads() const { return reads_; }

 private:
  long long size() const { return std::ssize(bytes_); }

  // From `offset` on, within its lane and the file.
  Range RangeAt(long long offset) const {
    const long long lane_end = (offset / kLane + 1) * kLane;
    return {offset, std::min({offset + 1 + Below(Below(2) ? 5000 : kLane), lane_end, size()})};
  }

  void SetMode(char mode) {
    ASSERT_EQ(cache_.SetCacheMode(file_.object, mode, size(), &file_.source), AERROR::SUCCESS);
  }

  void Read(int in_a_row) {
    const auto handle = std::make_shared<_FS_HANDLE>();
    for (long long offset = Below(kLargestFile); in_a_row > 0; --in_a_row) {
      std::shared_lock lock(whole_);
      if (offset >= size()) return;
      const Range range = RangeAt(offset);
      std::shared_lock lane(lanes_[offset / kLane]);
      const long long budget_ms = Below(10) == 0 ? 1 : 0;
      const File::Result result = file_.TryRead(range, handle, budget_ms);
      if (result.code == kInjected || (budget_ms && result.code == AERROR::TIMEDOUT)) return;
      ASSERT_TRUE(Holds(result, bytes_.substr(range.begin, range.length())));
      ++reads_;
      offset = range.end;
    }
  }

  void Overwrite() {
    std::shared_lock lock(whole_);
    if (bytes_.empty()) return;
    const Range range = RangeAt(Below(size()));
    std::lock_guard lane(lanes_[range.begin / kLane]);
    Write(range);
  }

  void Append() {
    const long long offset = size() + Below(2) * Below(kLane);
    const Range range = {offset, offset + 1 + Below(kLane)};
    if (range.end > kLargestFile) return;
    SetMode(kCacheWrite);
    bytes_.resize(range.end);
    Write(range);
  }

  void Write(Range range) {
    const std::string data = test::RandomBytes(range.length(), Below(1'000'000));
    SetMode(kCacheWrite);
    ASSERT_EQ(file_.Write(range.begin, data), AERROR::SUCCESS);
    data.copy(&bytes_[range.begin], data.size());
  }

  void Truncate() {
    SetMode(kCacheWrite);
    bytes_.resize(kLargestFile - Below(1 + Below(kLargestFile)));
    ASSERT_EQ(file_.object->Truncate(size()), AERROR::SUCCESS);
  }

  ICache_V2& cache_;
  File& file_;
  std::shared_mutex whole_;
  std::shared_mutex lanes_[kLargestFile / kLane];
  std::string bytes_;
  std::atomic<int> reads_ = 0;
};

void RunFor(std::chrono::milliseconds time, int threads, const std::function<void(int)>& step) {
  const auto end = std::chrono::steady_clock::now() + time;
  std::vector<std::jthread> workers;
  for (int number = 0; number < threads; ++number) {
    workers.emplace_back([&, number] {
      // Also a crowded machine gets some steps done.
      for (int steps = 0; steps < 100 || std::chrono::steady_clock::now() < end; ++steps) {
        if (testing::Test::HasFailure()) return;
        step(number);
      }
    });
  }
}

void Disturb(ICache_V2& cache, const std::shared_ptr<ICacheObj>& object) {
  const auto pause = [] { std::this_thread::sleep_for(std::chrono::microseconds(Below(1000))); };
  pause();
  ASSERT_EQ(cache.SetCacheMode(object, kCacheWrite, 2 * kMiB, nullptr), AERROR::SUCCESS);
  ASSERT_EQ(object->Truncate(Below(2 * kMiB)), AERROR::SUCCESS);
  pause();
  if (Below(2)) {
    ASSERT_EQ(cache.SetCacheMode(object, kCacheDetached, 0, nullptr), AERROR::SUCCESS);
  }
  object->Close(true);
  cache.Close(object);
}

using StressTest = CacheTest;

TEST_F(StressTest, EveryByteMatchesTheModel) {
  Restart(kLimit);
  UseRealQueue();
  std::deque<Model> models;
  for (int i = 0; i < kFiles; ++i) models.emplace_back(*cache_, Open(kLargestFile - Below(kMiB)));
  RunFor(3s, kThreads, [&](int) { models[Below(kFiles)].Step(); });
  for (Model& model : models) {
    model.Upload();
    EXPECT_GT(model.reads(), 0);
  }
  EXPECT_TRUE(test::Eventually([&] { return BytesOnDisk() <= kLimit + 256 * kKiB; }));
}

// Nothing orders these calls, so a read may see any size; but never a byte that the file never had.
TEST_F(StressTest, ReadsRaceWithTruncationClosingAndDetaching) {
  Restart(kMiB);
  UseRealQueue();
  File& file = Open(2 * kMiB);
  const auto open = [&] { return cache_->Open("key", kCacheRead, 2 * kMiB, &file.source); };
  RunFor(1s, 6, [&](int thread) {
    const std::shared_ptr<ICacheObj> object = open();
    if (thread == 0) return Disturb(*cache_, object);
    std::string bytes(1 + Below(kLane), '?');
    _READDATA request = {.buffer = bytes.data(),
                         .offset = Below(2 * kMiB),
                         .length = std::ssize(bytes),
                         .fetch = &file.source};
    const AERROR code = object->Read(&request);
    if (code == AERROR::CACHE_NOT_OPENED) return;
    bytes.resize(request.done);
    ASSERT_TRUE(
        Holds({code, bytes}, file.OnServer({request.offset, request.offset + request.done})));
  });
}

TEST_F(StressTest, AFileThatIsSavedOverAndOverIsReadEmptyOrWhole) {
  File& file = Open(0, kCacheWrite);
  const std::string text(64 * kKiB, 'x');
  RunFor(500ms, 4, [&](int thread) {
    if (thread == 0) {
      ASSERT_EQ(file.object->Truncate(0), AERROR::SUCCESS);
      ASSERT_EQ(file.Write(0, text), AERROR::SUCCESS);
    } else {
      const File::Result result = file.TryReadOffline({0, kLane});
      ASSERT_TRUE(Holds(result, result.bytes.empty() ? "" : text));
    }
  });
}

}  // namespace
}  // namespace cache
