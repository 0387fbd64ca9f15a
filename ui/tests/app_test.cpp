#include "ui/tests/app_test.h"

#include "ui/auth/account.h"
#include "ui/ipc/bootstrap.h"
#include "ui/ipc/channels.h"
#include "ui/screens/shell/main_window.h"

namespace test {

AppAloneTest::AppAloneTest() {
  ui::writeUiPref("ui.locale", "en");
  ui::writeUiPref("ui.themeMode", "light");
}

AppAloneTest::~AppAloneTest() = default;

ui::AppRoot& AppAloneTest::root() {
  if (!root_) {
    root_ = std::make_unique<ui::AppRoot>(
        ui::Surroundings{*clock_, desktop_, system_is_dark_, flavor_});
  }
  return *root_;
}

Driver& AppAloneTest::show() {
  root().backend.gate.start();
  window_ = root().makeWindow();
  return driver_.emplace(window_->window());
}

Driver& AppAloneTest::start() {
  Driver& ui = show();
  ui.waitUntil("the gate", [this] { return root_->backend.gate.state().ready(); });
  return ui;
}

void AppAloneTest::quit() {
  driver_.reset();
  window_.reset();
  if (!root_) return;
  await(root_->backend.channels.agent().shutdown());
  await(root_->backend.channels.fs().shutdown());
  root_.reset();
  settle();
}

Driver& AppTest::startSignedIn() {
  root().signIn.account.tokens.writeToken(QString::fromStdString(token()));
  Driver& ui = start();
  ui.wait("shell");
  return ui;
}

const std::string& AppTest::token() {
  if (token_.empty()) token_ = system_.SignIn();
  return token_;
}

}  // namespace test
