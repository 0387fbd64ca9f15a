// Which page the main window shows.
#pragma once

#include <functional>

#include "ui/state/state_holder.h"
#include "ui/state/task.h"

namespace ui {

enum class NavDestination { drives, browse, uploading, settings, about };

QString navItemKey(NavDestination destination);  // "shell.nav.drives"

// Lets a page with unsaved changes refuse to be left.
class NavLeaveGuard {
 public:
  // The action holds while `owner` lives, or until another is installed.
  void install(QObject* owner, std::function<Task<bool>()> confirm_leave);

  // True without an action.
  Task<bool> call() const;

 private:
  QPointer<QObject> owner_;
  std::function<Task<bool>()> confirm_leave_;
};

// set() changes the page without asking the guard.
class Navigation : public Value<NavDestination> {
 public:
  // What a click on the rail does. The guard is asked also for the page that is shown.
  Task<> go(NavDestination destination);

  NavLeaveGuard guard;
};

}  // namespace ui
