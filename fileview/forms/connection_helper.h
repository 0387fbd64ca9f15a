#pragma once

#include <string>
#include <unordered_map>

#include "common/json_object.h"
#include "platform/export.h"

class QNetworkProxy;

// A connection's proxy in the JSON of forms and connectors.
class TS_VISIBLE ConnectionHelper {
 public:
  virtual ~ConnectionHelper() = default;

  // The option value {"id": "proxy", "value": {"type", "host", "port", "user", "password"}}.
  static JsonObject FillProxy(QNetworkProxy* proxy);
  // The reverse, from {"values": {"proxy"}}. Without that value, or with an unknown type, it is the
  // application's proxy; a malformed one gives NoProxy.
  static void FillProxy(QNetworkProxy* proxy, JsonObject& options);

  // The older form: "proxy_type", "proxy_host", "proxy_port", "proxy_user" and "proxy_password",
  // each {"value": text}.
  static void FillProxyTo(QNetworkProxy* proxy, JsonObject& fields);
  // Those of the five that stand in [{"data": [{name: field}]}].
  static std::unordered_map<std::string, JsonObject> GetProxyNodes(JsonObject& groups);
};
