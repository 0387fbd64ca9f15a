#include "signin/oauth1.h"

#include <random>

#include "common/crypto.h"
#include "common/text.h"
#include "signin/parameters.h"
#include "widgets/ovui_curl.h"

namespace {

std::string RandomString() {
  constexpr std::string_view kCharacters =
      "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  std::mt19937 generator(static_cast<uint32_t>(now / std::chrono::microseconds(1)));
  std::uniform_int_distribution<size_t> pick(0, kCharacters.size() - 1);
  std::string text(128, ' ');
  for (char& character : text) character = kCharacters[pick(generator)];
  return text;
}

std::string Join(const Parameters& args, const std::string& quote, const std::string& separator) {
  std::string text;
  for (const auto& [name, value] : args)
    text += (text.empty() ? "" : separator) + name + "=" + quote + CURLImpl::Escape(value) + quote;
  return text;
}

}  // namespace

bool OAuth1Impl::FromJson(const char* json) {
  if (!OAuth2Impl::FromJson(json)) return false;
  const JsonObject sign_in(json);
  if (!sign_in.Find("oauth1/key")) return false;
  signing_key_ = sign_in.TextAt("oauth1/key");
  if (!sign_in.Find("oauth1/secret")) return false;
  consumer_secret_ = sign_in.TextAt("oauth1/secret");
  return true;
}

std::string OAuth1Impl::ToJson() {
  JsonObject sign_in = record_.ToJson();
  sign_in.Insert("oauth1", JsonObject());
  return sign_in.ToText();
}

std::string OAuth1Impl::Sign(const std::string& text) const {
  return Base64Encode(HmacSha1(signing_key_, text));
}

std::string OAuth1Impl::Authorization(const std::string& address) {
  Parameters& args = record_.args;
  args.erase("oauth_callback");
  args.erase("oauth_signature");
  args["oauth_nonce"] = Sign(RandomString());
  for (const char* name : {"oauth_token", "oauth_verifier"})
    args[name] = record_.results.contains(name) ? record_.results.at(name) : "";
  const std::string signature =
      Sign("GET&" + CURLImpl::Escape(address) + "&" + CURLImpl::Escape(Join(args, "", "&")));
  args["oauth_signature"] = signature;
  return "OAuth " + Join(args, "\"", ",");
}

AERROR OAuth1Impl::GetAccessToken() {
  const auto address = record_.urls.find("token");
  if (address == record_.urls.end()) return AERROR::FAILED;
  OVUICurl request;
  EndOnCancel(request);
  request.SetURL(address->second);
  request.AddHeader("Authorization", Authorization(address->second));
  const _CURLRTN reply = request.PerformGet();
  if (!reply.Succeeded()) return AERROR::FAILED;

  Parameters form = ReadParameters(reply.Body());
  if (!form.contains("oauth_token") || !form.contains("oauth_token_secret")) return AERROR::FAILED;
  std::lock_guard lock(mutex_);
  record_.results["oauth_token"] = record_.results["access_token"] = form["oauth_token"];
  record_.results["oauth_token_secret"] = form["oauth_token_secret"];
  return AERROR::SUCCESS;
}
