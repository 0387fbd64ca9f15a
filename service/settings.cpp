#include "service/settings.h"

#include <syslog.h>

#include "common/files.h"
#include "common/log.h"
#include "common/log_settings.h"
#include "common/path.h"
#include "common/places.h"
#include "common/servers.h"
#include "platform/profile.h"
#include "platform/system.h"

namespace {

constexpr char kEventSource[] = "Tessara3_Service";

std::string SettingsFile(const char* name) {
  std::string path = GetSettingsPath(name);
  if (path.empty()) WriteEvent(kEventSource, LOG_ERR, "Failed to get sdk name.");
  return path;
}

void RememberLogLevel(const std::string& level_name) {
  const std::string path = SettingsFile("log.ini");
  if (path.empty()) return;
  if (const std::string folder = ParentPath(path); !CreateDirectoryRecursively(folder)) {
    TS_LOG(ERROR, kLogService, "Failed to create path of log setting value path %s",
           folder.c_str());
  } else if (!WriteLogIniPreservingVersion(path, level_name, kProductVersion)) {
    TS_LOG(ERROR, kLogService, "Failed to set log level to %s", level_name.c_str());
  }
}

std::string UrlOr(const char* section, std::string (*usual)()) {
  const std::string url = ReadServiceSetting(section, "URL");
  return url.empty() ? usual() : url;
}

}  // namespace

std::string GetINIFilePath() { return SettingsFile("ts3svc.ini"); }

std::string ReadServiceSetting(const char* section, const char* key, const char* fallback) {
  return ReadProfileValue(section, key, GetINIFilePath()).value_or(fallback);
}

std::string GetApiServer() { return UrlOr("API", GetServerUrl); }
std::string GetSignInBroker() { return UrlOr("AUTH", GetServerUrl); }
std::string GetLockPushServer() { return UrlOr("PUSH", GetPushUrl); }

void InitLog() {
  if (!OpenProcessLog("_ts3svc_")) {
    WriteEvent(kEventSource, LOG_ERR, "Failed to initialize logger");
    return;
  }
  TS_LOG(ERROR, kLogService, "[-----------------------------]");
  TS_LOG(ERROR, kLogService, "[ Tessara3 SDK - %-10s ]", kProductVersion);
  TS_LOG(ERROR, kLogService, "[-----------------------------]");
}

bool SetLogLevel(const std::string& level_name) {
  if (level_name.find_first_of("\r\n") != std::string::npos) return false;
  RememberLogLevel(level_name);
  if (ILog* log = ModuleLogger()) log->SetLevel(StringToLogLevel(level_name));
  return true;
}
