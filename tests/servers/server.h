// Real servers for the far side of a connector. Start them only inside tests/support/sandbox.
#pragma once

#include <sys/types.h>

#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace test {

// Each has a script in start/, whose head tells its options and the files it leaves in state().
enum class ServerKind {
  kApache,
  kNginx,
  kSabreDav,
  kOpenSsh,
  kParamiko,
  kProFtpd,
  kPureFtpd,
  kVsftpd,
  kHttpProxy,
  kSocksProxy,
  kSwift,
  kAzurite,
  kB2,
  kFaultProxy
};

// Such as {{"TLS", "1"}, {"RATE", "512"}}.
using ServerOptions = std::map<std::string, std::string>;

// The one account of every server. Swift spells the user "peer:peer".
inline constexpr char kServerUser[] = "peer";
inline constexpr char kServerPassword[] = "peerpass";
inline constexpr char kSshKeyPassphrase[] = "keypass";
inline constexpr char kAzuriteKey[] =
    "cGVlcnBhc3NwZWVycGFzc3BlZXJwYXNzcGVlcnBhc3NwZWVycGFzc3BlZXJwYXNzcGVlcnBhc3NwZWVycGFzcw==";

// A server on a free port of 127.0.0.1, over a new empty folder. It listens when the constructor
// returns; the destructor kills it and removes its files. Whatever fails throws std::runtime_error,
// with the server's log. For one thread at a time.
class Server {
 public:
  // The option PORT chooses the port.
  explicit Server(ServerKind kind, ServerOptions options = {});
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  int port() const { return port_; }
  // "SCHEME://127.0.0.1:PORT", without a final slash.
  std::string Url(const std::string& scheme) const;

  // What it serves. Swift and Azurite keep a private store there.
  std::filesystem::path folder() const { return home_ / "served"; }
  // Configuration, keys and logs.
  std::filesystem::path state() const { return home_ / "state"; }
  // With the option TLS: its self-signed certificate, for "localhost" and 127.0.0.1.
  std::filesystem::path certificate() const { return state() / "cert.pem"; }
  // Makes that the only one which programs in the sandbox trust, for as long as the server lives.
  void TrustCertificate();
  // What it has printed.
  std::string Log() const;

  // Kills it, with all its connections. Nothing happens when it is stopped already.
  void Stop();
  // Starts a stopped server with the same port, files, keys and options.
  void Start();
  // Stop and Start. `changed` is laid over the options; an empty value switches one off.
  void Restart(const ServerOptions& changed = {});

  // Until Thaw it answers nothing, while its connections stay open and new ones are accepted.
  // vsftpd's open sessions never recover: they take a stopped process for one that has ended.
  void Freeze();
  void Thaw();

 private:
  void AwaitListening();
  // The processes that do the serving, each before its children.
  std::vector<pid_t> Processes() const;

  const ServerKind kind_;
  ServerOptions options_;
  const int port_;
  const std::filesystem::path home_;
  pid_t launcher_ = 0;  // the start script's outer process; 0 while stopped
  bool trusted_ = false;
};

}  // namespace test
