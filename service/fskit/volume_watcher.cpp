#include "service/fskit/volume_watcher.h"

#include <cstdlib>
#include <thread>

#include "common/guarded.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/mounts.h"
#include "platform/unicode.h"

namespace {

constexpr std::chrono::seconds kTurn{2};

std::string RequestKey(const std::string& mount_point) {
  return unicodeNFC(remove_tail_slashes(mount_point));
}

std::optional<platform::VolumeEvents> OpenVolumeEvents() {
  if (std::string_view(OrEmpty(std::getenv("TSSVC_VOLUME_WATCH"))) == "poll") {
    TS_LOG(MESSAGE, kLogService, "VolumeWatcher: poll mode (TSSVC_VOLUME_WATCH=poll)");
    return std::nullopt;
  }
  auto events = platform::VolumeEvents::Open();
  if (events) {
    TS_LOG(MESSAGE, kLogService, "VolumeWatcher: DiskArbitration + 2s poll safety net");
  } else {
    TS_LOG(WARNING, kLogService, "DiskArbitration session unavailable -- poll-only");
  }
  return events;
}

}  // namespace

void UnmountRequests::Record(const std::string& mount_point) {
  const auto now = platform::Now();
  const std::lock_guard lock(mutex_);
  std::erase_if(times_, [now](const auto& entry) { return now - entry.second > kLifetime; });
  times_[RequestKey(mount_point)] = now;
}

bool UnmountRequests::Take(const std::string& mount_point) {
  const std::lock_guard lock(mutex_);
  const auto request = times_.extract(RequestKey(mount_point));
  return request && platform::Now() - request.mapped() <= kLifetime;
}

VolumeWatcher& VolumeWatcher::Instance() {
  static auto* const instance = new VolumeWatcher;
  return *instance;
}

VolumeWatcher::VolumeWatcher() : events_(OpenVolumeEvents()) {
  std::thread([this] {
    for (;;) RunGuarded(kLogService, "VolumeWatcher", [this] { Turn(); });
  }).detach();
}

void VolumeWatcher::Track(const std::string& mount_point, GoneCallback on_gone) {
  requests_.Take(mount_point);  // It was meant for an earlier volume, or it has failed.
  const std::lock_guard lock(mutex_);
  tracked_[mount_point] = std::move(on_gone);
}

void VolumeWatcher::Untrack(const std::string& mount_point) {
  const std::lock_guard lock(mutex_);
  tracked_.erase(mount_point);
}

void VolumeWatcher::Turn() {
  events_ ? events_->Wait(kTurn) : std::this_thread::sleep_for(kTurn);
  // In this order: a request precedes its unmount, so it is here for every volume that has gone.
  Tracked gone = TakeGone();
  while (const auto path = events_ ? events_->NextUnmountRequest() : std::nullopt) {
    TS_LOG(MESSAGE, kLogService, "VolumeWatcher: DiskArbitration unmount request -- %s",
           path->c_str());
    requests_.Record(*path);
  }
  for (auto& [mount_point, on_gone] : gone) {
    RunDetached(kLogService, "HandleVolumeGone",
                std::bind_front(std::move(on_gone), requests_.Take(mount_point)));
  }
}

VolumeWatcher::Tracked VolumeWatcher::TakeGone() {
  Tracked gone;
  const std::lock_guard lock(mutex_);
  for (auto next = tracked_.begin(); next != tracked_.end();) {
    const auto entry = next++;
    if (!platform::IsMounted(entry->first)) gone.insert(tracked_.extract(entry));
  }
  return gone;
}
