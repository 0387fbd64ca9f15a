// Members of an object that came from outside, named by a path such as "data/method". None of these
// throws, whatever `object` is, and only the loose ones take a member of another kind.
#pragma once

#include <QString>
#include <optional>

#include "common/json_object.h"

namespace ui {

JsonObject memberOf(const JsonObject& object, const char* path);  // A copy; null when missing.
JsonObject objectOf(const JsonObject& object, const char* path);  // A copy; else an empty one.
bool hasObject(const JsonObject& object, const char* path);
bool hasMember(const JsonObject& object, const char* name);  // Not a path. Also one that is null.

std::optional<QString> textOf(const JsonObject& object, const char* path);  // Never empty.
QString textOrEmpty(const JsonObject& object, const char* path);
std::optional<double> numberOf(const JsonObject& object, const char* path);
std::optional<qint64> integerOf(const JsonObject& object, const char* path);  // Drops a fraction.
bool boolOf(const JsonObject& object, const char* path);

// Also a number as its decimal text; else empty.
QString looseTextOf(const JsonObject& object, const char* path);
// Also a text that is an integer; else 0.
qint64 looseIntegerOf(const JsonObject& object, const char* path);
// Also the text "true" in any capitals.
bool looseBoolOf(const JsonObject& object, const char* path);

// An object with the members of both, where those of `over` count.
JsonObject overlaid(const JsonObject& object, const JsonObject& over);
// A text as it is, anything else as JSON.
QString displayTextOf(const JsonObject& value);
// For a log line that must not hold the value: "Map", "List", "String", "bool", "num" or "null".
QString kindOf(const JsonObject& value);

}  // namespace ui
