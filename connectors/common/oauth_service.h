#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "connectors/common/account_info.h"
#include "connectors/common/http_connector.h"
#include "connectors/common/json_request.h"

// A connector to a service with OAuth 2: the host signs the user in and hands the tokens to
// Connect; a 401 has them renewed and the request repeated. A connector adds FetchAccount and its
// item operations:
//
//   Query("GetFileInfo", [&](CURLImpl& curl) { return Get(curl, url); },
//         OnJson([&](const JsonObject& item) { FillData(item, out); }),
//         {{http::kNotFound, AERROR::FILE_NOT_FOUND}});
//
// A drive keeps its account: before new tokens of the host's are used for anything else, the
// service is asked whose they are. Those of another account are a refused sign-in.
class OAuthService : public HttpConnector {
 public:
  // Which of the tokens that earlier renewals stored win over those given to Connect. A renewal
  // always stores the access token, and with kBoth the refresh token too.
  enum class StoredTokens { kNone, kAccess, kBoth };

  OAuthService(IProtocolManager* manager, const ConnectorInfo& info, StoredTokens stored_tokens,
               const char* scheme = "Bearer");

  // Ends every request and retry pause of the connector's own threads, then calls JoinThreads.
  void Release() override;

  AERROR SetOpt(const char* key, const char* value) override;

  // Stores the account's id as "account_id". AUTH_FAILED for an unreadable text, and when the
  // account cannot be fetched.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;

  // From the account; FS_NEED_AUTHORIZE before Connect.
  AERROR GetUserInfo(char* buf, int* len) override;
  AERROR GetQuota(unsigned long long* total, unsigned long long* used) override;

 protected:
  // See AccountInfo::Fetch.
  virtual AERROR FetchAccount(Account& account, bool first) = 0;
  // Called by Connect when the signer is set, before the first request.
  virtual void OnSignIn(const JsonObject& /*sign_in*/) {}
  static void LogClientId(const JsonObject& sign_in);
  // A request that must still go out from here clears its abort function: curl.SetAbort({}).
  virtual void JoinThreads() {}

  // For builders. No request carries the token unasked, because transfer links and long-poll
  // addresses must not see it. Before Connect these throw, which fails the request.
  void Sign(CURLImpl& curl) const;
  // These set the URL, sign and perform.
  _CURLRTN Get(CURLImpl& curl, std::string url) const {
    return Perform(curl, "GET", std::move(url));
  }
  _CURLRTN Perform(CURLImpl& curl, const char* method, std::string url) const;
  _CURLRTN Perform(CURLImpl& curl, const char* method, std::string url,
                   const JsonObject& body) const;
  // The same for a service that wants to be told the body's character set.
  _CURLRTN SendJson(CURLImpl& curl, const char* method, std::string url,
                    const JsonObject& body) const;

  // Empty before Connect.
  Account account() const { return account_.Get().value_or(Account()); }
  bool signed_in() const { return account_.Get().has_value(); }
  bool releasing() const { return releasing_; }

  // Runs `take`, which puts a new sign-in of the host's in the old one's place. Whose it is has yet
  // to be confirmed.
  void TakeUnconfirmed(const std::function<void()>& take);
  // Called ahead of that question, which must go out with a token of the new sign-in. Anything but
  // SUCCESS ends it.
  virtual AERROR BeforeConfirmation() { return AERROR::SUCCESS; }
  // For a request that was answered 401. RETRY when it is worth repeating.
  virtual AERROR OnUnauthorized(const _CURLRTN& answer);

  // An override calls these too.
  AERROR BeforeAttempt() override;
  void PrepareRequest(CURLImpl& curl) override;
  void AddCommonHandlers(StatusHandlers& exact_handlers) override;

 private:
  void TakeSignIn(const char* sign_in_json);
  void StoreAccountId();
  AERROR ConfirmAccount();
  bool IsConfirming();

  const StoredTokens stored_tokens_;
  const char* const scheme_;
  AccountInfo account_;
  std::atomic<bool> releasing_ = false;

  std::mutex owner_mutex_;  // guards all below
  std::condition_variable owner_known_;
  int unconfirmed_tokens_ = 0;
  std::thread::id confirming_;  // the thread that asks whose they are
  AERROR last_confirmation_ = AERROR::SUCCESS;
};
