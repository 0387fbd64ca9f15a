#include "service/settings.h"

#include <syslog.h>

#include <thread>

#include "common/files.h"
#include "common/log.h"
#include "common/log_settings.h"
#include "common/path.h"
#include "common/places.h"
#include "platform/profile.h"
#include "platform/system.h"

namespace {

constexpr char kEventSource[] = "Tessara3_Service";
constexpr int kPortWriteAttempts = 5;
constexpr std::chrono::milliseconds kPauseBetweenPortWrites{200};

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

}  // namespace

std::string GetINIFilePath() { return SettingsFile("ts3svc.ini"); }

std::string ReadServiceSetting(const char* section, const char* key, const char* fallback) {
  return ReadProfileValue(section, key, GetINIFilePath()).value_or(fallback);
}

void WritePort(int port) {
  const std::string path = GetINIFilePath();
  if (path.empty()) {
    TS_LOG(ERROR, kLogService, "Failed to get INI file path");
    return;
  }
  TS_LOG(MESSAGE, kLogService, "INI: Update INI file %s", path.c_str());
  TS_LOG(MESSAGE, kLogService, "INI: Update port number %d", port);
  for (int attempt = 1; attempt <= kPortWriteAttempts; ++attempt) {
    if (attempt > 1) std::this_thread::sleep_for(kPauseBetweenPortWrites);
    if (CreateDirectoryRecursively(ParentPath(path)) &&
        WritePrivateProfileString("NET", "PORT", std::to_string(port), path)) {
      if (attempt > 1) {
        TS_LOG(ERROR, kLogService, "INI: Updated port number %d on attempt %d", port, attempt);
      }
      return;
    }
    TS_LOG(ERROR, kLogService, "INI: Failed to update port number %d, errno = %d", port, errno);
  }
  TS_LOG(ERROR, kLogService, "INI: Gave up updating port number %d after %d attempts", port,
         kPortWriteAttempts);
}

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
