// What the controls of a connector's form hold.
#pragma once

#include <QString>
#include <map>
#include <optional>
#include <string>
#include <variant>

class JsonObject;

namespace ui {

struct ServerTimeOffset {
  QString toString() const;
  bool operator==(const ServerTimeOffset&) const = default;

  int hours = 0;
  int minutes = 0;
};

// A stored value that no control writes. It is saved again as it was.
struct OtherJson {
  bool operator==(const OtherJson&) const = default;

  std::string text;
};

using FormValue = std::variant<std::monostate, QString, bool, qint64, ServerTimeOffset, OtherJson>;
using FormValues = std::map<QString, FormValue>;  // By the controls' keys.

FormValue valueAt(const FormValues& values, const QString& key);  // None when it is missing.
QString textFormOf(const FormValue& value);                       // Empty for none.

// The value when it is a flag, else whether the default is the flag true.
bool checkboxValue(const FormValue& value, const FormValue& defaultValue);

FormValue formValueOf(const JsonObject& json);
// An offset has no JSON value of its own, and is set as its text form.
void insertFormValue(JsonObject& object, const char* name, const FormValue& value);

// Decimal digits with an optional sign, and blanks around them.
std::optional<qint64> wholeNumberOf(const QString& text);

}  // namespace ui
