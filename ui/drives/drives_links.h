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
  std::function<std::optional<QString>()> read_token = [] { return std::nullopt; };
  Value<AccountRole> role;

  // The end of a session, in this order.
  std::function<void(bool user_initiated)> clear_token = [](bool) {};
  std::function<void()> forget_account = [] {};  // Last e-mail address, role and profile.
  std::function<void()> reset_uploads = [] {};
  std::function<Task<>()> reset_browser = [] { return Ready(); };
  std::function<void()> restart_sign_in = [] {};  // Shows the sign-in screen.

  // Settings. The first two may throw; the restart gives nothing when the user declines.
  std::function<Task<bool>()> open_explorer = [] { return Ready(false); };
  std::function<Task<>()> mount_at_start = [] { return Ready(); };
  std::function<Task<std::optional<KillServicesResult>>()> restart_services = [] {
    return Ready(std::optional<KillServicesResult>());
  };

  // Wizard. The credentials are an object, perhaps an empty one; nothing when the user cancels.
  std::function<void()> start_add_drive = [] {};
  std::function<void(const Drive&)> start_edit_drive = [](const Drive&) {};
  std::function<Task<std::optional<JsonObject>>(Drive, QPointer<QObject> asker)> ask_credentials =
      [](Drive, QPointer<QObject>) { return Ready(std::optional(JsonObject::GetEmptyObject())); };

  // Browser.
  std::function<void(const QString& guid)> open_in_browser = [](const QString&) {};
  std::function<Task<>(QString guid)> drive_deleted = [](QString) { return Ready(); };

  // Uploads. They look for recovered files whenever the counter rises.
  std::function<int(const QString& drive_name, const QString& mount_path)> failed_uploads_on =
      [](const QString&, const QString&) { return 0; };
  Value<int> recovered_uploads_recheck;

  // Window. After a start in the tray it is hidden.
  std::function<void(const QString& reason)> reveal_window = [](const QString&) {};
  std::function<Task<>()> window_visible = [] { return Ready(); };
};

}  // namespace ui
