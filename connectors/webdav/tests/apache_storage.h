#pragma once

#include <string>

#include "common/text.h"
#include "connectors/tests/conformance.h"
#include "tests/servers/server.h"

namespace test {

inline DriveSpec WebDavDrive(const std::string& url, const std::string& password = kServerPassword,
                             bool ignore_certificate = false) {
  return {.library = "webdav",
          .type = "dav",
          .sign_in = FormValues(string_format(
              R"({"url":"%s","user":"%s","password":"%s","ssl_no_verify":%s})", url.c_str(),
              kServerUser, password.c_str(), ignore_certificate ? "true" : "false"))};
}

// A drive on a folder below the root of an Apache that compresses, and that redirects the URL of a
// folder to the one with a final slash.
class ApacheStorage : public Storage {
 public:
  explicit ApacheStorage(ServerOptions options = {})
      : tls_(options.contains("TLS")), server_(ServerKind::kApache, WithDefaults(options)) {
    std::filesystem::create_directory(folder());
  }

  DriveSpec Drive() override { return WebDavDrive(Url(), kServerPassword, tls_); }
  std::string WrongSignIn() override { return WebDavDrive(Url(), "wrong", tls_).sign_in; }
  std::string Secret() override { return kServerPassword; }
  void Stop() override { server_.Stop(); }
  void Start() override { server_.Start(); }
  void Freeze() override { server_.Freeze(); }
  void Thaw() override { server_.Thaw(); }

  std::filesystem::path folder() const { return server_.folder() / "my dav"; }

 protected:
  const Server& server() const { return server_; }

 private:
  static ServerOptions WithDefaults(ServerOptions options) {
    options.insert({{"COMPRESS", "1"}, {"MODULES", "dir"}});
    return options;
  }
  std::string Url() const { return server_.Url(tls_ ? "https" : "http") + "/my dav/"; }

  const bool tls_;
  Server server_;
};

// The same behind a proxy that ends the TLS, of which the server knows nothing.
class ApacheBehindTls : public ApacheStorage {
 public:
  DriveSpec Drive() override { return WebDavDrive(Url(), kServerPassword, true); }
  std::string WrongSignIn() override { return WebDavDrive(Url(), "wrong", true).sign_in; }
  void Stop() override { proxy_.Stop(); }
  void Start() override { proxy_.Start(); }
  void Freeze() override { proxy_.Freeze(); }
  void Thaw() override { proxy_.Thaw(); }

 private:
  std::string Url() const { return proxy_.Url("https") + "/my dav/"; }

  Server proxy_{ServerKind::kApache,
                {{"TLS", "1"},
                 {"MODULES", "proxy proxy_http"},
                 {"CONFIG", "ProxyPreserveHost On\nProxyPass / " + server().Url("http") + "/"}}};
};

}  // namespace test
