#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/aerror.h"
#include "common/records.h"
#include "platform/clock.h"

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

// While one that is `on` lives on this thread, a service that asks for a longer pause than the
// policy makes by itself ends the request with RETRY; and so end, unsent, all of this kind until
// that time is over (see ServerLine). One that isn't lifts that for what must not end halfway.
class NoLongPause {
 public:
  explicit NoLongPause(bool on) : outer_(std::exchange(is_on_, on)) {}
  NoLongPause(const NoLongPause&) = delete;
  NoLongPause& operator=(const NoLongPause&) = delete;
  ~NoLongPause() { is_on_ = outer_; }

  static bool IsOn() { return is_on_; }

 private:
  inline static thread_local bool is_on_ = false;
  const bool outer_;
};

// Whether the service had no time for this thread's last request, to the end. A connector has many
// words for a call that has failed over that; its host is told that it was busy (see MarkedCalls).
class StayedBusy {
 public:
  static void Note(bool is_busy) { is_busy_ = is_busy; }
  static bool Is() { return is_busy_; }

 private:
  inline static thread_local bool is_busy_ = false;
};

// While one that is `on` lives on this thread, its host has just looked whose the file is that a
// call deletes, moves or replaces. After some seconds that no longer holds. So until a request has
// changed something, all leave repeating to the caller (see CURLImpl), be they only questions: the
// host looks again. Nor is the change sent when they have taken so long.
class FreshLook {
 public:
  // `record` names the file whose change begins. Without it this is a part of the last change.
  explicit FreshLook(bool on, const _FS_FILE_V2* record = nullptr)
      : outer_(std::exchange(since_, on ? platform::Now() : since_)) {
    if (!record) return;
    if (std::exchange(file_, record->id) != record->id) had_gone_back_ = false;
    went_back_ = false;
  }
  FreshLook(const FreshLook&) = delete;
  FreshLook& operator=(const FreshLook&) = delete;
  ~FreshLook() {
    if (since_) since_ = outer_;
  }

  static bool Holds() { return since_.has_value(); }
  static bool IsOld() { return since_ && platform::Now() - *since_ >= std::chrono::seconds(3); }
  // Whether the change goes back to the host. Not twice in a row for one file: what a server is
  // always slow for would never be changed.
  static bool GoesBack(bool is_late) {
    return went_back_ = is_late && !went_back_ && !had_gone_back_;
  }
  // What the host is told of a call that has ended with `result`.
  static AERROR ForHost(AERROR result) {
    if (result == AERROR::PENDING) return result;  // A rename may be made as a move.
    had_gone_back_ = result == AERROR::RETRY && went_back_;
    return had_gone_back_ ? AERROR::PENDING : result;
  }
  // What comes after that must not end halfway.
  static void EndWithChange() { since_.reset(); }

 private:
  inline static thread_local std::optional<platform::TimePoint> since_;
  inline static thread_local std::string file_;
  inline static thread_local bool went_back_ = false, had_gone_back_ = false;
  const std::optional<platform::TimePoint> outer_;
};

// While one lives on this thread, no pause outlasts that transfer: closing its handle ends it. Also
// that after a request which must not itself be cut short, or which only asks.
class PausesOf {
 public:
  // `handle` may be null, and outlives this.
  explicit PausesOf(const _FS_HANDLE* handle) : outer_(std::exchange(handle_, handle)) {}
  PausesOf(const PausesOf&) = delete;
  PausesOf& operator=(const PausesOf&) = delete;
  ~PausesOf() { handle_ = outer_; }

  static bool AreOver() { return handle_ && !handle_->IsOpened(); }

 private:
  inline static thread_local const _FS_HANDLE* handle_ = nullptr;
  const _FS_HANDLE* const outer_;
};

// How long a pause of `seconds` between two tries really lasts. The environment variable
// TS_RETRY_SECOND_MS gives the milliseconds of one such second, so that tests need not sit through
// them; it reaches the plug-ins and the mount service too.
std::chrono::milliseconds RetryPause(std::chrono::seconds seconds);

// These wait until `end`, or for RetryPause(seconds). False as soon as `cancelled` answers true,
// or PausesOf does.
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
