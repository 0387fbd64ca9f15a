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

Task<bool> OpensExplorer(AgentSettingsController& controller) {
  const AgentSettings settings = co_await controller.loaded();
  co_return bool(settings.openExplorer);
}

Task<std::optional<qint64>> FreeSpace(const DriveProbes& probes, QString path) {
  const std::optional<DriveUsage> usage = co_await probes.disk_space(path);
  co_return usage ? std::optional(usage->freeBytes) : std::nullopt;
}

Task<bool> BlocksPopup(const DriveProbes& probes) {
  const FskitStatusResult status = co_await probes.fskit_status();
  co_return !isUploadPopupAllowed(status);
}

}  // namespace

int MountedDrives(const Drives& drives, const AuthController& auth) {
  const std::optional<DriveList>& list = drives.controller.state().value;
  if (!list || !auth.state().signedIn()) return 0;
  return static_cast<int>(std::ranges::count(*list, DriveState::connected, &Drive::state));
}

Settings& AddSettings(Foundation& root, Backend& backend, Drives& drives, SignIn& sign_in) {
  Clock& clock = root.outside.clock;
  AuthController& auth = sign_in.auth;
  auto& proxy = root.Make<AppProxy>(backend.proxy_route);
  auto& repository =
      root.Make<SettingsRepository>(backend.channels.agent(), sign_in.account.tokens, proxy);
  followProxySettings(backend.gate, repository);
  auto& controller = root.Make<AgentSettingsController>(repository, backend.gate, clock);
  auto& restart = root.Make<ServiceRestart>(ServiceRestart::Needs{
      .clock = clock,
      .dialogs = root.shell.dialogs,
      .confirm = [&] { return drives.dialogs.confirmRestartServices(MountedDrives(drives, auth)); },
      .reconnect =
          [&] {
            drives.errors.clearAll();
            auth.retryBootstrap();
          }});

  drives.links.open_explorer = [&] { return OpensExplorer(controller); };
  drives.links.mount_at_start = [&] { return repository.mountAtStart(); };
  drives.links.restart_services = [&] { return restart.runServiceRestartFlow(&restart, nullptr); };
  return root.Make<Settings>(repository, controller, restart);
}

SettingsPages& AddSettingsPages(Foundation& root, Appearance& appearance, Backend& backend,
                                Drives& drives, Settings& settings, BrowseHost& browse) {
  // Made at its first use: a read at the start would fail, and greet the user with that.
  auto& proxy = root.Make<std::optional<AgentProxyController>>();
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
      .theme_mode = appearance.theme_mode,
      .locale = appearance.locale,
      .download_dir = browse.browser.downloadDir,
      .browse_resume = browse.browser.resumeLastPath,
      .restart = settings.restart,
      .proxy_page = proxy_page,
      .read_launch_at_startup = [] { return LaunchAtStartup().isLaunchAtStartupEnabled(); },
      .write_launch_at_startup = [](bool on) { return LaunchAtStartup().setLaunchAtStartup(on); },
      .free_space = [&](QString path) { return FreeSpace(probes, path); },
      .fskit_manages_cache = [&] { return usesFskit(probes.fskit_status); },
      .upload_popup_blocked = [&] { return BlocksPopup(probes); }};
  const PageWithBack settings_page = [page](std::function<void()> on_back) {
    return Screen("settings/SettingsPage.qml",
                  [page, on_back] { return std::make_shared<SettingsPageModel>(page, on_back); });
  };
  root.shell.pages[NavDestination::settings] = settings_page(nullptr);
  return root.Make<SettingsPages>(settings_page, proxy_page);
}

}  // namespace ui
