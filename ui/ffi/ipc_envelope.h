#pragma once

#include <QString>
#include <stdexcept>
#include <string_view>

#include "common/json_object.h"

namespace ui {

// The agent's reply to a command.
struct IpcEnvelope {
  // Throws IpcEnvelopeFormatException.
  static IpcEnvelope parse(std::string_view text);

  QString cmd;
  QString responseOf;
  int code = 0;     // An agent_code. kNotSignedIn: the agent doesn't know the token.
  JsonObject data;  // The whole "data" object, "code" included.
};

class IpcEnvelopeFormatException : public std::runtime_error {
 public:
  IpcEnvelopeFormatException(QString reason, std::string_view raw);

  const QString reason;
  const std::string raw;
};

}  // namespace ui
