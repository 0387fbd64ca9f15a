#include "ui/protocols/form_schema.h"

#include <algorithm>

#include "common/json_object.h"
#include "ui/log/ts_log.h"
#include "ui/protocols/form_url.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

std::optional<ControlType> controlTypeOf(const QString& name) {
  using enum ControlType;
  constexpr std::pair<const char*, ControlType> kNames[] = {
      {"edit", edit},
      {"password", password},
      {"checkbox", checkbox},
      {"radio", radio},
      {"url", url},
      {"browse", browse},
      {"server_time_offset", serverTimeOffset}};
  for (const auto& [wire, type] : kNames) {
    if (name == wire) return type;
  }
  return std::nullopt;
}

std::optional<qint64> integer(const JsonObject& object, const char* name) {
  const FormValue value = formValueOf(memberOf(object, name));
  const auto* number = std::get_if<qint64>(&value);
  return number ? std::optional(*number) : std::nullopt;
}

bool isGroup(const JsonObject& json) { return textOrEmpty(json, "type") == "group"; }

// The keys of `object`: first those that `owner` lists in its "order".
std::vector<std::string> ordered(const JsonObject& object, const JsonObject& owner) {
  std::vector<std::string> keys, rest = object.GetKeys();
  for (const JsonObject& listed : owner.ItemsAt("order")) {
    if (!listed.IsText()) continue;
    const std::string key = listed;
    if (std::erase(rest, key) > 0) keys.push_back(key);
  }
  keys.insert(keys.end(), rest.begin(), rest.end());
  return keys;
}

class FormReader {
 public:
  FormReader(const QString& product, const FormTranslator& translator)
      : product_(product), translator_(translator) {}

  ProtocolGroup readGroup(const QString& key, const JsonObject& json) const {
    ProtocolGroup group{key, shownText(json, "text")};
    addFields(key, json, QString(), group.fields);
    return group;
  }

 private:
  QString shownText(const JsonObject& object, const char* name) const {
    const QString text = textOrEmpty(object, name);
    return hideBackendName(translator_ ? translator_(text) : text, product_);
  }

  void addFields(const QString& path, const JsonObject& group, const QString& subgroup,
                 std::vector<ProtocolField>& fields) const {
    const JsonObject controls = group["controls"];
    if (!controls.IsObject()) return TsLog::w("ui", "폼 스키마: controls 가 없다 group=" + path);
    for (const std::string& name : ordered(controls, group)) {
      const QString key = QString::fromStdString(name);
      const JsonObject control = controls[name];
      if (!control.IsObject()) {
        TsLog::w("ui", "폼 스키마: 컨트롤이 객체가 아니다 group=" + path + " key=" + key);
      } else if (isGroup(control)) {
        const QString title = control["text"].IsText() ? shownText(control, "text") : subgroup;
        addFields(path + "/" + key, control, title, fields);
      } else if (const auto type = controlTypeOf(textOrEmpty(control, "type"))) {
        fields.push_back(readField(key, *type, control));
        fields.back().subgroup = subgroup;
      } else {
        TsLog::d("ui", "폼 스키마: 모르는 컨트롤 타입이라 건너뛴다 key=" + key +
                           " type=" + displayTextOf(control["type"]));
      }
    }
  }

  ProtocolField readField(const QString& key, ControlType type, const JsonObject& control) const {
    ProtocolField field{
        .key = key,
        .type = type,
        .label = shownText(control, "label"),
        .text = shownText(control, "text"),
        .help = shownText(control, "help"),
        .placeholder = hideBackendName(textOrEmpty(control, "placeholder"), product_),
        .property = textOrEmpty(control, "property"),
        .defaultValue = formValueOf(control["default"]),
        .enabled = formValueOf(control["enable"]) != FormValue(false),
        .valueId = textOrEmpty(control, "value_id"),
        .value = textOrEmpty(control, "value"),
        .scheme = textOrEmpty(control, "scheme"),
        .port = integer(control, "port"),
        .labelHours = shownText(control, "label_hours"),
        .labelMins = shownText(control, "label_mins")};
    if (type == ControlType::serverTimeOffset) {
      field.defaultValue =
          ServerTimeOffset{static_cast<int>(integer(control, "spinbox_hours").value_or(0)),
                           static_cast<int>(integer(control, "spinbox_mins").value_or(0))};
    }
    if (const JsonObject validator = control["validator"]; validator.IsObject()) {
      field.validator = {displayTextOf(validator["type"]), integer(validator, "min_value")};
    }
    return field;
  }

  const QString& product_;
  const FormTranslator& translator_;
};

}  // namespace

std::vector<ProtocolField> ProtocolForm::fields() const {
  std::vector<ProtocolField> all;
  for (const ProtocolGroup& group : groups) std::ranges::copy(group.fields, back_inserter(all));
  return all;
}

ProtocolForm parseProtocolForm(const QString& text, const QString& productName,
                               const FormTranslator& translator) {
  const std::optional<JsonObject> top = JsonObject::Parse(text.toStdString());
  if (!top) throw FormFormatException("폼 스키마가 JSON 이 아니다");
  if (!top->IsObject()) {
    throw FormFormatException("폼 스키마의 최상위가 객체가 아니다: " + kindOf(*top).toStdString());
  }
  const FormReader reader(productName, translator);
  ProtocolForm form;
  for (const std::string& key : ordered(*top, *top)) {
    const JsonObject group = (*top)[key];
    if (isGroup(group)) form.groups.push_back(reader.readGroup(QString::fromStdString(key), group));
  }
  form.rules = parseFormRules(textOrEmpty((*top)["events"], "script"));
  form.optionRequiredBeforeAuth = boolOf(*top, "option_required_before_auth");
  return form;
}

FormValues initialFormValues(const ProtocolForm& form) {
  FormValues values;
  for (const ProtocolField& field : form.fields()) {
    const bool chosen = field.defaultValue == FormValue(true);
    switch (field.type) {
      case ControlType::edit:
      case ControlType::password:
      case ControlType::browse:
        values[field.key] = textFormOf(field.defaultValue);
        break;
      case ControlType::checkbox:
        values[field.key] = chosen;
        break;
      case ControlType::radio:
        if (chosen) values[field.choiceKey()] = field.choice();
        break;
      case ControlType::url:
        values[field.key] = formatFormUrl({field.scheme, "", field.port});
        break;
      case ControlType::serverTimeOffset:
        values[field.key] = field.defaultValue;
        break;
    }
  }
  return values;
}

FormValues radioDefaults(const ProtocolForm& form) {
  FormValues defaults;
  for (const ProtocolField& field : form.fields()) {
    if (field.type == ControlType::radio && field.defaultValue == FormValue(true)) {
      defaults[field.choiceKey()] = field.choice();
    }
  }
  return defaults;
}

FormValues checkboxDefaults(const ProtocolForm& form) {
  FormValues defaults;
  for (const ProtocolField& field : form.fields()) {
    if (field.type == ControlType::checkbox) defaults[field.key] = field.defaultValue;
  }
  return defaults;
}

FormValues withReadableNumbers(const ProtocolForm& form, FormValues values) {
  for (const ProtocolField& field : form.fields()) {
    const auto value = values.find(field.key);
    if (field.wantsInteger() && value != values.end() &&
        !wholeNumberOf(textFormOf(value->second))) {
      value->second = textFormOf(field.defaultValue);
    }
  }
  return values;
}

}  // namespace ui
