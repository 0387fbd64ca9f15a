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
  void StartAs(const std::string& token);
  void StartAgain();
  ui::Wizard& wizard() { return Root().wizard; }
  const ui::DriveAddState& state() { return wizard().run()->state(); }
  static QString Field(const char* key) { return QString("driveForm.field.") + key; }
  static QString Address(const Server& server, const char* path = "");

  // ---- Steps that return when they are done ----
  void Begin(const QString& type);
  void Choose(const QString& type);
  void Edit(const QString& name);
  // Opens the sign-in form, and types the address and the servers' account.
  void FillSignIn(const QString& address, const QString& password = kServerPassword);
  void Submit() { Press("driveAdd.submit"); }
  void Press(const QString& key);  // Also waits for the sub-views' fading.
  void Paste(const QString& key, const QString& text);
  void AwaitConnected();
  void PickFolder(const QString& name);
  void Save();
  void Picture(const QString& name);

  // ---- The drives page, and what lies behind it ----
  QString Row(const QString& name);
  JsonObject Record(const QString& name);
  std::string Mount(const QString& name);
  void OpenInBrowser(const QString& name);
  void Upload(const std::string& path, const std::string& content);
  // Whether the service holds a test's connection.
  bool Holds(int connection);
  void AwaitDestroyed(int connection);

  const ui::LogCapture log_;
  std::string user_;  // The token of StartAs.

 private:
  void AwaitFading();

  Driver* ui_ = nullptr;
};

}  // namespace test
