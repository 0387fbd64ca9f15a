#include "connectors/common/forms.h"

#include "connectors/common/form_scripts.h"
#include "connectors/sftp/sftp.h"

namespace _SFTP {

using namespace forms;

std::string SFTP::AuthForm() {
  constexpr int kSshPort = 22;
  return Form()
      .Add(Group("server", "Server", {Url("url", "sftp", kSshPort)}))
      .Add(Account())
      .AddUnlisted(Group("keyfile", "SSH Key",
                         {Control("key_file", "browse"), Password("passphrase", "Passphrase"),
                          Checkbox("savepassphrase", "Save passphrase", true)}))
      .Script(SaveBoxScript({"passphrase"}, "savepassphrase"))
      .Text();
}

std::string SFTP::OptionForm() {
  const std::vector<Control> options = {
      UseServerTime(),
      Edit("max_sessions", "Max sessions").With("default", std::to_string(kDefaultSessions)),
      Checkbox("usefilepermission", "Use new file permission"),
      Edit("new_file_mode", "File permission").With("default", "644").With("enable", false),
      Checkbox("usefolderpermission", "Use new folder permission"),
      Edit("new_folder_mode", "Folder permission").With("default", "755").With("enable", false)};
  const std::vector<Control> mount_points = {
      Radio("mount_user", "User home", "mount_point").With("default", true),
      Radio("mount_system", "System root", "mount_point").With("default", false)};
  return Form()
      .Add(Group("options", "Options", options))
      .Add(Group("mount_options", "Mount Point", mount_points))
      .Add(TotalSpace())
      .Add(Bandwidth())
      .Add(ConnectionTimeout())
      .Script(EnableScript("usefilepermission", "new_file_mode"))
      .Script(EnableScript("usefolderpermission", "new_folder_mode"))
      .Text();
}

}  // namespace _SFTP
