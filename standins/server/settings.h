// server.ini, read anew at each call: only the address and the certificate need a restart.
#pragma once

#include <optional>
#include <string>

namespace server {

// An OAuth 2 service at which the keeper of this server has registered a client.
struct Provider {
  std::string authorize_url;
  std::string token_url;
  std::string client_id;
  std::string client_secret;
  std::string scopes;
  bool webhooks = false;
  bool pkce = true;  // Not everybody takes it together with a secret.
};

struct Release {
  std::string version;
  std::string build;
  std::string download_url;
  bool beta = false;
  bool force = false;
};

class Settings {
 public:
  // `folder` holds server.ini and server.dat.
  explicit Settings(std::string folder) : folder_(std::move(folder)) {}

  std::string IniPath() const { return folder_ + "/server.ini"; }
  std::string DatabasePath() const { return folder_ + "/server.dat"; }
  // Writes a file that explains itself when there is none, and closes it to other users.
  [[nodiscard]] bool PrepareFile() const;

  // Not when this user's programs use another server, and no other machine is to be served.
  bool IsWanted() const { return Read("SERVER", "URL").empty() || !Listen().empty(); }
  std::string Listen() const { return Read("SERVER", "LISTEN"); }
  std::string CertificatePath() const { return Read("SERVER", "CERTIFICATE"); }
  std::string KeyPath() const { return Read("SERVER", "KEY"); }
  int Port() const;
  std::string PublicUrl() const;  // Without a last "/".
  // What the keeper of this very server types, in any folder, for one of its commands. Each user of
  // an installed copy has a server of his own.
  std::string CommandLine(const std::string& command, const std::string& email) const;

  // `types` may be a list, "skydrive;onedrive": the first that has a section.
  std::optional<Provider> StorageProvider(const std::string& types) const;
  std::optional<Provider> LoginProvider(const std::string& name) const;
  std::optional<Release> LatestRelease() const;

 private:
  std::string Read(const std::string& section, const char* key) const;
  bool ReadFlag(const std::string& section, const char* key) const;
  std::optional<Provider> ReadProvider(const std::string& section) const;

  const std::string folder_;
};

// Whether it can be the name of a storage type or of a sign-in provider.
bool IsPlainWord(const std::string& text);

}  // namespace server
