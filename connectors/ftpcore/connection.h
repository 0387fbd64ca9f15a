#pragma once

#include <chrono>
#include <optional>

#include "common/aerror.h"
#include "common/http/curl_logger.h"
#include "connectors/common/password_trust.h"
#include "connectors/ftpcore/known_hosts.h"
#include "connectors/ftpcore/read_window.h"
#include "connectors/ftpcore/request.h"
#include "connectors/ftpcore/settings.h"
#include "connectors/ftpcore/transfer_loop.h"

namespace _FTP {

// One signed-in FTP or SFTP session. When libcurl finds it closed, it signs in again by itself.
// Used by one thread at a time.
class connection {
 public:
  // `read_window` is that of all sessions with the server, and outlives this one.
  connection(Settings settings, std::shared_ptr<ServerLine> line, ReadWindow& read_window);
  connection(const connection&) = delete;
  connection& operator=(const connection&) = delete;

  // Signs in. When that fails, the reply's `sign_in` is ACCESS_DENIED for a refused account,
  // SOCK_SSL_HANDSHAKE_FAILED, SERVER_NOT_FOUND when the server is not reached, CERT_INVALID,
  // CERT_NEED_CONFIRM for another host key than before, or FAILED for all else.
  // Closing `handle` ends the attempt.
  Reply connect(const std::shared_ptr<_FS_HANDLE>& handle);

  Reply exec(const Request& request);

  // Why the server refused the last sign-in. Nothing of the request for which that was needed
  // has been sent. Many a server that has sessions enough answers as to a wrong password.
  SignInRefusal refusal() const { return refusal_; }

  // Whether the last sign-in had no answer although the server had asked for the password. It may
  // refuse that yet, or has by hanging up.
  bool LeftPasswordUnanswered() const { return left_password_unanswered_; }

  // Whether the last request had to sign in, and has.
  bool HasSignedInAnew() const { return signed_in_anew_; }

  // Whether it ever has.
  bool HasSignedIn() const { return has_signed_in_; }

  const std::string& password() const { return settings_.password; }

  // Whether the next request goes out at once. libcurl ends the session of a transfer that was
  // broken off, and signs in again for the next one.
  bool IsSignedIn() const { return loop_.IsConnected(); }

  // Whether the last request has found that nothing comes from the server any more.
  bool HasLostLine() const { return lost_line_; }

  // Whether the session ended before the last request had an answer: a new one may give it.
  bool WentAstray() const { return went_astray_; }

  // Whether the next request would fail on this idle session, and needs a new one. It may have to
  // sign in again, for which `settings` are those of now.
  bool IsSpent(const Settings& settings);

  // The same after such a rest or a longer one, in which the server may have frozen, or a router
  // forgotten the connection without a word: then the server is asked. Nothing that matters goes
  // out before its answer.
  bool IsForgotten(const std::shared_ptr<_FS_HANDLE>& handle, std::chrono::seconds rest);

  // Asks an FTP server for names in UTF-8, now and after every new sign-in. False when it refuses.
  bool SwitchToUtf8(const std::shared_ptr<_FS_HANDLE>& handle);

 private:
  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(handle_.GetCURL(), option, value);
  }
  Reply SignIn(const std::shared_ptr<_FS_HANDLE>& handle);
  SignInRefusal ReadRefusal(const Reply& reply);
  bool HasBrokenInSignIn(const Reply& reply);
  bool HasAskedForPassword(const Reply& reply) const;
  void NoteFailedSignIn(Reply& reply);
  void LogFailedSignIn(const Reply& reply) const;
  void SetFtpOptions();
  bool SetSftpOptions();
  bool HasSessionEnded();
  void SetSftpBuffers(const Request& request);
  void LearnReadWindow(long long received);
  void EnterAnew(const std::string& path);
  static int Remark(CURL* curl, curl_infotype kind, char* text, size_t size, void* self);
  static int BeforeRequest(void* self, char* peer, char* local, int peer_port, int local_port);

  const Settings settings_;
  std::optional<KnownHost> known_host_;
  CurlList greeting_;   // the commands that every new FTP session needs
  CurlList entering_;   // those that the request needs in a session that was there
  std::string folder_;  // the path that has led the session to where it is
  int local_port_ = 0;  // tells one session from the next
  std::chrono::steady_clock::time_point last_used_;
  bool needs_tickets_ = false;  // FTP over TLS 1.3: see SetFtpOptions
  bool out_of_tickets_ = false;
  bool request_begun_ = false;
  SignInRefusal refusal_ = SignInRefusal::kNone;
  bool left_password_unanswered_ = false;
  bool signed_in_anew_ = false;
  bool has_signed_in_ = false;
  bool lost_line_ = false;
  bool went_astray_ = false;
  bool close_failed_ = false;               // of an SFTP file, as far as libcurl makes remarks
  std::optional<std::string> key_failure_;  // why a key was not taken; listened for while it is set
  char error_[CURL_ERROR_SIZE] = {};
  ReadWindow& read_window_;
  CURLLogger handle_;  // uses those above until it ends
  TransferLoop loop_;
};

}  // namespace _FTP
