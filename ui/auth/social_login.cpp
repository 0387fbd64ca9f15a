#include "ui/auth/social_login.h"

#include <QPointer>

#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"
#include "ui/util/log_words.h"

namespace ui {

constexpr std::chrono::seconds kSocialLimit{300};

SocialLoginSession::SocialLoginSession(Clock& clock, std::shared_ptr<AppWebSocket> socket,
                                       QString authorizeUrl)
    : authorizeUrl(std::move(authorizeUrl)), socket_(std::move(socket)) {
  limit_ = clock.after(kSocialLimit, [this] { fail<SocialLoginTimeout>("시간이 지났습니다"); });
  spawn(listen());
}

void SocialLoginSession::cancel() { fail<SocialLoginCancelled>("사용자가 취소했습니다"); }

Task<> SocialLoginSession::listen() {
  const QPointer alive(this);
  try {
    while (!result_.done()) {
      const std::optional<QString> text = co_await socket_->next();
      if (!alive) co_return;
      text ? onMessage(*text) : fail("결과를 받기 전에 연결이 끝났습니다");
    }
  } catch (...) {
    if (alive) fail("연결이 끊겼습니다: " + errorTypeName(std::current_exception()));
  }
}

void SocialLoginSession::onMessage(const QString& text) {
  const std::optional<JsonObject> message = JsonObject::Parse(text.toStdString());
  if (!message) return TsLog::d("auth", "JSON 이 아닌 푸시 메시지를 건너뛴다");
  if (!message->IsObject() || !message->HasObject("code")) return;
  const JsonObject code = memberOf(*message, "code");
  if (code.IsNumber() ? static_cast<double>(code) != 0 : displayTextOf(code) != "0") {
    return fail("서버가 code=" + displayTextOf(code) + " 를 돌려줬습니다");
  }
  const std::optional<QString> token = textOf(*message, "token");
  if (!token) return fail("응답에 토큰이 없습니다");
  result_.complete(*token);
  finish();
}

template <class Error>
void SocialLoginSession::fail(const QString& message) {
  if (result_.done()) return;
  result_.fail(std::make_exception_ptr(Error(message)));
  finish();
}

void SocialLoginSession::finish() {
  limit_.cancel();
  socket_->close();
}

PushSocialLogin::PushSocialLogin(AuthApi api, const Flavor& flavor, Connect connect, Clock& clock)
    : api_(std::move(api)),
      accounts_base_(flavor.ssoServer),
      push_base_(flavor.pushServer),
      connect_(std::move(connect)),
      clock_(clock) {}

Task<std::shared_ptr<SocialLoginSession>> PushSocialLogin::start(QString deviceGuid,
                                                                 SocialProvider provider) const {
  const PushSocialLogin self = *this;
  PushChannel channel;
  try {
    channel = co_await self.api_.createPushChannel(deviceGuid);
  } catch (const AuthApiException& error) {
    throw SocialLoginException("채널을 발급받지 못했습니다: " + error.message);
  }
  std::shared_ptr<AppWebSocket> socket;
  try {
    socket = co_await self.connect_(self.socketUriFor(channel.channelId));
  } catch (...) {
    throw SocialLoginException("결과 채널에 연결하지 못했습니다: " +
                               errorTypeName(std::current_exception()));
  }
  const HttpFields params = AuthApi::socialCallbackParams(deviceGuid, nameOf(provider));
  co_return std::make_shared<SocialLoginSession>(
      self.clock_, socket, self.authorizeUrlFor(channel.lookupKey, params, provider));
}

QUrl PushSocialLogin::socketUriFor(const QString& channelId) const {
  return QUrl(push_base_.endsWith('/') ? push_base_ : push_base_ + '/').resolved(QUrl(channelId));
}

QString PushSocialLogin::authorizeUrlFor(const QString& lookupKey, const HttpFields& params,
                                         SocialProvider provider) const {
  const QString origin = QUrl(accounts_base_)
                             .toString(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery |
                                       QUrl::RemoveFragment);
  const QString next = "/auth_completed/" + lookupKey + "?" + encodeQuery(params);
  return origin + "/accounts/" + nameOf(provider) + "/login/?" +
         encodeQuery({{"process", "login"}, {"next", next}});
}

}  // namespace ui
