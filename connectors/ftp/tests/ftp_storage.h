#pragma once

#include "connectors/tests/server_storage.h"
#include "tests/support/support.h"

namespace test {

// With the option TLS the drive uses it, and trusts the server's certificate. With ACTIVE it uses
// the active mode, for which the server has an address of its own, as on another machine.
class FtpStorage : public ServerStorage {
 public:
  explicit FtpStorage(ServerKind kind = ServerKind::kProFtpd, const ServerOptions& options = {})
      : ServerStorage(kind, options),
        tls_(options.contains("TLS")),
        active_(options.contains("ACTIVE")) {
    if (tls_) server_.TrustCertificate();
    if (active_) {
      Shell(
          "ip address replace 10.9.9.1/32 dev lo && ip address replace 10.9.9.2/32 dev lo &&"
          "ip route replace local 10.9.9.2 dev lo src 10.9.9.1 table local");
    }
  }

  DriveSpec Drive() override {
    return {"ftp", tls_ ? "ftps" : "ftp", SignIn(), FormValues(R"({"charset":"Autodetect"})")};
  }
  std::string WrongSignIn() override { return SignIn(R"({"password":"wrong"})"); }

  std::string Url() const {
    return active_ ? "ftp://10.9.9.2:" + std::to_string(server_.port())
                   : server_.Url(tls_ ? "ftps" : "ftp");
  }

  // The right sign-in, with the members of `changes` laid over it.
  std::string SignIn(const std::string& changes = "{}") const {
    JsonObject values(changes);
    const auto set_default = [&](const char* name, const std::string& value) {
      if (!values.HasObject(name)) values.Insert(name, value);
    };
    set_default("url", Url());
    if (active_) values.Insert("active", true);
    set_default("user", kServerUser);
    set_default("password", kServerPassword);
    return FormValues(values.ToText());
  }

 private:
  const bool tls_, active_;
};

inline ConformanceRow FtpRow(std::string name, ServerKind kind, ServerOptions options = {}) {
  return {.name = std::move(name),
          .start = [=] { return std::make_unique<FtpStorage>(kind, options); },
          .full_size = kind == ServerKind::kProFtpd && options.empty(),
          .has_server = kind != ServerKind::kVsftpd,  // it does not survive Freeze
          .uploads_in_place = true};
}

}  // namespace test
