// Stored values into a form's widgets, and out again.
#include <QButtonGroup>
#include <QCheckBox>
#include <QLineEdit>
#include <QSpinBox>

#include "common/json_of.h"
#include "fileview/forms/auth_template.h"
#include "fileview/forms/form_template.h"
#include "fileview/forms/url_widget.h"

using namespace form_template;

namespace {

bool IsLineEdit(const std::string& type) {
  return type == "edit" || type == "password" || type == "browse";
}

std::string ValueNameOf(const JsonObject& control, const std::string& name) {
  return TypeOf(control) == "radio" ? control.TextAt("value_id") : name;
}

void CheckButtonOf(const QString& value, QButtonGroup* group) {
  for (QAbstractButton* button : group->buttons()) {
    if (button->property("value").toString() == value) return button->setChecked(true);
  }
}

}  // namespace

void AuthTemplate::FillValues(JsonObject section, JsonObject values) {
  for (const std::string& name : section.GetKeys()) {
    if (TypeOf(section[name]) == "group") FillValuesOnGroup(section[name], values);
  }
}

void AuthTemplate::FillValuesOnGroup(JsonObject group, JsonObject values) {
  const JsonObject controls = std::as_const(group)["controls"];
  for (const std::string& name : controls.GetKeys()) {
    const JsonObject control = controls[name];
    const std::string type = TypeOf(control), value_name = ValueNameOf(control, name);
    if (type == "group") FillValuesOnGroup(control, values);
    const JsonObject stored = std::as_const(values)[value_name];
    if (!stored.IsValid()) continue;

    if (IsLineEdit(type)) {
      if (auto* edit = Named<QLineEdit>(name)) edit->setText(Text(stored, "value"));
    } else if (type == "url") {
      if (auto* url = Named<URLWidget>(name)) url->setUrl(Text(stored, "value"));
    } else if (type == "checkbox") {
      if (auto* check = Named<QCheckBox>(name)) check->setChecked(stored["value"]);
    } else if (type == "radio" && radio_groups_.contains(value_name)) {
      CheckButtonOf(Text(stored, "value"), radio_groups_[value_name]);
    } else if (type == "server_time_offset") {
      auto *hours = Named<QSpinBox>(kHoursBox), *minutes = Named<QSpinBox>(kMinutesBox);
      if (!hours || !minutes) continue;
      hours->setValue(std::stoi(std::string(stored["value_hours"])));
      minutes->setValue(std::stoi(std::string(stored["value_mins"])));
    }
  }
}

AuthTemplate::Values AuthTemplate::CollectValues(JsonObject section) {
  Values values;
  for (const std::string& name : section.GetKeys()) {
    if (TypeOf(section[name]) == "group") values.merge(CollectValuesOnGroup(section[name]));
  }
  return values;
}

AuthTemplate::Values AuthTemplate::CollectValuesOnGroup(JsonObject group) {
  Values values;
  const JsonObject controls = std::as_const(group)["controls"];
  for (const std::string& name : controls.GetKeys()) {
    const JsonObject control = controls[name];
    const std::string type = TypeOf(control), id = ValueNameOf(control, name);
    const auto take = [&](const auto& value) {
      values[id] = JsonOf({{"id", id}, {"value", value}});
    };

    if (type == "group") {
      values.merge(CollectValuesOnGroup(control));
    } else if (IsLineEdit(type)) {
      // An empty field with a placeholder leaves the choice to the connector.
      auto* edit = Named<QLineEdit>(name);
      if (edit && (!edit->text().isEmpty() || edit->placeholderText().isEmpty()))
        take(edit->text().toStdString());
    } else if (type == "url") {
      if (auto* url = Named<URLWidget>(name)) take(url->fullurl().toStdString());
    } else if (type == "checkbox") {
      if (auto* check = Named<QCheckBox>(name)) take(check->isChecked());
    } else if (type == "radio" && radio_groups_.contains(id)) {
      if (QAbstractButton* checked = radio_groups_[id]->checkedButton())
        take(checked->property("value").toString().toStdString());
    } else if (type == "server_time_offset") {
      auto *hours = Named<QSpinBox>(kHoursBox), *minutes = Named<QSpinBox>(kMinutesBox);
      if (!hours || !minutes) continue;
      values[id] = JsonOf({{"id", id},
                           {"value_hours", std::to_string(hours->value())},
                           {"value_mins", std::to_string(minutes->value())}});
    }
  }
  return values;
}
