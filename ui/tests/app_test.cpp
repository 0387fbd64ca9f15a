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

ui::AppRoot& AppAloneTest::Root() {
  if (!root_) {
    root_ = std::make_unique<ui::AppRoot>(
        ui::Surroundings{*clock_, desktop_, system_is_dark_, flavor_});
  }
  return *root_;
}

Driver& AppAloneTest::Show() {
  Root().backend.gate.start();
  window_ = Root().MakeWindow();
  return driver_.emplace(window_->window());
}

Driver& AppAloneTest::Start() {
  Driver& ui = Show();
  ui.WaitUntil("the gate", [this] { return root_->backend.gate.state().ready(); });
  return ui;
}

void AppAloneTest::Quit() {
  driver_.reset();
  window_.reset();
  if (!root_) return;
  Await(root_->backend.channels.agent().shutdown());
  Await(root_->backend.channels.fs().shutdown());
  root_.reset();
  Settle();
}

Driver& AppTest::StartSignedIn() {
  Root().sign_in.account.tokens.writeToken(QString::fromStdString(Token()));
  Driver& ui = Start();
  ui.Wait("shell");
  return ui;
}

const std::string& AppTest::Token() {
  if (token_.empty()) token_ = system_.SignIn();
  return token_;
}

}  // namespace test
