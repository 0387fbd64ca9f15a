#include "ui/window/tray_start.h"

#include "ui/log/ts_log.h"
#include "ui/window/window_control.h"

namespace ui {

void TrayStartWindow::watchTrayStart(const StateHolder<SignInKind>& sign_in) {
  hidden_ = true;
  TsLog::m("app", "--tray: 창을 숨긴 채 시작한다");
  connect(&window_, &WindowControl::focused, this, [this] {
    if (hidden_) TsLog::m("app", "--tray: 창이 포커스를 받았다 — 보이는 것으로 본다");
    markShown();
  });
  const auto step = [this, &sign_in] {
    const SignInKind kind = sign_in.state();
    if (kind == SignInKind::BootPending || kind == SignInKind::Resuming) return;
    disconnect(sign_in_watch_);
    if (kind != SignInKind::Success) return revealIfHidden(nameOf(kind));
    TsLog::m("app", "--tray: 로그인됨 — 창을 숨긴 채 둔다");
  };
  sign_in_watch_ = sign_in.watch(this, step);
  step();
}

Task<> TrayStartWindow::whenVisible() const { return hidden_ ? shown_.wait() : readyTask(); }

void TrayStartWindow::revealIfHidden(const QString& reason) {
  if (!hidden_) return;
  TsLog::m("app", "--tray: 창을 띄운다 (" + reason + ")");
  show();
}

void TrayStartWindow::markShown() {
  if (std::exchange(hidden_, false)) shown_.complete();
}

void TrayStartWindow::show() {
  markShown();
  window_.bringWindowToFront();
}

}  // namespace ui
