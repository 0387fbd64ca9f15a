// A drive record's "protocol_info": what the connector keeps for itself, such as renewed tokens.
#pragma once

#include <optional>

#include "common/json_object.h"

namespace ui {

inline constexpr const char* kTokenKeys[] = {"access_token", "refresh_token"};

// `edited` over `stored`, whose "pid" stays. A token is the edited one, else that of the sign-in
// result, else the stored one. What is no object counts as an empty one.
JsonObject protocolInfoForSave(const std::optional<JsonObject>& signInResult,
                               const JsonObject& stored, const JsonObject& edited);

// Whether `computed` holds anything new but a "session_key".
bool protocolInfoChangedForCancel(const JsonObject& stored, const JsonObject& computed);

}  // namespace ui
