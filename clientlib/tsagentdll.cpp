#include "clientlib/tsagentdll.h"

#include <cstring>

#include "clientlib/server_connection.h"

namespace {

constexpr int kLooksForPort = 200;

struct Library {
  std::atomic<void (*)(const char*)> callback = nullptr;
  std::mutex mutex;
  std::shared_ptr<ServerConnection> connection;  // Also while it is being opened.
};

// Never destroyed: the event thread may outlive `main`.
Library& TheLibrary() {
  static auto* const library = new Library;
  return *library;
}

std::shared_ptr<ServerConnection> CurrentConnection() {
  const std::lock_guard lock(TheLibrary().mutex);
  return TheLibrary().connection;
}

std::shared_ptr<ServerConnection> CurrentOrNewConnection() {
  Library& library = TheLibrary();
  const std::lock_guard lock(library.mutex);
  if (!library.connection) {
    library.connection = std::make_shared<ServerConnection>("tsagent.ini", [](const auto& event) {
      if (const auto callback = TheLibrary().callback.load()) callback(event.c_str());
    });
  }
  return library.connection;
}

// An agent that is starting for the first time has not written its port yet.
void WaitForPort(const ServerConnection& connection) {
  for (int look = 0; look < kLooksForPort && !connection.IsPortKnown(); ++look) {
    if (!connection.Pause()) return;
  }
}

}  // namespace

int INIT(void (*callback)(const char*), int timeout_ms) try {
  TheLibrary().callback = callback;
  const auto connection = CurrentOrNewConnection();
  const Deadline deadline = DeadlineAfter(timeout_ms);
  do {
    WaitForPort(*connection);
    if (connection->TryToOpen()) return agent_result::kSuccess;
  } while (!deadline.HasPassed() && connection->Pause());
  return agent_result::kFailed;
} catch (...) {
  return agent_result::kFailed;
}

int SEND_COMMAND(const char* request, char* reply, int* reply_size, int timeout_ms) try {
  const auto connection = CurrentConnection();
  if (!request || !reply_size || !connection || !connection->IsOpen()) return agent_result::kFailed;
  const auto answer = connection->Request(request, timeout_ms);
  if (!answer) return agent_result::kFailed;
  const int needed = static_cast<int>(answer->size()) + 1;
  if (!reply || *reply_size < needed) {
    *reply_size = needed;
    return agent_result::kReplyTooLong;
  }
  std::memcpy(reply, answer->c_str(), needed);
  return agent_result::kSuccess;
} catch (...) {
  return agent_result::kFailed;
}

void SHUTDOWN() {
  std::unique_lock lock(TheLibrary().mutex);
  const auto connection = std::move(TheLibrary().connection);
  lock.unlock();
  if (connection) connection->Close();
}

int GET_STATUS() { return 0; }
