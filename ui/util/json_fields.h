// Members of an object that came from outside. None of these throws, whatever `object` is.
#pragma once

#include <QString>
#include <optional>

#include "common/json_object.h"

namespace ui {

// A copy; null when it is missing.
JsonObject memberOf(const JsonObject& object, const char* name);
bool hasMember(const JsonObject& object, const char* name);  // Also one that is null.
// An object with the members of both, where those of `over` count.
JsonObject overlaid(const JsonObject& object, const JsonObject& over);
// Only a text that is not empty.
std::optional<QString> textOf(const JsonObject& object, const char* name);
// A text, or a number as its decimal text; else empty.
QString looseTextOf(const JsonObject& object, const char* name);
// A number without its fraction, or a text that is an integer; else 0.
qint64 integerOf(const JsonObject& object, const char* name);
// Only the JSON value true.
bool boolOf(const JsonObject& object, const char* name);
// That, or the text "true" in any capitals.
bool flagOf(const JsonObject& object, const char* name);

// These take a path, "data/method". The text is empty unless the member is one.
QString TextMember(const JsonObject& object, const char* path);
std::optional<int> IntMember(const JsonObject& object, const char* path);
qint64 Int64Member(const JsonObject& object, const char* path, qint64 fallback = 0);
std::optional<double> NumberMember(const JsonObject& object, const char* path);
bool HasObjectMember(const JsonObject& object, const char* path);

// A text as it is, anything else as JSON.
QString displayTextOf(const JsonObject& value);
// For a log line that must not hold the value: "Map", "List", "String", "bool", "num" or "null".
QString kindOf(const JsonObject& value);

}  // namespace ui
