#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "common/host_interfaces.h"
#include "common/json_object.h"
#include "common/protocol.h"

class CURLAuth;

// The base of every connector: its tie to the host's stored configuration, its sign-in text and
// the renewal of its tokens. Every call may come from any thread; no lock is held while the host
// is called.
class SuperProtocol : public IProtocol_V2 {
 public:
  explicit SuperProtocol(IProtocolManager* manager) : manager_(manager) {}
  virtual ~SuperProtocol() = default;

  // Knows "access_token", "refresh_token", "speedlimit" (bytes per second) and "pid", in any
  // capitals, and ignores the rest.
  AERROR SetOpt(const char* key, const char* value) override;
  std::string GetPID() override;
  AERROR SetLocalConfiguration(ILocalConfiguration* configuration) override;

  // The drive's stored value, of any length; empty without one.
  std::string GetFromConfiguration(const char* key);

  // Puts the stored value of `key`, if any, under "results" of `auth`, and returns `auth` as text.
  std::string SetAuthConfiguration(JsonObject& auth, const std::string& key);

  // A null `key` stores the members of the JSON text `value`.
  AERROR WriteConfiguration(const char* pid, const char* key, const char* value, bool force);
  AERROR WriteConfiguration(const char* key, const char* value);

  // Handlers of a 401: ask the host for new tokens, give them to the signer and store the access
  // token, or both tokens. RETRY when the request is worth repeating, TIMEDOUT when nobody has
  // answered, which is an outage, else FAILED. One refresh runs at a time, at least 5 s after the
  // last. The second refusal in a row is one of the sign-in.
  AERROR RefreshAuthAccessToken();
  AERROR RefreshAuthAcessRefreshToken();

  // The server no longer takes what the user has signed in with, and locks out who keeps trying.
  // Nothing more is sent until Connect or SetOpt brings another sign-in; a connector that
  // makes requests of its own asks sign_in_refused() before each. The host hears of it by
  // kFeatureSignInRefused. Answers AUTH_FAILED, the result of whatever is not sent.
  AERROR RefuseSignIn();
  bool sign_in_refused() const { return sign_in_refused_; }

  IProtocolManager* manager() const { return manager_; }

  // The text given to Connect, with the tokens that were set or refreshed since. Setting it ends
  // the refusal of the last sign-in.
  std::string sign_in_text() const;
  void set_sign_in_text(std::string text);

  // Null until Connect has set one.
  std::shared_ptr<CURLAuth> signer() const;
  void set_signer(std::shared_ptr<CURLAuth> signer);

  IProtocolAuth* protocol_auth() const { return protocol_auth_; }
  void set_protocol_auth(IProtocolAuth* auth) { protocol_auth_ = auth; }

  // Bytes per second in each direction; 0 = no limit.
  long long speed_limit() const { return speed_limit_; }
  void set_speed_limit(long long limit) { speed_limit_ = limit; }

 private:
  enum class Store { kAccessToken, kBothTokens };

  void SetToken(const std::string& name, const std::string& token);
  AERROR Refresh(Store store);
  enum class Renewal { kDone, kRefused, kUnanswered };
  Renewal RenewTokens(Store store);
  void StoreTokens(const JsonObject& sign_in, Store store);

  IProtocolManager* const manager_;
  std::atomic<ILocalConfiguration*> local_configuration_{nullptr};
  std::atomic<IProtocolAuth*> protocol_auth_{nullptr};
  std::atomic<long long> speed_limit_{0};
  std::atomic<bool> sign_in_refused_{false};

  mutable std::mutex state_mutex_;  // guards all below
  std::string pid_;
  std::string sign_in_text_;
  std::shared_ptr<CURLAuth> signer_;
  std::condition_variable refresh_ended_;
  bool refreshing_ = false;
  bool is_unanswered_ = false;  // the last refresh
  int refused_refreshes_ = 0;
  std::chrono::steady_clock::time_point next_refresh_;
};
