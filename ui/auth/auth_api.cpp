#include "ui/auth/auth_api.h"

#include <QRegularExpression>

#include "common/device_secret.h"
#include "common/servers.h"
#include "common/text.h"
#include "common/trust.h"
#include "common/url.h"
#include "platform/loopback.h"
#include "platform/system.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {
namespace {

QString firstSetVariable(std::initializer_list<const char*> names) {
  for (const char* name : names) {
    if (!qEnvironmentVariableIsEmpty(name)) return qEnvironmentVariable(name);
  }
  return {};
}

HttpFields deviceForm(const QString& deviceGuid) {
  return {{"guid", deviceGuid},
          {"app", kProductWord},
          {"name", QString::fromStdString(platform::HostName())},
          {"version", kAppVersion},
          {"os", "macos"},
          {"osver", QString::fromStdString(platform::SystemVersion())},
          {"fcm_token", ""}};
}

HttpFields commonForm(const QString& deviceGuid) {
  HttpFields form = deviceForm(deviceGuid);
  const QString account = systemAccountName();
  if (!account.isEmpty()) form.emplace_back("account", account);
  return form;
}

Task<HttpResponse> send(AppRequestClient client, QString label, HttpRequest request) {
  try {
    co_return co_await client.send(request);
  } catch (const HttpException& error) {
    throw AuthApiException(label + " 요청이 실패했습니다 (" + nameOf(error.kind) + ")",
                           error.status(), isProxyAuthFailure(std::current_exception()));
  }
}

JsonObject asMap(const HttpResponse& response) {
  const JsonObject body = response.json();
  return body.IsObject() ? body : JsonObject::GetEmptyObject();
}

QString firstText(const JsonObject& value) {
  return value.GetArraySize() > 0 ? displayTextOf(value[0]) : displayTextOf(value);
}

// Then nothing is sent there, as if the server were down.
bool isPortTaken() {
  const std::string server = GetServerUrl();
  const int port = ParseInteger(SplitUrl(server).port).value_or(0);
  return IsLoopbackUrl(server) && (platform::ListenerUid(port) || platform::Ip6ListenerUid(port)) &&
         !MaySendSecretsTo(server);
}

}  // namespace

HttpOptions ownServerOptions() {
  using std::chrono::seconds;
  return {.baseUrl = {},
          .connectTimeout = seconds(15),
          .sendTimeout = seconds(15),
          .receiveTimeout = seconds(30)};
}

QString systemOrvelLocale() {
  const QString language = firstSetVariable({"LC_ALL", "LC_MESSAGES", "LANG"})
                               .section(QRegularExpression("[_.@-]"), 0, 0);
  return language.isEmpty() || language == "C" || language == "POSIX" ? "en" : language;
}

QString systemAccountName() { return firstSetVariable({"USER", "USERNAME", "LOGNAME"}); }

HttpFields accountHeaders(const QString& deviceGuid, const QString& token) {
  HttpFields headers;
  if (!token.isEmpty()) headers.emplace_back("Authorization", "Token " + token);
  if (!deviceGuid.isEmpty()) headers.emplace_back("Orvel-Device-ID", deviceGuid);
  headers.emplace_back("Orvel-Product", kProductWord);
  headers.emplace_back("Orvel-Locale", systemOrvelLocale());
  return headers;
}

AuthApiException::AuthApiException(QString message, std::optional<int> status, bool proxyAuth)
    : std::runtime_error("AuthApiException: " + message.toStdString() +
                         (status ? " (HTTP " + std::to_string(*status) + ")" : "")),
      message(std::move(message)),
      status(status),
      proxyAuth(proxyAuth) {}

AuthFailure failureOf(const std::exception_ptr& error, AuthFailure refusal) {
  try {
    std::rethrow_exception(error);
  } catch (const AuthApiException& failure) {
    if (failure.proxyAuth) return AuthFailure::proxyAuth;
    // A server in trouble says nothing about the password.
    if (failure.status && *failure.status < 500) return refusal;
  } catch (...) {
  }
  return isPortTaken() ? AuthFailure::portTaken : AuthFailure::network;
}

LoginResponse LoginResponse::fromJson(const JsonObject& object) {
  const auto has = [&](const char* name, bool (JsonObject::*fits)() const) {
    const JsonObject value = memberOf(object, name);
    if (value.IsValid() && !(value.*fits)()) throw std::invalid_argument(name);
    return value.IsValid();
  };
  LoginResponse answer;
  if (has("code", &JsonObject::IsNumber))
    answer.code = static_cast<int>(*integerOf(object, "code"));
  if (has("token", &JsonObject::IsText)) answer.token = textOf(object, "token");
  if (has("url", &JsonObject::IsText)) answer.url = textOf(object, "url");
  if (has("wait_for_tfa", &JsonObject::IsBool)) answer.waitForTfa = boolOf(object, "wait_for_tfa");
  answer.msg = memberOf(object, "msg");
  return answer;
}

