#include "fileview/locks/lock_session.h"

#include "clientlib/ts3api.h"
#include "common/guarded.h"
#include "fileview/logger.h"

namespace {

constexpr std::chrono::seconds kTimeToLeave{1};
constexpr int kIdentityLimitMs = 10000;

// The answer names the service's process. Empty when there is none.
std::string ServiceIdentity() {
  char* reply = nullptr;
  if (TS3_REQUEST("ov_req_sub_port", &reply, kIdentityLimitMs) != 0) return {};
  const std::unique_ptr<char, decltype(&TS3_FREE)> owned(reply, TS3_FREE);
  return reply;
}

}  // namespace

LockSession::LockSession(LockChannel channel, Listener listener)
    : channel_(std::move(channel)), listener_(std::move(listener)) {}

std::shared_ptr<LockSession> LockSession::Start(LockChannel channel, Listener listener) {
  std::shared_ptr<LockSession> session(new LockSession(std::move(channel), std::move(listener)));
  session->Check();
  RunDetached(kLogQt, "LockSession", std::bind_front(&LockSession::Serve, session));
  return session;
}

void LockSession::End() {
  {
    const std::lock_guard lock(mutex_);
    ending_ = true;
    queued_.notify_all();
  }
  service_.Cancel();
  ended_.WaitFor(kTimeToLeave);
}

void LockSession::Check() {
  Queue([this] { Refresh(); });
}

void LockSession::Run(std::function<void(const LockChannel&)> request) {
  Queue([this, request = std::move(request)] { request(channel_); });
}

void LockSession::Queue(std::function<void()> job) {
  const std::lock_guard lock(mutex_);
  jobs_.push_back(std::move(job));
  queued_.notify_all();
}

void file_lock_callback_msg(const char* text, void* context) {
  auto* session = static_cast<LockSession*>(context);
  if (!text || !session) return;
  if (const auto event = JsonObject::Parse(text); event && event->TextAt("cmd") == "tfls")
    session->Queue([session, event] { session->OnEvent(*event); });
}

void LockSession::Serve() {
  if (service_.AwaitOpen() && TFLS_ADD_CALLBACK(file_lock_callback_msg, this, {}) == 0) {
    for (;;) {
      std::unique_lock lock(mutex_);
      queued_.wait(lock, [this] { return ending_ || !jobs_.empty(); });
      if (ending_) break;
      const std::function<void()> job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      RunGuarded(kLogQt, "LockSession", job);
    }
    TFLS_REMOVE_CALLBACK(file_lock_callback_msg, this);
    // The service counts a leave from anybody: one too many closes a mounted drive's channel.
    if (!joined_service_.empty() && joined_service_ == ServiceIdentity())
      TFLS_DESTROY_SESSION(channel_.name.c_str());
  }
  ended_.Stop();
}

void LockSession::Refresh() {
  if (channel_.owner.empty()) return;
  const std::string service = ServiceIdentity();
  if (!service.empty() && service != joined_service_) {
    const bool joined = TFLS_CREATE_SESSION(channel_.name.c_str(), channel_.owner.c_str()) == 0;
    joined_service_ = joined ? service : "";
    fetched_ = false;
  }
  if (service.empty() || TFLS_IS_CONNECTED_CHANNEL(channel_.name.c_str()) != 0) {
    fetched_ = false;
    listener_(locks_ = {});
  } else if (!fetched_) {
    Fetch();
  }
}

// After a failure what is known stays, and the next check tries again.
void LockSession::Fetch() {
  locks_.connected = true;
  const std::optional<JsonObject> list = channel_.FetchList();
  fetched_ = list.has_value();
  if (list) {
    locks_.files.clear();
    for (const JsonObject& file : list->ItemsAt("files")) {
      locks_.files[LockKey(file.TextAt("file_id"))] =
          file.BoolAt("lock_owner") && file.TextAt("device_guid") == channel_.device_guid;
    }
  }
  listener_(locks_);
}

void LockSession::OnEvent(const JsonObject& event) {
  const std::string op = event.TextAt("op");
  if (op == "channel_opened" || op == "channel_closed") {
    if (event.TextAt("channel") != channel_.name) return;
    if (op == "channel_opened") return Fetch();
    fetched_ = false;
    return listener_(locks_ = {});
  }
  if (event.TextAt("drive_id") != channel_.drive_id) return;

  const std::string key = LockKey(event.TextAt("path_on_server"));
  if (op == "file_lock" || op == "file_locked") {
    locks_.files[key] = op == "file_lock" && event.TextAt("device_guid") == channel_.device_guid;
  } else if (op == "file_unlock" || op == "file_unlocked") {
    locks_.files.erase(key);
  } else if (op == "clear_locked_file") {
    const bool all = event.BoolAt("clear_all");
    std::erase_if(locks_.files, [all](const auto& lock) { return all || lock.second; });
  } else {
    return;
  }
  listener_(locks_);
}
