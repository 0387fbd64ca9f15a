// What a drive's row offers.
#pragma once

#include <optional>
#include <vector>

#include "ui/drives/drives_links.h"

namespace ui {

enum class DriveAction { open, disconnect, browse, connect, log, retry, more };
enum class DriveMenuAction { open, publish, republish, unpublish, edit, duplicate, remove, log };

// As in the control keys.
const char* nameOf(DriveAction action);
const char* nameOf(DriveMenuAction action);

std::vector<DriveAction> driveActionsFor(DriveState state, bool failed, bool isLocal);

// An entry without an action is a separator.
std::vector<std::optional<DriveMenuAction>> driveMenuActions(const Drive& drive,
                                                             const AccountRole& role);

}  // namespace ui
