#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "platform/clock.h"
#include "platform/volume_events.h"

// The unmounts that somebody has asked the system for. They tell an ejected volume from one whose
// extension has crashed. Any thread.
class UnmountRequests {
 public:
  static constexpr std::chrono::seconds kLifetime{180};

  void Record(const std::string& mount_point);
  // Whether there is a recent one. It counts only once.
  bool Take(const std::string& mount_point);

 private:
  std::mutex mutex_;
  std::map<std::string, platform::TimePoint> times_;
};

// Notices volumes that go away: at once when the system says so, and else within two seconds. With
// TSSVC_VOLUME_WATCH=poll it does without the system's word. Any thread.
class VolumeWatcher {
 public:
  // `requested`: the volume was ejected. Runs at most once, on a thread of its own.
  using GoneCallback = std::function<void(bool requested)>;

  // The process's watcher; it starts at the first call and never ends.
  static VolumeWatcher& Instance();

  // Replaces an earlier callback for that mount point.
  void Track(const std::string& mount_point, GoneCallback on_gone);
  void Untrack(const std::string& mount_point);

 private:
  using Tracked = std::map<std::string, GoneCallback>;

  VolumeWatcher();
  void Turn();
  Tracked TakeGone();

  std::optional<platform::VolumeEvents> events_;  // None when it only polls.
  UnmountRequests requests_;
  std::mutex mutex_;
  Tracked tracked_;
};
