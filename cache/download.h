#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "cache/cache.h"
#include "cache/content.h"
#include "cache/link_meter.h"

namespace cache {

// One request to a fetch source, stored piece by piece. It has a handle of its own: what it brings
// is for every reader, not only for the one that caused it.
class Download final : private IFetchCallback {
 public:
  // `on_piece` is called after each piece that was stored.
  Download(IFetch& source, Range range, Content& content, LinkMeter& link,
           std::function<void()> on_piece);

  AERROR Run();

  // These may be called on any thread. Nothing is stored after Cancel.
  void Cancel() { handle_->SetClose(); }
  bool IsCanceled() const { return !handle_->IsOpened(); }
  bool RunsOnThisThread() const { return thread_ == std::this_thread::get_id(); }
  Range Outstanding() const;  // What it is yet to bring.
  // Whether that byte is outstanding, and at the pace so far not to be expected soon.
  bool IsFarFrom(long long offset) const;
  // Gives up the rest of the range from there on.
  void EndAt(long long offset) { end_ = offset; }

 private:
  using Clock = std::chrono::steady_clock;

  AERROR FetchWrite(long long offset, const char* data, long length, long* written) override;
  AERROR CallSource();
  AERROR Store(Range piece, const char* data);
  void Measure(Clock::time_point began) const;

  IFetch& source_;
  const Range range_;
  Content& content_;
  LinkMeter& link_;
  const std::function<void()> on_piece_;
  const std::shared_ptr<_FS_HANDLE> handle_ = std::make_shared<_FS_HANDLE>();

  std::atomic<std::thread::id> thread_;
  std::atomic<long long> next_;
  std::atomic<long long> end_;
  const Clock::time_point claimed_ = Clock::now();
  AERROR store_result_ = AERROR::SUCCESS;

  struct Arrival {
    Clock::time_point time;
    long long end;
  };
  std::optional<Arrival> first_piece_;
};

}  // namespace cache
