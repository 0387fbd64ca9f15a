// The tests of one program share a home folder.
#pragma once

#include <filesystem>

#include "platform/system.h"
#include "ui/prefs/ui_prefs.h"

namespace test {

// As a member of a fixture, before the holders: each test starts without preferences.
struct FreshPrefs {
  FreshPrefs() { std::filesystem::remove(file()); }

  static std::string file() {
    return platform::UserHome() + "/Library/Preferences/" + ui::kPreferencesDomain + ".ini";
  }
};

}  // namespace test
