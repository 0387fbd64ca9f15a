// What this process has just done on the server, so that the connector's notices of it are not
// taken for somebody else's changes. Thread-safe; the locks are leaves. Empty ids are never noted.
#pragma once

#include <string>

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

// The name under which a replaced file waits on the server until its successor is in place.
std::string MakeAsideName(const std::string& name);
bool IsAsideName(const std::string& name);
