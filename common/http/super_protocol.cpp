#include "common/http/super_protocol.h"

#include <cstdlib>
#include <thread>
#include <utility>

#include "common/http/backoff.h"
#include "common/http/curl_auth.h"
#include "common/log.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "common/text_result.h"

namespace {

constexpr char kAccessToken[] = "access_token";
constexpr char kRefreshToken[] = "refresh_token";
constexpr std::chrono::seconds kPauseBetweenRefreshes(5);
// A first one may only tell that somebody else has renewed the tokens, and is about to set them.
constexpr int kMostRefusals = 2;

}  // namespace

AERROR SuperProtocol::SetOpt(const char* key, const char* value) {
  const std::string name = AsciiLower(OrEmpty(key));
  value = OrEmpty(value);
  if (name == kAccessToken || name == kRefreshToken) {
    SetToken(name, value);
  } else if (name == "speedlimit") {
    speed_limit_ = std::atoll(value);
  } else if (name == "password" || name == "key_file") {
    sign_in_refused_ = false;  // For connectors that take one here.
  } else if (name == "pid") {
    std::lock_guard lock(state_mutex_);
    pid_ = value;
  }
  return AERROR::SUCCESS;
}

void SuperProtocol::SetToken(const std::string& name, const std::string& token) {
  {
    std::lock_guard lock(state_mutex_);
    refused_refreshes_ = 0;
    sign_in_refused_ = false;
    if (std::optional<JsonObject> sign_in = JsonObject::Parse(sign_in_text_)) {
      std::optional<JsonObject> results = sign_in->Find("results");
      if (results && results->IsObject()) {
        results->Insert(name.c_str(), token);
        sign_in_text_ = sign_in->ToText();
      }
    }
  }
  const std::shared_ptr<CURLAuth> auth = signer();
  if (auth && name == kAccessToken && !token.empty()) auth->SetAuth(token);
}

std::string SuperProtocol::GetPID() {
  std::lock_guard lock(state_mutex_);
  return pid_;
}

AERROR SuperProtocol::SetLocalConfiguration(ILocalConfiguration* configuration) {
  if (!configuration) return AERROR::ACCESS_DENIED;
  local_configuration_ = configuration;
  return AERROR::SUCCESS;
}

std::string SuperProtocol::GetFromConfiguration(const char* key) {
  ILocalConfiguration* local = local_configuration_;
  if (!local && !manager_) return {};
  const std::string pid = GetPID();
  std::string value;
  const AERROR result = ReceiveText(
      [&](char* buf, int* len) {
        return local ? local->ReadConfiguration(key, buf, len)
                     : manager_->ReadConfiguration(pid.c_str(), key, buf, len);
      },
      &value);
  return result == AERROR::SUCCESS ? value : std::string();
}

std::string SuperProtocol::SetAuthConfiguration(JsonObject& auth, const std::string& key) {
  const std::string value = GetFromConfiguration(key.c_str());
  if (!value.empty()) auth["results"].Insert(key.c_str(), value);
  return auth.ToText();
}

AERROR SuperProtocol::WriteConfiguration(const char* pid, const char* key, const char* value,
                                         bool force) {
  if (ILocalConfiguration* local = local_configuration_)
    return local->WriteConfiguration(key, value);
  return manager_ ? manager_->WriteConfiguration(pid, key, value, force) : AERROR::FAILED;
}

AERROR SuperProtocol::WriteConfiguration(const char* key, const char* value) {
  return WriteConfiguration(GetPID().c_str(), key, value, true);
}

AERROR SuperProtocol::RefreshAuthAccessToken() { return Refresh(Store::kAccessToken); }

AERROR SuperProtocol::RefreshAuthAcessRefreshToken() { return Refresh(Store::kBothTokens); }

AERROR SuperProtocol::Refresh(Store store) {
  TS_LOG(MESSAGE, kLogProtocol, "Refresh token called");
  std::unique_lock lock(state_mutex_);
  if (refreshing_) {
    refresh_ended_.wait(lock, [this] { return !refreshing_; });
    return is_unanswered_ ? AERROR::TIMEDOUT : AERROR::RETRY;
  }
  if (sign_in_refused_) return AERROR::AUTH_FAILED;
  refreshing_ = true;
  const auto earliest = next_refresh_;
  lock.unlock();

  std::this_thread::sleep_until(earliest);
  const Renewal renewal = RenewTokens(store);

  lock.lock();
  is_unanswered_ = renewal == Renewal::kUnanswered;
  next_refresh_ = std::chrono::steady_clock::now() + RetryPause(kPauseBetweenRefreshes);
  refreshing_ = false;
  refresh_ended_.notify_all();
  if (is_unanswered_) return AERROR::TIMEDOUT;
  refused_refreshes_ = renewal == Renewal::kDone ? 0 : refused_refreshes_ + 1;
  if (renewal == Renewal::kDone) return AERROR::RETRY;
  return refused_refreshes_ >= kMostRefusals ? RefuseSignIn() : AERROR::FAILED;
}

AERROR SuperProtocol::RefuseSignIn() {
  if (!sign_in_refused_.exchange(true)) {
    TS_LOG(ERROR, kLogProtocol, "The sign-in is refused; nothing is sent until there is a new one");
  }
  return AERROR::AUTH_FAILED;
}

SuperProtocol::Renewal SuperProtocol::RenewTokens(Store store) try {
  IProtocolAuth* host = protocol_auth_;
  char* text = host ? host->ValidateCredential(this, sign_in_text().c_str()) : nullptr;
  if (!text) return Renewal::kUnanswered;
  const ScopeExit give_back([&] { host->FreeBuffer(text); });

  JsonObject sign_in(text);
  set_sign_in_text(text);
  if (const std::shared_ptr<CURLAuth> auth = signer()) auth->SetAuth(sign_in);
  StoreTokens(sign_in, store);
  return Renewal::kDone;
} catch (...) {
  return Renewal::kRefused;
}

void SuperProtocol::StoreTokens(const JsonObject& sign_in, Store store) {
  JsonObject tokens;
  for (const char* name : {kAccessToken, kRefreshToken}) {
    const std::string token = sign_in["results"].TextAt(name);
    if (!token.empty()) tokens.Insert(name, token);
  }
  AERROR result = AERROR::SUCCESS;
  if (store == Store::kBothTokens) {
    if (tokens.IsValid()) result = WriteConfiguration(nullptr, tokens.ToText().c_str());
  } else if (tokens.HasObject(kAccessToken)) {
    result = WriteConfiguration(kAccessToken, tokens.TextAt(kAccessToken).c_str());
  }
  // The new tokens work for this session all the same.
  if (result != AERROR::SUCCESS) {
    TS_LOG(WARNING, kLogProtocol, "Refreshed tokens not stored: %s", GetAERRORA(result));
  }
}

std::string SuperProtocol::sign_in_text() const {
  std::lock_guard lock(state_mutex_);
  return sign_in_text_;
}

void SuperProtocol::set_sign_in_text(std::string text) {
  std::lock_guard lock(state_mutex_);
  sign_in_text_ = std::move(text);
  refused_refreshes_ = 0;
  sign_in_refused_ = false;
}

std::shared_ptr<CURLAuth> SuperProtocol::signer() const {
  std::lock_guard lock(state_mutex_);
  return signer_;
}

void SuperProtocol::set_signer(std::shared_ptr<CURLAuth> signer) {
  std::lock_guard lock(state_mutex_);
  signer_ = std::move(signer);
}
