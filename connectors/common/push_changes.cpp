#include "connectors/common/push_changes.h"

#include "common/log.h"
#include "common/places.h"
#include "common/scope_exit.h"
#include "common/servers.h"
#include "common/trust.h"
#include "connectors/common/endpoints.h"
#include "connectors/common/json_request.h"
#include "platform/profile.h"

namespace {

std::string PushServerAddress() {
  std::string address = ReadProfileValue("PUSH", "URL", GetSettingsPath("ts3svc.ini")).value_or("");
  return address.empty() ? Endpoint("push", GetPushUrl()) : address;
}

}  // namespace

PushChanges::PushChanges(HttpConnector& connector, const char* storage_type, ChangeTracker& tracker,
                         Watch watch)
    : connector_(connector),
      storage_type_(storage_type),
      tracker_(tracker),
      watch_(std::move(watch)) {}

void PushChanges::Start() {
  const std::lock_guard lock(mutex_);
  if (!stopped_ && !thread_.joinable()) thread_ = std::thread(&PushChanges::Run, this);
}

void PushChanges::WatchAgain() {
  const std::lock_guard lock(mutex_);
  if (connected_) watch_at_ = Clock::now();
  changed_.notify_all();
}

void PushChanges::Stop() {
  std::unique_lock lock(mutex_);
  stopped_ = true;
  changed_.notify_all();
  std::thread thread = std::move(thread_);
  lock.unlock();
  if (thread.joinable()) thread.join();
}

void PushChanges::Connected() {
  TS_LOG(DEBUG, kLogProtocol, "webhook connected");
  const std::lock_guard lock(mutex_);
  connected_ = true;
  connect_pause_.Reset();
  watch_at_ = Clock::now();
  changed_.notify_all();
}

void PushChanges::Error(int code) {
  TS_LOG(DEBUG, kLogProtocol, "webhook error %d", code);
  Disconnected();
}

void PushChanges::MessageReceived(const char* text) {
  const std::optional<JsonObject> message = JsonObject::Parse(text);
  if (message && message->BoolAt("changed")) tracker_.Wake();
}

void PushChanges::Disconnected() {
  TS_LOG(ERROR, kLogProtocol, "webhook disconnected");
  const std::lock_guard lock(mutex_);
  connected_ = false;
  tracker_.SetPolling(true);
  watch_at_ = kNever;
  connect_at_ = Clock::now() + connect_pause_.Next();
  changed_.notify_all();
}

std::string PushChanges::GetPushServer() {
  return MaySendSecretsTo(push_server_) ? push_server_ : "";
}

void PushChanges::Run() {
  const std::string api_server = connector_.GetFromConfiguration("api_server_url");
  push_server_ = PushServerAddress();
  if (api_server.empty()) return;
  if (!CanWebHook(api_server) || !Subscribe(api_server)) return;
  IPush* push = nullptr;
  GetPushPP(&push);
  const ScopeExit release([push] { push->Release(); });
  KeepAlive(*push);
}

bool PushChanges::CanWebHook(const std::string& api_server) {
  const std::optional<JsonObject> sign_in = JsonObject::Parse(connector_.sign_in_text());
  const std::string client_id = sign_in ? sign_in->TextAt("results/client_id") : "";
  if (client_id.empty()) {
    TS_LOG(MESSAGE, kLogProtocol, "There is no Client ID.");
    return false;
  }
  const auto ask = [&](CURLImpl& curl) {
    curl.SetServerURL(api_server + "/api/v1/check_oauth_client_id/");
    curl.AddQuery("drive_type", storage_type_);
    curl.AddQuery("oauth_client_id", client_id);
    return curl.PerformGet();
  };
  bool ours = false;
  const auto read = [&](const JsonObject& client) {
    ours = client.TextAt("owner") == "system" && client.TextAt("drive_type") == storage_type_ &&
           client.TextAt("client_id") == client_id;
  };
  return connector_.Query<NoBackoff>("CanWebHook", ask, OnJson(read), NoTokenRenewal()) ==
             AERROR::SUCCESS &&
         ours;
}

bool PushChanges::Subscribe(const std::string& api_server) {
  const std::string user_token = connector_.GetFromConfiguration("user_token");
  const std::string drive = connector_.GetFromConfiguration("drive_id");
  const std::string device = connector_.GetFromConfiguration("device_id");
  if (user_token.empty() || drive.empty() || device.empty()) return false;
  const auto ask = [&](CURLImpl& curl) {
    curl.SetServerURL(api_server + "/api/v1/change_subscriptions/");
    curl.AddHeader("Authorization", "token " + user_token);
    return PerformJson(
        curl, "POST",
        JsonOf({{"device_guid", device}, {"drive_item", drive}, {"storage_type", storage_type_}}));
  };
  const auto read = [this](const JsonObject& subscription) {
    webhook_url_ = subscription.TextAt("webhook_url");
    channel_ = subscription.TextAt("push_channel");
  };
  return connector_.Query<NoBackoff>("_SetChangesCallback", ask, OnJson(read), NoTokenRenewal()) ==
             AERROR::SUCCESS &&
         !webhook_url_.empty() && !channel_.empty();
}

void PushChanges::KeepAlive(IPush& push) {
  std::unique_lock lock(mutex_);
  while (!stopped_) {
    if (connect_at_ <= Clock::now()) {
      connect_at_ = kNever;
      push.Connect(this, nullptr, nullptr, nullptr);
    } else if (watch_at_ <= Clock::now()) {
      KeepWatching(lock);
    } else {
      changed_.wait_until(lock, std::min(connect_at_, watch_at_));
    }
  }
}

void PushChanges::KeepWatching(std::unique_lock<std::mutex>& lock) {
  watch_at_ = kNever;
  lock.unlock();
  const std::optional<std::chrono::seconds> again = watch_(webhook_url_);
  lock.lock();
  if (!connected_) return;
  if (again) watch_pause_.Reset();
  watch_at_ =
      std::min(watch_at_, Clock::now() + (again ? RetryPause(*again) : watch_pause_.Next()));
  tracker_.SetPolling(!again);
  tracker_.Wake();
}
