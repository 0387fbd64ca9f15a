// A connector's sign-in or option form, read from the JSON text that describes it.
#pragma once

#include <functional>
#include <stdexcept>

#include "ui/protocols/form_rules.h"

namespace ui {

enum class ControlType { edit, password, checkbox, radio, url, browse, serverTimeOffset };

struct FieldValidator {
  QString type;
  std::optional<qint64> minValue;
};

// A text that the description leaves out is empty.
struct ProtocolField {
  // Where a radio choice is stored, and as what.
  QString choiceKey() const { return valueId.isEmpty() ? key : valueId; }
  QString choice() const { return value.isEmpty() ? key : value; }
  bool wantsInteger() const { return validator && validator->type == "integer"; }
  bool isCredential() const { return property == "account" || property == "password"; }

  QString key;
  ControlType type = ControlType::edit;
  QString label;
  QString text;  // The caption of a check box or a radio choice.
  QString help;
  QString placeholder;
  QString property;
  FormValue defaultValue;
  bool enabled = true;
  QString valueId;
  QString value;
  std::optional<FieldValidator> validator;
  QString scheme;  // This and the port: what an address starts with.
  std::optional<qint64> port;
  QString labelHours;
  QString labelMins;
  QString subgroup;  // The title of the inner group that it stands in.
};

struct ProtocolGroup {
  QString key;
  QString text;
  std::vector<ProtocolField> fields;
};

struct ProtocolForm {
  std::vector<ProtocolField> fields() const;  // Of all groups, in order.

  std::vector<ProtocolGroup> groups;
  FormRules rules;
  bool optionRequiredBeforeAuth = false;
};

// From an English text to the one that is shown. May be empty.
using FormTranslator = std::function<QString(const QString&)>;

struct FormFormatException : std::runtime_error {
  explicit FormFormatException(const std::string& message)
      : std::runtime_error("FormatException: " + message) {}
};

// Throws FormFormatException unless the text is a JSON object. What it can't use in one, it skips.
ProtocolForm parseProtocolForm(const QString& text, const QString& productName,
                               const FormTranslator& translator = nullptr);

FormValues initialFormValues(const ProtocolForm& form);
FormValues radioDefaults(const ProtocolForm& form);
FormValues checkboxDefaults(const ProtocolForm& form);

// A field that wants a number and holds none gets its default: a connector could not read it.
FormValues withReadableNumbers(const ProtocolForm& form, FormValues values);

}  // namespace ui
