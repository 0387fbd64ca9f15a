// Signing in to a storage through the account service's broker: in the user's web browser, or
// silently with a refresh token. Both give connect information, {"args": ..., "results": tokens}.
#pragma once

#include <QUrl>

#include "ui/auth/auth_api.h"
#include "ui/wizard/drive_oauth_roads.h"

namespace ui {

struct DriveOAuthProxyAuthFailed : DriveOAuthException {
  DriveOAuthProxyAuthFailed() : DriveOAuthException("전역 프록시가 인증을 거절했습니다") {}
};
struct DriveOAuthRefreshNotApplicable : DriveOAuthException {
  DriveOAuthRefreshNotApplicable() : DriveOAuthException("refresh_token 이 없습니다") {}
};
// The broker has refused the token: only a sign-in in the browser helps.
struct DriveOAuthRefreshInvalid : DriveOAuthException {
  using DriveOAuthException::DriveOAuthException;
};
struct DriveOAuthRefreshTransient : DriveOAuthException {
  using DriveOAuthException::DriveOAuthException;
};

JsonObject buildOAuthConnectInfo(const JsonObject& tokens, const DriveOAuthCode& code);

// A value. What is under way outlives it.
struct DriveOAuth {
  // The whole round trip. Throws DriveOAuthException; DriveOAuthCancelled as soon as `cancel` is
  // completed, whatever it is waiting for. Its own end completes `cancel` too.
  Task<JsonObject> signIn(Completer<> cancel, QString storageType) const;

  // Throws one of the three refresh exceptions.
  Task<JsonObject> silentRefresh(JsonObject connectInfo, QString storageType) const;

  // The steps of signIn. `start` opens the roads and the browser, and gives the arguments used.
  Task<HttpFields> start(std::shared_ptr<DriveOAuthSession> session, QString storageType) const;
  Task<JsonObject> exchange(HttpFields args, DriveOAuthCode code) const;

  HttpFields buildAuthArgs(const QString& deviceGuid, const QString& redirectUri,
                           const QString& storageType) const;
  QString buildAuthUrl(const HttpFields& args) const;
  QString authBaseUrl() const { return brokerBase + "/oauth/"; }
  QString tokenBaseUrl() const { return brokerBase + "/token/"; }

  Clock& clock;
  AuthApi api;
  QString brokerBase;
  QString pushBase;
  QString product;
  AppRequestClient client;
  std::function<Task<QString>()> deviceId;
  std::function<Task<std::shared_ptr<AppWebSocket>>(QUrl)> openSocket;
  std::function<Task<bool>(QString address)> openBrowser;
  std::function<QString()> refusalText;  // What the browser shows when the provider has said no.
  Duration waitLimit = std::chrono::seconds(300);
};

}  // namespace ui
