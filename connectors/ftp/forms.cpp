#include "connectors/common/forms.h"

#include "connectors/common/form_scripts.h"
#include "connectors/ftp/ftp.h"

namespace _FTP {

using namespace forms;

namespace {

constexpr int kFtpPort = 21;
constexpr int kImplicitTlsPort = 990;

constexpr char kAnonymousScript[] = R"(function on_anonymous_clicked() {
  var anonymous = ui.findChild("anonymous");
  var user = ui.findChild("user");
  var password = ui.findChild("password");
  if (anonymous.checked) {
    user.enabled = false;
    password.enabled = false;
    user.placeholderText = "anonymous";
  } else {
    user.enabled = true;
    password.enabled = true;
    user.placeholderText = "";
  }
}
)";

}  // namespace

std::string FTP::AuthForm() {
  return Form()
      .Add(Group("server", "Server",
                 {Url("url", "ftp", kFtpPort), Checkbox("ssl", "Use SSL/TLS"),
                  Checkbox("active", "Use active mode")}))
      .Add(Group("account", "Account",
                 {AccountEdit(), AccountPassword(), Checkbox("anonymous", "Anonymous"),
                  SaveAccountBox({"user", "password"}, {"anonymous"})}))
      .Script(SecureUrlScript("ftp", kFtpPort, "ftps", kImplicitTlsPort))
      .Script(kAnonymousScript)
      .Text();
}

std::string FTP::OptionForm() {
  const Control charset =
      Group("charset", "Charset",
            {Radio("charset_auto", "Autodetect", "charset").With("default", true),
             Radio("charset_utf8", "Force UTF-8", "charset"),
             Radio("charset_local", "Local charset", "charset")});
  const Control time_offset = Control("server_time_offset", "server_time_offset")
                                  .With("label", "Adjust server time, offset by ")
                                  .With("label_hours", "Hours, ")
                                  .With("label_mins", "Minutes")
                                  .With("spinbox_hours", 0)
                                  .With("spinbox_mins", 0);
  return Form()
      .Add(Group("options", "Options",
                 {charset, UseServerTime(), time_offset,
                  IntegerEdit("max_sessions", "Max sessions",
                              std::to_string(kDefaultSessions).c_str(), 1)}))
      .Add(TotalSpace())
      .Add(Bandwidth())
      .Add(ConnectionTimeout())
      .Text();
}

}  // namespace _FTP
