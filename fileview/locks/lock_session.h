#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "common/stop_signal.h"
#include "fileview/locks/lock_channel.h"
#include "fileview/locks/service_use.h"

// The receiver of the mount service's events; `context` is the LockSession that registered it.
TS_VISIBLE void file_lock_callback_msg(const char* text, void* context);

// A drive's locks as last known.
struct KnownLocks {
  bool connected = false;
  std::map<std::string, bool> files;  // LockKey -> taken by this user from this device.
};

// Joins a drive's lock channel and follows its locks. Requests and events take turns on one thread
// of its own, so an old list never undoes a newer event, and no caller waits for the service.
// Any thread.
class LockSession : public std::enable_shared_from_this<LockSession> {
 public:
  using Listener = std::function<void(const KnownLocks&)>;

  // `listener` is called on the session's thread, which may outlive End.
  static std::shared_ptr<LockSession> Start(LockChannel channel, Listener listener);

  // Leaves the channel. A service that takes more than a second for that is not waited for.
  void End();

  // Looks whether the channel is still up, and joins it again after a restart of the service.
  void Check();
  // `request` runs in its turn, once the service has been reached.
  void Run(std::function<void(const LockChannel&)> request);

 private:
  friend void file_lock_callback_msg(const char* text, void* context);

  LockSession(LockChannel channel, Listener listener);

  void Queue(std::function<void()> job);
  void Serve();
  void Refresh();
  void Fetch();
  void OnEvent(const JsonObject& event);

  const LockChannel channel_;
  const Listener listener_;
  ServiceUse service_;
  StopSignal ended_;

  std::mutex mutex_;
  std::condition_variable queued_;
  std::deque<std::function<void()>> jobs_;
  bool ending_ = false;

  // Of the session's thread.
  std::string joined_service_;  // Names the service's process. Empty while not joined.
  bool fetched_ = false;
  KnownLocks locks_;
};
