// Waits that let go when the program whose request this thread serves is being ended.
//
// The kernel can't free such a program before it has our answer. After an interrupted wait, fail
// with any error: the program is told EINTR. On other threads nothing is ever interrupted.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <optional>

#include "common/aerror.h"

enum class WaitResult { kDone, kTimedOut, kInterrupted };

inline constexpr std::chrono::milliseconds kNoTimeLimit = std::chrono::hours(24 * 365);

// True as well when the volume is being forced off, so that no request holds the unmount up, and
// when its FolderRequest has been given up.
bool IsRequestInterrupted();
// The same while it waits, which may give that up.
bool IsWaitInterrupted();

// Like condition.wait_for(lock, limit, done).
template <class Condition, class Lock, class Predicate>
WaitResult WaitInterruptibly(Condition& condition, Lock& lock, std::chrono::milliseconds limit,
                             Predicate done) {
  constexpr std::chrono::milliseconds kInterruptCheck{50};
  const auto deadline = std::chrono::steady_clock::now() + limit;
  for (;;) {
    const auto next = std::min(deadline, std::chrono::steady_clock::now() + kInterruptCheck);
    if (condition.wait_until(lock, next, done)) return WaitResult::kDone;
    if (next == deadline) return WaitResult::kTimedOut;
    if (IsWaitInterrupted()) return WaitResult::kInterrupted;
  }
}

// Runs `call`, a call to the server, on the meta queue and waits for its result. Nothing comes back
// when the wait was interrupted or took longer than `limit`; the call then goes on alone, so it
// must own all that it touches, and must not change anything on the server. Don't call it from a
// job of the meta queue with kNoTimeLimit.
std::optional<AERROR> RunInterruptibly(std::function<AERROR()> call,
                                       std::chrono::milliseconds limit = kNoTimeLimit);
