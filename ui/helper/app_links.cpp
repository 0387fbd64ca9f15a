#include "ui/helper/app_links.h"

namespace ui {

const char* nameOf(SignInKind kind) {
  constexpr const char* kNames[] = {"BootPending",
                                    "ServiceUnavailable",
                                    "Ready",
                                    "Resuming",
                                    "Submitting",
                                    "AwaitingTfa",
                                    "AwaitingSocial",
                                    "TfaExpired",
                                    "AnotherUserLoggedIn",
                                    "UnsupportedAccount",
                                    "AccountActionRequired",
                                    "Failed",
                                    "Success"};
  return kNames[static_cast<int>(kind)];
}

}  // namespace ui
