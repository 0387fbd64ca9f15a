#include "ui/about/release_notes_api.h"
#include "ui/auth/account.h"
#include "ui/auth/auth_api.h"
#include "ui/auth/device_guid.h"
#include "ui/drives/drives.h"
#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/root/features.h"
#include "ui/screens/about/about_page_model.h"
#include "ui/screens/about/update_offer_model.h"
#include "ui/settings/agent_settings_controller.h"

namespace ui {
namespace {

// The running build's own page, where the server names one.
Task<ReleaseHistory> fetchHistory(UpdateChecker& checker, ReleaseNotesApi api) {
  const std::optional<CurrentBuildInfo> info = co_await checker.currentInfo();
  const QString url = info ? info->releaseNoteUrl : QString();
  ReleaseHistory history;
  history.url = url.isEmpty() ? api.listUrl() : url;
  history.notes = co_await api.fetchPreferring(url);
  co_return history;
}

}  // namespace

void addAbout(Foundation& root, Appearance& appearance, Backend& backend, Drives& drives,
              SignIn& sign_in, Settings& settings) {
  Clock& clock = root.outside.clock;
  const Flavor& flavor = root.outside.flavor;
  const AppRequestClient client = newAppRequestClient(backend.proxyRoute, ownServerOptions());
  auto& checker = root.make<UpdateChecker>(
      UpdateChecker::Needs{.clock = clock,
                           .api = VersionApi(flavor.apiServer, client),
                           .version = kAppVersion,
                           .token = [&] { return sign_in.account.tokens.readToken(); },
                           .settings = [&] { return settings.controller.loaded(); },
                           .deviceGuid = [&] { return deviceGuid(backend.channels.agent()); }});
  auto& pending = root.make<PendingUpdateOffer>();
  auto& manual_check = root.make<ManualVersionCheck>([&checker] { return checker.check(true); });
  root.make<UpdateScheduler>(
      UpdateScheduler::Needs{clock, root.shell.signedIn, checker, pending, manual_check});
  backend.links.checkVersionAgain = [&manual_check] { manual_check.invalidate(); };

  const ReleaseNotesApi notes(flavor.ssoServer, client);
  const AboutPageModel::Needs page{.l10n = appearance.l10n,
                                   .desktop = root.outside.desktop,
                                   .dialogs = root.shell.dialogs,
                                   .flavor = flavor,
                                   .check = manual_check,
                                   .history = root.make<OnDemand<ReleaseHistory>>(
                                       [&checker, notes] { return fetchHistory(checker, notes); })};
  root.shell.pages[NavDestination::about] =
      Screen("about/AboutPage.qml", [page] { return std::make_shared<AboutPageModel>(page); });

  const UpdateOfferHost::Needs host{
      .clock = clock,
      .shell = root.shell,
      .l10n = appearance.l10n,
      .desktop = root.outside.desktop,
      .product = flavor.productName,
      .pending = pending,
      .settings = settings.controller,
      .guidanceClosed = [&] { return drives.guidance.whenClosed(); },
      .infoToast = [&](const QString& text) { backend.tray.showInfoToast(text); }};
  root.shell.hosts.emplace(root.shell.hosts.begin(), "about/UpdatePopover.qml",
                           [host] { return std::make_shared<UpdateOfferModel>(host); });
}

}  // namespace ui
