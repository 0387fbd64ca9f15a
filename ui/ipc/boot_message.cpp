#include "ui/ipc/boot_message.h"

#include "common/control/agent_codes.h"
#include "ui/l10n/app_localizations.h"

namespace ui {

QString bootStatusText(std::optional<int> agent_status, const AppLocalizations& texts) {
  switch (agent_status.value_or(-1)) {
    case AGENT_STARTING:
    case AGENT_LISTENING:
      return texts.bootStatusStartingService();
    case AGENT_INIT_SDK:
      return texts.bootStatusPreparingSdk();
    case AGENT_CHECK_NETWORK:
      return texts.bootStatusCheckingNetwork();
    case AGENT_SIGN_IN:
      return texts.bootStatusSigningIn();
    case AGENT_MOUNT:
      return texts.bootStatusMountingDrives();
    case AGENT_READY:
      return {};
    default:
      return texts.bootStatusConnecting("Tessara");
  }
}

}  // namespace ui
