#pragma once

#include <string>

#include "common/connector_store.h"
#include "common/host_interfaces.h"
#include "platform/export.h"

class TSCore;

// Where a browser's connector keeps its state, all of it as texts. Set it up before the connector
// is made; from then on any thread may call it.
class TS_VISIBLE ProtocolManager : public IProtocolManager {
 public:
  // Gets all that is stored, as JSON text, after each write and on the writer's thread.
  using WriteCallback = void (*)(const char* json, void* user);

  virtual ~ProtocolManager() = default;

  void SetTSCore(TSCore* core);  // Null is ignored.
  void SetWriteConfigurationCallback(WriteCallback callback, void* user);

  // Throws NOT_SUPPORTED without an account client, so that no connector is made.
  AERROR CheckValidation(const char* module_text, char* buf, int* len) override;
  AERROR WriteConfiguration(const char* pid, const char* key, const char* value,
                            bool force) override;
  AERROR ReadConfiguration(const char* pid, const char* key, char* buf, int* len) override;
  virtual std::string ReadConfiguration(const char* pid, const char* key);

  JsonObject ToJson() const;
  void FromJson(JsonObject members);  // Other keys stay.
  std::string GetKey() const { return module_text_; }

 private:
  std::string module_text_;
  TSCore* core_ = nullptr;
  ConnectorStore store_;
  WriteCallback callback_ = nullptr;
  void* callback_user_ = nullptr;
};
