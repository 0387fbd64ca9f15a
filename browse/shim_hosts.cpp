#include "browse/shim_hosts.h"

#include <cstdlib>

#include "browse/events.h"
#include "browse/result.h"
#include "browse/shim_logger.h"
#include "common/text.h"

namespace tsbr {
namespace {

JsonObject AsTexts(const JsonObject& object) {
  JsonObject texts = JsonObject::GetEmptyObject();
  if (!object.IsObject()) return texts;
  for (const std::string& name : object.GetKeys()) {
    const JsonObject value = object[name];
    texts.Insert(name.c_str(), value.IsText() ? static_cast<std::string>(value) : Dump(value));
  }
  return texts;
}

}  // namespace

void ShimProtocolManager::FromJson(const JsonObject& object) { store_.Merge(AsTexts(object)); }

AERROR ShimProtocolManager::CheckValidation(const char* module_text, char*, int*) {
  return module_text ? AERROR::SUCCESS : AERROR::FAILED;
}

AERROR ShimProtocolManager::WriteConfiguration(const char*, const char* key, const char* value,
                                               bool) {
  std::string text = OrEmpty(value);
  if (!*OrEmpty(key)) text = Dump(AsTexts(JsonObject::Parse(text).value_or(JsonObject())));
  store_.Write(OrEmpty(key), text, [this](const JsonObject& all) {
    if (handle_ != 0) EmitWriteback(handle_, AsTexts(all));
  });
  return AERROR::SUCCESS;
}

AERROR ShimProtocolManager::ReadConfiguration(const char*, const char* key, char* buf, int* len) {
  return store_.Read(key, buf, len);
}

char* ShimProtocolAuth::ValidateCredential(IProtocol_V2*, const char* sign_in_json) {
  if (!sign_in_json) return nullptr;
  if (in_connect_) return DupToHeap(refresh_granted_.exchange(true) ? "" : sign_in_json);
  if (!refresh_refused_.exchange(true)) {
    ShimLogger::Instance().Note("refresh denied outside Connect - session needs reauth");
  }
  return DupToHeap("");
}

void ShimProtocolAuth::FreeBuffer(char* text) { free(text); }

}  // namespace tsbr
