// The mount service's calls for a connector that is signed in but not mounted.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "ui/state/task.h"

namespace ui {

struct ProtocolCreateRaw {
  int code = 0;      // The connection's id when it is above 0.
  std::string text;  // The connector's "protocol_info".
};

struct ProtocolCommandRaw {
  int code = 0;
  std::string text;
};

// The three parts of a drive record, as JSON.
struct ProtocolCreateRequest {
  std::string type, connectInfo, optionInfo, protocolInfo;
};

struct ProtocolCommand {
  std::string cmd;
  std::optional<std::string> param;
  int bufferSize = 2048;
  bool retryOnInsufficient = true;
};

// A test replaces single ones.
struct ProtocolCalls {
  // Each runs on a worker of its own, for as long as the service takes.
  static ProtocolCalls ofService();

  std::function<Task<ProtocolCreateRaw>(ProtocolCreateRequest)> create;
  std::function<Task<ProtocolCommandRaw>(int id, ProtocolCommand)> command;
  std::function<Task<int>(int id)> destroy;
  std::function<Task<int>()> probe;
};

}  // namespace ui
