#pragma once

#include <functional>
#include <string>

#include "common/http/proxy.h"
#include "common/json_object.h"

// Filled forms, as Connect and the option "option_fields" bring them:
// {"values": {name: {"value": ...}}}.

// Calls `visit` with each name and its entry, in name order. False when the text is unreadable or
// `visit` threw; the walk goes on after that.
bool ForEachFormValue(const char* text,
                      const std::function<void(const std::string& name, JsonObject& entry)>& visit);

// An entry's "value". They throw an AERROR for one that doesn't fit.
std::string TextValue(JsonObject& entry);
bool BoolValue(JsonObject& entry);
long long NumberValue(JsonObject& entry);  // a number, or a text that begins with one
ProxySettings ProxyValue(JsonObject& entry);
