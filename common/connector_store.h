#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "common/aerror.h"
#include "common/json_object.h"

// What one connector stores, a drive's "protocol_info" with its tokens: the core of a host's
// IProtocolManager. Any thread.
class ConnectorStore {
 public:
  // Takes over the members of an object, beside those it has. Anything else is ignored.
  void Merge(const JsonObject& members);
  void Set(const std::string& key, const std::string& value);

  // A connector's write: with an empty key, `value` is a JSON object of several. Then `report` gets
  // all that is stored. Reports come one at a time, and the last one is the newest.
  void Write(const std::string& key, const std::string& value,
             const std::function<void(const JsonObject&)>& report);

  // An object or an array reads as its JSON text.
  std::optional<std::string> Find(const char* key) const;
  // As IProtocolManager::ReadConfiguration.
  AERROR Read(const char* key, char* buf, int* len) const;

  JsonObject ToJson() const;  // Null while nothing is stored.

 private:
  std::mutex write_order_mutex_;  // Held from a write until it is reported.
  mutable std::mutex mutex_;
  JsonObject values_;
};
