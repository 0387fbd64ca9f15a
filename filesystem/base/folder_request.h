#pragma once

#include <functional>

#include "common/aerror.h"

// While a program changes a folder, or looks for a name in it, the kernel lets nobody else do so.
// Those behind it get their turn when a silent server is back, and would go over what others have
// saved meanwhile. So while this lives, its thread counts as interrupted once it waits and
// `is_vain` says that the server is silent. What needs no wait is still done.
class FolderRequest {
 public:
  explicit FolderRequest(std::function<bool()> is_vain);  // Called under any lock.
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
  // Before anything is changed on the server: false when that is silent. What has been sent can't
  // be called back, so from then on its end is waited for. Always true on other threads.
  [[nodiscard]] static bool BeginSending();
};
