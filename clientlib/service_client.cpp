#include "clientlib/service_client.h"

#include <unistd.h>

#include "common/control/result_codes.h"
#include "common/json_of.h"
#include "common/log.h"
#include "common/places.h"

ServiceClient& ServiceClient::Instance() {
  static auto* const instance = new ServiceClient;
  return *instance;
}

void ServiceClient::SetLogTag(const char* tag) {
  const std::lock_guard lock(mutex_);
  log_tag_ = tag;
}

std::string ServiceClient::LogTag() const {
  const std::lock_guard lock(mutex_);
  return log_tag_;
}

int ServiceClient::Open(const std::string& client_name) {
  TS_LOG(DEBUG, LogTag().c_str(), "TS3_INIT %s", client_name.c_str());
  std::unique_lock lock(mutex_);
  for (const unsigned cancellations = cancellations_; openings_ == 0;) {
    if (!connection_) {
      receivers_ = std::make_shared<Receivers>();
      connection_ = std::make_shared<ServerConnection>(
          "ts3svc.ini", std::bind_front(&Receivers::Dispatch, receivers_));
    }
    const auto connection = connection_;
    lock.unlock();
    const bool connected = Connect(*connection);
    lock.lock();
    if (cancellations_ != cancellations) return ret_code::kException;
    // Another client, whose connection it was too, has ended meanwhile.
    if (connection_ != connection) continue;
    if (connected || openings_ > 0) break;
    connection_.reset();
    lock.unlock();
    connection->Close();
    return ret_code::kException;
  }
  ++openings_;
  return ret_code::kSuccess;
}

bool ServiceClient::Connect(ServerConnection& connection) const {
  const JsonObject data = JsonOf({{"key", GetSDKName()}, {"pid", getpid()}});
  const std::string request = JsonOf({{"cmd", "check_sdk_name"}, {"data", data}}).ToText();
  std::optional<std::string> reply;
  while (!connection.TryToOpen() || !(reply = connection.Request(request, kUsualTimeoutMs))) {
    if (!connection.Pause()) return false;
  }
  if (JsonObject::Parse(*reply).value_or(JsonObject()).BoolAt("data/ret_code")) return true;
  TS_LOG(ERROR, LogTag().c_str(), "The mount service is another product's");
  return false;
}

int ServiceClient::Close() {
  std::unique_lock lock(mutex_);
  const int result = openings_ > 0 ? ret_code::kSuccess : ret_code::kNotOpen;
  if (openings_ == 0) ++cancellations_;
  if (openings_ > 0 && --openings_ > 0) return result;
  const auto connection = std::move(connection_);
  const auto receivers = receivers_;
  lock.unlock();
  if (!connection) return result;
  connection->Close();
  receivers->locks.Clear();
  receivers->others.Clear();
  return result;
}

int ServiceClient::AddReceiver(Events events, ReceiverList::Receiver receiver) {
  std::unique_lock lock(mutex_);
  if (openings_ == 0) return ret_code::kNotOpen;
  const auto receivers = receivers_;
  lock.unlock();
  if (!receiver.function) return ret_code::kBadArgument;
  receivers->Of(events).Add(receiver);
  return ret_code::kSuccess;
}

void ServiceClient::RemoveReceiver(Events events, ReceiverList::Receiver receiver) {
  std::unique_lock lock(mutex_);
  const auto receivers = receivers_;
  lock.unlock();
  receivers->Of(events).Remove(receiver);
}

void ServiceClient::Receivers::Dispatch(const std::string& event) {
  const bool is_lock = JsonObject::Parse(event).value_or(JsonObject()).TextAt("cmd") == "tfls";
  Of(is_lock ? Events::kFileLocks : Events::kAllOthers).Deliver(event);
}

std::shared_ptr<ServerConnection> ServiceClient::OpenConnection() const {
  const std::lock_guard lock(mutex_);
  return openings_ > 0 ? connection_ : nullptr;
}

int ServiceClient::Request(const std::string& request, std::string& reply, int timeout_ms) const {
  const auto connection = OpenConnection();
  if (!connection) return ret_code::kNotOpen;
  auto answer = connection->Request(request, timeout_ms);
  if (!answer) {
    TS_LOG(ERROR, LogTag().c_str(), "The mount service did not answer");
    return ret_code::kNoAnswer;
  }
  reply = std::move(*answer);
  return ret_code::kSuccess;
}

int ServiceClient::Request(const JsonObject& request, JsonObject& data, int timeout_ms) const {
  std::string text;
  if (const int result = Request(request.ToText(), text, timeout_ms)) return result;
  const JsonObject reply = JsonObject::Parse(text).value_or(JsonObject());
  data = reply.Find("data").value_or(JsonObject());
  return data.IsObject() ? ret_code::kSuccess : ret_code::kBadArgument;
}
