#include "connectors/ftpcore/connection.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <thread>
#include <utility>

#include "common/log.h"
#include "common/masking.h"
#include "common/text.h"
#include "connectors/ftpcore/exchange.h"

namespace _FTP {
namespace {

using namespace std::chrono_literals;

// Some FTP servers that have room for no further session say that with the code for a wrong
// password.
SignInRefusal ReadFtpRefusal(const Reply& reply) {
  constexpr long kWrongLogin = 430, kNotLoggedIn = 530;
  const std::string words = AsciiLower(reply.words);
  const auto tells = [&](const auto& reasons) {
    return std::ranges::any_of(
        reasons, [&](const char* reason) { return words.find(reason) != words.npos; });
  };
  const bool has_greeted = reply.code != CURLE_WEIRD_SERVER_REPLY;
  if (reply.status / 100 == 4 && reply.status != kWrongLogin) return SignInRefusal::kNoRoom;
  if (reply.status == kNotLoggedIn && !has_greeted) return SignInRefusal::kNoRoom;
  if (reply.status == kNotLoggedIn &&
      tells(std::array{"maximum", "too many", "limit", "session", "concurrent", "connection"}))
    return SignInRefusal::kNoRoom;
  if (reply.code != CURLE_LOGIN_DENIED) return SignInRefusal::kNone;
  const bool is_wrong = tells(std::array{"incorrect", "authentication", "password", "invalid"});
  return is_wrong ? SignInRefusal::kWrongPassword : SignInRefusal::kUnclear;
}

AERROR SignInResult(CURLcode code, Settings::Type type) {
  switch (code) {
    case CURLE_PEER_FAILED_VERIFICATION:  // of SFTP, it is the host key
      return type == Settings::Type::kFtp ? AERROR::CERT_INVALID : AERROR::CERT_NEED_CONFIRM;
    case CURLE_OK:
      return AERROR::SUCCESS;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_REMOTE_ACCESS_DENIED:
      return AERROR::SERVER_NOT_FOUND;
    case CURLE_SSL_CONNECT_ERROR:
      return AERROR::SOCK_SSL_HANDSHAKE_FAILED;
    case CURLE_LOGIN_DENIED:
      return AERROR::ACCESS_DENIED;
    default:
      return AERROR::FAILED;
  }
}

// A server that has no room for the rest of an upload, or for none at all.
void TakeLastWords(const std::string& unread, Reply& reply) {
  constexpr long kLastStatus = 599;
  LastAnswer answer;
  for (const std::string& line : split(Trimmed(unread), "\n")) answer.Hear(line);
  const long status = ParseInteger(answer.words().substr(0, 3)).value_or(0);  // No text under TLS.
  if (status < kFirstRefusal || status > kLastStatus) return;
  reply.status = status;
  reply.words = answer.words();
  if (status >= kFirstFinalRefusal) reply.code = CURLE_UPLOAD_FAILED;
}

}  // namespace

connection::connection(Settings settings, std::shared_ptr<ServerLine> line, ReadWindow& read_window)
    : settings_(std::move(settings)),
      read_window_(read_window),
      handle_(settings_.connect_timeout),
      loop_(handle_.GetCURL()) {
  handle_.AttachLine(std::move(line));
}

bool connection::IsSpent(const Settings& settings) {
  if (settings.password != settings_.password || out_of_tickets_ || handle_.sockets().EndStranded())
    return true;
  // A server speaks unasked only to end an idle session, and libcurl would take those last words
  // for the answer to the next request.
  return loop_.HasNews();
}

bool connection::IsForgotten(const std::shared_ptr<_FS_HANDLE>& handle, std::chrono::seconds rest) {
  if (!IsSignedIn() || std::chrono::steady_clock::now() - last_used_ < rest) return false;
  Request question{.want_time = true, .handle = handle, .stall_limit = 10s};
  if (settings_.type == Settings::Type::kFtp) question.commands = {"NOOP"};
  return exec(question).IsUnanswered();
}

Reply connection::connect(const std::shared_ptr<_FS_HANDLE>& handle) {
  if (!settings_.user.empty() && !settings_.anonymous) {
    TS_LOG(DEBUG, kLogProtocol, "user: %s", settings_.user.c_str());
    Set(CURLOPT_USERNAME, settings_.user.c_str());
  }
  if (!settings_.password.empty() && !settings_.anonymous) {
    Set(CURLOPT_PASSWORD, settings_.password.c_str());
  }
  handle_.SetProxy(settings_.proxy);
  Set(CURLOPT_ERRORBUFFER, error_);
  Set(CURLOPT_DEBUGFUNCTION, &connection::Remark);
  Set(CURLOPT_DEBUGDATA, this);
  Set(CURLOPT_PATH_AS_IS, 1L);
  Set(CURLOPT_PREREQFUNCTION, &connection::BeforeRequest);
  Set(CURLOPT_PREREQDATA, this);
  if (settings_.type == Settings::Type::kFtp) {
    SetFtpOptions();
  } else if (!SetSftpOptions()) {
    return {.sign_in = AERROR::FAILED};
  }

  Reply reply = SignIn(handle);
  if (reply.code == CURLE_SSL_CONNECT_ERROR) {  // perhaps it speaks nothing older
    Set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_3} | CURL_SSLVERSION_MAX_DEFAULT);
    needs_tickets_ = true;
    reply = SignIn(handle);
  }
  if (!reply.ok()) {
    NoteFailedSignIn(reply);
    LogFailedSignIn(reply);
    reply.code = Reply::kNoSession;
  }
  key_failure_.reset();
  has_signed_in_ = reply.ok();
  return reply;
}

