// Who is signed in, at the foot of the rail, with the menu that opens above it.
#pragma once

#include "ui/state/state_holder.h"
#include "ui/state/task.h"

namespace ui {

class LocalizationScope;
class ThemeModeController;
struct Desktop;
struct Shell;

class AccountTileModel : public QObject {
  Q_OBJECT
  Q_PROPERTY(QString email READ email NOTIFY changed)
  Q_PROPERTY(QString initial READ initial NOTIFY changed)
  Q_PROPERTY(QString themeMode READ themeMode NOTIFY changed)
  Q_PROPERTY(bool menuOpen MEMBER menu_open_ NOTIFY changed)

 public:
  struct Needs {
    Shell& shell;
    const LocalizationScope& l10n;
    const Desktop& desktop;
    const StateHolder<std::optional<QString>>& email;
    ThemeModeController& themeMode;
    std::function<Task<std::optional<QString>>()> consoleUrl;
    std::function<int()> mountedDrives;
    std::function<Task<bool>()> logout;
  };

  explicit AccountTileModel(Needs needs);

  QString email() const { return needs_.email.state().value_or(""); }
  QString initial() const;
  QString themeMode() const;

  Q_INVOKABLE void setDark(bool dark);
  Q_INVOKABLE void manageAccount() { spawn(manageAccountFlow()); }
  Q_INVOKABLE void logout() { spawn(logoutFlow()); }

 signals:
  void changed();

 private:
  void closeMenu();
  Task<> manageAccountFlow();
  Task<> logoutFlow();

  const Needs needs_;
  bool menu_open_ = false;
};

}  // namespace ui
