#include "connectors/common/options.h"

#include <cerrno>
#include <cstdlib>

bool ForEachFormValue(
    const char* text,
    const std::function<void(const std::string& name, JsonObject& entry)>& visit) try {
  JsonObject form(text);
  JsonObject values = form["values"];
  bool all_read = true;
  for (const std::string& name : values.GetKeys()) {
    JsonObject entry = values[name];
    try {
      visit(name, entry);
    } catch (...) {
      all_read = false;  // The rest still counts: the proxy may be among it.
    }
  }
  return all_read;
} catch (...) {
  return false;
}

std::string TextValue(JsonObject& entry) { return entry["value"]; }

bool BoolValue(JsonObject& entry) { return entry["value"]; }

long long NumberValue(JsonObject& entry) {
  const std::string text = TextValue(entry);
  char* end = nullptr;
  errno = 0;
  const long long number = std::strtoll(text.c_str(), &end, 10);
  if (end == text.c_str() || errno == ERANGE) throw AERROR::INVALID_PARAMETER;
  return number;
}

ProxySettings ProxyValue(JsonObject& entry) {
  const JsonObject value = entry["value"];
  return {.kind = value.BoolAt("direct") ? ProxyKind::kDirect
                                         : ProtocolUtil::curlProxyType(value.TextAt("type")),
          .host = value.TextAt("host"),
          .port = static_cast<int>(value.NumberAt("port")),
          .user = value.TextAt("user"),
          .password = value.TextAt("password")};
}
