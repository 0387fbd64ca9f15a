#include "ui/auth/auth_controller.h"
#include "ui/drives/drives.h"
#include "ui/ipc/channels.h"
#include "ui/root/app_root.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/settings/app_proxy.h"
#include "ui/settings/service_restart.h"
#include "ui/settings/settings_repository.h"

namespace ui {
namespace {

Task<bool> OpensExplorer(AgentSettingsController& controller) {
  const AgentSettings settings = co_await controller.loaded();
  co_return bool(settings.openExplorer);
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

  drives.links.open_explorer = [&root] { return OpensExplorer(*root.settings); };
  drives.links.mount_at_start = [&repository] { return repository.mountAtStart(); };
  drives.links.restart_services = [restart = root.service_restart] {
    return restart->runServiceRestartFlow(restart, nullptr);
  };
}

}  // namespace ui
