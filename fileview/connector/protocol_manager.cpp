#include "fileview/connector/protocol_manager.h"

#include "common/text.h"

namespace {

JsonObject AsTexts(const JsonObject& members) {
  JsonObject texts = JsonObject::GetEmptyObject();
  if (!members.IsObject()) return texts;
  for (const std::string& name : members.GetKeys()) {
    const JsonObject value = members[name];
    const bool nested = value.IsObject() || value.IsArray();
    texts.Insert(name.c_str(), nested ? value.ToText() : std::string(value));
  }
  return texts;
}

}  // namespace

void ProtocolManager::SetTSCore(TSCore* core) {
  if (core) core_ = core;
}

void ProtocolManager::SetWriteConfigurationCallback(WriteCallback callback, void* user) {
  callback_ = callback;
  callback_user_ = user;
}

AERROR ProtocolManager::CheckValidation(const char* module_text, char*, int*) {
  if (!module_text) return AERROR::FAILED;
  module_text_ = module_text;
  if (!core_) throw AERROR::NOT_SUPPORTED;
  return AERROR::SUCCESS;
}

AERROR ProtocolManager::WriteConfiguration(const char*, const char* key, const char* value, bool) {
  const std::string name = OrEmpty(key);
  std::string text = OrEmpty(value);
  if (name.empty()) text = AsTexts(JsonObject::Parse(text).value_or(JsonObject())).ToText();
  store_.Write(name, text, [this](const JsonObject& all) {
    if (callback_) callback_(AsTexts(all).ToText().c_str(), callback_user_);
  });
  return AERROR::SUCCESS;
}

AERROR ProtocolManager::ReadConfiguration(const char*, const char* key, char* buf, int* len) {
  return store_.Read(key, buf, len);
}

std::string ProtocolManager::ReadConfiguration(const char*, const char* key) {
  return store_.Find(OrEmpty(key)).value_or("");
}

JsonObject ProtocolManager::ToJson() const { return AsTexts(store_.ToJson()); }

void ProtocolManager::FromJson(JsonObject members) { store_.Merge(AsTexts(members)); }
