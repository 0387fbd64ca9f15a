// After a start at log-in the window stays hidden until the user is needed, or asks for it.
#pragma once

#include "ui/helper/app_links.h"
#include "ui/state/completer.h"

namespace ui {

class WindowControl;

// Event loop only.
class TrayStartWindow : public QObject {
 public:
  explicit TrayStartWindow(WindowControl& window) : window_(window) {}

  // Marks the window as hidden, and reveals it when the first settled sign-in state is anything but
  // a success.
  void watchTrayStart(const StateHolder<SignInKind>& sign_in);

  // From such a start until the window is first shown; never again afterwards.
  bool hidden() const { return hidden_; }
  Task<> whenVisible() const;
  void revealIfHidden(const QString& reason);
  void markShown();

  // What a request for the window does, from the tray or from a later start.
  void show();

 private:
  WindowControl& window_;
  bool hidden_ = false;
  const Completer<> shown_;
  QMetaObject::Connection sign_in_watch_;
};

}  // namespace ui
