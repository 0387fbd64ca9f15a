#include "ui/auth/login_ui_state.h"

namespace ui {
namespace {

LoginUiState withMessage(SignInKind kind, std::optional<QString> message) {
  LoginUiState state(kind);
  state.message = std::move(message);
  return state;
}

QString details(const LoginUiState& state) {
  switch (state.kind) {
    case SignInKind::BootPending:
      return QString(nameOf(state.stage)) +
             ", agentStatus: " + (state.agentStatus ? QString::number(*state.agentStatus) : "null");
    case SignInKind::ServiceUnavailable:
      return nameOf(state.bootFailure);
    case SignInKind::AwaitingTfa:
      return QString::number(state.remaining.count()) + "s";
    case SignInKind::AwaitingSocial:
      return nameOf(state.provider);
    case SignInKind::Failed:
      return nameOf(state.failure);
    default:
      return {};
  }
}

}  // namespace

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

const char* nameOf(AuthFailure failure) {
  constexpr const char* kNames[] = {"deviceIdUnavailable", "network",       "portTaken",
                                    "proxyAuth",           "loginRejected", "tfaResponseMalformed",
                                    "sessionMissing",      "agentRejected", "agentUnreachable",
                                    "socialFailed"};
  return kNames[static_cast<int>(failure)];
}

const char* nameOf(SocialProvider provider) {
  return provider == SocialProvider::apple ? "apple" : "google";
}

LoginUiState LoginUiState::bootPending(BootstrapStage stage, std::optional<int> agentStatus) {
  LoginUiState state(SignInKind::BootPending);
  state.stage = stage;
  state.agentStatus = agentStatus;
  return state;
}

LoginUiState LoginUiState::serviceUnavailable(BootstrapFailure failure) {
  LoginUiState state(SignInKind::ServiceUnavailable);
  state.bootFailure = failure;
  return state;
}

LoginUiState LoginUiState::awaitingTfa(std::chrono::seconds remaining, QString url) {
  LoginUiState state(SignInKind::AwaitingTfa);
  state.remaining = remaining;
  state.url = std::move(url);
  return state;
}

LoginUiState LoginUiState::awaitingSocial(SocialProvider provider, QString authorizeUrl) {
  LoginUiState state(SignInKind::AwaitingSocial);
  state.provider = provider;
  state.url = std::move(authorizeUrl);
  return state;
}

LoginUiState LoginUiState::anotherUserLoggedIn(std::optional<QString> message) {
  return withMessage(SignInKind::AnotherUserLoggedIn, std::move(message));
}

LoginUiState LoginUiState::unsupportedAccount(std::optional<QString> message) {
  return withMessage(SignInKind::UnsupportedAccount, std::move(message));
}

LoginUiState LoginUiState::failed(AuthFailure failure, std::optional<QString> message) {
  LoginUiState state = withMessage(SignInKind::Failed, std::move(message));
  state.failure = failure;
  return state;
}

QString LoginUiState::toString() const {
  return QString(nameOf(kind)) + "(" + details(*this) + ")";
}

}  // namespace ui
