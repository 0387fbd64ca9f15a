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
  void show(const QString& label) { setState(label); }
  void hide() { setState(std::nullopt); }

  Observable pressed;
};

struct Shell {
  explicit Shell(Clock& clock);

  Navigation navigation;
  Dialogs dialogs;
  Notices notices;
  UpdatePill updatePill;

  // Chooses between `signIn` and the rail with its page. Its fall dismisses the open dialogs.
  Value<bool> signedIn;
  // The rail's badges. No count while the list is unknown; the other two are added up.
  Value<std::optional<int>> driveCount;
  Value<int> activeUploads;
  Value<int> activeTransfers;

  // Kept by the window. Visible is neither hidden nor minimised; active is in the foreground.
  Value<bool> windowVisible;
  Value<bool> windowActive;

  // Filled by AppRoot, before the window is made.
  Screen signIn;
  std::map<NavDestination, Screen> pages;
  Screen accountTile;  // At the foot of the rail, as wide as that and as high as it wants.
  // Live while signed in, and lie over rail and page, the first one topmost.
  std::vector<Screen> hosts;
  // Takes the drives page's place while it is open.
  Screen driveEditor;
  Value<bool> driveEditorOpen;
};

}  // namespace ui
