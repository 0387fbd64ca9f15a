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
  QString web_site;  // Without one there is nothing to offer: no notice, and no preference.
  std::function<Task<>()> wait_until_visible;
  std::function<bool()> page_is_shown;
  std::function<Task<std::optional<MobileAppNoticeChoice>>()> show_dialog;
  std::function<Task<bool>(QString address)> open_address;
};

// Never throws.
Task<> runMobileAppNotice(MobileAppNotice notice);

}  // namespace ui
