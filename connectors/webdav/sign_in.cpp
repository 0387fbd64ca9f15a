#include <tuple>
#include <utility>

#include "common/log.h"
#include "common/url.h"
#include "connectors/common/options.h"
#include "connectors/webdav/webdav.h"

namespace WEBDAV {
namespace {

// The one scheme that the server offered, which later requests use without waiting to be
// challenged. Among several, libcurl chooses anew for each handle.
unsigned long SchemesToUse(CURL* curl) {
  long offered = 0;
  if (curl_easy_getinfo(curl, CURLINFO_HTTPAUTH_AVAIL, &offered) != CURLE_OK) {
    TS_LOG(ERROR, kLogProtocol, "%s >> Failed to get auth type", "Connect");
    return CURLAUTH_ANY;
  }
  for (const unsigned long scheme : {CURLAUTH_BASIC, CURLAUTH_DIGEST, CURLAUTH_NEGOTIATE,
                                     CURLAUTH_NTLM, CURLAUTH_DIGEST_IE, CURLAUTH_NTLM_WB}) {
    if (static_cast<unsigned long>(offered) == scheme) return scheme;
  }
  TS_LOG(ERROR, kLogProtocol, "%s >> Got auth type but not support", "Connect");
  return CURLAUTH_ANY;
}

// Not by the number of redirects: to libcurl, signing in is one too.
bool HasMoved(const _CURLRTN& answer) {
  const UrlParts drive = SplitUrl(answer.handle->url());
  const UrlParts server = SplitUrl(answer.Info(CURLINFO_EFFECTIVE_URL));
  return std::tie(drive.scheme, drive.host, drive.port) !=
         std::tie(server.scheme, server.host, server.port);
}

}  // namespace

AERROR WebDAV::Connect(IProtocolAuth*, const char* sign_in_json) {
  if (!sign_in_json) return AERROR::INVALID_PARAMETER;
  ReadSignIn(sign_in_json);
  set_sign_in_text(sign_in_json);  // Ends the last one's refusal.
  pool().Release();                // Handles remember the schemes of the last server.

  AERROR result = SignIn();
  if (result == AERROR::RETRY) {
    std::unique_lock lock(mutex_);
    const bool tried = std::exchange(settings_.old_ciphers, true);
    lock.unlock();
    if (!tried) result = SignIn();
  }
  const std::optional<Address> decoded = address().Decoded();
  if (result == AERROR::PATH_NOT_FOUND && decoded) {
    std::unique_lock lock(mutex_);
    settings_.address = *decoded;
    lock.unlock();
    result = SignIn();
  }
  return result == AERROR::RETRY ? AERROR::SOCK_SSL_HANDSHAKE_FAILED : result;
}

void WebDAV::ReadSignIn(const char* sign_in_json) {
  std::lock_guard lock(mutex_);
  ++settings_.sign_in;
  trust_ = {};
  const bool whole =
      ForEachFormValue(sign_in_json, [&](const std::string& name, JsonObject& entry) {
        const std::string value = TextValue(entry);
        if (name == "user") settings_.user = value;
        if (name == "password") settings_.password = value;
        if (name == "ssl_no_verify") settings_.verify_certificate = value != "true" && value != "1";
        if (name == "url") {
          settings_.address = Address(value);
          settings_.gzip = true;
          settings_.user_agent.clear();
        }
      });
  // What was read may do; the server will tell.
  if (!whole) TS_LOG(WARNING, kLogProtocol, "%s: not all values could be read", __func__);
}

// RETRY when the TLS handshake failed.
AERROR WebDAV::SignIn() {
  constexpr long kSilenceSeconds = 45;  // The user waits.
  Multistatus root;
  const auto ask = [&](CURLImpl& curl) {
    curl.AddHeader("Accept", "text/xml, application/xml");
    curl_easy_setopt(curl.GetCURL(), CURLOPT_HTTPAUTH, CURLAUTH_ANY);
    curl.SetLowSpeedTimeout(kSilenceSeconds);
    return Propfind(curl, "", true, Depth::kChildren, kItemProperties, &root);
  };
  const auto learn_schemes = [&](_CURLRTN& answer) {
    if (!HasItems(root, "Connect")) {
      TS_LOG(ERROR, kLogProtocol, "%s xml parse error for PROPFIND", "Connect");
      return AERROR::FAILED;
    }
    if (!address().IdOf(root.nodes.front().href)) {
      TS_LOG(ERROR, kLogProtocol,
             "Connect: the server knows the drive's folder by another path [%s]",
             root.nodes.front().href.c_str());
      return AERROR::PATH_NOT_FOUND;
    }
    const unsigned long schemes = SchemesToUse(answer.handle->GetCURL());
    std::lock_guard lock(mutex_);
    settings_.auth_schemes = schemes;
    return AERROR::SUCCESS;
  };
  const auto refused = [&](_CURLRTN& answer) {
    if (HasMoved(answer)) {
      TS_LOG(ERROR, kLogProtocol,
             "the server has moved to [%s]; a password is sent only to the address of the drive",
             answer.UrlForLog().c_str());
    }
    return AERROR::ACCESS_DENIED;
  };
  TransportErrors errors = NoConnectionToSignIn();
  errors.emplace(CURLE_PEER_FAILED_VERIFICATION, AERROR::CERT_INVALID);
  return HttpConnector::Query<WebDAVExponentialBackoff>(
      "Connect", ask, {},
      {{http::kUnauthorized, refused},
       {http::kNotFound, AERROR::PATH_NOT_FOUND},
       {http::kMethodNotAllowed, AERROR::PATH_NOT_FOUND},
       {http::kAnyStatus, learn_schemes}},
      std::move(errors));
}

void WebDAV::AddCommonHandlers(StatusHandlers& exact_handlers) {
  exact_handlers.emplace(http::kUnauthorized,
                         [this](_CURLRTN& answer) { return CheckSignIn(answer); });
}

bool WebDAV::IsOfEarlierSignIn(const _CURLRTN& refusal) const {
  char* sign_in = nullptr;
  curl_easy_getinfo(refusal.handle->GetCURL(), CURLINFO_PRIVATE, &sign_in);
  const std::lock_guard lock(mutex_);
  return reinterpret_cast<intptr_t>(sign_in) != settings_.sign_in;
}

void WebDAV::NoteTaken(const _CURLRTN& answer) {
  if (!answer.Succeeded() || IsOfEarlierSignIn(answer)) return;
  const std::lock_guard lock(mutex_);
  trust_.NoteSuccess();
}

// While the password is in doubt nothing goes out but its next trial, when that is due.
AERROR WebDAV::BeforeAttempt() {
  std::unique_lock lock(mutex_);
  if (!trust_.IsInDoubt() || trying_thread_ == std::this_thread::get_id()) return AERROR::SUCCESS;
  lock.unlock();
  const AERROR result = TrySignIn();
  const bool may_go_on = result == AERROR::ACCESS_DENIED || result == AERROR::RETRY;
  return may_go_on ? AERROR::SUCCESS : result;
}

AERROR WebDAV::CheckSignIn(const _CURLRTN& refusal) {
  if (IsOfEarlierSignIn(refusal)) return AERROR::RETRY;
  if (sign_in_refused()) return AERROR::AUTH_FAILED;
  const AERROR result = TrySignIn();
  return IsOfEarlierSignIn(refusal) ? AERROR::RETRY : result;
}

AERROR WebDAV::TrySignIn() {
  std::unique_lock lock(mutex_);
  if (const std::shared_future<AERROR> other = sign_in_trial_; other.valid()) {
    lock.unlock();
    return other.get();
  }
  const auto now = std::chrono::steady_clock::now();
  // Also for one whose request was under way when the last trial ended.
  if (now < trust_.next_try()) return AERROR::AUTH_RETRY;
  std::promise<AERROR> outcome;
  sign_in_trial_ = outcome.get_future();
  trying_thread_ = std::this_thread::get_id();
  const PasswordTrust before = trust_;
  const intptr_t sign_in = settings_.sign_in;
  // The first refusal is that which has brought us here.
  if (!trust_.IsInDoubt())
    static_cast<void>(trust_.Survives(SignInRefusal::kWrongPassword, now, true, true));
  trust_.NoteBegin(now);
  lock.unlock();

  const AERROR result = AskForRoot();

  lock.lock();
  sign_in_trial_ = {};
  trying_thread_ = {};
  if (result == AERROR::TIMEDOUT && sign_in == settings_.sign_in) trust_ = before;  // Untried.
  outcome.set_value(result);
  return result;
}

AERROR WebDAV::AskForRoot() {
  const auto ask = [&](CURLImpl& curl) {
    Multistatus root;
    return Propfind(curl, "", true, Depth::kItem, kItemProperties, &root);
  };
  const auto refused = [&](_CURLRTN& answer) {
    if (HasMoved(answer)) return AERROR::FAILED;
    if (IsOfEarlierSignIn(answer)) return AERROR::RETRY;
    std::unique_lock lock(mutex_);
    const bool is_wrong = !trust_.Survives(SignInRefusal::kWrongPassword,
                                           std::chrono::steady_clock::now(), true, true);
    lock.unlock();
    return is_wrong ? RefuseSignIn() : AERROR::AUTH_RETRY;
  };
  const AERROR result =
      HttpConnector::Query<NoBackoff>(__func__, ask, {{http::k2xx, AERROR::ACCESS_DENIED}},
                                      {{http::kUnauthorized, refused}}, UnreachableServer());
  return result == AERROR::FAILED ? AERROR::TIMEDOUT : result;
}

}  // namespace WEBDAV