SignInRefusal connection::ReadRefusal(const Reply& reply) {
  if (settings_.type == Settings::Type::kFtp) return ReadFtpRefusal(reply);
  const bool is_refusal = reply.code == CURLE_LOGIN_DENIED && !HasBrokenInSignIn(reply);
  return is_refusal ? SignInRefusal::kWrongPassword : SignInRefusal::kNone;
}

// To libcurl a line that breaks while SSH signs in is a refusal.
bool connection::HasBrokenInSignIn(const Reply& reply) {
  return settings_.type == Settings::Type::kSftp && reply.code == CURLE_LOGIN_DENIED &&
         handle_.sockets().ServerHungUp();
}

bool connection::HasAskedForPassword(const Reply& reply) const {
  constexpr long kNeedPassword = 331;
  return known_host_ ? known_host_->has_met() : reply.status == kNeedPassword;
}

void connection::NoteFailedSignIn(Reply& reply) {
  const bool is_no_refusal = refusal_ == SignInRefusal::kNoRoom || HasBrokenInSignIn(reply);
  reply.sign_in = is_no_refusal ? AERROR::FAILED : SignInResult(reply.code, settings_.type);
  // libcurl calls a server that has no room a time-out; the server's own words say more.
  if (reply.status < kFirstRefusal) reply.words = MaskUrl(error_);
}

// One result code stands for many causes, and only the log can tell them apart.
void connection::LogFailedSignIn(const Reply& reply) const {
  const CURLcode code = reply.code;
  TS_LOG(ERROR, kLogProtocol, "connect: %s (%d) %s", curl_easy_strerror(code), code,
         reply.words.c_str());
  if (known_host_ && code == CURLE_FAILED_INIT && access(known_host_->file().c_str(), F_OK) == 0) {
    TS_LOG(ERROR, kLogProtocol,
           "if the server has a new host key of another type, remove [%s] to accept it",
           known_host_->file().c_str());
  }
  if (!key_failure_ || code != CURLE_LOGIN_DENIED) return;
  const char* const key_file = settings_.key_file.c_str();
  if (access(key_file, R_OK) != 0) {
    TS_LOG(ERROR, kLogProtocol, "cannot read the key file [%s]: %s", key_file, strerror(errno));
  } else {
    TS_LOG(ERROR, kLogProtocol, "the key [%s] was not taken:%s", key_file, key_failure_->c_str());
  }
}

int connection::Remark(CURL* curl, curl_infotype kind, char* text, size_t size, void* self) try {
  constexpr std::string_view kKeyFailed = "SSH public key authentication failed:";
  constexpr std::string_view kCloseFailed = "Failed to close libssh2 file";
  auto& session = *static_cast<connection*>(self);
  const std::string_view remark(text, size);
  if (kind == CURLINFO_TEXT && remark.starts_with(kCloseFailed)) session.close_failed_ = true;
  if (session.key_failure_ && kind == CURLINFO_TEXT && remark.starts_with(kKeyFailed)) {
    session.key_failure_ = Trimmed(remark).substr(kKeyFailed.size());
  }
  return CURLDebug(curl, kind, text, size, nullptr);
} catch (...) {  // nothing may unwind through libcurl
  return 0;
}

