#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "connectors/common/change_tracker.h"
#include "connectors/common/failure_pause.h"
#include "connectors/common/http_connector.h"
#include "platform/push.h"

// Spares a polling ChangeTracker its polls. Our API server gives the drive a web-hook address, the
// storage service is asked to call it on every change, and our push server passes that on. The
// tracker polls whenever a link of that chain is missing, and reads the changes when it is whole
// again, because messages in between are lost. Thread-safe.
class PushChanges final : private IPushCallback {
 public:
  // Makes sure that the storage service calls `webhook_url`: starts the watches that are missing
  // and renews those that end soon. Answers when to be called again, or nothing after a failure,
  // which is tried again. Called on this object's thread, also each time the channel has opened.
  using Watch = std::function<std::optional<std::chrono::seconds>(const std::string& webhook_url)>;

  // `storage_type` is the API server's name for the service.
  PushChanges(HttpConnector& connector, const char* storage_type, ChangeTracker& tracker,
              Watch watch);
  ~PushChanges() { Stop(); }

  // Does everything in the background, beginning with the question whether the OAuth client of the
  // connector's sign-in may use web hooks. Does nothing for a drive without an API server.
  void Start();
  // There is something new to watch.
  void WatchAgain();
  // No call of `watch` runs or follows when it returns. Make the connector's requests end first.
  void Stop();

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr Clock::time_point kNever = Clock::time_point::max();

  void Connected() override;
  void Error(int code) override;
  void MessageReceived(const char* text) override;
  void Disconnected() override;
  const char* GetChannel() override { return channel_.c_str(); }
  std::string GetPushServer() override;

  void Run();
  bool CanWebHook(const std::string& api_server);
  bool Subscribe(const std::string& api_server);
  void KeepAlive(IPush& push);
  void KeepWatching(std::unique_lock<std::mutex>& lock);

  HttpConnector& connector_;
  const char* const storage_type_;
  ChangeTracker& tracker_;
  const Watch watch_;
  // Written before the channel is first opened.
  std::string push_server_;
  std::string webhook_url_;
  std::string channel_;

  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  bool connected_ = false;
  bool stopped_ = false;
  Clock::time_point connect_at_ = Clock::time_point::min();
  Clock::time_point watch_at_ = kNever;
  FailurePause connect_pause_;
  FailurePause watch_pause_;
  std::thread thread_;
};
