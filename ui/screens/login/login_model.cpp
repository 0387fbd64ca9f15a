#include "ui/screens/login/login_model.h"

#include "ui/auth/auth_controller.h"
#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/log_path.h"
#include "ui/settings/service_restart.h"
#include "ui/shell/dialogs.h"
#include "ui/shell/unopened_place.h"

namespace ui {

QString signupUrlFor(const Flavor& flavor) { return flavor.ssoServer + "/accounts/signup/"; }

QString cannotLoginUrlFor(const Flavor& flavor) {
  return flavor.ssoServer + "/plans_products/" + flavor.appName + "/cannot_login/";
}

LoginModel::LoginModel(Needs needs)
    : needs_(std::move(needs)), email_(needs_.tokens.readLoginEmail().value_or("")) {
  needs_.auth.watch(this, &LoginModel::onStateChanged);
  connect(&needs_.l10n, &LocalizationScope::changed, this, &LoginModel::changed);
}

LoginView LoginModel::view() const {
  return loginViewOf(needs_.auth.state(), needs_.l10n.texts(), product());
}

bool LoginModel::hasLogFolder() const { return tsLogFolder().has_value(); }

void LoginModel::onStateChanged() {
  const LoginUiState state = needs_.auth.state();
  emit changed();
  // A two-factor wait repeats its address each second.
  if (std::exchange(last_opened_url_, state.url) != state.url && !state.url.isEmpty()) {
    openExternal(state.url);
  }
  if (state.kind == SignInKind::AnotherUserLoggedIn) spawn(askAboutAnotherUser(state.message));
}

Task<> LoginModel::askAboutAnotherUser(std::optional<QString> message) {
  if (std::exchange(asking_, true)) co_return;
  const QPointer alive(this);
  const AppLocalizations& texts = needs_.l10n.texts();
  Alert alert("login.anotherUser", texts.loginStatusAnotherUser());
  alert.withText(message.value_or(texts.anotherUserQuestion()))
      .withButton("login.anotherUser.no", texts.commonNo())
      .withFilled("login.anotherUser.yes", texts.commonYes());
  const bool replace = co_await needs_.dialogs.confirm(alert);
  if (!alive) co_return;
  asking_ = false;
  co_await needs_.auth.resolveAnotherUser(replace);
}

void LoginModel::submit() {
  if (!view().formEnabled || email_.trimmed().isEmpty() || password_.isEmpty()) return;
  spawn(needs_.auth.login(email_.trimmed(), password_, remember_));
}

void LoginModel::signInWith(SocialProvider provider) {
  spawn(needs_.auth.loginWithSocial(provider, remember_));
}

void LoginModel::reopenBrowser() const { openExternal(needs_.auth.state().url); }

void LoginModel::cancelWait() {
  AuthController& auth = needs_.auth;
  auth.state().kind == SignInKind::AwaitingSocial ? auth.cancelSocial() : auth.cancelTfa();
}

void LoginModel::cancelNetworkCheck() { spawn(needs_.auth.cancelNetworkCheck()); }

void LoginModel::retry() { needs_.auth.retryBootstrap(); }

void LoginModel::openLogs() const {
  const AppLocalizations& texts = needs_.l10n.texts();
  const QString folder = tsLogFolder().value_or("");
  spawn(tellPlaceUnlessOpened(needs_.desktop.openPath(folder), folder, texts.settingsSectionLog(),
                              needs_.dialogs, texts));
}

Task<> LoginModel::restartServicesFlow() {
  const QPointer alive(this);
  const auto result = co_await needs_.restart.runServiceRestartFlow(this, nullptr);
  if (!alive || result.value_or(KillServicesResult::ok) == KillServicesResult::ok) co_return;
  const AppLocalizations& texts = needs_.l10n.texts();
  Alert alert("login.restartFailed", texts.settingsRestartFailed());
  alert.withFilled("login.restartFailed.close", texts.commonClose());
  co_await needs_.dialogs.ask(alert);
}

void LoginModel::openExternal(const QString& url) const {
  const AppLocalizations& texts = needs_.l10n.texts();
  spawn(tellPlaceUnlessOpened(needs_.desktop.openExternalUrl(url), url, texts.accountManageFailed(),
                              needs_.dialogs, texts));
}

void LoginModel::showPage(const PageWithBack& page) {
  page_ = page ? page([this] { showPage(nullptr); }) : Screen();
  emit pageChanged();
}

}  // namespace ui
