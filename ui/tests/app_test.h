// The whole application in this process, with the real agent, mount service and account server.
// Link ui_app_testing, and name the connectors that a test mounts under NEEDS.
#pragma once

#include <gtest/gtest.h>

#include "tests/system/agent.h"
#include "ui/desktop/tests/fake_desktop.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/root/app_root.h"
#include "ui/tests/driver.h"

namespace test {

// For a test that starts the other processes itself.
class AppAloneTest : public testing::Test {
 protected:
  AppAloneTest();
  ~AppAloneTest() override;

  // Makes the root, in English and light, unless the preferences say otherwise. For a test that
  // replaces something before start().
  ui::AppRoot& root();
  // Starts the gate and shows the window.
  Driver& show();
  // The same, and returns when the gate is through.
  Driver& start();
  // As at the application's end. The other processes and the preferences stay.
  void quit();

  FreshPrefs prefs_;
  ui::SystemClock system_clock_;
  ui::Clock* clock_ = &system_clock_;  // Of the next root.
  ui::Flavor flavor_ = ui::Flavor::builtIn();
  FakeDesktop desktop_;
  ui::Value<bool> system_is_dark_;

 private:
  void TearDown() override { quit(); }

  std::unique_ptr<ui::AppRoot> root_;
  std::unique_ptr<ui::MainWindow> window_;
  std::optional<Driver> driver_;
};

class AppTest : public AppAloneTest {
 protected:
  // start(), for a user who was remembered from an earlier run; returns when the shell is shown.
  Driver& startSignedIn();
  // The token of ann@example.org, who is signed in at the agent from the first call on.
  const std::string& token();

  AgentSystem system_;

 private:
  std::string token_;
};

}  // namespace test
