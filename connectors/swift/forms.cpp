#include "connectors/common/form_scripts.h"
#include "connectors/swift/swift.h"

namespace SWIFT {

using namespace forms;

Form& Swift::AddAccount(Form& form) {
  return form.Add(
      Group("account", "Account",
            {AccountEdit(), AccountPassword("api_key", "API Key"),
             SaveAccountBox({"user", "api_key"}).With("text", "Save user and API key")}));
}

std::string Swift::AuthForm() {
  Form form;
  form.Add(Group("server", "Server", {Url("url", "http", 80), Checkbox("ssl", "Use SSL(https)")}))
      .Script(SecureUrlScript());
  return AddAccount(form).Text();
}

std::string Swift::OptionForm() {
  return Form()
      .Add(Group("options", "Options",
                 {Checkbox("enable_move_folder", "Enable rename/move folder", true),
                  Checkbox("process_subdir", "Process subdir node to display folder", true)}))
      .Add(TotalSpace())
      .Add(Bandwidth())
      .Add(ConnectionTimeout())
      .Text();
}

}  // namespace SWIFT
