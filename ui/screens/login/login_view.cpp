#include "ui/screens/login/login_view.h"

#include "ui/ipc/boot_message.h"
#include "ui/l10n/app_localizations.h"
#include "ui/shell/tone.h"

namespace ui {
namespace {

using Kind = SignInKind;

QString failureText(AuthFailure failure, const AppLocalizations& texts, const QString& product) {
  switch (failure) {
    case AuthFailure::deviceIdUnavailable:
      return texts.loginErrorDeviceId(product);
    case AuthFailure::network:
      return texts.loginErrorNetwork();
    case AuthFailure::portTaken:
      return texts.loginErrorPortTaken();
    case AuthFailure::proxyAuth:
      return texts.proxyAuthReenterPassword();
    case AuthFailure::loginRejected:
      return texts.loginErrorRejected();
    case AuthFailure::tfaResponseMalformed:
      return texts.loginErrorTfaMalformed();
    case AuthFailure::sessionMissing:
      return texts.loginErrorSessionMissing();
    case AuthFailure::agentRejected:
      return texts.loginErrorAgentRejected(product);
    case AuthFailure::agentUnreachable:
      return texts.loginErrorAgentUnreachable(product);
    case AuthFailure::socialFailed:
      return texts.loginErrorSocial();
  }
  return {};
}

StatusLineData statusLineFor(const LoginUiState& state, const AppLocalizations& texts,
                             const QString& product) {
  const auto problem = [&](const QString& text, const char* tone) {
    const bool repeats = state.kind == Kind::Failed && state.failure == AuthFailure::proxyAuth;
    return StatusLineData{.text = text,
                          .tone = tone,
                          .tooltip = state.message.value_or(repeats ? text : ""),
                          .reason = state.kind == Kind::Failed ? state.message.value_or("") : ""};
  };
  const auto busy = [&](const QString& text) {
    return StatusLineData{
        .text = text, .tone = tone::kMuted, .busy = true, .cancellable = state.checkingNetwork()};
  };
  switch (state.kind) {
    case Kind::Failed:
      return problem(failureText(state.failure, texts, product), tone::kDanger);
    case Kind::UnsupportedAccount:
      return problem(texts.loginStatusSsoAccount(), tone::kWarning);
    case Kind::AnotherUserLoggedIn:
      return problem(texts.loginStatusAnotherUser(), tone::kWarning);
    case Kind::Submitting:
      return busy(texts.loginStatusSubmitting());
    case Kind::Resuming:
      return busy(texts.loginStatusResuming());
    case Kind::BootPending:
      return busy(bootStatusText(state.agentStatus, texts));
    default:
      return {.tone = tone::kMuted};
  }
}

QString serviceDownTitle(BootstrapFailure failure, const AppLocalizations& texts,
                         const QString& product) {
  switch (failure) {
    case BootstrapFailure::libraryNotFound:
      return texts.serviceDownTitleNotInstalled(product);
    case BootstrapFailure::agentUnreachable:
      return texts.serviceDownTitleUnreachable(product);
    case BootstrapFailure::agentNotReady:
      return texts.serviceDownTitleNotReady(product);
    case BootstrapFailure::fsInitFailed:
      return texts.serviceDownTitleFs();
    case BootstrapFailure::agentConnectStuck:
      return texts.serviceDownTitleStuck(product);
  }
  return {};
}

LoginCardView waitCard(const QString& title, const QString& body, const QString& waiting) {
  return {.key = "login.waitCard",
          .icon = "language",
          .tone = tone::kBrand,
          .title = title,
          .body = body,
          .waiting = waiting};
}

LoginCardView cardFor(const LoginUiState& state, const AppLocalizations& texts,
                      const QString& product) {
  const bool stuck = state.bootFailure == BootstrapFailure::agentConnectStuck;
  switch (state.kind) {
    case Kind::ServiceUnavailable:
      return {.key = "login.serviceDown",
              .icon = "warning_amber",
              .tone = tone::kDanger,
              .title = serviceDownTitle(state.bootFailure, texts, product),
              .body = stuck ? texts.serviceDownBodyStuck(product) : texts.serviceDownBody(),
              .retry = !stuck,
              .openLogs = true,
              .restart = !stuck && state.bootFailure != BootstrapFailure::libraryNotFound};
    case Kind::AwaitingTfa:
      return waitCard(texts.loginStatusTfaWaiting(), texts.tfaWaitBody(),
                      texts.tfaWaitRemaining(formatRemaining(state.remaining)));
    case Kind::AwaitingSocial:
      return waitCard(texts.socialWaitTitle(state.provider == SocialProvider::apple
                                                ? texts.loginContinueWithApple()
                                                : texts.loginContinueWithGoogle()),
                      texts.socialWaitBody(), texts.authWaitWaiting());
    case Kind::TfaExpired:
      return {.key = "login.tfaExpired",
              .icon = "timer",
              .tone = tone::kWarning,
              .title = texts.loginStatusTfaExpired(),
              .body = texts.tfaExpiredBody(),
              .signInAgain = true};
    default:
      return {.tone = tone::kMuted};
  }
}

}  // namespace

LoginView loginViewOf(const LoginUiState& state, const AppLocalizations& texts,
                      const QString& product) {
  const bool idle = state.kind == Kind::Ready || state.kind == Kind::Failed ||
                    state.kind == Kind::UnsupportedAccount;
  return {.card = cardFor(state, texts, product),
          .status = statusLineFor(state, texts, product),
          .formEnabled = idle || state.kind == Kind::TfaExpired,
          .socialEnabled = idle};
}

QString formatRemaining(std::chrono::seconds remaining) {
  const qint64 seconds = std::max<qint64>(0, remaining.count());
  return QString("%1:%2").arg(seconds / 60).arg(seconds % 60, 2, 10, QChar('0'));
}

}  // namespace ui
