#include "ui/ipc/boot_message.h"

#include "ui/l10n/app_localizations.h"

namespace ui {

QString bootStatusText(std::optional<int> agent_status, const AppLocalizations& texts) {
  switch (agent_status.value_or(-1)) {
    case 0:
    case 1:
      return texts.bootStatusStartingService();
    case 2:
      return texts.bootStatusPreparingSdk();
    case 3:
      return texts.bootStatusCheckingNetwork();
    case 4:
      return texts.bootStatusSigningIn();
    case 5:
      return texts.bootStatusMountingDrives();
    case 6:
      return {};
    default:
      return texts.bootStatusConnecting("Tessara");
  }
}

}  // namespace ui
