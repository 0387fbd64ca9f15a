// What the drives need of the other features. Each fills in its part where it is plugged into
// AppRoot; what is left as it is does nothing. Event loop only.
#pragma once

#include <functional>
#include <optional>

#include "common/json_object.h"
#include "ui/auth/account.h"
#include "ui/drives/drive.h"
#include "ui/platform/service_control.h"
#include "ui/state/state_holder.h"
#include "ui/state/task.h"

namespace ui {

struct DrivesLinks {
  // Sign-in.
  std::function<std::optional<QString>()> readToken = [] { return std::nullopt; };
  Value<AccountRole> role;

  // The end of a session, in this order.
  std::function<void(bool user_initiated)> clearToken = [](bool) {};
  std::function<void()> forgetAccount = [] {};  // Last e-mail address, role and profile.
  std::function<void()> resetUploads = [] {};
  std::function<Task<>()> resetBrowser = [] { return readyTask(); };
  std::function<void()> restartSignIn = [] {};  // Shows the sign-in screen.

  // Settings. The first two may throw; the restart gives nothing when the user declines.
  std::function<Task<bool>()> openExplorer = [] { return readyTask(false); };
  std::function<Task<>()> mountAtStart = [] { return readyTask(); };
  std::function<Task<std::optional<KillServicesResult>>()> restartServices = [] {
    return readyTask(std::optional<KillServicesResult>());
  };

  // Wizard. The credentials are an object, perhaps an empty one; nothing when the user cancels.
  std::function<void()> startAddDrive = [] {};
  std::function<void(const Drive&)> startEditDrive = [](const Drive&) {};
  std::function<Task<std::optional<JsonObject>>(Drive, QPointer<QObject> asker)> askCredentials =
      [](Drive, QPointer<QObject>) {
        return readyTask(std::optional(JsonObject::GetEmptyObject()));
      };

  // Browser.
  std::function<void(const QString& guid)> openInBrowser = [](const QString&) {};
  std::function<Task<>(QString guid)> driveDeleted = [](QString) { return readyTask(); };

  // Uploads. They look for recovered files whenever the counter rises.
  std::function<int(const QString& drive_name, const QString& mount_path)> failedUploadsOn =
      [](const QString&, const QString&) { return 0; };
  Value<int> recoveredUploadsRecheck;

  // Window. After a start in the tray it is hidden.
  std::function<void(const QString& reason)> revealWindow = [](const QString&) {};
  std::function<Task<>()> windowVisible = [] { return readyTask(); };
};

}  // namespace ui
