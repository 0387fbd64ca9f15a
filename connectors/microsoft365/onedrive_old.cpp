#include "connectors/microsoft365/onedrive_old.h"

#include "common/http/curl_auth.h"
#include "common/log.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "connectors/common/forms.h"

namespace {

constexpr long long kSessionsFrom = 100 << 20;
constexpr std::chrono::minutes kPauseBetweenRefreshes{31};
constexpr std::chrono::hours kRefreshInterval{1};
constexpr char kRefreshToken[] = "refresh_token";
constexpr int kMostRefusals = 2;
constexpr std::chrono::seconds kPauseAfterFailure{5};

}  // namespace

namespace microsoft365 {

std::string OlderOneDrive::OptionForm() {
  return forms::Form().Add(forms::Bandwidth()).Add(forms::ConnectionTimeout()).Text();
}

// A token from outside may be meant for another resource. Once ours is refused there is nothing to
// lose: the user has signed in anew.
AERROR OlderOneDrive::SetOpt(const char* key, const char* value) {
  const std::string name = AsciiLower(OrEmpty(key));
  if (name == kRefreshToken && sign_in_refused() && *OrEmpty(value)) {
    TakeUnconfirmed([&] {
      std::unique_lock lock(mutex_);
      refresh_token_ = value;
      access_token_.clear();
      refusals_ = 0;
      next_try_ = {};
      last_refresh_.reset();
      lock.unlock();
      set_sign_in_text(sign_in_text());
    });
  }
  if (name == "access_token" || name == kRefreshToken) return AERROR::SUCCESS;
  return OneDriveBase::SetOpt(key, value);
}

AERROR OlderOneDrive::Connect(IProtocolAuth* auth, const char* sign_in_json) {
  if (!sign_in_json) return AERROR::ACCESS_VIOLATION;
  set_protocol_auth(auth);
  const std::string stored = GetFromConfiguration(kRefreshToken);
  if (stored.empty()) TS_LOG(DEBUG, kLogProtocol, "%s No stored refresh token found", __func__);
  {
    const std::lock_guard lock(mutex_);
    given_sign_in_ = sign_in_json;
    refresh_token_ = stored;
  }
  const std::string token = FetchAccessToken();
  if (token.empty()) return AERROR::AUTH_FAILED;
  const JsonObject signed_in = JsonOf({{"results", JsonOf({{"access_token", token}})}});
  const AERROR result = OneDriveBase::Connect(auth, signed_in.ToText().c_str());
  set_sign_in_text(sign_in_json);
  return result;
}

DriveApi::UploadSession OlderOneDrive::SessionFor(const std::string& name) const {
  return {kSessionsFrom, "upload.createSession", "@name.conflictBehavior",
          JsonOf({{"name", name}})};
}

// The old access token may be good for a while, and would speak for the old account.
AERROR OlderOneDrive::BeforeConfirmation() {
  const auto has_token = [this] {
    const std::lock_guard lock(mutex_);
    return !access_token_.empty();
  };
  if (has_token()) return AERROR::SUCCESS;
  const AERROR result = RefreshAuth();
  return has_token() ? AERROR::SUCCESS : result == AERROR::RETRY ? AERROR::FAILED : result;
}

AERROR OlderOneDrive::OnUnauthorized(const _CURLRTN& answer) {
  if (HadOlderToken(*answer.handle)) return AERROR::RETRY;
  const AERROR result = RefreshAuth();
  return HadOlderToken(*answer.handle) ? AERROR::RETRY : result;
}

// Such a request was on its way during a refresh, and must not fail for being too late for another.
bool OlderOneDrive::HadOlderToken(const CURLImpl& request) {
  const auto sent = request.headers().find("Authorization");
  const std::lock_guard lock(mutex_);
  return sent != request.headers().end() && !sent->second.ends_with(" " + access_token_);
}

AERROR OlderOneDrive::RefreshAuth() {
  std::unique_lock lock(mutex_);
  if (refreshing_) {
    refresh_ended_.wait(lock, [this] { return !refreshing_; });
    return AERROR::RETRY;
  }
  if (sign_in_refused()) return AERROR::AUTH_FAILED;
  if (releasing() || (last_refresh_ && platform::Now() - *last_refresh_ < kPauseBetweenRefreshes))
    return AERROR::FAILED;
  const AERROR failure = is_refused_ ? AERROR::FAILED : AERROR::TIMEDOUT;
  if (std::chrono::steady_clock::now() < next_try_) return failure;
  refreshing_ = true;
  lock.unlock();
  const bool renewed = !FetchAccessToken().empty();
  lock.lock();
  refreshing_ = false;
  refresh_ended_.notify_all();
  if (renewed) {
    last_refresh_ = platform::Now();
    refusals_ = 0;
    return AERROR::RETRY;
  }
  next_try_ = std::chrono::steady_clock::now() + RetryPause(kPauseAfterFailure);
  if (is_refused_) ++refusals_;
  if (refusals_ >= kMostRefusals) return RefuseSignIn();
  return is_refused_ ? AERROR::FAILED : AERROR::TIMEDOUT;
}

// Requests are signed with it from now on. Empty after a failure, which changes nothing.
std::string OlderOneDrive::FetchAccessToken() {
  std::string token = Validate();
  if (!token.empty()) token = GetAuthForService(token);
  if (token.empty()) return token;
  if (const std::shared_ptr<CURLAuth> auth = signer()) auth->SetAuth(token);
  const std::lock_guard lock(mutex_);
  return access_token_ = token;
}

std::string OlderOneDrive::Validate(const std::optional<std::string>& resource) try {
  std::unique_lock lock(mutex_);
  JsonObject request(given_sign_in_);
  if (!refresh_token_.empty()) request["results"].Insert(kRefreshToken, refresh_token_);
  lock.unlock();
  if (resource) request["args"].Insert("resource", *resource);

  IProtocolAuth* const host = protocol_auth();
  char* const text = host ? host->ValidateCredential(this, request.ToText().c_str()) : nullptr;
  if (!text) {
    lock.lock();
    is_refused_ = false;
    return {};
  }
  const ScopeExit give_back([&] { host->FreeBuffer(text); });
  const JsonObject answer = JsonObject::Parse(text).value_or(JsonObject());
  const std::string token = answer.TextAt("results/access_token");
  lock.lock();
  is_refused_ = token.empty();
  lock.unlock();

  // The stored token is the only way back in, so nothing but its successor may replace it.
  if (const std::string next = answer.TextAt("results/refresh_token"); next.empty()) {
    TS_LOG(ERROR, kLogProtocol, "%s No refresh token found after refresh auth", __func__);
  } else {
    if (WriteConfiguration(kRefreshToken, next.c_str()) != AERROR::SUCCESS) {
      TS_LOG(WARNING, kLogProtocol, "%s Failed to store refresh token", __func__);
    }
    lock.lock();
    refresh_token_ = next;
  }
  return token;
} catch (...) {
  TS_LOG(ERROR, kLogProtocol, "%s Failed to update refresh token", __func__);
  return {};
}

}  // namespace microsoft365

