#pragma once

#include <string>
#include <vector>

#include "common/json_object.h"

// Builds the descriptions of a connector's sign-in and option forms:
//
//   forms::Form()
//       .Add(forms::Group("options", "Options", {forms::Checkbox("show_shared", "Shared", true)}))
//       .Add(forms::Bandwidth())
//       .Add(forms::ConnectionTimeout())
//       .Text();
namespace forms {

// A named control, or a group of them.
struct Control {
  Control(std::string control_name, const char* type);

  // The same control with one more member: .With("help", "..."), .With("enable", false).
  template <class Value>
  Control With(const char* member, const Value& value) const {
    Control control = *this;
    control.json.Insert(member, value);
    return control;
  }

  std::string name;
  JsonObject json;
  std::string script;  // Its handlers, which the form takes over: see form_scripts.h.
};

Control Group(const char* name, const char* title, const std::vector<Control>& controls);
Control Edit(const char* name, const char* label);
Control Password(const char* name, const char* label);
Control IntegerEdit(const char* name, const char* label, const char* default_text, int min_value);
Control Checkbox(const char* name, const char* text);
Control Checkbox(const char* name, const char* text, bool checked);
Control Radio(const char* name, const char* text, const char* value_id);  // its value is its text
Control Url(const char* name, const char* scheme, int port);

// Controls that most sign-in forms have.
Control AccountEdit(const char* name = "user", const char* label = "User");
Control AccountPassword(const char* name = "password", const char* label = "Password");
// "saveuserpassword", which disables and empties `edits`, and unchecks `boxes`, while it is off.
Control SaveAccountBox(const std::vector<std::string>& edits = {"user", "password"},
                       const std::vector<std::string>& boxes = {});
Control UseServerTime();  // "use_server_time"

// Groups that most forms have.
Control Account();            // "account": the three account controls with their default names
Control TotalSpace();         // "space_option" with "maxtotal"
Control Bandwidth();          // "bandwidth_options" with "speedlimit"
Control ConnectionTimeout();  // "connection_timeout" with "contimeout"

class Form {
 public:
  Form& Add(const Control& group);
  // A group, or any other member, that is described but has no place in the form's order.
  Form& AddUnlisted(const Control& group);
  Form& Set(const char* member, bool value);  // such as "must"
  Form& Script(const std::string& handlers);  // see form_scripts.h; calls add up

  std::string Text() const;

 private:
  JsonObject json_ = JsonObject::GetEmptyObject();
};

// The whole option form of a connector whose only own option is "use_get_changes", on by default.
std::string ChangeFollowingForm();

}  // namespace forms
