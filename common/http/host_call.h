#pragma once

#include <optional>
#include <string>

#include "common/aerror.h"
#include "common/records.h"
#include "platform/clock.h"

// What the host allows the call that it has just made. MarkedCalls makes one before the connector's
// function runs, and requests and pauses on that thread go by it. Before a change the host has
// looked whose the file is, which holds for seconds. So until a request has changed something, none
// is repeated: the host looks again. What comes after must not end halfway, and is repeated here.
// When the function returns, this decides what the host is told, and ends.
class HostCall {
 public:
  struct Terms {
    const _FS_FILE_V2* file = nullptr;  // That the call changes.
    bool is_in_haste = false;           // Somebody waits for the call.
    bool has_looked = false;            // The host, just now, whose the file is.
  };

  // Within another call, as of a rename that is made as a move, its terms hold, too.
  explicit HostCall(const Terms& terms);
  HostCall(const HostCall&) = delete;
  HostCall& operator=(const HostCall&) = delete;
  ~HostCall();

  // This thread's. Where no host has called, one that allows all.
  static HostCall& Current();

  // A service that asks for a longer pause than the policy makes by itself then ends the request
  // with RETRY; and so end, unsent, all such calls until that time is over (see ServerLine).
  bool is_in_haste() const { return is_in_haste_; }
  void TakeTime() { is_in_haste_ = false; }  // For what must not end halfway.

  // Whether requests leave repeating to the host (see CURLImpl), be they only questions.
  bool has_look() const { return looked_at_.has_value(); }
  // Whether the change goes back to the host unsent: the look is old, or the request is late. Not
  // twice in a row for one file: what a server is always slow for would never be changed.
  bool GoesBack(bool is_late = false);
  // Something has been changed, or nothing will be for long: requests repeat themselves again.
  void EndLook() { looked_at_.reset(); }

  // For a look that the host doesn't tell of: the connector's own, just before a change, or one at
  // a new name, which the service itself doesn't check. While this lives, requests go by it.
  class FreshLook {
   public:
    explicit FreshLook(bool has_looked = true);
    FreshLook(const FreshLook&) = delete;
    FreshLook& operator=(const FreshLook&) = delete;
    ~FreshLook();

   private:
    HostCall& call_ = Current();
    const std::optional<platform::TimePoint> outer_ = call_.looked_at_;
  };

  // While `transfer` isn't null, no pause outlasts it: closing it ends them. Also those after a
  // request which must not itself be cut short, or which only asks.
  void EndPausesWith(const _FS_HANDLE* transfer) { transfer_ = transfer; }
  bool ArePausesOver() const { return transfer_ && !transfer_->IsOpened(); }

  // Whether the service had no time for the last request, to the end.
  void NoteBusy(bool is_busy) { was_busy_ = is_busy; }
  bool was_busy() const { return was_busy_.value_or(false); }

  // A connector has many words for a call that has failed as the service stayed busy; its host is
  // told RETRY.
  AERROR OrBusy(AERROR result) const;
  // Of a change: PENDING if it goes back.
  static AERROR OrGoneBack(AERROR result);

 private:
  HostCall() = default;

  HostCall* const outer_ = nullptr;
  std::optional<platform::TimePoint> looked_at_;
  bool is_in_haste_ = false;
  std::optional<bool> was_busy_;  // None before a request.
  const _FS_HANDLE* transfer_ = nullptr;
};
