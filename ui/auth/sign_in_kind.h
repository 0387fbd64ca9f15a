#pragma once

namespace ui {

// The sign-in state, without its details.
enum class SignInKind {
  BootPending,
  ServiceUnavailable,
  Ready,
  Resuming,
  Submitting,
  AwaitingTfa,
  AwaitingSocial,
  TfaExpired,
  AnotherUserLoggedIn,
  UnsupportedAccount,
  AccountActionRequired,
  Failed,
  Success,
};
const char* nameOf(SignInKind kind);

}  // namespace ui
