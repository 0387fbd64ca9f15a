#pragma once

#include <functional>

#include "common/aerror.h"

// How long a server has answered nothing, for who waits.
enum class Silence {
  kNone,
  kShort,    // Nobody should send it anything now: it would do that whenever it is back.
  kTooLong,  // It is waited for no longer.
};

// While a program changes a folder, or looks for a name in it, the kernel lets nobody else do so.
// Those behind it get their turn when a silent server is back, and would go over what others have
// saved meanwhile. So while this lives, its thread counts as interrupted once it waits and the
// silence has become too long. What needs no wait is still done.
class FolderRequest {
 public:
  explicit FolderRequest(std::function<Silence()> listen);  // Called under any lock.
  FolderRequest(const FolderRequest&) = delete;
  FolderRequest& operator=(const FolderRequest&) = delete;
  ~FolderRequest();

  // Asked by each wait of this thread: whether to give it up now.
  static bool IsVain();
  static bool IsGivenUp();
  // What to tell the program: TIMEDOUT for a CANCEL that comes from this.
  static AERROR Explain(AERROR result);
  // The request waits in vain for another reason. Does nothing on other threads.
  static void GiveUp();
  // Before anything is changed on the server: waits while that is silent. False when the request
  // has ended over it. If it `has_waited`, somebody may have changed what was looked at before.
  // What has been sent can't be called back, so from then on its end is waited for. Always true on
  // other threads.
  [[nodiscard]] static bool BeginSending(bool* has_waited = nullptr);
};
