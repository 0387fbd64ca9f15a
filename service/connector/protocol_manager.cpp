#include "service/connector/protocol_manager.h"

#include <cstdint>

#include "common/log.h"
#include "common/text.h"
#include "service/pipe/messages.h"

namespace {

constexpr char kAccessToken[] = "access_token", kRefreshToken[] = "refresh_token";

std::string Fingerprint(const std::string& token) {
  if (token.empty()) return "-";
  return string_format("%08x", static_cast<uint32_t>(std::hash<std::string>()(token)));
}

}  // namespace

ProtocolManager::ProtocolManager(const JsonObject& protocol_info, EventSender send)
    : send_(std::move(send)) {
  store_.Merge(protocol_info);
}

AERROR ProtocolManager::CheckValidation(const char* module_text, char*, int*) {
  TS_LOG(DEBUG, kLogService, "connector %s", OrEmpty(module_text));
  return AERROR::SUCCESS;
}

AERROR ProtocolManager::WriteConfiguration(const char* pid, const char* key, const char* value,
                                           bool force) {
  const std::string name = OrEmpty(key);
  if (!pid || (name.empty() && !value)) return AERROR::INVALID_PARAMETER;
  store_.Write(name, OrEmpty(value), [&](const JsonObject& all) {
    if (*pid) send_(WriteProtocolInfoMessage("ProtocolManager", force, all));
  });
  return AERROR::SUCCESS;
}

AERROR ProtocolManager::ReadConfiguration(const char*, const char* key, char* buf, int* len) {
  return store_.Read(key, buf, len);
}

void ProtocolManager::UpdateTokens(const JsonObject& protocol_info) {
  const std::string before = TokenPrints();
  std::string changed;
  for (const char* name : {kAccessToken, kRefreshToken}) {
    if (!protocol_info.Find(name)) continue;
    const std::string token = protocol_info.TextAt(name);
    if (store_.Find(name) == token) continue;
    store_.Set(name, token);
    changed += (changed.empty() ? "" : ", ") + std::string(name);
  }
  TS_LOG(MESSAGE, kLogService, "UPDATE-PROTOCOL-INFO pm_ tokens: %s (%s -> %s) (#1177)",
         (changed.empty() ? "unchanged" : changed + " updated").c_str(), before.c_str(),
         TokenPrints().c_str());
}

std::string ProtocolManager::TokenPrints() const {
  const JsonObject stored = ToJson();
  return "at=" + Fingerprint(stored.TextAt(kAccessToken)) +
         " rt=" + Fingerprint(stored.TextAt(kRefreshToken));
}
