#include "ui/auth/auth_controller.h"
#include "ui/drives/drives.h"
#include "ui/helper/app_links.h"
#include "ui/ipc/channels.h"
#include "ui/root/features.h"
#include "ui/screens/login/account_tile_model.h"
#include "ui/screens/login/login_model.h"

namespace ui {

SignIn& addSignIn(Foundation& root, Backend& backend, Drives& drives) {
  const Flavor& flavor = root.outside.flavor;
  Clock& clock = root.outside.clock;
  Value<AppProxyRoute>& route = backend.proxyRoute;
  auto& account = root.make<Account>();
  auto& api = root.make<AuthApi>(flavor.apiServer, newAppRequestClient(route, ownServerOptions()));
  const auto open_socket = [&route](QUrl address) {
    return openAppWebSocket(route.state(), std::move(address));
  };
  auto& auth = root.make<AuthController>(
      AuthController::Needs{.clock = clock,
                            .agent = backend.channels.agent(),
                            .gate = backend.gate,
                            .account = account,
                            .api = api,
                            .social = PushSocialLogin(api, flavor, open_socket, clock),
                            .accountsServer = flavor.ssoServer});

  backend.links.readToken = [&] { return account.tokens.readToken(); };
  auth.follow(&auth, [&] {
    root.shell.signedIn.set(auth.state().signedIn());
    backend.links.signIn.set(auth.state().kind);
  });

  DrivesLinks& links = drives.links;
  account.role.follow(&drives, [&] { links.role.set(account.role.state()); });
  links.clearToken = [&](bool user_initiated) { account.tokens.clear(user_initiated); };
  links.forgetAccount = [&] { account.forget(); };
  links.restartSignIn = [&] { auth.startOver(); };
  return root.make<SignIn>(account, api, auth);
}

void addSignInScreens(Foundation& root, Appearance& appearance, Drives& drives, SignIn& sign_in,
                      Settings& settings, SettingsPages& pages) {
  const LoginModel::Needs login{.l10n = appearance.l10n,
                                .desktop = root.outside.desktop,
                                .flavor = root.outside.flavor,
                                .dialogs = root.shell.dialogs,
                                .auth = sign_in.auth,
                                .tokens = sign_in.account.tokens,
                                .restart = settings.restart,
                                .proxyPage = pages.proxy,
                                .settingsPage = pages.settings};
  root.shell.signIn =
      Screen("login/LoginScreen.qml", [login] { return std::make_shared<LoginModel>(login); });

  const AccountTileModel::Needs tile{
      .shell = root.shell,
      .l10n = appearance.l10n,
      .desktop = root.outside.desktop,
      .email = sign_in.account.lastEmail,
      .themeMode = appearance.themeMode,
      .consoleUrl = [&] { return sign_in.auth.buildAccountConsoleUrl(); },
      .mountedDrives = [&] { return mountedDrives(drives, sign_in.auth); },
      .logout = [&] { return drives.controller.logout(); }};
  root.shell.accountTile =
      Screen("login/AccountTile.qml", [tile] { return std::make_shared<AccountTileModel>(tile); });
}

}  // namespace ui
