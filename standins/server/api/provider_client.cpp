#include "standins/server/api/provider_client.h"

#include <algorithm>
#include <ctime>

#include "common/crypto.h"
#include "common/http/curl_impl.h"
#include "common/log.h"
#include "common/text.h"
#include "standins/server/data/secrets.h"
#include "standins/server/log_tag.h"

namespace server {
namespace {

constexpr long kProviderSeconds = 20;

std::string Base64UrlEncode(std::string_view bytes) {
  std::string text = Base64Encode(bytes);
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  std::erase(text, '=');
  return text;
}

std::string Base64UrlDecode(std::string text) {
  std::ranges::replace(text, '-', '+');
  std::ranges::replace(text, '_', '/');
  text.append((4 - text.size() % 4) % 4, '=');
  return Base64Decode(text).value_or("");
}

bool IsRefusal(int status) { return status / 100 == 4 && status != 408 && status != 429; }

// RFC 6749, 5.2: those of its errors that name the client, not the grant.
bool BlamesClient(const std::string& error) {
  return error == "invalid_client" || error == "unauthorized_client";
}

}  // namespace

Authorization::Authorization(Provider chosen, std::string callback)
    : provider(std::move(chosen)),
      callback_url(std::move(callback)),
      verifier(provider.pkce ? NewSecret() + NewSecret() : "") {}

std::string Authorization::Url(const std::string& state) const {
  Fields query = {{"response_type", "code"},
                  {"client_id", provider.client_id},
                  {"redirect_uri", callback_url},
                  {"state", state}};
  if (!verifier.empty()) {
    query["code_challenge"] = Base64UrlEncode(Sha256(verifier));
    query["code_challenge_method"] = "S256";
  }
  if (!provider.scopes.empty()) query["scope"] = provider.scopes;
  const std::string& url = provider.authorize_url;
  return url + (url.find('?') == url.npos ? "?" : "&") + EncodeForm(query);
}

Fields Authorization::Grant(const std::string& code) const {
  Fields grant = {
      {"grant_type", "authorization_code"}, {"code", code}, {"redirect_uri", callback_url}};
  if (!verifier.empty()) grant["code_verifier"] = verifier;
  return grant;
}

JsonObject RequestTokens(const Provider& provider, Fields grant) {
  grant["client_id"] = provider.client_id;
  if (!provider.client_secret.empty()) grant["client_secret"] = provider.client_secret;
  CURLImpl curl;
  curl.SetServerURL(provider.token_url);
  curl.SetRedirects(CURLImpl::Redirects::kNone);
  curl.SetOperationTimeout(kProviderSeconds);
  curl.AddHeader("Accept", "application/json");
  const _CURLRTN result = curl.PerformPost(EncodeForm(grant));

  const JsonObject answer = JsonObject::Parse(result.Body()).value_or(JsonObject());
  if (result.Succeeded() && !answer.TextAt("access_token").empty()) return answer;
  const std::string error = answer.TextAt("error"),
                    description = answer.TextAt("error_description");
  TS_LOG(ERROR, kLogServer, "A provider gave no tokens: %s, HTTP %d, %s %s",
         curl_easy_strerror(result.code), result.status, error.c_str(), description.c_str());
  const std::string reason = description.empty() ? error : error + ": " + description;
  if (BlamesClient(error)) {
    throw NoTokens{NoTokens::Kind::kMisconfigured, error,
                   "The provider refuses the client that CLIENT_ID and CLIENT_SECRET in server.ini"
                   " name: " +
                       reason};
  }
  // Some refuse with 200.
  if (result.Succeeded() ? answer.IsObject()
                         : result.code == CURLE_OK && IsRefusal(result.status)) {
    throw NoTokens{NoTokens::Kind::kRefused, error.empty() ? "invalid_grant" : error, reason};
  }
  throw NoTokens{NoTokens::Kind::kNoAnswer, "", "The provider does not answer."};
}

Response NoTokens::ToClient() const {
  return kind == Kind::kRefused ? Response::Error(400, error) : Response::Error(502, reason);
}

// The token has come straight from the provider, so its signature would prove nothing more.
std::optional<std::string> VerifiedEmail(const Provider& provider, const JsonObject& tokens) {
  const std::vector<std::string> pieces = tokenize(tokens.TextAt("id_token"), '.');
  if (pieces.size() != 3) return std::nullopt;
  const JsonObject claims = JsonObject::Parse(Base64UrlDecode(pieces[1])).value_or(JsonObject());
  const bool is_ours = claims.TextAt("aud") == provider.client_id ||
                       std::ranges::any_of(claims.ItemsAt("aud"), [&](const JsonObject& audience) {
                         return audience.IsText() && std::string(audience) == provider.client_id;
                       });
  if (!is_ours || claims.NumberAt("exp") < std::time(nullptr) ||
      claims.TextAt("email_verified") != "true") {
    return std::nullopt;
  }
  return claims.TextAt("email");
}

}  // namespace server
