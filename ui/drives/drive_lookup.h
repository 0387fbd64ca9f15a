// Finding a drive in the list, and the word for its state.
#pragma once

#include <vector>

#include "ui/drives/drive.h"

namespace ui {

class AppLocalizations;

// Whatever the guid's case.
std::optional<Drive> driveWithGuid(const std::vector<Drive>& drives, const QString& guid);
// The one with the longest mount path that holds `path`. Drives of this device only don't count.
std::optional<Drive> driveForLocalPath(const std::vector<Drive>& drives, const QString& path);

QString driveStateLabel(const AppLocalizations& texts, DriveState state);

}  // namespace ui
