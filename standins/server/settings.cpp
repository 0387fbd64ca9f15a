#include "standins/server/settings.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "common/files.h"
#include "common/path.h"
#include "common/places.h"
#include "common/servers.h"
#include "common/text.h"
#include "platform/process.h"
#include "platform/profile.h"
#include "standins/server/known_services.h"

namespace server {
namespace {

constexpr char kFirstContent[] = R"([SERVER]
; The server that Tessara uses. Empty: the one that runs on this machine.
URL=
; Its port. Empty: 23000 + your user id modulo 4000.
PORT=
; To serve other machines: the address to listen on, and the PEM files for TLS.
LISTEN=
CERTIFICATE=
KEY=
; How browsers reach it, also through a proxy of yours. Empty: http://localhost:PORT
PUBLIC_URL=

; A section for each cloud storage, named like its type, with the client that you have registered
; at the provider for the redirect address PUBLIC_URL/oauth/callback/. Connect opens a page that
; tells where. WEBHOOKS=1 only when the provider can reach PUBLIC_URL.
;[gdrive]
;CLIENT_ID=
;CLIENT_SECRET=
;WEBHOOKS=0

; The same for signing in to Tessara with Google.
;[login.google]
;CLIENT_ID=
;CLIENT_SECRET=

; A section with AUTHORIZE_URL is taken as it stands, for a service of your own choice.
;[login.apple]
;AUTHORIZE_URL=
;TOKEN_URL=
;CLIENT_ID=
;CLIENT_SECRET=
;SCOPES=openid email

; The version that is offered as an update.
;[RELEASE]
;VERSION=
;BUILD=
;DOWNLOAD_URL=
;BETA=0
;FORCE=0
)";

std::string ShellWord(std::string text) {
  constexpr char kPlain[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789/@._+-";
  if (text.find_first_not_of(kPlain) == text.npos) return text;
  for (size_t at = 0; (at = text.find('\'', at)) != text.npos; at += 4) {
    text.replace(at, 1, R"('\'')");
  }
  return "'" + text + "'";
}

}  // namespace

bool IsPlainWord(const std::string& text) {
  return !text.empty() && std::ranges::all_of(AsciiLower(text), [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
  });
}

bool Settings::PrepareFile() const {
  if (chmod(IniPath().c_str(), 0600) == 0) return true;
  return errno == ENOENT && CreateDirectoryRecursively(folder_) &&
         ReplaceFile(IniPath(), kFirstContent, 0600);
}

int Settings::Port() const { return GetServerPort(IniPath()); }

std::string Settings::PublicUrl() const {
  std::string url = Read("SERVER", "PUBLIC_URL");
  while (url.ends_with('/')) url.pop_back();
  return url.empty() ? "http://localhost:" + std::to_string(Port()) : url;
}

std::string Settings::CommandLine(const std::string& command, const std::string& email) const {
  std::string line = ShellWord(platform::ExecutablePath());
  if (folder_ != ParentPath(GetSettingsPath("server.ini")))
    line += " --folder " + ShellWord(folder_);
  return line + " " + command + " " + ShellWord(email);
}

std::optional<Provider> Settings::StorageProvider(const std::string& types) const {
  constexpr size_t kLongestList = 200;  // Each name costs a reading of the file.
  if (types.size() > kLongestList) return std::nullopt;
  for (const std::string& type : tokenize(types, ';')) {
    if (auto provider = IsPlainWord(type) ? ReadProvider(type) : std::nullopt) return provider;
  }
  return std::nullopt;
}

std::optional<Provider> Settings::LoginProvider(const std::string& name) const {
  return ReadProvider("login." + name);
}

std::optional<Release> Settings::LatestRelease() const {
  const std::string section = "RELEASE", version = Read(section, "VERSION");
  if (version.empty()) return std::nullopt;
  return Release{version, Read(section, "BUILD"), Read(section, "DOWNLOAD_URL"),
                 ReadFlag(section, "BETA"), ReadFlag(section, "FORCE")};
}

std::string Settings::Read(const std::string& section, const char* key) const {
  return ReadProfileValue(section, key, IniPath()).value_or("");
}

bool Settings::ReadFlag(const std::string& section, const char* key) const {
  const std::string value = Read(section, key);
  return value == "1" || EqualsIgnoreCase(value, "true");
}

std::optional<Provider> Settings::ReadProvider(const std::string& section) const {
  Provider provider{Read(section, "AUTHORIZE_URL"), Read(section, "TOKEN_URL"),
                    Read(section, "CLIENT_ID"),     Read(section, "CLIENT_SECRET"),
                    Read(section, "SCOPES"),        ReadFlag(section, "WEBHOOKS")};
  const KnownService* const known = FindKnownService(section);
  if (known && provider.authorize_url.empty()) {
    provider.authorize_url = known->authorize_url;
    provider.token_url = known->token_url;
    if (provider.scopes.empty()) provider.scopes = known->scopes;
  }
  provider.pkce = !known || known->proof == Proof::kSecretAndPkce || provider.client_secret.empty();
  if (provider.authorize_url.empty() || provider.token_url.empty() || provider.client_id.empty()) {
    return std::nullopt;
  }
  return provider;
}

}  // namespace server
