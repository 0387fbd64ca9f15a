#pragma once

#include <QString>

namespace ui {

// Replaces the value of every sensitive key by "***": in JSON, in JSON inside a JSON string at any
// depth of escaping, and in `key=value` texts. All else stays as it is.
QString redactSensitive(const QString& text);

}  // namespace ui
