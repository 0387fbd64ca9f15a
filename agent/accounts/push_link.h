#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "push/push_api.h"

namespace agent {

// Keeps one account's connection to the push service up. Its client lives on the main thread.
// Always held by std::shared_ptr; any thread.
class PushLink final : public std::enable_shared_from_this<PushLink>,
                       private vivovoz::IPushCallback {
 public:
  struct Handlers {
    // Asked before each connection, on a thread of its own; after false, again five seconds later.
    std::function<bool()> may_connect;
    // These two run on the main thread, and must not wait.
    std::function<void()> connected;
    std::function<void(const std::string& text)> message;
  };

  PushLink(std::string token, Handlers handlers);

  void Start();
  // For good, and before the last holder lets go.
  void Stop();

 private:
  void Connect();
  void StartAgainLater();

  void Connected() override;
  void Error(AERROR code) override;
  void MessageReceived(const char* text) override;
  void Disconnected() override { StartAgainLater(); }
  const char* GetToken() override { return token_.c_str(); }

  const std::string token_;
  const Handlers handlers_;
  std::atomic<bool> stopped_ = false;
  std::shared_ptr<vivovoz::IPush> client_;  // The main thread's.
};

}  // namespace agent
