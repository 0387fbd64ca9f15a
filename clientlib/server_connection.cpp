#include "clientlib/server_connection.h"

#include "common/control/zmq_socket.h"
#include "common/guarded.h"
#include "common/places.h"
#include "platform/profile.h"

namespace {

constexpr std::chrono::seconds kTimeToAnswer{3};
constexpr std::chrono::milliseconds kPauseBetweenTries{100};

thread_local const ServerConnection* t_events_of = nullptr;

}  // namespace

Deadline DeadlineAfter(int timeout_ms) {
  return timeout_ms < 0 ? Deadline::Never() : Deadline(std::chrono::milliseconds(timeout_ms));
}

ServerConnection::ServerConnection(const char* ini_name, CZClientSession::EventHandler on_event)
    : ini_path_(GetSettingsPath(ini_name)), on_event_(std::move(on_event)), session_(ini_path_) {}

bool ServerConnection::IsPortKnown() const {
  return GetPrivateProfileInt("NET", "PORT", 0, ini_path_) != 0;
}

bool ServerConnection::TryToOpen() {
  const std::lock_guard lock(opening_mutex_);
  const Deadline deadline(kTimeToAnswer);
  if (open_) return session_.Request(std::string(kSubPortRequest), deadline).has_value();
  const auto hand_on = [this](const std::string& event) {
    t_events_of = this;
    if (!closed_.IsStopped()) on_event_(event);
  };
  return open_ = session_.Subscribe(hand_on, deadline);
}

bool ServerConnection::Pause() const { return !closed_.WaitFor(kPauseBetweenTries); }

std::optional<std::string> ServerConnection::Request(const std::string& text, int timeout_ms) {
  return session_.Request(text, DeadlineAfter(timeout_ms));
}

void ServerConnection::Close() {
  closed_.Stop();
  if (t_events_of != this) return session_.Stop();
  // The event thread can't wait for its own end.
  RunDetached(kLogService, __func__, [self = shared_from_this()] { self->session_.Stop(); });
}
