#pragma once

#include <functional>
#include <string>

#include "common/connector_store.h"
#include "common/host_interfaces.h"
#include "common/json_object.h"

// Takes a message for the service's clients. Called from any thread.
using EventSender = std::function<void(const JsonObject& message)>;

// What one connector stores: the drive's "protocol_info", with its tokens. Every write is sent on
// at once, so that the agent can keep it. Any thread.
class ProtocolManager final : public IProtocolManager {
 public:
  ProtocolManager(const JsonObject& protocol_info, EventSender send);

  AERROR CheckValidation(const char* module_text, char* buf, int* len) override;
  // With an empty pid the value is stored but not sent on.
  AERROR WriteConfiguration(const char* pid, const char* key, const char* value,
                            bool force) override;
  AERROR ReadConfiguration(const char* pid, const char* key, char* buf, int* len) override;

  JsonObject ToJson() const { return store_.ToJson(); }
  // Takes over the tokens that somebody else has renewed.
  void UpdateTokens(const JsonObject& protocol_info);
  // Fingerprints of the two tokens, by which log lines can be compared.
  std::string TokenPrints() const;

 private:
  const EventSender send_;
  ConnectorStore store_;
};
