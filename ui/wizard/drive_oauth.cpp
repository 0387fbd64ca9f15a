#include "ui/wizard/drive_oauth.h"

#include "common/crypto.h"
#include "common/json_of.h"
#include "common/scope_exit.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

HttpFields commonArgs(const QString& product, const QString& device, const QString& type) {
  HttpFields args = {{"type", type}, {"app", product}};
  for (const auto& param : AuthApi::socialCallbackParams(device, type)) {
    if (param.first != "provider" && param.first != "app") args.push_back(param);
  }
  return args;
}

void insertGiven(JsonObject& object, const char* name, const std::optional<QString>& text) {
  if (text) object.Insert(name, text->toStdString());
}

HttpRequest tokenRequest(const QString& url, const HttpFields& args) {
  JsonObject body;
  for (const auto& [key, value] : args) insertGiven(body, qUtf8Printable(key), value);
  HttpRequest request{.url = url};
  request.setJson(body);
  return request;
}

QString causeOf(const HttpException& error) {
  return " (" + (error.status() ? QString::number(*error.status()) : nameOf(error.kind)) + ")";
}

template <class Error>
JsonObject tokensOf(const HttpResponse& response, const QString& what) {
  if (response.body.empty()) throw Error(what + " 응답이 비어 있습니다");
  JsonObject tokens = response.json();
  if (!tokens.IsObject()) throw Error(what + " 응답이 JSON 이 아닙니다");
  if (!textOf(tokens, "access_token")) throw Error(what + " 응답에 access_token 이 없습니다");
  return tokens;
}

JsonObject connectInfoOf(const std::optional<QString>& client_id, const JsonObject& results) {
  JsonObject args = JsonObject::GetEmptyObject();
  insertGiven(args, "client_id", client_id);
  return JsonOf({{"args", args}, {"results", results}});
}

Task<JsonObject> roundTrip(DriveOAuth oauth, std::shared_ptr<DriveOAuthSession> session,
                           QString type) {
  const HttpFields args = co_await oauth.start(session, type);
  const DriveOAuthCode code = co_await session->code();
  co_return co_await oauth.exchange(args, code);
}

Task<> failWhen(Completer<> cancel, Completer<JsonObject> outcome) {
  co_await cancel.wait();
  outcome.fail(std::make_exception_ptr(DriveOAuthCancelled()));
}

}  // namespace

JsonObject buildOAuthConnectInfo(const JsonObject& tokens, const DriveOAuthCode& code) {
  JsonObject results = tokens.Copy();
  insertGiven(results, "code", code.code);
  insertGiven(results, "hostname", code.hostname);
  if (!tokens["client_id"].IsText()) insertGiven(results, "client_id", code.clientId);
  if (!textOf(tokens, "token_type")) results.Insert("token_type", "Bearer");
  return connectInfoOf(textOf(results, "client_id"), results);
}

HttpFields DriveOAuth::buildAuthArgs(const QString& deviceGuid, const QString& redirectUri,
                                     const QString& storageType) const {
  HttpFields args = commonArgs(product, deviceGuid, storageType);
  args.emplace_back("redirect_uri", redirectUri);
  return args;
}

QString DriveOAuth::buildAuthUrl(const HttpFields& args) const {
  return authBaseUrl() + "?" + encodeQuery(args);
}

Task<JsonObject> DriveOAuth::signIn(Completer<> cancel, QString storageType) const {
  const auto session =
      std::make_shared<DriveOAuthSession>(brokerBase + "/auth_completed/", refusalText());
  const ScopeExit release([session, cancel] {
    session->close();
    cancel.complete();
  });
  const Completer<JsonObject> outcome;
  spawn(failWhen(cancel, outcome));
  spawn(completeWith(outcome, roundTrip(*this, session, storageType)));
  co_return co_await outcome.wait();
}

Task<HttpFields> DriveOAuth::start(std::shared_ptr<DriveOAuthSession> session,
                                   QString storageType) const {
  const DriveOAuth self = *this;
  const QString device = co_await self.deviceId();
  try {
    const PushChannel channel = co_await self.api.createPushChannel(device);
    const QUrl base(self.pushBase.endsWith('/') ? self.pushBase : self.pushBase + '/');
    if (!session->done()) {
      const auto socket = co_await self.openSocket(base.resolved(QUrl(channel.channelId)));
      session->addPushRoad(socket);
    }
  } catch (const std::exception& error) {
    TsLog::w("ipc", "드라이브 OAuth push 채널을 열지 못했다 — 리다이렉트만 쓴다", error);
  }
  HttpFields args = self.buildAuthArgs(
      device, "http://localhost:" + QString::number(session->port()), storageType);
  // It comes with the code's exchange again, so that no code counts that somebody has got himself.
  args.emplace_back("nonce", QString::fromStdString(NewUUID()));
  if (session->done()) co_return args;
  session->limit(self.clock, self.waitLimit);
  const bool opened = co_await self.openBrowser(self.buildAuthUrl(args));
  if (!opened) throw DriveOAuthException("브라우저를 열지 못했습니다");
  co_return args;
}

Task<JsonObject> DriveOAuth::exchange(HttpFields args, DriveOAuthCode code) const {
  args.emplace_back("code", code.code);
  args.emplace_back("grant_type", "authorization_code");
  if (code.clientId) args.emplace_back("client_id", *code.clientId);
  if (code.hostname) args.emplace_back("hostname", *code.hostname);
  try {
    const HttpResponse response = co_await client.send(tokenRequest(tokenBaseUrl(), args));
    co_return buildOAuthConnectInfo(tokensOf<DriveOAuthException>(response, "토큰"), code);
  } catch (const HttpException& error) {
    if (isProxyAuthFailure(std::current_exception())) throw DriveOAuthProxyAuthFailed();
    throw DriveOAuthException("토큰 교환에 실패했습니다" + causeOf(error));
  }
}

Task<JsonObject> DriveOAuth::silentRefresh(JsonObject connectInfo, QString storageType) const {
  const DriveOAuth self = *this;
  const JsonObject old = memberOf(connectInfo, "results");
  const std::optional<QString> refresh_token = textOf(old, "refresh_token");
  if (!refresh_token) throw DriveOAuthRefreshNotApplicable();
  std::optional<QString> client_id = textOf(memberOf(connectInfo, "args"), "client_id");
  if (!client_id) client_id = textOf(old, "client_id");

  const QString device = co_await self.deviceId();
  HttpFields args = commonArgs(self.product, device, storageType);
  if (client_id) args.emplace_back("client_id", *client_id);
  args.emplace_back("refresh_token", *refresh_token);
  args.emplace_back("grant_type", "refresh_token");
  try {
    const HttpResponse response =
        co_await self.client.send(tokenRequest(self.tokenBaseUrl(), args));
    JsonObject results = overlaid(old, tokensOf<DriveOAuthRefreshTransient>(response, "무음 갱신"));
    if (!textOf(results, "refresh_token")) insertGiven(results, "refresh_token", refresh_token);
    co_return connectInfoOf(client_id, results);
  } catch (const HttpException& error) {
    if (error.status() >= 400 && error.status() < 500) {
      throw DriveOAuthRefreshInvalid("무음 갱신 거부" + causeOf(error));
    }
    throw DriveOAuthRefreshTransient("무음 갱신 실패" + causeOf(error));
  }
}

}  // namespace ui
