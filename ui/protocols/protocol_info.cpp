#include "ui/protocols/protocol_info.h"

#include <algorithm>

#include "ui/util/json_fields.h"

namespace ui {

JsonObject protocolInfoForSave(const std::optional<JsonObject>& signInResult,
                               const JsonObject& stored, const JsonObject& edited) {
  JsonObject info = overlaid(stored, edited);
  if (textOf(stored, "pid")) info.Insert("pid", stored["pid"]);
  const JsonObject results = signInResult ? memberOf(*signInResult, "results") : JsonObject();
  for (const char* key : kTokenKeys) {
    if (textOf(edited, key)) continue;
    if (textOf(results, key)) {
      info.Insert(key, results[key]);
    } else if (hasMember(stored, key)) {
      info.Insert(key, stored[key]);
    } else {
      info.Remove(key);
    }
  }
  return info;
}

bool protocolInfoChangedForCancel(const JsonObject& stored, const JsonObject& computed) {
  const JsonObject before = stored.IsObject() ? stored : JsonObject();
  return std::ranges::any_of(computed.GetKeys(), [&](const std::string& key) {
    return key != "session_key" && displayTextOf(before[key]) != displayTextOf(computed[key]);
  });
}

}  // namespace ui
