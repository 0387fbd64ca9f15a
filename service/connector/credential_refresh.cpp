#include "service/connector/credential_refresh.h"

#include <thread>

#include "common/http/curl_logger.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/path.h"

namespace {

constexpr int kAttempts = 2;
constexpr char kRefreshToken[] = "refresh_token";

void InsertAll(JsonObject& object, const std::map<std::string, std::string>& members) {
  for (const auto& [name, value] : members) object.Insert(name.c_str(), value);
}

}  // namespace

std::optional<std::string> CredentialRefresh::RefreshAccessTokenOAuth2(
    const Broker& broker, const std::string& sign_in_json) {
  if (!FromJsonObject(JsonObject::Parse(sign_in_json).value_or(JsonObject()))) return std::nullopt;
  args_["type"] = broker.type;
  args_["app"] = broker.app;
  if (!broker.session_key.empty()) headers_["X-Orvel-Session-Key"] = broker.session_key;

  const auto body = RequestBody();
  if (!body) return std::nullopt;
  const auto text = Post(JoinPath(broker.url, "token/"), *body);
  const auto response = JsonObject::Parse(text.value_or(""));
  if (!response || !TakeTokens(*response)) return std::nullopt;
  return Answer();
}

bool CredentialRefresh::FromJsonObject(const JsonObject& sign_in) try {
  const std::pair<const char*, Store*> stores[] = {
      {"args", &args_}, {"cargs", &cargs_}, {"results", &results_}, {"headers", &headers_}};
  for (const auto& [name, store] : stores) {
    const auto members = sign_in.Find(name);
    if (!members) continue;
    store->clear();
    for (const std::string& key : members->GetKeys()) (*store)[key] = std::string((*members)[key]);
  }
  return true;
} catch (AERROR) {
  return false;
}

std::optional<std::string> CredentialRefresh::RequestBody() const {
  const Store& holder = results_.contains(kRefreshToken) ? results_ : args_;
  const auto token = holder.find(kRefreshToken);
  if (token == holder.end()) return std::nullopt;
  JsonObject body;
  InsertAll(body, args_);
  InsertAll(body, cargs_);
  body.Insert(kRefreshToken, token->second);
  body.Insert("grant_type", kRefreshToken);
  return body.ToText();
}

std::optional<std::string> CredentialRefresh::Post(const std::string& url,
                                                   const std::string& body) const {
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    CURLLogger request;
    request.SetSSLDefaults();
    request.SetServerURL(url);
    request.AddHeader("Content-Type", "application/json; charset=UTF-8");
    for (const auto& [name, value] : headers_) request.AddHeader(name, value);
    const _CURLRTN response = request.PerformPost(body);
    if (response.Succeeded()) return std::string(response.Body());
    std::this_thread::sleep_for(pause_after_failure_);
  }
  return std::nullopt;
}

bool CredentialRefresh::TakeTokens(const JsonObject& response) {
  if (response.TextAt("access_token").empty() || !response.Find("token_type")) return false;
  for (const char* name : {"access_token", "token_type", kRefreshToken}) {
    if (std::string value = response.TextAt(name); !value.empty()) results_[name] = value;
  }
  if (response.Find("expires_in")) {
    results_["expires_in"] = std::to_string(response.NumberAt("expires_in"));
  }
  return true;
}

std::string CredentialRefresh::Answer() const {
  JsonObject args, results;
  if (args_.contains("client_id")) args.Insert("client_id", args_.at("client_id"));
  InsertAll(results, results_);
  return JsonOf({{"args", args}, {"results", results}}).ToText();
}
