// A record holds its tokens twice: in "connect_info" as they were at the sign-in, and in
// "protocol_info" as the connector has renewed them since.
#pragma once

#include <QString>
#include <optional>

#include "common/json_object.h"

namespace ui {

// The record's "connect_info" with the newer ones; an empty object when it has none.
JsonObject connectInfoWithLatestTokens(const JsonObject& record);

// The same, but nothing for a drive that does not sign in by OAuth.
std::optional<JsonObject> originOAuth(const JsonObject& record);

// For the log: keys and kinds, never a value.
QString describeAuthShape(const JsonObject& record);

}  // namespace ui
