#pragma once

#include "agent/settings/settings_group.h"

namespace agent {

// The user's settings. Two of them live where others read them: the log level in log.ini, and the
// cache's warning limit in tsfs.ini. Any thread.
class Settings {
 public:
  Settings();

  JsonObject Get() const;
  // Stores and applies the members that `changes` has. Gives an agent_code.
  int Set(const JsonObject& changes);

 private:
  SettingsGroup group_;
};

}  // namespace agent
