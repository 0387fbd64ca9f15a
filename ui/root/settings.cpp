#include "ui/auth/auth_controller.h"
#include "ui/browse/browse_host.h"
#include "ui/drives/drives.h"
#include "ui/ipc/channels.h"
#include "ui/platform/launch_at_startup.h"
#include "ui/root/features.h"
#include "ui/screens/settings/proxy_page_model.h"
#include "ui/screens/settings/settings_page_model.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/settings/app_proxy.h"
#include "ui/settings/service_restart.h"
#include "ui/settings/settings_repository.h"
#include "ui/uploads/upload_popup_gate.h"

namespace ui {
namespace {

Task<bool> opensExplorer(AgentSettingsController& controller) {
  const AgentSettings settings = co_await controller.loaded();
  co_return bool(settings.openExplorer);
}

Task<std::optional<qint64>> freeSpace(const DriveProbes& probes, QString path) {
  const std::optional<DriveUsage> usage = co_await probes.diskSpace(path);
  co_return usage ? std::optional(usage->freeBytes) : std::nullopt;
}

Task<bool> blocksPopup(const DriveProbes& probes) {
  const FskitStatusResult status = co_await probes.fskitStatus();
  co_return !isUploadPopupAllowed(status);
}

}  // namespace

int mountedDrives(const Drives& drives, const AuthController& auth) {
  const std::optional<DriveList>& list = drives.controller.state().value;
  if (!list || !auth.state().signedIn()) return 0;
  return static_cast<int>(std::ranges::count(*list, DriveState::connected, &Drive::state));
}

Settings& addSettings(Foundation& root, Backend& backend, Drives& drives, SignIn& sign_in) {
  Clock& clock = root.outside.clock;
  AuthController& auth = sign_in.auth;
  auto& proxy = root.make<AppProxy>(backend.proxyRoute);
  auto& repository =
      root.make<SettingsRepository>(backend.channels.agent(), sign_in.account.tokens, proxy);
  followProxySettings(backend.gate, repository);
  auto& controller = root.make<AgentSettingsController>(repository, backend.gate, clock);
  auto& restart = root.make<ServiceRestart>(ServiceRestart::Needs{
      .clock = clock,
      .dialogs = root.shell.dialogs,
      .confirm = [&] { return drives.dialogs.confirmRestartServices(mountedDrives(drives, auth)); },
      .reconnect =
          [&] {
            drives.errors.clearAll();
            auth.retryBootstrap();
          }});

  drives.links.openExplorer = [&] { return opensExplorer(controller); };
  drives.links.mountAtStart = [&] { return repository.mountAtStart(); };
  drives.links.restartServices = [&] { return restart.runServiceRestartFlow(&restart, nullptr); };
  return root.make<Settings>(repository, controller, restart);
}

SettingsPages& addSettingsPages(Foundation& root, Appearance& appearance, Backend& backend,
                                Drives& drives, Settings& settings, BrowseHost& browse) {
  // Made at its first use: a read at the start would fail, and greet the user with that.
  auto& proxy = root.make<std::optional<AgentProxyController>>();
  const PageWithBack proxy_page = [&](std::function<void()> on_back) {
    if (!proxy) proxy.emplace(settings.repository, root.outside.clock);
    return Screen("settings/ProxyPage.qml",
                  [&proxy, on_back] { return std::make_shared<ProxyPageModel>(*proxy, on_back); });
  };

  const DriveProbes& probes = drives.probes;
  const SettingsPageModel::Needs page{
      .l10n = appearance.l10n,
      .desktop = root.outside.desktop,
      .dialogs = root.shell.dialogs,
      .product = root.outside.flavor.productName,
      .gate = backend.gate,
      .settings = settings.controller,
      .themeMode = appearance.themeMode,
      .locale = appearance.locale,
      .downloadDir = browse.browser.downloadDir,
      .browseResume = browse.browser.resumeLastPath,
      .restart = settings.restart,
      .proxyPage = proxy_page,
      .readLaunchAtStartup = [] { return LaunchAtStartup().isLaunchAtStartupEnabled(); },
      .writeLaunchAtStartup = [](bool on) { return LaunchAtStartup().setLaunchAtStartup(on); },
      .freeSpace = [&](QString path) { return freeSpace(probes, path); },
      .fskitManagesCache = [&] { return usesFskit(probes.fskitStatus); },
      .uploadPopupBlocked = [&] { return blocksPopup(probes); }};
  const PageWithBack settings_page = [page](std::function<void()> on_back) {
    return Screen("settings/SettingsPage.qml",
                  [page, on_back] { return std::make_shared<SettingsPageModel>(page, on_back); });
  };
  root.shell.pages[NavDestination::settings] = settings_page(nullptr);
  return root.make<SettingsPages>(settings_page, proxy_page);
}

}  // namespace ui