std::optional<QString> LoginResponse::messageText() const {
  if (!msg.IsValid()) return std::nullopt;
  if (!msg.IsObject()) return firstText(msg);
  QStringList entries;
  for (const std::string& key : msg.GetKeys()) {
    entries << QString::fromStdString(key) + ": " + firstText(msg[key]);
  }
  return entries.join(" · ");
}

AuthApi::AuthApi(QString apiServer, AppRequestClient client)
    : api_server_(std::move(apiServer)), client_(std::move(client)) {}

HttpRequest AuthApi::requestTo(const char* path, const QString& deviceGuid,
                               const QString& token) const {
  HttpRequest request;
  request.url = api_server_ + path;
  request.headers = accountHeaders(deviceGuid, token);
  return request;
}

Task<HttpRequest> AuthApi::signInRequestTo(const char* path, QString deviceGuid) const {
  HttpRequest request = requestTo(path, deviceGuid, "");
  auto read = [server = api_server_.toStdString()] { return GetDeviceSecret(server); };
  const std::string secret = co_await runOnWorker(std::move(read));
  request.headers.emplace_back("Orvel-Device-Secret", QString::fromStdString(secret));
  co_return request;
}

Task<LoginResponse> AuthApi::login(QString deviceGuid, QString email, QString password) const {
  const AppRequestClient client = client_;  // This object may go meanwhile.
  HttpFields form = commonForm(deviceGuid);
  form.emplace_back("email", email);
  form.emplace_back("password", password);
  HttpRequest request = co_await signInRequestTo("/api/v1/rest-auth/login/", deviceGuid);
  request.setForm(form);
  const HttpResponse response = co_await send(client, "login", request);
  try {
    co_return LoginResponse::fromJson(asMap(response));
  } catch (...) {
    throw AuthApiException("로그인 응답을 해석하지 못했습니다: " +
                           errorTypeName(std::current_exception()));
  }
}

Task<std::optional<QString>> AuthApi::fetchSessionKey(QString deviceGuid, QString token) const {
  HttpRequest request = requestTo("/api/v1/me/products/", deviceGuid, token);
  request.query = commonForm(deviceGuid);
  const HttpResponse response = co_await send(client_, "me/products", request);
  co_return response.header("X-Orvel-Session-Key");
}

Task<JsonObject> AuthApi::getDeviceInfo(QString deviceGuid, QString token) const {
  HttpRequest request = requestTo("/api/devices/", deviceGuid, token);
  request.query.emplace_back("guid", deviceGuid);
  const HttpResponse response = co_await send(client_, "devices", request);
  co_return asMap(response);
}

Task<PushChannel> AuthApi::createPushChannel(QString deviceGuid) const {
  const AppRequestClient client = client_;
  const HttpRequest request = co_await signInRequestTo("/api/v1/push_channel/", deviceGuid);
  const HttpResponse response = co_await send(client, "push_channel", request);
  const JsonObject answer = asMap(response);
  const auto id = textOf(answer, "channel_id"), key = textOf(answer, "channel_lookup_key");
  if (!id || !key) throw AuthApiException("push_channel 응답에 채널 정보가 없습니다");
  PushChannel channel{*id, *key};
  co_return channel;
}

Task<bool> AuthApi::isActivatedDevice(QString deviceGuid, QString token) const {
  try {
    const JsonObject info = co_await getDeviceInfo(deviceGuid, token);
    const JsonObject count = memberOf(info, "count"), results = memberOf(info, "results");
    if (count.IsNumber() && static_cast<double>(count) == 1 && results.GetArraySize() == 1 &&
        boolOf(results[0], "is_active")) {
      co_return true;
    }
    TsLog::d("auth", "기기가 아직 승인되지 않았다 (count=" + looseTextOf(info, "count") + ")");
  } catch (...) {
    TsLog::w("auth", "기기 상태를 조회하지 못했다", std::current_exception());
  }
  co_return false;
}

Task<std::optional<QString>> AuthApi::fetchSsoGuard() const {
  HttpRequest request;
  request.url = api_server_ + "/api/v1/sso_guard/";
  request.headers.emplace_back("Orvel-Product", kProductWord);
  try {
    const HttpResponse response = co_await client_.send(request);
    co_return textOf(response.json(), "guard");
  } catch (...) {
    TsLog::w("auth", "sso_guard 를 받지 못했다", std::current_exception());
  }
  co_return std::nullopt;
}

HttpFields AuthApi::socialCallbackParams(const QString& deviceGuid, const QString& provider) {
  HttpFields params = deviceForm(deviceGuid);
  params.emplace_back("provider", provider);
  return params;
}

QString accountConsoleUrl(const QString& email, const std::optional<QString>& sso,
                          const QString& accountsBase, const QString& next) {
  HttpFields query = {{"next", next}, {"email", email}};
  if (sso) query.emplace_back("sso", *sso);
  return accountsBase + "/accounts/login/?" + encodeQuery(query);
}

}  // namespace ui
