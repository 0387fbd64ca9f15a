// Tells each user once that there is a mobile app.
#pragma once

#include <functional>
#include <optional>

#include "ui/state/task.h"

namespace ui {

class AppLocalizations;
class Dialogs;

enum class MobileAppNoticeChoice { open, dontShowAgain };

// Nothing when it was dismissed.
Task<std::optional<MobileAppNoticeChoice>> showMobileAppNoticeDialog(Dialogs& dialogs,
                                                                     const AppLocalizations& texts);

struct MobileAppNotice {
  QString webSite;  // Without one there is nothing to offer: no notice, and no preference.
  std::function<Task<>()> waitUntilVisible;
  std::function<bool()> pageIsShown;
  std::function<Task<std::optional<MobileAppNoticeChoice>>()> showDialog;
  std::function<Task<bool>(QString address)> openAddress;
};

// Never throws.
Task<> runMobileAppNotice(MobileAppNotice notice);

}  // namespace ui
