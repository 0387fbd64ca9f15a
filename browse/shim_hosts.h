// What a session's connector calls back. Both are thread-safe.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/connector_store.h"
#include "common/host_interfaces.h"
#include "common/json_object.h"

namespace tsbr {

// Keeps the connector's configuration, as texts, and sends all of it back after every write:
// one at a time, or an older token could overtake a newer one and be stored.
class ShimProtocolManager final : public IProtocolManager {
 public:
  // Takes over the members of an object; anything else is ignored.
  void FromJson(const JsonObject& object);
  // Writes before this call are kept, but sent nowhere.
  void SetHandle(int64_t handle) { handle_ = handle; }

  AERROR CheckValidation(const char* module_text, char* buf, int* len) override;
  AERROR WriteConfiguration(const char* pid, const char* key, const char* value,
                            bool force) override;
  AERROR ReadConfiguration(const char* pid, const char* key, char* buf, int* len) override;

 private:
  ConnectorStore store_;
  std::atomic<int64_t> handle_ = 0;
};

// Renews no token. While it signs in, a connector gets its own text back once, since some ask
// before they try. A refusal after that marks the session as one that needs a new sign-in.
class ShimProtocolAuth final : public IProtocolAuth {
 public:
  void SetInConnect(bool in_connect) { in_connect_ = in_connect; }
  bool refresh_refused() const { return refresh_refused_; }

  char* ValidateCredential(IProtocol_V2* protocol, const char* sign_in_json) override;
  void FreeBuffer(char* text) override;

 private:
  std::atomic<bool> in_connect_ = false;
  std::atomic<bool> refresh_granted_ = false;
  std::atomic<bool> refresh_refused_ = false;
};

}  // namespace tsbr
