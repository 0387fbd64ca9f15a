// Where the log files lie. Each function gives nothing when the home folder is unknown.
#pragma once

#include <QString>
#include <optional>

namespace ui {

std::optional<QString> tsLogFolder();
// The primary instance's.
std::optional<QString> tsLogFile();
// The mount service's, of one drive.
std::optional<QString> ts3svcLogFile(const QString& drive_name);
// The upload pop-up's, named after the primary instance's.
std::optional<QString> uploadPopupLogFile(const std::optional<QString>& main_file);

}  // namespace ui
