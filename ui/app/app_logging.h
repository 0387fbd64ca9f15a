// How a process of the interface begins its log, and what gets there by itself.
#pragma once

#include <exception>

#include "ui/log/log_types.h"

namespace ui {

QString tsStartLine(TsLogLevel level, const std::optional<QString>& log_file);

// Sets the level from TS_LOG_LEVEL. Until a file is attached, records are dropped.
void installLogging();
// The start line becomes the file's first record of this run. Without a path it does nothing.
void attachLogFile(const std::optional<QString>& path);

// Qt's and QML's errors, and those that no flow catches, become records; the process goes on.
void installCrashHandlers();
void reportUnhandledError(const std::exception_ptr& error);

}  // namespace ui
