// Signing in, and the space that the account uses.
#include <algorithm>

#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "common/url.h"
#include "connectors/common/options.h"
#include "connectors/swift/swift.h"

namespace SWIFT {
namespace {

constexpr std::chrono::seconds kRenewAhead{60};
constexpr long long kLongestTokenSeconds =
    365LL * 24 * 60 * 60;  // keeps the clock from overflowing

// A storage that knows nothing of the TLS before it names itself by an address in the clear.
// A drive that signs in by TLS then uses the same address by TLS, at the port of the sign-in where
// the host is the same.
std::string KeepSealed(const std::string& auth_url, const std::string& storage_url) {
  constexpr std::string_view kOpen = "http://", kSealed = "https://";
  if (!AsciiLower(auth_url).starts_with(kSealed) || !AsciiLower(storage_url).starts_with(kOpen)) {
    return storage_url;
  }
  const std::string sealed = std::string(kSealed) + storage_url.substr(kOpen.size());
  if (SplitUrl(sealed).host != SplitUrl(auth_url).host) return sealed;
  const auto path_of = [&](const std::string& url) {
    return std::min(url.find('/', kSealed.size()), url.size());
  };
  return auth_url.substr(0, path_of(auth_url)) + sealed.substr(path_of(sealed));
}

// A server that doesn't say how long its tokens live is asked for one before every operation.
AERROR ReadGrant(const std::string& auth_url, const _CURLRTN& answer, Grant& grant) {
  const auto take = [&](const char* header, std::string& member) {
    if (std::string value = answer.Header(header); !value.empty()) member = std::move(value);
    return !member.empty();
  };
  if (!take("X-Storage-Url", grant.storage_url) || !take("X-Auth-Token", grant.token) ||
      !take("X-Storage-Token", grant.storage_token)) {
    return AERROR::AUTH_FAILED;
  }
  grant.storage_url = KeepSealed(auth_url, remove_tail_slashes(grant.storage_url));
  if (const auto seconds = ParseInteger(answer.Header("X-Auth-Token-Expires"))) {
    const std::chrono::seconds life{std::clamp(*seconds, 0LL, kLongestTokenSeconds)};
    grant.renew_at = platform::Now() + life - kRenewAhead;
  }
  return AERROR::SUCCESS;
}

}  // namespace

AERROR Swift::Connect(IProtocolAuth* /*auth*/, const char* sign_in_json) {
  if (!sign_in_json) return AERROR::INVALID_PARAMETER;
  set_sign_in_text(sign_in_json);
  Credentials credentials = session_.credentials();
  const bool readable = ForEachFormValue(sign_in_json, [&](const auto& name, JsonObject& entry) {
    if (name == "url" && !auth_url_fixed_) credentials.auth_url = TextValue(entry);
    if (name == "user") credentials.user = TextValue(entry);
    if (name == "api_key") credentials.key = TextValue(entry);
  });
  if (!readable) {
    TS_LOG(ERROR, kLogProtocol, "%s: the sign-in text is unreadable", __func__);
    return AERROR::AUTH_FAILED;
  }
  session_.set_credentials(std::move(credentials));
  if (const AERROR result = session_.Renew(); result != AERROR::SUCCESS)
    return sign_in_refused() ? AERROR::ACCESS_DENIED : result;
  if (usage_.Get()) return AERROR::FS_ALREADY_AUTHORIZED;
  return usage_.Load() == AERROR::SUCCESS ? AERROR::SUCCESS : AERROR::ACCESS_VIOLATION;
}

AERROR Swift::GetAuthToken(const Credentials& credentials, bool mounted, Grant& grant) {
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(credentials.auth_url);
    curl.AddHeader("X-Auth-User", credentials.user);
    curl.AddHeader("X-Auth-Key", credentials.key);
    return curl.PerformGet();
  };
  return Query(__func__, ask,
               {{http::k2xx,
                 [&](_CURLRTN& answer) { return ReadGrant(credentials.auth_url, answer, grant); }}},
               {{http::kUnauthorized, [this](_CURLRTN&) { return RefuseSignIn(); }}},
               mounted ? TransportErrors() : NoConnectionToSignIn());
}

AERROR Swift::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (total) *total = total_space();
  return usage_.GetQuota(nullptr, used);
}

// A drive on a folder inside a container shows that container's figure, any other the account's.
AERROR Swift::FetchUsage(Account& account, bool first) {
  if (first) account.used = 1;  // until the server tells
  const std::string root = PathOf(root_path_);
  _CURLRTN answer;
  const AERROR result = Ask("Process", {"HEAD", IsObject(root) ? ContainerOf(root) : ""}, &answer);
  if (answer.status == http::kForbidden && !usage_refusing_provider_.empty() &&
      session_.grant().storage_url.starts_with(usage_refusing_provider_)) {
    return AERROR::SUCCESS;
  }
  if (result != AERROR::SUCCESS) return result;
  auto used = ParseInteger(answer.Header("X-Container-Bytes-Used"));
  if (!used || !IsObject(root)) used = ParseInteger(answer.Header("X-Account-Bytes-Used"));
  if (used && *used >= 0) account.used = *used;
  return AERROR::SUCCESS;
}

}  // namespace SWIFT
