#include "connectors/common/forms.h"

#include <utility>

#include "connectors/common/form_scripts.h"

namespace forms {

Control::Control(std::string control_name, const char* type) : name(std::move(control_name)) {
  json.Insert("type", type);
}

Control Group(const char* name, const char* title, const std::vector<Control>& controls) {
  JsonObject members;
  JsonObject order;
  Control group(name, "group");
  for (const Control& control : controls) {
    members.Insert(control.name.c_str(), control.json);
    order.InsertArrayItem(control.name);
    group.script += control.script;
  }
  return group.With("text", title).With("controls", members).With("order", order);
}

Control Edit(const char* name, const char* label) {
  return Control(name, "edit").With("label", label);
}

Control Password(const char* name, const char* label) {
  return Control(name, "password").With("label", label);
}

Control IntegerEdit(const char* name, const char* label, const char* default_text, int min_value) {
  JsonObject validator;
  validator.Insert("type", "integer");
  validator.Insert("min_value", min_value);
  return Edit(name, label).With("default", default_text).With("validator", validator);
}

Control Checkbox(const char* name, const char* text) {
  return Control(name, "checkbox").With("text", text);
}

Control Checkbox(const char* name, const char* text, bool checked) {
  return Checkbox(name, text).With("default", checked);
}

Control Radio(const char* name, const char* text, const char* value_id) {
  return Control(name, "radio").With("text", text).With("value", text).With("value_id", value_id);
}

Control Url(const char* name, const char* scheme, int port) {
  return Control(name, "url").With("scheme", scheme).With("port", port);
}

Control AccountEdit(const char* name, const char* label) {
  return Edit(name, label).With("property", "account");
}

Control AccountPassword(const char* name, const char* label) {
  return Password(name, label).With("property", "password");
}

Control SaveAccountBox(const std::vector<std::string>& edits,
                       const std::vector<std::string>& boxes) {
  Control box = Checkbox("saveuserpassword", "Save user and password ", true);
  box.script = SaveBoxScript(edits, box.name, boxes);
  return box;
}

Control UseServerTime() { return Checkbox("use_server_time", "Use server time for files/folders"); }

Control Account() {
  return Group("account", "Account", {AccountEdit(), AccountPassword(), SaveAccountBox()});
}

Control TotalSpace() {
  return Group("space_option", "Total space", {IntegerEdit("maxtotal", "TB", "2048", 1)});
}

Control Bandwidth() {
  return Group("bandwidth_options", "Bandwidth",
               {IntegerEdit("speedlimit", "limit ( KB/s : 0 means unlimited )", "0", 0)});
}

Control ConnectionTimeout() {
  return Group("connection_timeout", "Connection Timeout",
               {IntegerEdit("contimeout", "seconds", "10", 10)});
}

Form& Form::Add(const Control& group) {
  json_["order"].InsertArrayItem(group.name);
  return AddUnlisted(group);
}

Form& Form::AddUnlisted(const Control& group) {
  json_.Insert(group.name.c_str(), group.json);
  return group.script.empty() ? *this : Script(group.script);
}

Form& Form::Set(const char* member, bool value) {
  json_.Insert(member, value);
  return *this;
}

Form& Form::Script(const std::string& handlers) {
  return AddUnlisted(
      Control("events", "javascript").With("script", json_.TextAt("events/script") + handlers));
}

std::string Form::Text() const { return json_.ToText(); }

std::string ChangeFollowingForm() {
  return Form()
      .Add(Group("options", "Options",
                 {Checkbox("use_get_changes", "Receive changes to files from server", true)}))
      .Add(Bandwidth())
      .Add(ConnectionTimeout())
      .Text();
}

}  // namespace forms
