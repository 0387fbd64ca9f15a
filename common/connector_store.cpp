#include "common/connector_store.h"

#include "common/text_result.h"

void ConnectorStore::Merge(const JsonObject& members) {
  if (!members.IsObject()) return;
  const std::lock_guard lock(mutex_);
  for (const std::string& name : members.GetKeys()) values_.Insert(name.c_str(), members[name]);
}

void ConnectorStore::Set(const std::string& key, const std::string& value) {
  const std::lock_guard lock(mutex_);
  values_.Insert(key.c_str(), value);
}

void ConnectorStore::Write(const std::string& key, const std::string& value,
                           const std::function<void(const JsonObject&)>& report) {
  const std::lock_guard in_order(write_order_mutex_);
  if (key.empty()) {
    Merge(JsonObject::Parse(value).value_or(JsonObject()));
  } else {
    Set(key, value);
  }
  report(ToJson());
}

std::optional<std::string> ConnectorStore::Find(const char* key) const {
  const std::lock_guard lock(mutex_);
  const JsonObject value = values_[key];
  if (!value.IsValid()) return std::nullopt;
  return value.IsObject() || value.IsArray() ? value.ToText() : std::string(value);
}

AERROR ConnectorStore::Read(const char* key, char* buf, int* len) const {
  if (!key || !len) return AERROR::INVALID_PARAMETER;
  const std::optional<std::string> value = Find(key);
  return value ? CopyText(*value, buf, len) : AERROR::FAILED;
}

JsonObject ConnectorStore::ToJson() const {
  const std::lock_guard lock(mutex_);
  return values_.Copy();
}
