#include "ui/auth/auth_controller.h"
#include "ui/drives/drives.h"
#include "ui/helper/app_links.h"
#include "ui/ipc/channels.h"
#include "ui/root/app_root.h"
#include "ui/screens/login/account_tile_model.h"
#include "ui/screens/login/login_model.h"

namespace ui {
namespace {

void AddScreens(AppRoot& root) {
  root.shell.sign_in = Screen("login/LoginScreen.qml", [&root] {
    return std::make_shared<LoginModel>(LoginModel::Needs{.l10n = *root.l10n,
                                                          .desktop = root.outside.desktop,
                                                          .flavor = root.outside.flavor,
                                                          .dialogs = root.shell.dialogs,
                                                          .auth = *root.auth,
                                                          .tokens = root.account->tokens,
                                                          .restart = *root.service_restart,
                                                          .proxy_page = root.proxy_page,
                                                          .settings_page = root.settings_page});
  });
  const AccountTileModel::Needs tile{
      .shell = root.shell,
      .l10n = *root.l10n,
      .desktop = root.outside.desktop,
      .email = root.account->last_email,
      .theme_mode = *root.theme_mode,
      .console_url = [&root] { return root.auth->buildAccountConsoleUrl(); },
      .mounted_drives = [&root] { return MountedDrives(root); },
      .logout = [&root] { return root.drives->controller.logout(); }};
  root.shell.account_tile =
      Screen("login/AccountTile.qml", [tile] { return std::make_shared<AccountTileModel>(tile); });
}

}  // namespace

void AddSignIn(AppRoot& root) {
  const Flavor& flavor = root.outside.flavor;
  Clock& clock = root.outside.clock;
  Account& account = *(root.account = root.Make<Account>());
  root.auth_api = root.Make<AuthApi>(flavor.apiServer,
                                     newAppRequestClient(*root.proxy_route, ownServerOptions()));
  const auto open_socket = [&root](QUrl address) {
    return openAppWebSocket(root.proxy_route->state(), std::move(address));
  };
  root.auth = root.Make<AuthController>(
      AuthController::Needs{.clock = clock,
                            .agent = root.channels->agent(),
                            .gate = *root.gate,
                            .account = account,
                            .api = *root.auth_api,
                            .social = PushSocialLogin(*root.auth_api, flavor, open_socket, clock),
                            .accounts_server = flavor.ssoServer});
  AuthController& auth = *root.auth;
  AddScreens(root);

  root.links->read_token = [&account] { return account.tokens.readToken(); };
  auth.Follow(&auth, [&] {
    root.shell.signed_in.Set(auth.state().signedIn());
    root.links->sign_in.Set(auth.state().kind);
  });

  DrivesLinks& drives = root.drives->links;
  account.role.Follow(root.drives, [&] { drives.role.Set(account.role.state()); });
  drives.clear_token = [&account](bool user_initiated) { account.tokens.clear(user_initiated); };
  drives.forget_account = [&account] { account.forget(); };
  drives.restart_sign_in = [&auth] { auth.startOver(); };
}

}  // namespace ui
