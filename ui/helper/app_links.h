// What the start-up, the tray and the shutdown need of the features. There is one for the process;
// each feature fills in its part where it is plugged into AppRoot. What is left as it is does
// nothing. Event loop only.
#pragma once

#include <QStringList>
#include <functional>
#include <optional>
#include <vector>

#include "ui/auth/sign_in_kind.h"
#include "ui/state/state_holder.h"
#include "ui/state/task.h"

namespace ui {

struct TrayDrive {
  bool operator==(const TrayDrive&) const = default;

  QString guid;
  QString name;
  bool connected = false;
};

struct AppLinks {
  // Sign-in.
  Value<SignInKind> signIn{SignInKind::BootPending};
  std::function<std::optional<QString>()> readToken = [] { return std::nullopt; };

  // Drives. The list is absent while it is loading, and after an error.
  Value<std::optional<std::vector<TrayDrive>>> drives;
  std::function<Task<>()> logout = [] { return ui::readyTask(); };

  // Browser. The recently browsed drives are given by their guids, newest first.
  std::function<QStringList()> recentDrives = [] { return QStringList(); };
  std::function<void(const QString& guid)> openInBrowser = [](const QString&) {};
  // May come before anybody is signed in.
  std::function<void(const QString& path)> requestFileLockList = [](const QString&) {};
  std::function<Task<>()> cancelTransfers = [] { return ui::readyTask(); };
  std::function<Task<>()> closeBrowseSessions = [] { return ui::readyTask(); };

  // About.
  std::function<void()> checkVersionAgain = [] {};
};

}  // namespace ui
