// What this process has just done on the server, so that the connector's notices of it are not
// taken for somebody else's changes. Thread-safe; the locks are leaves. Empty ids are never noted.
#pragma once

#include <string>
#include <unordered_map>

#include "platform/clock.h"

// While it lives, the item is being given this name.
class SelfRenameInFlight {
 public:
  SelfRenameInFlight(const std::string& mount_point, const std::string& id,
                     const std::string& name);
  SelfRenameInFlight(const SelfRenameInFlight&) = delete;
  SelfRenameInFlight& operator=(const SelfRenameInFlight&) = delete;
  ~SelfRenameInFlight();

 private:
  const std::string key_;
};

bool IsSelfRenameEcho(const std::string& mount_point, const std::string& id,
                      const std::string& name);

// The item was put out of the way for a rename onto its name. That is remembered for two minutes,
// and for the last 256 items.
void NoteSelfReplacedId(const std::string& mount_point, const std::string& id);
bool IsSelfReplacedId(const std::string& mount_point, const std::string& id);
void ForgetSelfReplacedId(const std::string& mount_point, const std::string& id);

// A notice can have been under way while this drive changed what it tells of. So for a while after
// such a change, a notice that contradicts it is only a reason to ask the server.
bool IsRecentOwnChange(platform::TimePoint time);

// The names that this drive has just taken out of one folder. Not thread-safe.
class VacatedNames {
 public:
  void Note(const std::string& key);
  bool Contains(const std::string& key) const;

 private:
  std::unordered_map<std::string, platform::TimePoint> times_;
  platform::TimePoint swept_;
};
