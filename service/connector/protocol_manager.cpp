#include "service/connector/protocol_manager.h"

#include <cstdint>

#include "common/log.h"
#include "common/text.h"
#include "common/text_result.h"
#include "service/pipe/messages.h"

namespace {

constexpr char kAccessToken[] = "access_token", kRefreshToken[] = "refresh_token";

std::string Fingerprint(const std::string& token) {
  if (token.empty()) return "-";
  return string_format("%08x", static_cast<uint32_t>(std::hash<std::string>()(token)));
}

}  // namespace

ProtocolManager::ProtocolManager(const JsonObject& protocol_info, EventSender send)
    : send_(std::move(send)),
      configuration_(protocol_info.IsObject() ? protocol_info.Copy() : JsonObject()) {}

AERROR ProtocolManager::CheckValidation(const char* module_text, char*, int*) {
  TS_LOG(DEBUG, kLogService, "connector %s", OrEmpty(module_text));
  return AERROR::SUCCESS;
}

AERROR ProtocolManager::WriteConfiguration(const char* pid, const char* key, const char* value,
                                           bool force) {
  const std::string name = OrEmpty(key);
  if (!pid || (name.empty() && !value)) return AERROR::INVALID_PARAMETER;
  const std::lock_guard in_order(write_order_mutex_);
  Store(name, OrEmpty(value));
  if (*pid) send_(WriteProtocolInfoMessage("ProtocolManager", force, ToJson()));
  return AERROR::SUCCESS;
}

void ProtocolManager::Store(const std::string& key, const std::string& value) {
  const std::lock_guard lock(mutex_);
  if (!key.empty()) {
    configuration_.Insert(key.c_str(), value);
  } else if (const auto members = JsonObject::Parse(value); members && members->IsObject()) {
    for (const std::string& name : members->GetKeys()) {
      configuration_.Insert(name.c_str(), (*members)[name]);
    }
  }
}

AERROR ProtocolManager::ReadConfiguration(const char*, const char* key, char* buf, int* len) {
  if (!key || !len) return AERROR::INVALID_PARAMETER;
  const JsonObject configuration = ToJson();
  const JsonObject value = configuration[key];
  if (!value.IsValid()) return AERROR::FAILED;
  return CopyText(value.IsObject() || value.IsArray() ? value.ToText() : std::string(value), buf,
                  len);
}

JsonObject ProtocolManager::ToJson() const {
  const std::lock_guard lock(mutex_);
  return configuration_.Copy();
}

void ProtocolManager::UpdateTokens(const JsonObject& protocol_info) {
  const std::string before = TokenPrints();
  std::string changed;
  for (const char* name : {kAccessToken, kRefreshToken}) {
    if (!protocol_info.Find(name)) continue;
    const std::string token = protocol_info.TextAt(name);
    const std::lock_guard lock(mutex_);
    if (configuration_.Find(name) && configuration_.TextAt(name) == token) continue;
    configuration_.Insert(name, token);
    changed += (changed.empty() ? "" : ", ") + std::string(name);
  }
  TS_LOG(MESSAGE, kLogService, "UPDATE-PROTOCOL-INFO pm_ tokens: %s (%s -> %s) (#1177)",
         (changed.empty() ? "unchanged" : changed + " updated").c_str(), before.c_str(),
         TokenPrints().c_str());
}

std::string ProtocolManager::TokenPrints() const {
  const std::lock_guard lock(mutex_);
  return "at=" + Fingerprint(configuration_.TextAt(kAccessToken)) +
         " rt=" + Fingerprint(configuration_.TextAt(kRefreshToken));
}
