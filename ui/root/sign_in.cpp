#include "ui/auth/auth_controller.h"
#include "ui/drives/drives.h"
#include "ui/helper/app_links.h"
#include "ui/ipc/channels.h"
#include "ui/root/app_root.h"

namespace ui {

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
