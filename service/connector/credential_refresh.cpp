#include "service/connector/credential_refresh.h"

#include <thread>

#include "common/http/curl_logger.h"
#include "common/http/http_status.h"
#include "common/path.h"

namespace {

constexpr int kAttempts = 2;

bool IsRefusal(const _CURLRTN& response) {
  return response.code == CURLE_OK && http::ClassOf(response.status) == http::k4xx &&
         response.status != http::kRequestTimeout && response.status != http::kTooManyRequests;
}

}  // namespace

std::optional<std::string> CredentialRefresh::RefreshAccessTokenOAuth2(
    const Broker& broker, const std::string& sign_in_json) {
  if (!record_.Read(JsonObject::Parse(sign_in_json).value_or(JsonObject()))) return std::nullopt;
  record_.args["type"] = broker.type;
  record_.args["app"] = broker.app;
  if (!broker.session_key.empty()) record_.headers["X-Orvel-Session-Key"] = broker.session_key;

  const auto body = record_.RenewalRequest();
  if (!body) return "";
  const auto text = Post(JoinPath(broker.url, "token/"), body->ToText());
  if (text == "") return text;
  const auto response = JsonObject::Parse(text.value_or(""));
  if (!response || !record_.TakeTokens(*response)) return std::nullopt;
  return record_.ToJson().ToText();
}

std::optional<std::string> CredentialRefresh::Post(const std::string& url,
                                                   const std::string& body) const {
  bool refused = false;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    CURLLogger request;
    request.SetSSLDefaults();
    request.SetServerURL(url);
    request.AddHeader("Content-Type", OAuthRecord::kContentType);
    for (const auto& [name, value] : record_.headers) request.AddHeader(name, value);
    const _CURLRTN response = request.PerformPost(body);
    if (response.Succeeded()) return std::string(response.Body());
    refused = IsRefusal(response);
    std::this_thread::sleep_for(pause_after_failure_);
  }
  return refused ? std::optional("") : std::nullopt;
}
