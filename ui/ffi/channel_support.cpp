#include "ui/ffi/channel_support.h"

#include "ui/log/ts_log.h"

namespace ui {

ChannelException::ChannelException(const char* type, QString message, std::optional<int> rc)
    : std::runtime_error(type + (": " + message.toStdString()) +
                         (rc ? " (rc=" + std::to_string(*rc) + ")" : "")),
      message(std::move(message)),
      rc(rc) {}

std::optional<JsonObject> decodeEventObject(std::string_view text) {
  std::optional<JsonObject> object = JsonObject::Parse(text);
  const auto cmd = object ? object->Find("cmd") : std::nullopt;
  if (!cmd || !cmd->IsText() || std::string(*cmd).empty()) return std::nullopt;
  return object;
}

QString excerptOf(std::string_view text, int limit) {
  const QString whole = QString::fromUtf8(text.data(), static_cast<int>(text.size()));
  if (whole.size() <= limit) return whole;
  return whole.left(limit) + "… (총 " + QString::number(whole.size()) + "자)";
}

void logPayload(const char* what, std::string_view text) {
  if (!TsLog::isOn(TsLogLevel::verbose)) return;
  TsLog::v("ipc", what + (" payload=" + QString::fromStdString(std::string(text))));
}

std::chrono::milliseconds Stopwatch::elapsed() const {
  return floor<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start_);
}

QString Stopwatch::note() const { return QString(" (%1ms)").arg(elapsed().count()); }

}  // namespace ui
