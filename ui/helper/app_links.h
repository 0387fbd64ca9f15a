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
  Value<SignInKind> sign_in{SignInKind::BootPending};
  std::function<std::optional<QString>()> read_token = [] { return std::nullopt; };

  // Drives. The list is absent while it is loading, and after an error.
  Value<std::optional<std::vector<TrayDrive>>> drives;
  std::function<Task<>()> logout = [] { return ui::Ready(); };

  // Browser. The recently browsed drives are given by their guids, newest first.
  std::function<QStringList()> recent_drives = [] { return QStringList(); };
  std::function<void(const QString& guid)> open_in_browser = [](const QString&) {};
  // May come before anybody is signed in.
  std::function<void(const QString& path)> request_file_lock_list = [](const QString&) {};
  std::function<Task<>()> cancel_transfers = [] { return ui::Ready(); };
  std::function<Task<>()> close_browse_sessions = [] { return ui::Ready(); };

  // About.
  std::function<void()> check_version_again = [] {};
};

}  // namespace ui