Reply connection::SignIn(const std::shared_ptr<_FS_HANDLE>& handle) {
  constexpr int kMostRuns = 3;
  for (int runs = 1;; ++runs) {
    const Reply reply = exec({.handle = handle});
    // The SSH handshake fails so when a busy server turns a newcomer away.
    const bool may_pass = reply.code == CURLE_FAILED_INIT || HasBrokenInSignIn(reply);
    if (!may_pass || runs == kMostRuns) return reply;
    std::this_thread::sleep_for(10ms);
  }
}

void connection::SetFtpOptions() {
  Set(CURLOPT_PROTOCOLS_STR, "ftp,ftps");
  handle_.sockets().ExpectTransfers();
  if (settings_.ssl) {
    handle_.SetSSLDefaults();
    Set(CURLOPT_USE_SSL, long{CURLUSESSL_ALL});
    // Servers want each data connection to resume the TLS session. In TLS 1.3 that takes a fresh
    // ticket each time, and libcurl never reads the one that comes during an upload.
    Set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2} | CURL_SSLVERSION_MAX_TLSv1_2);
  }
  // Else libcurl speaks HTTP to an HTTP proxy, also to one that the environment names: it sends the
  // password in the clear and none of the commands, and takes every answer for a success.
  Set(CURLOPT_HTTPPROXYTUNNEL, 1L);
}

bool connection::SetSftpOptions() {
  Set(CURLOPT_PROTOCOLS_STR, "sftp");
  // Without any time limit libcurl spins while it waits for a command or for a file's close.
  constexpr std::chrono::seconds kLongestPossible = std::chrono::days(24);
  handle_.SetOperationTimeout(kLongestPossible.count());
  if (!settings_.key_file.empty()) {
    TS_LOG(DEBUG, kLogProtocol, "key_file: %s", settings_.key_file.c_str());
    key_failure_.emplace();
    Set(CURLOPT_SSH_AUTH_TYPES, long{CURLSSH_AUTH_PUBLICKEY});
    Set(CURLOPT_SSH_PRIVATE_KEYFILE, settings_.key_file.c_str());
    if (!settings_.passphrase.empty()) Set(CURLOPT_KEYPASSWD, settings_.passphrase.c_str());
  }
  return known_host_.emplace(settings_.url).Guard(handle_.GetCURL());
}

bool connection::SwitchToUtf8(const std::shared_ptr<_FS_HANDLE>& handle) {
  const std::vector<std::string> commands = {"OPTS UTF8 ON"};
  if (!exec({.commands = commands, .handle = handle}).ok()) return false;
  greeting_ = MakeCurlList(commands);
  return true;
}

int connection::BeforeRequest(void* self, char* peer, char* local, int, int local_port) {
  auto& session = *static_cast<connection*>(self);
  session.request_begun_ = true;
  session.signed_in_anew_ = std::exchange(session.local_port_, local_port) != local_port;
  session.Set(CURLOPT_QUOTE,
              (session.signed_in_anew_ ? session.greeting_ : session.entering_).get());
  // In active mode the server is known by its address. On this machine all users have that, and
  // could take its place; and behind a proxy it has another.
  const bool is_here = !strcmp(peer, local) || std::string_view(peer).starts_with("127.");
  const bool active = session.settings_.active && !is_here && !session.settings_.proxy.NamesProxy();
  session.Set(CURLOPT_FTPPORT, active ? "-" : nullptr);
  return CURL_PREREQFUNC_OK;
}

// For a request in the folder where the session is libcurl stays there. But that may have got
// another name since, or be gone.
void connection::EnterAnew(const std::string& path) {
  entering_.reset();
  const bool stays = folder_ == path;
  const bool is_absolute = path.starts_with("//");
  if (path.ends_with('/') || !is_absolute) folder_ = path;  // Else the file is reached from here.
  const bool is_below = path.ends_with('/') && path.size() > std::string_view("//").size();
  if (settings_.type != Settings::Type::kFtp || !stays || !is_below) return;
  const char* start = nullptr;
  curl_easy_getinfo(handle_.GetCURL(), CURLINFO_FTP_ENTRY_PATH, &start);
  if (!start) return;
  entering_ = MakeCurlList({std::string("CWD ") + start, "CWD " + path.substr(1, path.size() - 2)});
}

