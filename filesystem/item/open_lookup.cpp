#include "filesystem/item/open_lookup.h"

#include "common/protocol_call.h"
#include "filesystem/base/bindings.h"
#include "filesystem/base/interruptible_wait.h"

using Clock = std::chrono::steady_clock;

std::shared_ptr<OpenLookup> OpenLookup::Start(Question ask) {
  const auto lookup = std::make_shared<OpenLookup>(std::move(ask));
  lookup->queued_ = lookup;
  // A refusal has called Canceled, which is the answer then.
  static_cast<void>(QueueAsyncMeta(lookup.get(), nullptr, ASYNCQ_PRIORITY::kHigh));
  return lookup;
}

bool OpenLookup::IsRefusal(AERROR result) {
  return IsNotFound(result) || result == AERROR::ACCESS_DENIED;
}

void OpenLookup::Process(void*) {
  constexpr int kAttempts = 3;
  AERROR result = AERROR::PENDING;
  for (int attempt = 0; attempt < kAttempts && result == AERROR::PENDING; ++attempt)
    result = ask_();
  Finish(result == AERROR::PENDING ? AERROR::RETRY : result);  // Who asks again pauses before.
}

void OpenLookup::Canceled(void*) { Finish(AERROR::CANCEL); }

void OpenLookup::Finish(AERROR result) {
  const std::shared_ptr<OpenLookup> self = std::move(queued_);
  std::lock_guard lock(mutex_);
  result_ = result;
  answered_.notify_all();
}

std::optional<AERROR> OpenLookup::Await(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  const auto left =
      std::chrono::ceil<std::chrono::milliseconds>(started_ + patience - Clock::now());
  if (!result_ && left.count() > 0) {
    WaitInterruptibly(answered_, lock, left, [this] { return result_.has_value(); });
  }
  return result_;
}

AERROR OpenLookup::AwaitUnless(const std::function<bool()>& give_up) {
  constexpr std::chrono::milliseconds kGiveUpCheck{10};
  std::unique_lock lock(mutex_);
  while (!answered_.wait_for(lock, kGiveUpCheck, [this] { return result_.has_value(); })) {
    if (give_up() || IsWaitInterrupted()) return AERROR::CANCEL;
  }
  return *result_;
}

bool OpenLookup::IsPending(std::chrono::milliseconds patience) {
  std::lock_guard lock(mutex_);
  return !result_ && Clock::now() < started_ + patience;
}
