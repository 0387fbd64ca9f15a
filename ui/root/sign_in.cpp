#include "ui/auth/auth_controller.h"
#include "ui/drives/drives.h"
#include "ui/helper/app_links.h"
#include "ui/ipc/channels.h"
#include "ui/root/features.h"
#include "ui/screens/login/account_tile_model.h"
#include "ui/screens/login/login_model.h"

namespace ui {

SignIn& AddSignIn(Foundation& root, Backend& backend, Drives& drives) {
  const Flavor& flavor = root.outside.flavor;
  Clock& clock = root.outside.clock;
  Value<AppProxyRoute>& route = backend.proxy_route;
  auto& account = root.Make<Account>();
  auto& api = root.Make<AuthApi>(flavor.apiServer, newAppRequestClient(route, ownServerOptions()));
  const auto open_socket = [&route](QUrl address) {
    return openAppWebSocket(route.state(), std::move(address));
  };
  auto& auth = root.Make<AuthController>(
      AuthController::Needs{.clock = clock,
                            .agent = backend.channels.agent(),
                            .gate = backend.gate,
                            .account = account,
                            .api = api,
                            .social = PushSocialLogin(api, flavor, open_socket, clock),
                            .accounts_server = flavor.ssoServer});

  backend.links.read_token = [&] { return account.tokens.readToken(); };
  auth.Follow(&auth, [&] {
    root.shell.signed_in.Set(auth.state().signedIn());
    backend.links.sign_in.Set(auth.state().kind);
  });

  DrivesLinks& links = drives.links;
  account.role.Follow(&drives, [&] { links.role.Set(account.role.state()); });
  links.clear_token = [&](bool user_initiated) { account.tokens.clear(user_initiated); };
  links.forget_account = [&] { account.forget(); };
  links.restart_sign_in = [&] { auth.startOver(); };
  return root.Make<SignIn>(account, api, auth);
}

void AddSignInScreens(Foundation& root, Appearance& appearance, Drives& drives, SignIn& sign_in,
                      Settings& settings, SettingsPages& pages) {
  const LoginModel::Needs login{.l10n = appearance.l10n,
                                .desktop = root.outside.desktop,
                                .flavor = root.outside.flavor,
                                .dialogs = root.shell.dialogs,
                                .auth = sign_in.auth,
                                .tokens = sign_in.account.tokens,
                                .restart = settings.restart,
                                .proxy_page = pages.proxy,
                                .settings_page = pages.settings};
  root.shell.sign_in =
      Screen("login/LoginScreen.qml", [login] { return std::make_shared<LoginModel>(login); });

  const AccountTileModel::Needs tile{
      .shell = root.shell,
      .l10n = appearance.l10n,
      .desktop = root.outside.desktop,
      .email = sign_in.account.last_email,
      .theme_mode = appearance.theme_mode,
      .console_url = [&] { return sign_in.auth.buildAccountConsoleUrl(); },
      .mounted_drives = [&] { return MountedDrives(drives, sign_in.auth); },
      .logout = [&] { return drives.controller.logout(); }};
  root.shell.account_tile =
      Screen("login/AccountTile.qml", [tile] { return std::make_shared<AccountTileModel>(tile); });
}

}  // namespace ui