Reply connection::exec(const Request& request) {
  request_begun_ = signed_in_anew_ = close_failed_ = false;
  left_password_unanswered_ = false;
  refusal_ = SignInRefusal::kNone;
  if (known_host_) known_host_->Forget();
  // An upload empties the server's file before it asks for the first byte.
  if (request.handle && !request.handle->IsOpened()) return {.code = CURLE_ABORTED_BY_CALLBACK};
  const bool stores = settings_.type == Settings::Type::kSftp && request.upload;
  Set(CURLOPT_VERBOSE, long{key_failure_ || stores || LogEnabled(LOGLEVEL::MESSAGE)});
  handle_.SetSpeedLimit(request.speed_limit);
  const bool pipelined = settings_.type == Settings::Type::kSftp && request.speed_limit == 0;
  if (pipelined) SetSftpBuffers(request);

  EnterAnew(request.path);
  const bool is_ftp_upload = settings_.type == Settings::Type::kFtp && request.upload;
  handle_.sockets().KeepLastWords(is_ftp_upload);
  Exchange exchange(handle_, settings_, request);
  const auto hear = [&] {
    exchange.GiveTime(request_begun_);
    if (request.hear_answer && exchange.received() == 0) request.hear_answer();
    if (stores) loop_.AwaitRoom();
  };
  Reply reply = exchange.Finish(loop_.Perform(hear));
  if (is_ftp_upload && !reply.ok()) TakeLastWords(handle_.sockets().last_words(), reply);
  handle_.sockets().KeepLastWords(false);  // Or the session's end would wait for them, too.
  if (handle_.sockets().MetStranger()) reply.code = CURLE_FTP_PORT_FAILED;
  // As when libcurl itself enters a folder.
  if (entering_ && request.commands.empty() && reply.code == CURLE_QUOTE_ERROR)
    reply.code = CURLE_REMOTE_ACCESS_DENIED;
  lost_line_ = exchange.HasLostLine() || reply.code == CURLE_COULDNT_CONNECT;
  // A server may learn only now that its disk is full. libcurl makes a remark, and a success.
  if (stores && close_failed_ && reply.ok()) reply.code = CURLE_SSH;
  // Over SFTP libcurl has the same codes for a refusal and for a session that has ended before the
  // answer.
  const bool may_have_ended = reply.code == CURLE_QUOTE_ERROR || reply.code == CURLE_SSH;
  if (may_have_ended && HasSessionEnded()) reply.code = CURLE_RECV_ERROR;
  const bool ended = reply.code == CURLE_RECV_ERROR || reply.code == CURLE_SEND_ERROR;
  went_astray_ = !reply.ok() && exchange.received() == 0 && (ended || exchange.HasLeftCutLine());
  if (settings_.type == Settings::Type::kSftp && !reply.ok()) reply.words = error_;
  if (!reply.ok() && !request_begun_) {
    refusal_ = ReadRefusal(reply);
    left_password_unanswered_ = refusal_ == SignInRefusal::kNone && HasAskedForPassword(reply);
    NoteFailedSignIn(reply);
  }
  out_of_tickets_ = needs_tickets_ && request.upload;
  if (pipelined && request.length > 0 && reply.ok()) LearnReadWindow(exchange.received());
  last_used_ = std::chrono::steady_clock::now();
  return reply;
}

bool connection::HasSessionEnded() {
  return loop_.IsConnected() ? loop_.HasEnded() : handle_.sockets().ServerHungUp();
}

// SFTP moves files in small requests, and libcurl's buffers decide how many are under way.
void connection::SetSftpBuffers(const Request& request) {
  Set(CURLOPT_BUFFERSIZE, read_window_.BufferFor(request.length + 1));
  if (!request.upload) return;
  constexpr long long kSmallest = 16 * 1024, kLargest = 2 * 1024 * 1024;  // that libcurl takes
  Set(CURLOPT_UPLOAD_BUFFERSIZE,
      static_cast<long>(std::clamp(request.upload->length(), kSmallest, kLargest)));
}

void connection::LearnReadWindow(long long received) {
  const auto time_until = [&](CURLINFO moment) {
    curl_off_t microseconds = 0;
    curl_easy_getinfo(handle_.GetCURL(), moment, &microseconds);
    return std::chrono::microseconds(microseconds);
  };
  const auto opening = time_until(CURLINFO_PRETRANSFER_TIME_T);
  read_window_.Learn(received, opening, time_until(CURLINFO_TOTAL_TIME_T) - opening);
}

}  // namespace _FTP
