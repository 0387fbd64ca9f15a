#pragma once

#include <filesystem>

#include "common/places.h"
#include "connectors/tests/server_storage.h"

namespace test {

// Its program also depends on `ftpcore`.
class SftpStorage : public ServerStorage {
 public:
  explicit SftpStorage(ServerOptions options = {}, ServerKind kind = ServerKind::kOpenSsh)
      : ServerStorage(kind, std::move(options)) {
    // An earlier server may have had the same port, with another key.
    std::filesystem::remove_all(GetKnownHostsPath());
  }

  DriveSpec Drive() override { return {"sftp", "sftp", SignIn()}; }
  std::string WrongSignIn() override { return SignIn({{"password", "wrong"}}); }

  // The right sign-in, with `changes` laid over it.
  std::string SignIn(const std::map<std::string, std::string>& changes = {}) const {
    JsonObject values;
    values.Insert("url", server_.Url("sftp"));
    values.Insert("user", kServerUser);
    values.Insert("password", kServerPassword);
    for (const auto& [name, value] : changes) values.Insert(name.c_str(), value);
    return FormValues(values.ToText());
  }
};

}  // namespace test
