// The main window as the features see it: they put their screens and numbers in, and ask through
// its dialogs and notices. It needs no window itself.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "ui/shell/dialogs.h"
#include "ui/shell/navigation.h"
#include "ui/shell/notices.h"
#include "ui/shell/screen.h"

namespace ui {

// The button at the window's top right that offers an update. Its state is the label.
class UpdatePill : public StateHolder<std::optional<QString>> {
 public:
  void show(const QString& label) { SetState(label); }
  void hide() { SetState(std::nullopt); }

  Observable pressed;
};

struct Shell {
  explicit Shell(Clock& clock);

  Navigation navigation;
  Dialogs dialogs;
  Notices notices;
  UpdatePill update_pill;

  // Chooses between `sign_in` and the rail with its page. Its fall dismisses the open dialogs.
  Value<bool> signed_in;
  // The rail's badges. No count while the list is unknown; the other two are added up.
  Value<std::optional<int>> drive_count;
  Value<int> active_uploads;
  Value<int> active_transfers;

  // Kept by the window. Visible is neither hidden nor minimised; active is in the foreground.
  Value<bool> window_visible;
  Value<bool> window_active;

  // Filled by AppRoot, before the window is made.
  Screen sign_in;
  std::map<NavDestination, Screen> pages;
  Screen account_tile;  // At the foot of the rail, as wide as that and as high as it wants.
  // Live while signed in, and lie over rail and page, the first one topmost.
  std::vector<Screen> hosts;
  // Takes the drives page's place while it is open.
  Screen drive_editor;
  Value<bool> drive_editor_open;
};

}  // namespace ui
