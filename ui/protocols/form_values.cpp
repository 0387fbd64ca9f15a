#include "ui/protocols/form_values.h"

#include "common/json_object.h"

namespace ui {

QString ServerTimeOffset::toString() const {
  return QString("ServerTimeOffset(%1 h, %2 m)").arg(hours).arg(minutes);
}

FormValue valueAt(const FormValues& values, const QString& key) {
  const auto found = values.find(key);
  return found == values.end() ? FormValue() : found->second;
}

QString textFormOf(const FormValue& value) {
  if (const auto* text = std::get_if<QString>(&value)) return *text;
  if (const auto* flag = std::get_if<bool>(&value)) return *flag ? "true" : "false";
  if (const auto* number = std::get_if<qint64>(&value)) return QString::number(*number);
  if (const auto* offset = std::get_if<ServerTimeOffset>(&value)) return offset->toString();
  if (const auto* other = std::get_if<OtherJson>(&value)) return other->text.c_str();
  return {};
}

bool checkboxValue(const FormValue& value, const FormValue& defaultValue) {
  const auto* flag = std::get_if<bool>(&value);
  return flag ? *flag : defaultValue == FormValue(true);
}

FormValue formValueOf(const JsonObject& json) {
  if (!json.IsValid()) return {};
  if (json.IsText()) return QString::fromStdString(json);
  if (json.IsBool()) return static_cast<bool>(json);
  const std::string text = json.ToText();
  if (const auto number = wholeNumberOf(text.c_str())) return *number;
  return OtherJson{text};
}

void insertFormValue(JsonObject& object, const char* name, const FormValue& value) {
  if (const auto* flag = std::get_if<bool>(&value)) {
    object.Insert(name, *flag);
  } else if (const auto* number = std::get_if<qint64>(&value)) {
    object.Insert(name, *number);
  } else if (const auto* other = std::get_if<OtherJson>(&value)) {
    object.Insert(name, JsonObject(other->text));
  } else if (value == FormValue()) {
    object.Insert(name, JsonObject());
  } else {
    object.Insert(name, textFormOf(value).toStdString());
  }
}

std::optional<qint64> wholeNumberOf(const QString& text) {
  bool ok = false;
  const qint64 number = text.toLongLong(&ok);
  return ok ? std::optional(number) : std::nullopt;
}

}  // namespace ui
