#include "standins/server/tests/oauth_provider.h"

#include <algorithm>

#include "common/crypto.h"
#include "common/text.h"

namespace fake {
namespace {

std::string Base64Url(const std::string& bytes) {
  std::string text = Base64Encode(bytes);
  replace_all(text, "+", "-");
  replace_all(text, "/", "_");
  replace_all(text, "=", "");
  return text;
}

// Google's and Microsoft's pages tell of requests with both. Dropbox's own programs send either the
// one or the other; the rest tell of the secret alone.
bool TakesPkceWithSecret(const std::string& section) {
  constexpr const char* kTypes[] = {"gdrive", "google", "login.", "onedrive", "sharepoint"};
  return std::ranges::any_of(kTypes, [&](const char* type) { return section.starts_with(type); });
}

Response Refusal(const char* error, int status) {
  return Response::Json(Object({{"error", error}}), status);
}

}  // namespace

OAuthProvider::OAuthProvider(const Service* storage)
    : storage_(storage), good_refresh_token_(storage ? storage->refresh_token() : "refresh-1") {
  OpenRoute("GET", "/authorize/{}", this, &OAuthProvider::Authorize);
  OpenRoute("POST", "/token", this, &OAuthProvider::Token);
}

void OAuthProvider::RegisterAt(const test::AccountServer& server,
                               const std::string& section) const {
  server.Set(section, "AUTHORIZE_URL", url() + "/authorize/" + section + "?access_type=offline");
  server.Set(section, "TOKEN_URL", url() + "/token");
  server.Set(section, "CLIENT_ID", kClientId);
  server.Set(section, "CLIENT_SECRET", kClientSecret);
  server.Set(section, "SCOPES", "email files");
}

void OAuthProvider::SetUser(const std::string& email, bool verified) {
  const auto lock = tree().Lock();
  email_ = email;
  verified_ = verified;
}

void OAuthProvider::SetRegion(const std::string& location, const std::string& host) {
  const auto lock = tree().Lock();
  region_ = "&locationid=" + Encode(location) + "&hostname=" + Encode(host);
}

void OAuthProvider::Deny(bool deny) {
  const auto lock = tree().Lock();
  deny_ = deny;
}

Response OAuthProvider::Authorize(const Request& request) {
  if (request.Query("client_id") != kClientId || request.Query("response_type") != "code" ||
      request.Query("code_challenge_method") !=
          (TakesPkceWithSecret(request.args[0]) ? "S256" : "")) {
    return Refusal("invalid_request", 400);
  }
  const std::string uri = request.Query("redirect_uri");
  const std::string back = uri + "?state=" + Encode(request.Query("state"));
  if (deny_) return Response::Redirect(back + "&error=access_denied");
  const std::string code = "4/code+" + std::to_string(++last_code_);
  consents_[code] = {request.Query("code_challenge"), uri};
  return Response::Redirect(back + "&code=" + Encode(code) + region_);
}

Response OAuthProvider::Token(const Request& request) {
  Fields form = ParseQuery(request.body);
  if (form["client_id"] != kClientId || form["client_secret"] != kClientSecret) {
    return Refusal("invalid_client", 401);
  }
  if (!Redeem(form)) return Refusal("invalid_grant", 400);
  const std::string number = std::to_string(number_);
  good_refresh_token_ = storage_ ? storage_->refresh_token() : "refresh-" + number;
  Value tokens = Object({{"access_token", storage_ ? storage_->access_token() : "token-" + number},
                         {"refresh_token", good_refresh_token_},
                         {"expires_in", 3600}});
  if (!email_.empty()) tokens["id_token"] = IdToken();
  return Response::Json(tokens);
}

bool OAuthProvider::Redeem(Fields& form) {
  if (form["grant_type"] == "refresh_token") {
    if (form["refresh_token"] != good_refresh_token_) return false;
    ++number_;
    return true;
  }
  const auto consent = consents_.extract(form["code"]);
  if (form["grant_type"] != "authorization_code" || !consent) return false;
  const std::string verifier = form["code_verifier"];
  return consent.mapped().redirect_uri == form["redirect_uri"] &&
         consent.mapped().challenge == (verifier.empty() ? "" : Base64Url(Sha256(verifier)));
}

std::string OAuthProvider::IdToken() const {
  const Value claims = Object({{"aud", kClientId},
                               {"exp", Json::Int64{std::time(nullptr) + 3600}},
                               {"email", email_},
                               {"email_verified", verified_}});
  return Base64Url(R"({"alg":"RS256"})") + "." + Base64Url(ToText(claims)) + ".c2lnbmVk";
}

}  // namespace fake
