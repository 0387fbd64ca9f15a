#include "connectors/webdav/webdav.h"

#include "common/http/http_error_message.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/options.h"

namespace WEBDAV {
namespace {

bool RedirectedToSlash(const _CURLRTN& answer) {
  // libcurl itself adds the slash to a URL without a path.
  const bool has_path = !Address(answer.handle->url()).PathOf("").empty();
  return has_path && answer.Info(CURLINFO_EFFECTIVE_URL).ends_with('/');
}

}  // namespace

AERROR WebDAV::GetUserInfo(char* buf, int* len) { return CopyText(address().UrlOf(""), buf, len); }

void WebDAV::OnOption(const std::string& key, const std::string& value) {
  const bool on = EqualsIgnoreCase(value, "true");
  std::lock_guard lock(mutex_);
  if (key == "gzip") settings_.gzip = on;
  if (key == "ssl_no_verify") settings_.verify_certificate = !on;
  if (key == "user_agent") settings_.user_agent = value;
  if (key == "user") settings_.user = value;
  if (key == "password") settings_.password = value;
  if (key == "user" || key == "password") ++settings_.sign_in, trust_ = {};
}

void WebDAV::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "use_server_time") SetFeature(kFeatureLocalTimes, BoolValue(entry));
  if (name == "try_utf-8") convert_names_ = BoolValue(entry);
  if (name == "sharepoint") sharepoint_ = BoolValue(entry);
}

void WebDAV::PrepareRequest(CURLImpl& curl) {
  CURL* easy = curl.GetCURL();

  std::lock_guard lock(mutex_);
  if (settings_.gzip) curl.AddHeader("Accept-encoding", "gzip");
  if (settings_.verify_certificate) {
    curl.SetSSLDefaults();
  } else {
    curl.SkipCertificateChecks();
  }
  if (settings_.old_ciphers) curl_easy_setopt(easy, CURLOPT_SSL_CIPHER_LIST, "TLSv1");
  curl_easy_setopt(easy, CURLOPT_HTTPAUTH, settings_.auth_schemes);
  curl_easy_setopt(easy, CURLOPT_USERNAME, settings_.user.c_str());
  curl_easy_setopt(easy, CURLOPT_PASSWORD, settings_.password.c_str());
  curl_easy_setopt(easy, CURLOPT_PRIVATE, settings_.sign_in);
  if (!settings_.user_agent.empty()) {
    curl_easy_setopt(easy, CURLOPT_USERAGENT, settings_.user_agent.c_str());
  }
}

Address WebDAV::address() const {
  std::lock_guard lock(mutex_);
  return settings_.address;
}

TransportErrors WebDAV::UnreachableServer() {
  TransportErrors errors;
  for (const CURLcode code :
       {CURLE_COULDNT_RESOLVE_PROXY, CURLE_COULDNT_RESOLVE_HOST, CURLE_COULDNT_CONNECT,
        CURLE_OPERATION_TIMEDOUT, CURLE_GOT_NOTHING, CURLE_SEND_ERROR, CURLE_RECV_ERROR}) {
    errors.emplace(code, AERROR::TIMEDOUT);
  }
  return errors;
}

void WebDAV::ExplainLock(const _CURLRTN& refusal, char** msg) {
  if (refusal.status == http::kLocked)
    http_error_message::Put(msg, "Somebody else has it open or has locked it.");
}

// Some servers redirect a folder's URL to the one with a final slash, others refuse it. One that
// knows nothing of the TLS before it redirects into the clear, where nobody follows. Once that was
// seen, the slash goes out at once and saves the round trip. A refusal of either form gets the
// other a try, since what the host takes for a folder may have become a file.
_CURLRTN WebDAV::WithUrlEnding(bool folder,
                               const std::function<_CURLRTN(const char* ending)>& request) {
  if (!folder) return request("");
  const bool slash = wants_folder_slash_;
  const _CURLRTN answer = request(slash ? "/" : "");
  if (answer.code != CURLE_OK) return answer;
  if (answer.Succeeded() && RedirectedToSlash(answer)) wants_folder_slash_ = true;

  const bool redirected = http::ClassOf(answer.status) == http::k3xx;
  const bool refused = answer.status == http::kBadRequest || answer.status == http::kConflict ||
                       (!slash && redirected && answer.Header("Location").ends_with('/')) ||
                       (slash && answer.status == http::kNotFound);
  if (!refused) return answer;
  _CURLRTN second = request(slash ? "" : "/");
  if (second.Succeeded()) wants_folder_slash_ = true;
  second.repeated |= answer.repeated;
  return second;
}

}  // namespace WEBDAV
