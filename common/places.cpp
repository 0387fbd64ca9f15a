#include "common/places.h"

#include <unistd.h>

#include <cstdlib>

#include "common/path.h"
#include "common/text.h"
#include "platform/process.h"
#include "platform/profile.h"
#include "platform/system.h"

std::string GetHomePath() {
  const std::string home = platform::UserHome();
  return home.empty() ? OrEmpty(getenv("HOME")) : home;
}

std::string GetUserName() { return platform::UserName(); }

std::string GetAppDataPath(const std::string&) {
  const std::string home = GetHomePath();
  return home.empty() ? "" : home + "/Library/Application Support";
}

std::string GetResourcePath() {
  constexpr std::string_view kContents = ".app/Contents/";
  const std::string module = platform::ModulePath();
  if (const size_t at = module.rfind(kContents); at != module.npos) {
    return module.substr(0, at + kContents.size()) + "Resources/";
  }
  // A tool in a folder beside the bundle, as the tests and benchmarks are.
  return ParentPath(ParentPath(module)) + "/Tessara3.app/Contents/Resources/";
}

std::string GetSDKName() {
  return ReadProfileValue("SDK", "NAME", GetResourcePath() + "ts3api.ini").value_or("");
}

std::string GetSettingsPath(const std::string& file) {
  const std::string product = GetSDKName(), folder = GetAppDataPath(product);
  return product.empty() || folder.empty() ? "" : folder + "/" + product + "/" + file;
}

std::string GetTsfsIniPath() {
  if (const char* chosen = getenv("TS_TSFS_INI"); chosen && *chosen) return chosen;
  const std::string own = GetSettingsPath("tsfs.ini");
  return access(own.c_str(), R_OK) == 0 ? own : GetResourcePath() + "tsfs.ini";
}

std::string GetLogPath() { return GetHomePath() + "/Library/Logs/" + GetSDKName() + "/ts3log"; }

std::string GetDefaultCachePath() { return GetHomePath() + "/." + GetSDKName() + "/_cache_"; }
