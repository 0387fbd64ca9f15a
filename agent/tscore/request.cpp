#include "agent/tscore/request.h"

#include "common/log.h"
#include "common/places.h"

TSCore::Request::Request(const Host& host, const char* name, const std::string& url,
                         const std::string& token)
    : name_(name) {
  if (host.proxy) {
    const ProxySettings proxy = host.proxy();
    curl_.SetProxy(proxy);
    // The host's "none" also holds against the environment.
    if (proxy.kind == ProxyKind::kNone) curl_easy_setopt(curl_.GetCURL(), CURLOPT_PROXY, "");
  }
  curl_.SetServerURL(url);
  curl_.KeepOutOfLog();
  curl_.SetRedirects(CURLImpl::Redirects::kNone);
  curl_.SetOperationTimeout(host.time_limit.count());
  if (!token.empty()) curl_.AddHeader("Authorization", "Token " + token);
  curl_.AddHeader("Orvel-Device-ID", QueryDeviceID());
  curl_.AddHeader("Orvel-Product", kProductWord);
  curl_.AddHeader("Orvel-Locale", host.locale ? host.locale() : "en");
}

void TSCore::Request::AddCommonForm() {
  curl_.AddQuery("guid", QueryDeviceID());
  curl_.AddQuery("app", kProductWord);
  curl_.AddQuery("name", GetHostName());
  curl_.AddQuery("version", kProductVersion);
  curl_.AddQuery("os", GetOS());
  curl_.AddQuery("osver", GetOSVersion());
  curl_.AddQuery("fcm_token", "");
  if (const std::string user = GetUserName(); !user.empty()) curl_.AddQuery("account", user);
}

AERROR TSCore::Request::PostForm() {
  curl_.AddHeader("Content-Type", "application/x-www-form-urlencoded");
  return Judge(curl_.PerformForm());
}

AERROR TSCore::Request::Send(const char* method, const JsonObject& body) {
  curl_.SetRequest(method);
  curl_.AddHeader("Content-Type", "application/json");
  return Judge(curl_.PerformPost(body.ToText()));
}

AERROR TSCore::Request::Delete() {
  curl_.SetRequest("DELETE");
  return Get();
}

AERROR TSCore::Request::Judge(_CURLRTN answer) {
  answer_ = std::move(answer);
  if (answer_.code != CURLE_OK) {
    TS_LOG(WARNING, kLogAccount, "%s: %s", name_, curl_easy_strerror(answer_.code));
    return AERROR::SERVER_NOT_FOUND;
  }
  json_ = JsonObject::Parse(answer_.Body()).value_or(JsonObject());
  TS_LOG_AT(answer_.Succeeded() ? LOGLEVEL::DEBUG : LOGLEVEL::WARNING, kLogAccount, "%s: HTTP %d",
            name_, answer_.status);
  switch (answer_.status) {
    case 400:
    case 413:
      return AERROR::INVALID_PARAMETER;
    case 401:
      return AERROR::AUTH_FAILED;
    case 403:
      return AERROR::ACCESS_DENIED;
    case 404:
      return AERROR::FILE_NOT_FOUND;
    case 409:
      return AERROR::ALREADY_EXISTS;
    default:
      return answer_.Succeeded() ? AERROR::SUCCESS : AERROR::SERVER_NOT_FOUND;
  }
}
