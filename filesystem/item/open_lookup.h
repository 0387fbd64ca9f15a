#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "common/aerror.h"
#include "common/async_obj.h"
#include "platform/clock.h"

// One question to the server about a file, on the meta queue, with all who wait for it: an open
// must not hand out a version that a colleague has replaced, nor a download mix two. Thread-safe.
class OpenLookup final : private IAsyncObj {
 public:
  // After this long without an answer, a program gets what is cached.
  static constexpr std::chrono::seconds kPatience{3};

  // Asks, and merges the answer into the node. After PENDING it is called again.
  using Question = std::function<AERROR()>;

  static std::shared_ptr<OpenLookup> Start(Question ask);
  explicit OpenLookup(Question ask) : ask_(std::move(ask)) {}

  // The server's result, once the node has taken the answer. Nothing when the wait is interrupted,
  // or when there is none `patience` after the start.
  std::optional<AERROR> Await(std::chrono::milliseconds patience);
  // The same without a limit; CANCEL when it is interrupted or `give_up` says so.
  AERROR AwaitUnless(const std::function<bool()>& give_up);
  bool IsPending(std::chrono::milliseconds patience);

  // Whether the result is the server's word that the file is gone, or not ours to read.
  static bool IsRefusal(AERROR result);

  platform::TimePoint asked() const { return asked_; }

 private:
  void Process(void* context) override;
  void Canceled(void* context) override;
  void Finish(AERROR result);

  const Question ask_;
  const platform::TimePoint asked_ = platform::Now();
  const std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
  std::shared_ptr<OpenLookup> queued_;  // Keeps it alive for the queue.

  std::mutex mutex_;
  std::condition_variable answered_;
  std::optional<AERROR> result_;
};
