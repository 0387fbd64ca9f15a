#include "filesystem/base/interruptible_wait.h"

#include <condition_variable>
#include <memory>
#include <mutex>

#include "filesystem/base/bindings.h"
#include "filesystem/base/folder_request.h"
#include "platform/tsfuse.h"

namespace {

struct Outcome {
  std::mutex mutex;
  std::condition_variable known;
  std::optional<AERROR> result;
};

// Deletes itself when it has run or was dropped.
class CallJob final : public IAsyncObj {
 public:
  CallJob(std::function<AERROR()> call, std::shared_ptr<Outcome> outcome)
      : call_(std::move(call)), outcome_(std::move(outcome)) {}

  void Process(void*) override {
    AERROR result = AERROR::FAILED;
    try {
      result = call_();
    } catch (...) {  // Counts as a failure.
    }
    Finish(result);
  }
  void Canceled(void*) override { Finish(AERROR::ASYNCQ_STOPPED); }

 private:
  void Finish(AERROR result) {
    const std::shared_ptr<Outcome> outcome = outcome_;
    delete this;
    std::lock_guard lock(outcome->mutex);
    outcome->result = result;
    outcome->known.notify_one();
  }

  const std::function<AERROR()> call_;
  const std::shared_ptr<Outcome> outcome_;
};

}  // namespace

bool IsRequestInterrupted() {
  return platform::tsfuse::RequestInterrupted() || FolderRequest::IsGivenUp();
}

bool IsWaitInterrupted() { return FolderRequest::IsVain() || IsRequestInterrupted(); }

std::optional<AERROR> RunInterruptibly(std::function<AERROR()> call,
                                       std::chrono::milliseconds limit) {
  if (IsWaitInterrupted()) return {};
  const auto outcome = std::make_shared<Outcome>();
  // A refusal arrives as the outcome.
  QueueAsyncMeta(new CallJob(std::move(call), outcome), nullptr, ASYNCQ_PRIORITY::kHigh);
  std::unique_lock lock(outcome->mutex);
  WaitInterruptibly(outcome->known, lock, limit, [&] { return outcome->result.has_value(); });
  return outcome->result;
}
