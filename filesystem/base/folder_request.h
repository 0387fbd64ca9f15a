#pragma once

#include <functional>

#include "common/aerror.h"

// While a program changes a folder, or looks for a name in it, the kernel lets nobody else do so,
// though most of what they want may be known here. So while this lives, its thread counts as
// interrupted once it waits and `is_vain` says that the server is silent. What needs no wait is
// still done.
class FolderRequest {
 public:
  // `is_vain` is called under any lock, and a last time at the end.
  explicit FolderRequest(std::function<bool()> is_vain);
  FolderRequest(const FolderRequest&) = delete;
  FolderRequest& operator=(const FolderRequest&) = delete;
  ~FolderRequest();

  // Asked by each wait of this thread: whether to give it up now.
  static bool IsVain();
  static bool IsGivenUp();
  // What to tell the program: TIMEDOUT for a CANCEL that comes from this.
  static AERROR Explain(AERROR result);
  // Before anything is changed on the server: false when that is silent. What has been sent can't
  // be called back, so from then on its end is waited for. Always true on other threads.
  [[nodiscard]] static bool BeginSending();

 private:
  const std::function<bool()> is_vain_;
};
