#include "signin/tessara_auth.h"

#include "common/device_secret.h"
#include "common/log.h"
#include "common/masking.h"
#include "common/servers.h"
#include "common/trust.h"
#include "push/socket_setup.h"
#include "signin/log_tag.h"
#include "signin/parameters.h"
#include "signin/waiter.h"
#include "widgets/ovui_curl.h"

namespace {

// What the log calls a channel whose attempts are used up.
constexpr AERROR kChannelLost = AERROR::ACCESS_VIOLATION;

std::string ServerAddress(const char* key) {
  return vivovoz::AccessSetting(key, QString::fromStdString(GetServerUrl())).toStdString();
}

void LogOutcome(AERROR outcome) {
  TS_LOG(MESSAGE, kLogAuth, "Authorization completed with %s", GetAERRORA(outcome));
}

}  // namespace

TessaraAuth::TessaraAuth(std::string base, Times times)
    : OAuth2Impl(std::move(base)),
      times_(times),
      api_server_(ServerAddress("APIServer")),
      push_server_(vivovoz::PushServerAddress().toStdString()),
      sso_server_(ServerAddress("SSOServer")) {
  connect_limit_.setSingleShot(true);
  next_attempt_.setSingleShot(true);
  connect(&connect_limit_, &QTimer::timeout, this,
          [this] { OnPushError(QAbstractSocket::SocketTimeoutError); });
  connect(&next_attempt_, &QTimer::timeout, this, &TessaraAuth::OpenSocket);
  connect(&socket_, &QWebSocket::connected, this, [this] {
    TS_LOG(MESSAGE, kLogAuth, "Websocket connected");
    connect_limit_.stop();
    channel_settled_.Post();
  });
  connect(&socket_, &QWebSocket::textMessageReceived, this, &TessaraAuth::OnMessageReceived);
  connect(&socket_, qOverload<QAbstractSocket::SocketError>(&QWebSocket::error), this,
          &TessaraAuth::OnPushError);
  // A server that says goodbye properly causes no error. Queued, since an error may yet follow.
  connect(
      &socket_, &QWebSocket::disconnected, this,
      [this] { OnPushError(QAbstractSocket::RemoteHostClosedError); }, Qt::QueuedConnection);
}

TessaraAuth::~TessaraAuth() { socket_.disconnect(this); }

bool TessaraAuth::DoAuth(IAuthCallback_V2* callback, bool) {
  if (HasStarted()) return false;
  record_.results.clear();
  if (record_.cargs.empty() || !PreparePushServer()) return false;
  Waiter* page = GetBrowserObject(callback);
  StartWaiting(callback, [this, address = SignInAddress()] { return AwaitOutcome(address); });
  page->OpenURL("");
  return true;
}

bool TessaraAuth::PreparePushServer() {
  OVUICurl request;
  ApplyProxy(request);
  request.SetServerURL(api_server_ + "/api/v1/push_channel/");
  request.AddHeader("Orvel-Device-Secret", GetDeviceSecret(api_server_));
  const _CURLRTN reply = request.PerformGet();
  if (!reply.Succeeded()) return false;
  const JsonObject channel = JsonObject::Parse(reply.Body()).value_or(JsonObject());
  channel_id_ = channel.TextAt("channel_id");
  channel_lookup_key_ = channel.TextAt("channel_lookup_key");
  if (channel_id_.empty() || channel_lookup_key_.empty()) return false;

  vivovoz::TrustBundledAuthorities(socket_);
  socket_.setProxy(IsLoopbackUrl(push_server_) ? QNetworkProxy(QNetworkProxy::NoProxy) : proxy_);
  OpenSocket();
  return true;
}

std::string TessaraAuth::SignInAddress() const {
  std::string return_path;
  if (!record_.args.empty())
    return_path =
        "/auth_completed/" + channel_lookup_key_ + "?" + WriteParameters(record_.args) + "&";
  const auto provider = record_.cargs.find("provider");
  return sso_server_ + "/accounts/" +
         CURLImpl::Escape(provider == record_.cargs.end() ? "" : provider->second) +
         "/login/?process=login&next=" + CURLImpl::Escape(return_path);
}

bool TessaraAuth::IsTokenReceived() { return OAuth2Impl::IsTokenReceived() || channel_lost_; }

AERROR TessaraAuth::AwaitOutcome(const std::string& address) {
  channel_settled_.Wait();
  if (!cancelled_ && !channel_lost_) wait_->OpenOnShell(address);
  WaitForBrowser();

  std::lock_guard lock(mutex_);
  const auto& results = record_.results;
  if (!cancelled_ && results.empty() && channel_lost_) {
    LogOutcome(kChannelLost);
    return AERROR::AUTH_FAILED;
  }
  const bool granted =
      results.contains("code") && results.at("code") == "0" && results.contains("token");
  AERROR outcome = granted ? AERROR::SUCCESS : AERROR::AUTH_FAILED;
  if (cancelled_ || results.empty()) outcome = AERROR::AUTH_CANCEL;
  LogOutcome(outcome);
  return outcome;
}

void TessaraAuth::OpenSocket() {
  attempt_failed_ = false;
  if (!MaySendSecretsTo(push_server_)) return OnPushError(QAbstractSocket::ConnectionRefusedError);
  connect_limit_.start(times_.to_connect);
  socket_.open(QUrl(QString::fromStdString(push_server_ + channel_id_)));
}

void TessaraAuth::OnMessageReceived(const QString& text) {
  const std::string json = text.toStdString();
  TS_LOG(MESSAGE, kLogAuth, "Message received : %s", MaskJson(json).c_str());
  std::lock_guard lock(mutex_);
  try {
    const JsonObject message(json);
    for (const std::string& name : message.GetKeys())
      record_.results.insert_or_assign(name, std::string(message[name]));
  } catch (AERROR) {
    // What could be read stays.
  }
}

void TessaraAuth::OnPushError(QAbstractSocket::SocketError error) {
  if (std::exchange(attempt_failed_, true)) return;
  TS_LOG(MESSAGE, kLogAuth, "Error : %d", static_cast<int>(error));
  connect_limit_.stop();
  if (error == QAbstractSocket::SocketTimeoutError) socket_.abort();
  if (--attempts_left_ > 0) return next_attempt_.start(times_.between_attempts);
  channel_lost_ = true;
  channel_settled_.Post();
}
