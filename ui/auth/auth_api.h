// The interface's requests to the account server. Event loop only; calls may overlap.
#pragma once

#include "ui/auth/login_ui_state.h"
#include "ui/net/app_http.h"

namespace ui {

inline constexpr char kProductWord[] = "Tessara3";
inline constexpr char kAppVersion[] = "4.0.95";

// The limits of every request to our servers: a silent one must not hold a screen for ever.
HttpOptions ownServerOptions();

// The language of the system's locale, "ko" for ko_KR.UTF-8; "en" when it names none.
QString systemOrvelLocale();
QString systemAccountName();
// What names the caller in a request. An empty argument leaves its header out.
HttpFields accountHeaders(const QString& deviceGuid, const QString& token);

class AuthApiException : public std::runtime_error {
 public:
  explicit AuthApiException(QString message, std::optional<int> status = std::nullopt,
                            bool proxyAuth = false);

  const QString message;
  const std::optional<int> status;  // None without a usable response.
  const bool proxyAuth;
};

// What the user is told of a failed request; `refusal` when the server has really said no.
AuthFailure failureOf(const std::exception_ptr& error, AuthFailure refusal);

struct LoginResponse {
  // Throws std::invalid_argument for a member of the wrong kind.
  static LoginResponse fromJson(const JsonObject& object);
  std::optional<QString> messageText() const;

  int code = -1;
  std::optional<QString> token, url;  // Never empty.
  bool waitForTfa = false;
  JsonObject msg;
};

// Neither is empty, and neither belongs in a log.
struct PushChannel {
  QString toString() const { return "PushChannel()"; }

  QString channelId;
  QString lookupKey;
};

// A value. A request that is under way outlives it.
class AuthApi {
 public:
  AuthApi(QString apiServer, AppRequestClient client);

  // These four throw AuthApiException.
  Task<LoginResponse> login(QString deviceGuid, QString email, QString password) const;
  Task<std::optional<QString>> fetchSessionKey(QString deviceGuid, QString token) const;
  Task<JsonObject> getDeviceInfo(QString deviceGuid, QString token) const;
  Task<PushChannel> createPushChannel(QString deviceGuid) const;

  // These two log a failure, and answer false and nothing.
  Task<bool> isActivatedDevice(QString deviceGuid, QString token) const;
  Task<std::optional<QString>> fetchSsoGuard() const;

  static HttpFields socialCallbackParams(const QString& deviceGuid, const QString& provider);

 private:
  HttpRequest requestTo(const char* path, const QString& deviceGuid, const QString& token) const;
  // With what shows that this device has been approved before.
  Task<HttpRequest> signInRequestTo(const char* path, QString deviceGuid) const;

  QString api_server_;
  AppRequestClient client_;
};

QString accountConsoleUrl(const QString& email, const std::optional<QString>& sso,
                          const QString& accountsBase, const QString& next = "/");

}  // namespace ui
