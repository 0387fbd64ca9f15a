// Restarts the mount service and the agent by ending them and letting the launcher do its work.
// Only this user's processes are looked at, and never a drive's own: that one may hold the only
// copy of a file, and ends by itself once it has saved it.
#pragma once

#include <chrono>
#include <optional>

#include "ui/state/task.h"

namespace ui {

enum class KillServicesResult { ok, failed, elevationDenied };

const char* nameOf(KillServicesResult result);

// `ok` also when a service stays down: the start-up gate then shows that. Each service may take
// four times `patience`; the procedure runs to its end even when nobody waits any more.
Task<KillServicesResult> killBackgroundServices(
    QString instance_name, std::chrono::milliseconds patience = std::chrono::seconds(15));

// The description file in the launcher's line of a list of command lines.
std::optional<QString> launcherConfigPathFromPs(const QString& ps_output,
                                                const QString& instance_name);
std::optional<QString> launcherProgramFor(const std::string& description, const QString& service);

}  // namespace ui
