#include "service/fskit/ctl_event_poller.h"

#include <thread>

#include "common/guarded.h"
#include "common/stop_signal.h"

namespace {

using namespace std::chrono_literals;

constexpr int kQuickPolls = 6;
constexpr auto kQuickPause = 500ms, kIdlePause = 2000ms;

void PutMountPointForLabel(JsonObject data, const std::string& mount_point, std::string& known) {
  const bool names_mount_point = data.Find("mount_point").has_value();
  std::string label = data.TextAt(names_mount_point ? "mount_point" : "drive_label");
  if (names_mount_point) data.Insert("mount_point", mount_point);
  if (label.empty()) label = known;
  if (known.empty()) known = label;
  if (const std::string path = data.TextAt("path");
      !label.empty() && path.starts_with(label + "/")) {
    data.Insert("path", mount_point + path.substr(label.size()));
  }
}

template <class Callback, class... Arguments>
void Call(const char* name, const Callback& callback, const Arguments&... arguments) try {
  if (callback) callback(arguments...);
} catch (...) {
  TS_LOG(WARNING, kLogService, "FSKit ctl events: %s callback threw", name);
}

}  // namespace

std::chrono::milliseconds CtlPollDelay(int idle_polls) {
  return idle_polls < kQuickPolls ? kQuickPause : kIdlePause;
}

std::optional<CtlEvents> SplitCtlEvents(const std::string& text, const std::string& mount_point,
                                        std::string& label) {
  const auto drained = JsonObject::Parse(text);
  if (!drained || !drained->Find("events")) return std::nullopt;
  CtlEvents split{.dropped = drained->NumberAt("dropped")};
  for (const JsonObject& item : drained->ItemsAt("events")) {
    JsonObject event = item.Copy();
    if (const auto data = event.Find("data"); data && data->IsObject()) {
      PutMountPointForLabel(event["data"], mount_point, label);
    }
    split.events.push_back(std::move(event));
  }
  return split;
}

struct CtlEventPoller::State {
  void Loop() {
    for (int idle_polls = 0; !stop.WaitFor(CtlPollDelay(idle_polls));) {
      bool busy = false;
      RunGuarded(kLogService, "CtlEventPoller", [&] { busy = Poll(); });
      idle_polls = busy ? 0 : std::min(idle_polls + 1, kQuickPolls);
    }
    ended.Stop();
  }

  // Whether there were events.
  bool Poll() {
    std::string text;
    if (hooks.drain(text) != 0) return false;
    const auto split = SplitCtlEvents(text, mount_point, label);
    if (!split) return false;
    if (split->dropped > 0) {
      TS_LOG(WARNING, kLogService, "FSKit ctl events: %lld dropped by the extension ring",
             split->dropped);
    }
    size_t published = 0;
    for (const JsonObject& event : split->events) {
      if (Consume(event)) continue;
      hooks.publish(event.ToText());
      ++published;
    }
    if (published > 0) {
      TS_LOG(DEBUG, kLogService, "FSKit ctl events: %zu published (dropped %lld)", published,
             split->dropped);
    }
    return !split->events.empty();
  }

  // True for an event that is meant for the service itself.
  bool Consume(const JsonObject& event) const {
    const std::string kind = event.TextAt("cmd");
    if (kind == "protocol_info_changed") {
      Call("protocol_info_changed", hooks.protocol_info_changed, event.BoolAt("force"));
      return true;
    }
    if (kind != "fs_event" || event.TextAt("data/method") != "fs_file_unlock") return false;
    if (event.Find("data/path") && event.Find("data/file_id")) {
      Call("fs_file_unlock", hooks.file_unlock, event.TextAt("data/path"),
           event.TextAt("data/file_id"));
    }
    return true;
  }

  const std::string mount_point;
  const Hooks hooks;
  std::string label;
  StopSignal stop;
  StopSignal ended;  // Or given up.
};

CtlEventPoller::CtlEventPoller(std::string mount_point, Hooks hooks)
    : state_(new State{std::move(mount_point), std::move(hooks)}) {
  std::thread(&State::Loop, state_).detach();
}

void CtlEventPoller::RequestStop() { state_->stop.Stop(); }

void CtlEventPoller::Stop(Deadline deadline) {
  RequestStop();
  if (!state_->ended.WaitFor(deadline.Left())) state_->ended.Stop();
}
