#include "ui/wizard/wizard.h"

#include "ui/auth/device_guid.h"
#include "ui/browse/browse_host.h"
#include "ui/drives/drives.h"
#include "ui/ipc/channels.h"
#include "ui/l10n/localization_scope.h"
#include "ui/net/app_web_socket.h"
#include "ui/root/features.h"
#include "ui/screens/wizard/drive_add_page_model.h"

namespace ui {
namespace {

DriveOAuth storageOAuth(Foundation& root, Appearance& appearance, Backend& backend,
                        SignIn& sign_in) {
  const Flavor& flavor = root.outside.flavor;
  Value<AppProxyRoute>& route = backend.proxyRoute;
  return {.clock = root.outside.clock,
          .api = sign_in.api,
          .brokerBase = flavor.ssoServer,
          .pushBase = flavor.pushServer,
          .product = flavor.appName,
          .client = newAppRequestClient(route, ownServerOptions()),
          .deviceId = [&] { return deviceGuid(backend.channels.agent()); },
          .openSocket = [&](QUrl url) { return openAppWebSocket(route.state(), url); },
          .openBrowser = [&](QString url) { return root.outside.desktop.openExternalUrl(url); },
          .refusalText = [&] { return appearance.l10n.texts().driveAddOauthFailed(); }};
}

void connectToDrives(Wizard& wizard, Drives& drives) {
  drives.links.startAddDrive = [&] { spawn(wizard.startAddDrive(drives.page)); };
  drives.links.startEditDrive = [&](const Drive& drive) {
    spawn(wizard.startEditDrive(drives.page, drive));
  };
  drives.links.askCredentials = std::bind_front(&Wizard::askCredentials, &wizard);
}

void connectToBrowser(Wizard& wizard, BrowseHost& host) {
  host.signIn.usesOAuth = std::bind_front(&Wizard::usesOAuth, &wizard);
  host.signIn.askCredentials = std::bind_front(&Wizard::askBrowseCredentials, &wizard);
  host.signIn.silentRefresh = std::bind_front(&Wizard::silentRefresh, &wizard);
  host.signIn.signInInBrowser = std::bind_front(&Wizard::signInInBrowser, &wizard);
  wizard.driveEdited = [&](const QString& guid, bool root_changed, Task<> refresh) {
    spawn(host.browser.controller.driveEdited(guid, root_changed, std::move(refresh)));
  };
}

}  // namespace

Wizard& addWizard(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
                  SignIn& sign_in, BrowseHost& browse) {
  auto& wizard = root.make<Wizard>(drives, storageOAuth(root, appearance, backend, sign_in));
  root.shell.driveEditor = Screen("wizard/DriveAddPage.qml",
                                  [&] { return std::make_shared<DriveAddPageModel>(wizard); });
  connectToDrives(wizard, drives);
  connectToBrowser(wizard, browse);
  return wizard;
}

}  // namespace ui
