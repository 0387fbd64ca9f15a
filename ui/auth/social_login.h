// Signing in with an outside identity: the user does it in the browser, and the server sends the
// token over a web socket that was opened beforehand. Event loop only.
#pragma once

#include <QUrl>

#include "ui/auth/auth_api.h"
#include "ui/auth/login_ui_state.h"
#include "ui/flavor/flavor.h"
#include "ui/net/app_web_socket.h"
#include "ui/state/clock.h"

namespace ui {

struct SocialLoginException : std::runtime_error {
  explicit SocialLoginException(const QString& message)
      : std::runtime_error("SocialLoginException: " + message.toStdString()) {}
};
struct SocialLoginTimeout : SocialLoginException {
  using SocialLoginException::SocialLoginException;
};
struct SocialLoginCancelled : SocialLoginException {
  using SocialLoginException::SocialLoginException;
};

// The first of token, error, the socket's end, 300 s and cancelling decides, and closes the socket.
// Destroying it cancels it.
class SocialLoginSession : public QObject {
 public:
  SocialLoginSession(Clock& clock, std::shared_ptr<AppWebSocket> socket, QString authorizeUrl);
  ~SocialLoginSession() override { cancel(); }

  // The token; throws SocialLoginException.
  Task<QString> result() const { return result_.wait(); }
  void cancel();

  const QString authorizeUrl;

 private:
  Task<> listen();
  void onMessage(const QString& text);
  template <class Error = SocialLoginException>
  void fail(const QString& message);
  void finish();

  const std::shared_ptr<AppWebSocket> socket_;
  const Completer<QString> result_;
  Timer limit_;
};

// A value.
class PushSocialLogin {
 public:
  using Connect = std::function<Task<std::shared_ptr<AppWebSocket>>(QUrl)>;

  PushSocialLogin(AuthApi api, const Flavor& flavor, Connect connect, Clock& clock);

  // Throws SocialLoginException.
  Task<std::shared_ptr<SocialLoginSession>> start(QString deviceGuid,
                                                  SocialProvider provider) const;

  QUrl socketUriFor(const QString& channelId) const;
  QString authorizeUrlFor(const QString& lookupKey, const HttpFields& params,
                          SocialProvider provider) const;

 private:
  AuthApi api_;
  QString accounts_base_, push_base_;
  Connect connect_;
  Clock& clock_;
};

}  // namespace ui
