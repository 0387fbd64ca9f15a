#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "common/stop_signal.h"
#include "platform/push.h"
#include "service/locks/lock_api.h"

// One channel of the file-lock service, at GetLockPushServer(). It keeps the lock lists of the
// channel's drives in step: filled when it connects, changed by every notice, emptied when it
// drops. After a drop it connects again until it is closed. Made by TFLSessionManager. Any thread.
class TFLSession final : private IPushCallback, public std::enable_shared_from_this<TFLSession> {
 public:
  TFLSession(std::string channel, std::string token, LockProxy proxy);

  // Returns at once.
  void Connect();
  // For good. Waits for a notice that is being applied.
  void Close();
  bool IsConnected() const { return connected_; }

  LockApi& api() { return api_; }

  // Counts the drops. What was fetched under one number is out of date under the next.
  unsigned long long generation() const { return generation_; }

 private:
  void Connected() override;
  void Error(int code) override;
  void MessageReceived(const char* text) override;
  void Disconnected() override;
  const char* GetChannel() override { return channel_.c_str(); }
  std::string GetPushServer() override;

  void BringDrivesUpToDate(unsigned long long generation);
  void ReconnectLater(unsigned long long generation);

  const std::string channel_;
  LockApi api_;
  std::atomic<bool> connected_ = false;
  std::atomic<unsigned long long> generation_ = 0;
  std::mutex connect_mutex_;  // Keeps a Connect from following the Close.
  StopSignal closed_;
  const std::unique_ptr<IPush, void (*)(IPush*)> push_;  // Last: it calls into the others.
};

// A channel's name begins with the account's token; this is what a log may show of it.
std::string MaskChannel(const std::string& channel);
