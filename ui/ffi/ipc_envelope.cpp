#include "ui/ffi/ipc_envelope.h"

#include <algorithm>
#include <climits>

#include "ui/ffi/channel_support.h"

namespace ui {
namespace {

constexpr int kLongestRawText = 512;

QString kindOf(const JsonObject& value) {
  if (value.IsArray()) return "array";
  if (value.IsText()) return "text";
  if (value.IsBool()) return "bool";
  return value.IsNumber() ? "number" : "null";
}

}  // namespace

IpcEnvelope IpcEnvelope::parse(std::string_view text) {
  const std::optional<JsonObject> reply = JsonObject::Parse(text);
  if (!reply) {
    throw IpcEnvelopeFormatException(
        QString("JSON 이 아니다: ") + GetAERRORA(AERROR::JSON_PARSE_FAILED), text);
  }
  if (!reply->IsObject()) {
    throw IpcEnvelopeFormatException("최상위가 JSON 객체가 아니다 (" + kindOf(*reply) + ").", text);
  }
  const auto member = [&](const char* path, bool (JsonObject::*fits)() const) {
    const JsonObject value = reply->Find(path).value_or(JsonObject());
    if ((value.*fits)()) return value;
    throw IpcEnvelopeFormatException(QString("봉투 형식이 아니다: %1 is %2")
                                         .arg(path, value.IsObject() ? "object" : kindOf(value)),
                                     text);
  };
  IpcEnvelope envelope;
  envelope.cmd = QString::fromStdString(member("cmd", &JsonObject::IsText));
  envelope.responseOf = QString::fromStdString(member("response_of", &JsonObject::IsText));
  envelope.data = member("data", &JsonObject::IsObject).Copy();
  const double code = member("data/code", &JsonObject::IsNumber);
  envelope.code = static_cast<int>(std::clamp<double>(code, INT_MIN, INT_MAX));
  return envelope;
}

IpcEnvelopeFormatException::IpcEnvelopeFormatException(QString reason, std::string_view raw)
    : std::runtime_error(("tsagent 응답을 파싱하지 못했습니다: " + reason +
                          "\n  원문: " + excerptOf(raw, kLongestRawText))
                             .toStdString()),
      reason(std::move(reason)),
      raw(raw) {}

}  // namespace ui
