#include "connectors/common/oauth_service.h"

#include "common/http/curl_auth.h"
#include "common/log.h"
#include "common/text.h"
#include "common/text_result.h"

namespace {
constexpr char kAccountId[] = "account_id";
}

OAuthService::OAuthService(IProtocolManager* manager, const ConnectorInfo& info,
                           StoredTokens stored_tokens, const char* scheme)
    : HttpConnector(manager, info),
      stored_tokens_(stored_tokens),
      scheme_(scheme),
      account_(std::bind_front(&OAuthService::FetchAccount, this)) {}

void OAuthService::Release() {
  releasing_ = true;
  JoinThreads();
  HttpConnector::Release();
}

AERROR OAuthService::SetOpt(const char* key, const char* value) {
  const std::string name = AsciiLower(OrEmpty(key));
  if (name != "access_token" && name != "refresh_token") return HttpConnector::SetOpt(key, value);
  AERROR result = AERROR::SUCCESS;
  TakeUnconfirmed([&] { result = HttpConnector::SetOpt(key, value); });
  return result;
}

void OAuthService::TakeUnconfirmed(const std::function<void()>& take) {
  const std::lock_guard lock(owner_mutex_);
  ++unconfirmed_tokens_;
  take();
}

AERROR OAuthService::Connect(IProtocolAuth* auth, const char* sign_in_json) {
  if (!sign_in_json) return AERROR::ACCESS_VIOLATION;
  set_protocol_auth(auth);
  try {
    TakeSignIn(sign_in_json);
  } catch (AERROR) {
    TS_LOG(ERROR, kLogProtocol, "%s: the sign-in text is unreadable", __func__);
    return AERROR::AUTH_FAILED;
  }
  {
    const std::lock_guard lock(owner_mutex_);
    unconfirmed_tokens_ = 0;
  }
  if (account_.Load() != AERROR::SUCCESS) return AERROR::AUTH_FAILED;
  StoreAccountId();
  return AERROR::SUCCESS;
}

void OAuthService::StoreAccountId() {
  const std::string id = account().id;
  if (id.empty() || GetFromConfiguration(kAccountId) == id) return;
  if (WriteConfiguration(kAccountId, id.c_str()) != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "%s: not stored", __func__);
  }
}

AERROR OAuthService::BeforeAttempt() {
  std::unique_lock lock(owner_mutex_);
  AERROR result = AERROR::SUCCESS;
  while (result == AERROR::SUCCESS && unconfirmed_tokens_ > 0 &&
         confirming_ != std::this_thread::get_id()) {
    if (confirming_ != std::thread::id()) {
      owner_known_.wait(lock, [this] { return confirming_ == std::thread::id(); });
      result = last_confirmation_;
      continue;
    }
    const int tokens = unconfirmed_tokens_;
    confirming_ = std::this_thread::get_id();
    lock.unlock();
    result = ConfirmAccount();
    lock.lock();
    confirming_ = std::thread::id();
    last_confirmation_ = result;
    if (result == AERROR::SUCCESS && tokens == unconfirmed_tokens_) unconfirmed_tokens_ = 0;
    owner_known_.notify_all();
  }
  return result;
}

bool OAuthService::IsConfirming() {
  const std::lock_guard lock(owner_mutex_);
  return confirming_ == std::this_thread::get_id();
}

AERROR OAuthService::ConfirmAccount() {
  if (const AERROR result = BeforeConfirmation(); result != AERROR::SUCCESS) return result;
  const AERROR result = account_.Confirm();
  if (result != AERROR::ACCESS_DENIED) return result;
  TS_LOG(ERROR, kLogProtocol, "The new sign-in is one of another account");
  return RefuseSignIn();
}

void OAuthService::TakeSignIn(const char* sign_in_json) {
  std::string text = sign_in_json;
  JsonObject sign_in(text);
  if (stored_tokens_ != StoredTokens::kNone) text = SetAuthConfiguration(sign_in, "access_token");
  if (stored_tokens_ == StoredTokens::kBoth) text = SetAuthConfiguration(sign_in, "refresh_token");
  set_sign_in_text(std::move(text));
  set_signer(std::make_shared<CURLAuth>(sign_in, scheme_));
  OnSignIn(sign_in);
}

void OAuthService::LogClientId(const JsonObject& sign_in) {
  if (const std::string client = sign_in.TextAt("results/client_id"); !client.empty()) {
    TS_LOG(DEBUG, kLogProtocol, "Using Client ID : %s ", client.c_str());
  } else {
    TS_LOG(ERROR, kLogProtocol, "There is no Client ID.");
  }
}

AERROR OAuthService::GetUserInfo(char* buf, int* len) {
  const std::optional<Account> account = account_.Get();
  return account ? CopyText(account->user, buf, len) : AERROR::FS_NEED_AUTHORIZE;
}

AERROR OAuthService::GetQuota(unsigned long long* total, unsigned long long* used) {
  return account_.GetQuota(total, used);
}

void OAuthService::Sign(CURLImpl& curl) const {
  const std::shared_ptr<CURLAuth> current = signer();
  if (!current) throw AERROR::FS_NEED_AUTHORIZE;
  current->SignAuthentication(curl);
}

_CURLRTN OAuthService::Perform(CURLImpl& curl, const char* method, std::string url) const {
  curl.SetURL(std::move(url));
  curl.SetRequest(method);
  Sign(curl);
  return curl.PerformGet();
}

_CURLRTN OAuthService::Perform(CURLImpl& curl, const char* method, std::string url,
                               const JsonObject& body) const {
  curl.SetURL(std::move(url));
  Sign(curl);
  return PerformJson(curl, method, body);
}

_CURLRTN OAuthService::SendJson(CURLImpl& curl, const char* method, std::string url,
                                const JsonObject& body) const {
  curl.AddHeader("Content-Type", "application/json; charset=UTF-8");
  return Perform(curl, method, std::move(url), body);
}

void OAuthService::PrepareRequest(CURLImpl& curl) {
  curl.SetAbort([this] { return releasing(); });
}

void OAuthService::AddCommonHandlers(StatusHandlers& exact_handlers) {
  const auto renew = [this](_CURLRTN& answer) { return OnUnauthorized(answer); };
  // At Connect, with tokens that are seconds old, some don't renew them. The host's may be older.
  if (IsConfirming()) exact_handlers.erase(http::kUnauthorized);
  exact_handlers.emplace(http::kUnauthorized, renew);
}

AERROR OAuthService::OnUnauthorized(const _CURLRTN& /*answer*/) {
  if (releasing()) return AERROR::FAILED;  // the host may no longer be able to renew anything
  return stored_tokens_ == StoredTokens::kBoth ? RefreshAuthAcessRefreshToken()
                                               : RefreshAuthAccessToken();
}
