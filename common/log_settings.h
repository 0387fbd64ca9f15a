// The user's log.ini, and the log files of the programs.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/logger.h"

// By the exact, upper-case name; ERROR for any other text.
LOGLEVEL StringToLogLevel(std::string_view name);

// The level that the user chose; ERROR without a choice.
LOGLEVEL GetLogLevel();

// Empty when the product's name or the home folder is unknown.
std::string GetLogIniPath();

// The product version that wrote the file, or empty.
std::string ReadLogIniVersion(const std::string& path);

// Each replaces the file in one step and tells whether it did. A text with a line break, which
// would add lines to the file, is refused.
bool WriteLogIni(const std::string& path, const std::string& level, const std::string& version);
bool WriteLogIniPreservingVersion(const std::string& path, const std::string& level,
                                  const std::string& fallback_version);
// The first start of another version resets the level to MESSAGE.
bool EnforceInstallLogLevelPolicy(const std::string& path, const std::string& installed_version);

// Opens the program's log file at the user's level and binds it as this module's logger. When the
// name is refused, a number is appended. Returns the name for `ReleaseLogger`; nothing on failure.
std::optional<std::string> OpenProcessLog(const std::string& name);
