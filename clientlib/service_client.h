#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "clientlib/receiver_list.h"
#include "clientlib/server_connection.h"
#include "common/json_object.h"

// What libts3api keeps for its process: the counted connection to the mount service, and who hears
// of its events. Results are those of common/control/result_codes.h. Any thread.
class ServiceClient {
 public:
  static constexpr int kUsualTimeoutMs = 180'000;

  enum class Events { kFileLocks, kAllOthers };

  // It is never destroyed.
  static ServiceClient& Instance();

  void SetLogTag(const char* tag);

  // Waits for the service until it answers, or until a Close while nobody has it open.
  int Open(const std::string& client_name);
  int Close();

  int AddReceiver(Events events, ReceiverList::Receiver receiver);
  void RemoveReceiver(Events events, ReceiverList::Receiver receiver);

  bool IsOpen() const { return OpenConnection() != nullptr; }
  int Request(const std::string& request, std::string& reply, int timeout_ms) const;
  // Gives the reply's "data".
  int Request(const JsonObject& request, JsonObject& data, int timeout_ms = kUsualTimeoutMs) const;

 private:
  std::shared_ptr<ServerConnection> OpenConnection() const;
  bool Connect(ServerConnection& connection) const;
  std::string LogTag() const;

  // They belong to one connection: a client that begins while another thread still closes the last
  // one keeps its own.
  struct Receivers {
    ReceiverList& Of(Events events) { return events == Events::kFileLocks ? locks : others; }
    void Dispatch(const std::string& event);

    ReceiverList locks, others;
  };

  mutable std::mutex mutex_;                      // Guards the next five; never held during a wait.
  std::shared_ptr<ServerConnection> connection_;  // Also while it is being opened.
  std::shared_ptr<Receivers> receivers_ = std::make_shared<Receivers>();  // The latest one's.
  int openings_ = 0;
  unsigned cancellations_ = 0;  // The times at which whoever waited for the service was to give up.
  std::string log_tag_ = "[          ]";
};