AERROR OneDrive::Connect(IProtocolAuth* auth, const char* sign_in_json) {
  account_asked_ = false;
  const AERROR result = OlderOneDrive::Connect(auth, sign_in_json);
  return result != AERROR::SUCCESS && account_asked_ ? AERROR::ACCESS_VIOLATION : result;
}

AERROR OneDrive::FetchAccount(Account& account, bool first) {
  if (first) {
    account_asked_ = true;
    account.user = "OneDrive for Business";
  }
  const auto read = [&](const JsonObject& drive) {
    account.root_id = drive.GetObject("id");
    account.id = account.root_id;
    account.user = drive.TextAt("owner/user/displayName", account.user);
    account.total = drive.GetObject("quota/total");
    account.used = drive.GetObject("quota/used");
  };
  return GetJson<BusyBackoff>("Process", OwnDriveUrl(), read, NoTokenRenewal());
}

AERROR OneDriveBiz::Connect(IProtocolAuth* auth, const char* sign_in_json) {
  const AERROR result = OlderOneDrive::Connect(auth, sign_in_json);
  if (result != AERROR::SUCCESS || refresher_.joinable()) return result;
  refresher_ = std::thread([this] {
    while (!stop_.WaitFor(RetryPause(kRefreshInterval))) {
      if (RefreshAuth() != AERROR::RETRY) TS_LOG(DEBUG, kLogProtocol, "Tokens not refreshed");
    }
    TS_LOG(DEBUG, kLogProtocol, "Token-refreshing stopped");
  });
  return result;
}

void OneDriveBiz::JoinThreads() {
  stop_.Stop();
  if (refresher_.joinable()) refresher_.join();
}

std::string OneDriveBiz::GetAuthForService(const std::string& token) {
  if (service_url_.empty() && GetServiceEndpoint(token) != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "%s Failed to find service end point", __func__);
    return {};
  }
  return Validate(resource_);
}

AERROR OneDriveBiz::GetServiceEndpoint(const std::string& token) {
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(Endpoint("discovery", "https://api.office.com") + "/discovery/v2.0/me/services");
    CURLAuth(token, "Bearer").SignAuthentication(curl);
    return curl.PerformPost("");
  };
  const auto read = [this](const JsonObject& answer) {
    const std::vector<JsonObject> services = answer.ItemsAt("value");
    for (const JsonObject& service : std::views::reverse(services)) {
      const std::string version = service.TextAt("serviceApiVersion");
      if (service.TextAt("capability") != "MyFiles") continue;
      if (version != "v2.0" && version != "v5.0") continue;
      if (version == "v2.0") resource_ = service.GetObject("serviceResourceId");
      service_url_ = service.GetObject("serviceEndpointUri");
      TS_LOG(DEBUG, kLogProtocol, "%s Resource id [%s], Service endpoint [%s]",
             "GetServiceEndpoint", resource_.c_str(), service_url_.c_str());
      return AERROR::SUCCESS;
    }
    TS_LOG(ERROR, kLogProtocol, "%s Failed find serviceResourceId and serviceEndpointUri",
           "GetServiceEndpoint");
    return AERROR::FAILED;
  };
  // The token is seconds old, so another would not help.
  return Query("GetServiceEndpoint", ask, OnJson(read), NoTokenRenewal());
}
