// Where signing in stands.
#pragma once

#include "common/control/agent_codes.h"
#include "ui/auth/sign_in_kind.h"
#include "ui/ipc/bootstrap.h"

namespace ui {

enum class AuthFailure {
  deviceIdUnavailable,
  network,
  portTaken,  // By another user of this machine.
  proxyAuth,
  loginRejected,
  tfaResponseMalformed,
  sessionMissing,
  agentRejected,
  agentUnreachable,
  socialFailed,
};
const char* nameOf(AuthFailure failure);

enum class SocialProvider { apple, google };
const char* nameOf(SocialProvider provider);

// A field that its kind doesn't have keeps its default.
struct LoginUiState {
  LoginUiState(SignInKind kind = SignInKind::BootPending) : kind(kind) {}
  static LoginUiState bootPending(BootstrapStage stage, std::optional<int> agentStatus);
  static LoginUiState serviceUnavailable(BootstrapFailure failure);
  static LoginUiState awaitingTfa(std::chrono::seconds remaining, QString url);
  static LoginUiState awaitingSocial(SocialProvider provider, QString authorizeUrl);
  static LoginUiState anotherUserLoggedIn(std::optional<QString> message);
  static LoginUiState unsupportedAccount(std::optional<QString> message);
  static LoginUiState failed(AuthFailure failure, std::optional<QString> message = std::nullopt);

  bool signedIn() const { return kind == SignInKind::Success; }
  // Whether the agent is at its network check, which can be cancelled. The start-up's texts are
  // bootStatusText(agentStatus).
  bool checkingNetwork() const {
    return kind == SignInKind::BootPending && agentStatus == AGENT_CHECK_NETWORK;
  }
  QString toString() const;  // Without address, message or token.
  bool operator==(const LoginUiState&) const = default;

  SignInKind kind;
  BootstrapStage stage = BootstrapStage::idle;
  std::optional<int> agentStatus;
  BootstrapFailure bootFailure = {};
  std::chrono::seconds remaining{0};
  SocialProvider provider = {};
  QString url;  // What the browser is to show during a wait.
  AuthFailure failure = {};
  std::optional<QString> message;  // The server's or the agent's own words.
};

}  // namespace ui
