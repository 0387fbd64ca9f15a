// The wizard's real screens, with the real agent, service and account server behind them.
#pragma once

#include <gmock/gmock.h>

#include "tests/servers/server.h"
#include "ui/log/tests/log_capture.h"
#include "ui/tests/app_test.h"
#include "ui/wizard/wizard.h"

namespace test {

class WizardTest : public AppTest {
 protected:
  ~WizardTest() override;  // Prints the log after a failure.

  Driver& ui();  // Starts the application, if need be.
  void startAs(const std::string& token);
  void startAgain();
  ui::Wizard& wizard() { return root().wizard; }
  const ui::DriveAddState& state() { return wizard().run()->state(); }
  static QString field(const char* key) { return QString("driveForm.field.") + key; }
  static QString addressOf(const Server& server, const char* path = "");

  // ---- Steps that return when they are done ----
  void begin(const QString& type);
  void choose(const QString& type);
  void edit(const QString& name);
  // Opens the sign-in form, and types the address and the servers' account.
  void fillSignIn(const QString& address, const QString& password = kServerPassword);
  void submit() { press("driveAdd.submit"); }
  void press(const QString& key);  // Also waits for the sub-views' fading.
  void paste(const QString& key, const QString& text);
  void awaitConnected();
  void pickFolder(const QString& name);
  void save();
  void picture(const QString& name);

  // ---- The drives page, and what lies behind it ----
  QString rowKeyOf(const QString& name);
  JsonObject recordOf(const QString& name);
  std::string mount(const QString& name);
  void openInBrowser(const QString& name);
  void upload(const std::string& path, const std::string& content);
  // Whether the service holds a test's connection.
  bool holds(int connection);
  void awaitDestroyed(int connection);

  const ui::LogCapture log_;
  std::string user_;  // The token of startAs.

 private:
  void awaitFading();

  Driver* ui_ = nullptr;
};

}  // namespace test
