#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/deadline.h"
#include "common/json_object.h"

// The pause before the next look at the events: short while a drive is busy.
std::chrono::milliseconds CtlPollDelay(int idle_polls);

struct CtlEvents {
  std::vector<JsonObject> events;
  long long dropped = 0;  // By the extension, for want of room.
};

// Nothing when `text` is no events text. The extension knows its volume by a label, which is
// replaced here by the mount point. `label` keeps the first one seen, for events that name none.
std::optional<CtlEvents> SplitCtlEvents(const std::string& text, const std::string& mount_point,
                                        std::string& label);

// A thread that fetches the events of one FSKit drive and hands them on. Any thread.
class CtlEventPoller {
 public:
  static constexpr std::chrono::seconds kTimeToStop{3};

  // They run on the poller's thread, which may outlive the poller: so they own what they use.
  struct Hooks {
    std::function<int(std::string& text)> drain;  // 0 on success
    std::function<void(const std::string& event)> publish;
    std::function<void(const std::string& path, const std::string& file_id)> file_unlock;
    std::function<void(bool force)> protocol_info_changed;
  };

  // Starts the thread.
  CtlEventPoller(std::string mount_point, Hooks hooks);
  ~CtlEventPoller() { Stop(Deadline(kTimeToStop)); }

  void RequestStop();
  // Waits for the thread's end. One that is stuck in a hook is left to end by itself, and is not
  // waited for a second time.
  void Stop(Deadline deadline);

 private:
  struct State;

  const std::shared_ptr<State> state_;
};
