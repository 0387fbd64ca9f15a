#pragma once

#include <string>
#include <string_view>

#include "common/http/proxy.h"
#include "common/protocol_table.h"

namespace _FTP {

// How to reach and sign in to one server.
struct Settings {
  enum class Type { kFtp, kSftp };
  enum class Charset { kUnset, kAuto, kUtf8, kLocal };

  Type type = Type::kFtp;
  std::string url;        // scheme, host and port; "ftps://" means TLS from the first byte
  std::string root_path;  // the drive's folder on the server: "/a/b", or empty
  std::string user;       // empty: anonymous
  std::string password;
  ProxySettings proxy;
  int connect_timeout = 30;  // seconds
  int max_sessions = kDefaultSessions;

  // FTP only
  bool anonymous = false;  // whatever user and password are
  bool ssl = false;
  bool active = false;
  Charset charset = Charset::kUnset;

  // SFTP only. With a key file the password is not tried.
  std::string key_file;
  std::string passphrase;

  // Splits an address as the user entered it into `url` and `root_path`.
  void SetAddress(std::string_view address);
};

}  // namespace _FTP
