#include "connectors/common/change_tracker.h"

#include "common/log.h"
#include "connectors/common/failure_pause.h"

namespace {

using Clock = std::chrono::steady_clock;

// Keeps a service that ends every long poll at once from being asked without a break.
constexpr std::chrono::seconds kShortestEmptyPoll{1};

// Nothing may leave a thread of ours, and a pass calls the host and reads texts from outside.
AERROR Guarded(const std::function<AERROR()>& work) {
  try {
    return work();
  } catch (...) {
    TS_LOG(ERROR, kLogProtocol, "Exception while following changes");
    return AERROR::FAILED;
  }
}

}  // namespace

void ChangeTracker::Poll(IFileChanges* sink) {
  Start(sink, [this] { PollLoop(); });
}

void ChangeTracker::LongPoll(IFileChanges* sink, Wait wait) {
  Start(sink, [this, wait = std::move(wait)] { LongPollLoop(wait); });
}

AERROR ChangeTracker::Detach() {
  sink_.Set(nullptr);
  return AERROR::FAILED;
}

void ChangeTracker::SetPolling(bool on) {
  const std::lock_guard lock(mutex_);
  polling_ = on;
  changed_.notify_all();
}

void ChangeTracker::Wake() {
  const std::lock_guard lock(mutex_);
  woken_ = true;
  changed_.notify_all();
}

AERROR ChangeTracker::RunPass(IFileChanges* sink) {
  if (sink_.IsSet()) sink = &sink_;
  if (!sink) return AERROR::FAILED;
  const std::lock_guard one_at_a_time(pass_mutex_);
  ChangeReport report(shown_, *sink);
  const AERROR result = Guarded([&] { return pass_(report); });
  // Also after a failure: the cursor has moved past what was reported.
  return Guarded([&] {
    report.Finish();
    return result;
  });
}

void ChangeTracker::Stop() {
  std::unique_lock lock(mutex_);
  stopped_ = true;
  changed_.notify_all();
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

void ChangeTracker::Start(IFileChanges* sink, std::function<void()> loop) {
  sink_.Set(sink);
  const std::lock_guard lock(mutex_);
  if (stopped_ || thread_.joinable()) return;
  thread_ = std::thread([loop = std::move(loop)] {
    TS_LOG(MESSAGE, kLogProtocol, "Changes loop started.");
    loop();
    TS_LOG(MESSAGE, kLogProtocol, "Changes loop done.");
  });
}

void ChangeTracker::PollLoop() {
  FailurePause pause;
  while (AwaitTurn()) {
    if (RunPass() == AERROR::SUCCESS) {
      pause.Reset();
    } else if (Pause(pause.Next())) {
      Wake();
    }
  }
}

void ChangeTracker::LongPollLoop(const Wait& wait) {
  FailurePause pause;
  bool pass_due = false;
  for (Clock::duration rest{}; Pause(rest);) {
    const Clock::time_point start = Clock::now();
    const AERROR result = pass_due ? RunPass() : Guarded(wait);
    const bool quiet = !pass_due && (result == AERROR::RETRY || result == AERROR::TIMEDOUT);
    if (result != AERROR::SUCCESS && !quiet) {
      rest = pause.Next();
      pass_due = true;  // changes still arrive while only the long poll is broken
      continue;
    }
    if (!pass_due) pause.Reset();
    rest = quiet ? start + RetryPause(kShortestEmptyPoll) - Clock::now() : Clock::duration();
    pass_due = !pass_due && result != AERROR::RETRY;
  }
}

// False when stopped.
bool ChangeTracker::AwaitTurn() {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, RetryPause(kPollInterval), [this] { return stopped_ || woken_; });
  changed_.wait(lock, [this] { return stopped_ || woken_ || polling_; });
  woken_ = false;
  return !stopped_;
}

// False when stopped.
bool ChangeTracker::Pause(std::chrono::nanoseconds time) {
  std::unique_lock lock(mutex_);
  return !changed_.wait_for(lock, time, [this] { return stopped_; });
}
