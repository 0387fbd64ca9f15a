#pragma once

#include <QTimer>
#include <QWebSocket>

#include "common/semaphore.h"
#include "signin/oauth2.h"

// Signs in to the account service at the provider that the custom argument "provider" names. The
// outcome arrives on a push channel, whose socket lives on the thread that made the object.
//
// AuthComplete gives SUCCESS, with the result "token"; AUTH_CANCEL when the page was closed or the
// sign-in cancelled; else AUTH_FAILED. The token can't be renewed.
class TessaraAuth : public OAuth2Impl {
 public:
  struct Times {
    std::chrono::milliseconds to_connect;
    std::chrono::milliseconds between_attempts;
  };

  explicit TessaraAuth(std::string base,
                       Times times = {std::chrono::seconds(30), std::chrono::seconds(5)});

  // Waits for the request that gets the channel. The wait page is always shown.
  bool DoAuth(IAuthCallback_V2* callback, bool show) override;
  bool RefreshAuth() override { return false; }
  bool IsTokenReceived() override;  // Or the channel is lost for good.

 private:
  ~TessaraAuth() override;

  void OnCancel() override { channel_settled_.Post(); }
  bool PreparePushServer();
  std::string SignInAddress() const;
  AERROR AwaitOutcome(const std::string& address);

  void OpenSocket();
  void OnMessageReceived(const QString& text);
  void OnPushError(QAbstractSocket::SocketError error);

  const Times times_;
  const std::string api_server_, push_server_, sso_server_;
  std::string channel_id_, channel_lookup_key_;
  QWebSocket socket_;
  QTimer connect_limit_, next_attempt_;
  int attempts_left_ = 3;
  bool attempt_failed_ = false;  // One failure shows in several signals.
  std::atomic<bool> channel_lost_ = false;
  Semaphore channel_settled_{0};  // Connected, lost, or no longer wanted.
};
