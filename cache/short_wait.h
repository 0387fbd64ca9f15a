// Waking a sleeping thread takes about as long as a server on this machine takes to answer, and a
// small read would pay for it twice. So for waits known to be that short, threads stay awake.
#pragma once

#include <chrono>
#include <functional>
#include <mutex>

namespace cache {

inline constexpr std::chrono::microseconds kShortWait{300};

// Releases `lock` until `arrived` says so or kShortWait is over. Does nothing on a busy machine,
// where a thread that sleeps gets a processor back sooner than one that yields.
void WaitAwake(std::unique_lock<std::mutex>& lock, const std::function<bool()>& arrived);

}  // namespace cache
