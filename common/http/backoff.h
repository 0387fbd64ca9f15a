#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <initializer_list>
#include <utility>
#include <vector>

#include "common/aerror.h"

// Which statuses make a request wait and go out again, and how often. One object serves one call.
class ExponentialBackoff {
 public:
  // Retries 429 four times.
  ExponentialBackoff();
  // `attempts` is kept between 4 and 16.
  explicit ExponentialBackoff(std::initializer_list<int> codes, int attempts = 4);

  bool IsBackoffCode(int status) const;
  bool IsAvaliable() const { return GetLeft() > 0; }
  int GetLeft() const { return attempts_ - used_; }

  // How long the next wait lasts, and how much of what a service asks for is granted.
  std::chrono::seconds NextPause() const { return std::chrono::seconds(1 << used_); }
  std::chrono::seconds Granted(std::chrono::seconds told) const {
    return std::min(told, longest_told_);
  }

  // Once `hurried` answers true, nothing is waited for any more: Backoff answers FAILED.
  void GiveUpWhen(std::function<bool()> hurried) { hurried_ = std::move(hurried); }

  // Uses an attempt, waits 1, 2, 4, ... seconds and answers RETRY; FAILED when none is left. `told`
  // is the wait that the service asks for, which only some policies grant. Where `caller_repeats`
  // the request, that is all: the caller pauses, too. Being cancelled only cuts the wait short.
  AERROR Backoff(const std::function<bool()>& cancelled = {}, std::chrono::seconds told = {},
                 bool caller_repeats = false);

 protected:
  std::vector<int> codes_;
  int attempts_;
  int used_ = 0;
  std::chrono::seconds longest_told_{0};

 private:
  std::function<bool()> hurried_ = [] { return false; };
};

// The policy that retries the given statuses four times: BackoffOn<429, 503>.
template <int... Codes>
struct BackoffOn : ExponentialBackoff {
  BackoffOn() : ExponentialBackoff({Codes...}) {}
};

struct NoBackoff : ExponentialBackoff {
  NoBackoff() {
    codes_.clear();
    attempts_ = 0;
  }
};

// How long a pause of `seconds` between two tries really lasts. The environment variable
// TS_RETRY_SECOND_MS gives the milliseconds of one such second, so that tests need not sit through
// them; it reaches the plug-ins and the mount service too.
std::chrono::milliseconds RetryPause(std::chrono::seconds seconds);

// These wait until `end`, or for RetryPause(seconds). False as soon as `cancelled` answers true, or
// the upload is closed that the host's call sends (see HostCall::EndPausesWith).
bool WaitUntil(std::chrono::steady_clock::time_point end, const std::function<bool()>& cancelled);
bool WaitBeforeRetry(std::chrono::seconds seconds, const std::function<bool()>& cancelled = {});

// The pauses between the attempts at a change for which a service is too busy (AERROR::RETRY).
class BusyPauses {
 public:
  // False when there have been enough, or as soon as `cancelled` answers true.
  bool Wait(const std::function<bool()>& cancelled = {});

 private:
  std::chrono::seconds next_{1};
};
