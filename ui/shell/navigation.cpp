#include "ui/shell/navigation.h"

namespace ui {

QString navItemKey(NavDestination destination) {
  constexpr const char* kNames[] = {"drives", "browse", "uploading", "settings", "about"};
  return QString("shell.nav.") + kNames[static_cast<int>(destination)];
}

void NavLeaveGuard::install(QObject* owner, std::function<Task<bool>()> confirm_leave) {
  owner_ = owner;
  confirm_leave_ = std::move(confirm_leave);
}

Task<bool> NavLeaveGuard::call() const {
  if (!owner_ || !confirm_leave_) co_return true;
  const auto confirm_leave = confirm_leave_;  // It may be replaced while it asks.
  co_return co_await confirm_leave();
}

Task<> Navigation::go(NavDestination destination) {
  const QPointer alive(this);
  const bool may_leave = co_await guard.call();
  if (alive && may_leave) set(destination);
}

}  // namespace ui
