#include "ui/auth/auth_controller.h"
#include "ui/browse/browse_host.h"
#include "ui/drives/drives.h"
#include "ui/ipc/channels.h"
#include "ui/platform/launch_at_startup.h"
#include "ui/root/app_root.h"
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

SettingsPageModel::Needs PageNeeds(AppRoot& root) {
  const DriveProbes& probes = root.drives->probes;
  return {
      .l10n = *root.l10n,
      .desktop = root.outside.desktop,
      .dialogs = root.shell.dialogs,
      .product = root.outside.flavor.productName,
      .gate = *root.gate,
      .settings = *root.settings,
      .theme_mode = *root.theme_mode,
      .locale = *root.locale,
      .download_dir = root.browse->browser.downloadDir,
      .browse_resume = root.browse->browser.resumeLastPath,
      .restart = *root.service_restart,
      .proxy_page = root.proxy_page,
      .read_launch_at_startup = [] { return LaunchAtStartup().isLaunchAtStartupEnabled(); },
      .write_launch_at_startup = [](bool on) { return LaunchAtStartup().setLaunchAtStartup(on); },
      .free_space = [&probes](QString path) { return FreeSpace(probes, path); },
      .fskit_manages_cache = [&probes] { return usesFskit(probes.fskit_status); },
      .upload_popup_blocked = [&probes] { return BlocksPopup(probes); }};
}

void AddPages(AppRoot& root, SettingsRepository& repository) {
  // Made at its first use: a read at the start would fail, and greet the user with that.
  auto& proxy = *root.Make<std::optional<AgentProxyController>>();
  root.proxy_page = [&](std::function<void()> on_back) {
    if (!proxy) proxy.emplace(repository, root.outside.clock);
    return Screen("settings/ProxyPage.qml",
                  [&proxy, on_back] { return std::make_shared<ProxyPageModel>(*proxy, on_back); });
  };
  root.settings_page = [&root](std::function<void()> on_back) {
    return Screen("settings/SettingsPage.qml", [&root, on_back] {
      return std::make_shared<SettingsPageModel>(PageNeeds(root), on_back);
    });
  };
  root.shell.pages[NavDestination::settings] = root.settings_page(nullptr);
}

}  // namespace

int MountedDrives(const AppRoot& root) {
  const std::optional<DriveList>& list = root.drives->controller.state().value;
  if (!list || !root.auth->state().signedIn()) return 0;
  return static_cast<int>(std::ranges::count(*list, DriveState::connected, &Drive::state));
}

void AddSettings(AppRoot& root) {
  Clock& clock = root.outside.clock;
  Drives& drives = *root.drives;
  auto& repository = *root.Make<SettingsRepository>(root.channels->agent(), root.account->tokens,
                                                    *root.Make<AppProxy>(*root.proxy_route));
  followProxySettings(*root.gate, repository);
  root.settings = root.Make<AgentSettingsController>(repository, *root.gate, clock);
  root.service_restart = root.Make<ServiceRestart>(ServiceRestart::Needs{
      .clock = clock,
      .dialogs = root.shell.dialogs,
      .confirm = [&] { return drives.dialogs.confirmRestartServices(MountedDrives(root)); },
      .reconnect =
          [&] {
            drives.errors.clearAll();
            root.auth->retryBootstrap();
          }});

  AddPages(root, repository);

  drives.links.open_explorer = [&root] { return OpensExplorer(*root.settings); };
  drives.links.mount_at_start = [&repository] { return repository.mountAtStart(); };
  drives.links.restart_services = [restart = root.service_restart] {
    return restart->runServiceRestartFlow(restart, nullptr);
  };
}

}  // namespace ui
