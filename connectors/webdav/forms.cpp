#include "connectors/common/forms.h"

#include "connectors/common/form_scripts.h"
#include "connectors/webdav/webdav.h"

namespace WEBDAV {

std::string WebDAV::AuthForm() {
  using namespace forms;
  return Form()
      .Add(
          Group("server", "Server",
                {Url("url", "http", 80), Checkbox("ssl", "Use SSL(https)"),
                 Checkbox("ssl_no_verify", "Ignore certificate errors (self-signed certificate)")}))
      .Add(Account())
      .Script(SecureUrlScript())
      .Text();
}

std::string WebDAV::OptionForm() {
  using namespace forms;
  return Form()
      .Add(Group("options", "Options",
                 {UseServerTime(), Checkbox("sharepoint", "MS SharePoint Server"),
                  Checkbox("try_utf-8", "Attempt converting non-UTF-8 files to UTF-8")}))
      .Add(TotalSpace())
      .Add(Bandwidth())
      .Add(ConnectionTimeout())
      .Text();
}

}  // namespace WEBDAV
