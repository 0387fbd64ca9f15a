#pragma once

#include <QObject>
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "common/oauth_record.h"
#include "signin/signin.h"

class BrowserWait;
class CURLImpl;
class RedirectListener;
class Waiter;

// The authorization-code flow: the browser comes back to a local listener with a code, which a
// waiting thread exchanges for tokens. Also the base of the other two kinds of sign-in.
// Its settings are in oauth2.cpp, the flow and the token requests in oauth2_flow.cpp.
class OAuth2Impl : public QObject, public IOAuth2_V3 {
 public:
  explicit OAuth2Impl(std::string base);

  void Release() override;
  bool RefreshAuth() override;
  std::string ToJson() override;
  bool FromJson(const char* json) override;
  bool DoAuth(IAuthCallback_V2* callback, bool show) override;
  bool AddArgs(const char* name, const char* value) override;
  bool RemoveArgs(const char* name) override;
  bool AddCustomArgs(const char* name, const char* value) override;
  bool RemoveCustomArgs(const char* name) override;
  void ClearCustomArgs() override;
  void SetURL(URL_TYPE type, const char* address) override;
  void SetParam(const char* name, const char* value) override;
  void SetHeader(const char* name, const char* value) override;
  AERROR GetResult(const char* name, char* buffer, int* length) override;
  AERROR SetResult(const char* name, const char* value) override;
  void CancelAuth() override;
  void SetProxy(QNetworkProxy proxy) override;
  std::string GetFullURL() override;

  virtual bool IsTokenReceived();  // Or the flow has been cancelled.
  // Renews the token when it is within a minute of its end. False only when that fails.
  virtual bool AutoRefreshAuth();

 protected:
  ~OAuth2Impl() override;

  // The name under which the browser brings what GetAccessToken exchanges.
  virtual const char* CodeName() const { return "code"; }
  virtual AERROR GetAccessToken();
  virtual AERROR RefreshAccessToken();  // The caller holds the mutex.
  virtual void OnCancel() {}            // Wakes a flow that waits for something else than the page.

  bool HasStarted() const { return wait_ != nullptr; }
  Waiter* GetBrowserObject(IAuthCallback_V2* callback);
  // Runs `flow` on the waiting thread and reports its result.
  void StartWaiting(IAuthCallback_V2* callback, std::function<AERROR()> flow);
  void WaitForBrowser();
  void ApplyProxy(CURLImpl& request) const;
  void EndOnCancel(CURLImpl& request) const;

  OAuthRecord record_;
  std::mutex mutex_;  // Guards the results while a flow runs.
  std::atomic<bool> cancelled_ = false;
  QNetworkProxy proxy_ = QNetworkProxy::applicationProxy();
  std::shared_ptr<BrowserWait> wait_;

 private:
  bool PrepareHttpServer(const std::string& scheme);
  AERROR FinishFlow();
  std::string Address(const char* slot, const char* below_base) const;
  std::string WithParameters(const std::string& address) const;
  void CopyResults(std::initializer_list<const char*> names, JsonObject& body) const;
  std::optional<JsonObject> PostForTokens(CURLImpl& request, const char* purpose,
                                          const JsonObject& body);

  const std::string base_;
  std::chrono::steady_clock::time_point token_time_;
  std::unique_ptr<RedirectListener> listener_;  // The waiting thread's, once that runs.
  std::atomic<bool> running_ = false;
  std::thread waiting_thread_;
};
