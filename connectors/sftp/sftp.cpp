#include "connectors/sftp/sftp.h"

#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/options.h"

namespace _SFTP {
namespace {

using _FTP::Settings;

// 0 for a text that is no mode.
long ModeValue(JsonObject& entry) {
  constexpr long long kLargestDigits = 7777;
  const long long digits = ParseInteger(Trimmed(TextValue(entry))).value_or(0);
  return digits > 0 && digits <= kLargestDigits ? octalToDecimal(static_cast<int>(digits)) : 0;
}

void ReadSignInValue(Settings& settings, const std::string& name, JsonObject& entry) {
  if (name == "url") {
    settings.SetAddress(TextValue(entry));
    if (settings.url.find("://") == std::string::npos) settings.url.insert(0, "sftp://");
  }
  if (name == "user") settings.user = TextValue(entry);
  if (name == "password") settings.password = TextValue(entry);
  if (name == "key_file") settings.key_file = TextValue(entry);
  if (name == "passphrase") settings.passphrase = TextValue(entry);
}

}  // namespace

SFTP::SFTP(IProtocolManager* manager) : SessionConnector(manager, kInfo, Settings::Type::kSftp) {}

void SFTP::NewMode::ApplyTo(long& request_mode) const {
  if (const long chosen = mode; wanted && chosen > 0) request_mode = chosen;
}

void SFTP::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "mount_point") system_root_ = TextValue(entry) != "User home";
  if (name == "usefilepermission") file_mode_.wanted = TextValue(entry) == "true";
  if (name == "usefolderpermission") folder_mode_.wanted = TextValue(entry) == "true";
  if (name == "new_file_mode") file_mode_.mode = ModeValue(entry);
  if (name == "new_folder_mode") folder_mode_.mode = ModeValue(entry);
  SessionConnector::OnOptionField(name, entry);
}

AERROR SFTP::Connect(IProtocolAuth*, const char* sign_in_json) {
  TS_LOG(DEBUG, kLogProtocol, "%s curl version: %s", __func__, curl_version());
  if (!ReadSignIn(sign_in_json, ReadSignInValue)) return AERROR::FAILED;
  if (const AERROR result = SignIn()) return result;
  // Opening is cheaper than listing, but not every server opens a folder.
  const bool missing = !settings().root_path.empty() &&
                       ProbeAsFile("/.").code == CURLE_REMOTE_FILE_NOT_FOUND &&
                       ProbeAsFolder("/").code == CURLE_REMOTE_FILE_NOT_FOUND;
  return missing ? AERROR::PATH_NOT_FOUND : AERROR::SUCCESS;
}

AERROR SFTP::GetUserInfo(char* buf, int* len) {
  return CopyText(settings().url + ServerPath("/"), buf, len);
}

std::string SFTP::ItemPath(const std::string& id) const {
  const std::string path = ServerPath(id);
  if (!system_root_) return "/~" + path;
  // An item whose name begins with "~" must not be taken for the home folder.
  return path.starts_with("/~") ? "/." + path : path;
}

std::string SFTP::FolderPath(const std::string& id) const { return JoinPath(ItemPath(id), ""); }

_FTP::Request SFTP::Command(const char* word, std::initializer_list<std::string> ids) const {
  std::string command = word;
  for (const std::string& id : ids) {
    // A session starts in the home folder.
    std::string path = system_root_ ? ServerPath(id) : "." + ServerPath(id);
    replace_all(path, "\\", "\\\\");
    replace_all(path, "\"", "\\\"");
    command += " \"" + path + "\"";
  }
  TS_LOG(DEBUG, kLogProtocol, "command %s", command.c_str());
  return {.commands = {command}};
}

}  // namespace _SFTP
