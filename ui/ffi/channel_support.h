// What the two channels have in common.
#pragma once

#include <QString>
#include <chrono>
#include <optional>
#include <stdexcept>
#include <string_view>

#include "common/json_object.h"

namespace ui {

// "<type>: <message> (rc=<rc>)"
class ChannelException : public std::runtime_error {
 public:
  const QString message;
  const std::optional<int> rc;  // The library's code, when it gave one.

 protected:
  ChannelException(const char* type, QString message, std::optional<int> rc);
};

// The object of an event: nothing unless it has a "cmd" that is a text and not empty.
std::optional<JsonObject> decodeEventObject(std::string_view text);

// The text, or its first `limit` characters and its length.
QString excerptOf(std::string_view text, int limit = 200);

// "<what> payload=<text>", at the level verbose.
void logPayload(const char* what, std::string_view text);

// For the times in log lines.
class Stopwatch {
 public:
  std::chrono::milliseconds elapsed() const;
  QString note() const;  // " (12ms)"

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace ui
