#include "browse/shim_hosts.h"

#include <cstdlib>

#include "browse/events.h"
#include "browse/result.h"
#include "browse/shim_logger.h"
#include "common/text.h"
#include "common/text_result.h"

namespace tsbr {

void ShimProtocolManager::FromJson(const JsonObject& object) {
  const std::lock_guard lock(mutex_);
  Store(object);
}

void ShimProtocolManager::SetHandle(int64_t handle) {
  const std::lock_guard lock(mutex_);
  handle_ = handle;
}

void ShimProtocolManager::Store(const JsonObject& object) {
  if (!object.IsObject()) return;
  for (const std::string& name : object.GetKeys()) {
    const JsonObject value = object[name];
    values_[name] = value.IsText() ? static_cast<std::string>(value) : Dump(value);
  }
}

JsonObject ShimProtocolManager::ToJson() const {
  JsonObject object = JsonObject::GetEmptyObject();
  for (const auto& [name, value] : values_) object.Insert(name.c_str(), value);
  return object;
}

AERROR ShimProtocolManager::CheckValidation(const char* module_text, char*, int*) {
  if (!module_text) return AERROR::FAILED;
  const std::lock_guard lock(mutex_);
  validation_text_ = module_text;
  return AERROR::SUCCESS;
}

AERROR ShimProtocolManager::WriteConfiguration(const char*, const char* key, const char* value,
                                               bool) {
  std::unique_lock lock(mutex_);
  if (value && !*OrEmpty(key)) {
    if (const auto several = JsonObject::Parse(value)) Store(*several);
  } else if (key) {
    values_[key] = OrEmpty(value);
  }
  const JsonObject payload = ToJson();
  const int64_t handle = handle_;
  lock.unlock();
  if (handle != 0) EmitWriteback(handle, payload);
  return AERROR::SUCCESS;
}

AERROR ShimProtocolManager::ReadConfiguration(const char*, const char* key, char* buf, int* len) {
  if (!key || !len) return AERROR::INVALID_PARAMETER;
  const std::lock_guard lock(mutex_);
  const auto found = values_.find(key);
  return found == values_.end() ? AERROR::FAILED : CopyText(found->second, buf, len);
}

char* ShimProtocolAuth::ValidateCredential(IProtocol_V2*, const char* sign_in_json) {
  if (!sign_in_json) return nullptr;
  if (in_connect_) return refresh_granted_.exchange(true) ? nullptr : DupToHeap(sign_in_json);
  if (!refresh_refused_.exchange(true)) {
    ShimLogger::Instance().Note("refresh denied outside Connect - session needs reauth");
  }
  return nullptr;
}

void ShimProtocolAuth::FreeBuffer(char* text) { free(text); }

}  // namespace tsbr
