// Pieces of log lines.
#pragma once

#include <QString>
#include <exception>

namespace ui {

// The name of what was thrown, for lines that must not hold its message.
QString errorTypeName(const std::exception_ptr& error);

inline QString boolText(bool value) { return value ? "true" : "false"; }

}  // namespace ui
