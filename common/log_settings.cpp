#include "common/log_settings.h"

#include <utility>

#include "common/files.h"
#include "common/log.h"
#include "common/places.h"
#include "common/text.h"
#include "platform/log_level_name.h"
#include "platform/profile.h"

namespace {

constexpr char kSection[] = "LOG";
constexpr mode_t kLogIniMode = 0644;
constexpr int kLogFilesKept = 6;
constexpr int kLoggerNameAttempts = 100;

}  // namespace

LOGLEVEL StringToLogLevel(std::string_view name) {
  for (const LOGLEVEL level : {LOGLEVEL::DEBUG, LOGLEVEL::MESSAGE, LOGLEVEL::WARNING,
                               LOGLEVEL::CRITICAL, LOGLEVEL::VERBOSE}) {
    if (name == LogLevelName(level)) return level;
  }
  return LOGLEVEL::ERROR;
}

LOGLEVEL GetLogLevel() {
  const std::string name = ReadProfileValue(kSection, "LEVEL", GetLogIniPath()).value_or("ERROR");
  if (name.empty()) TS_LOG(ERROR, kLogService, "Failed to get log level");
  return StringToLogLevel(name);
}

std::string GetLogIniPath() { return GetSettingsPath("log.ini"); }

std::string ReadLogIniVersion(const std::string& path) {
  return ReadProfileValue(kSection, "VERSION", path).value_or("");
}

bool WriteLogIni(const std::string& path, const std::string& level, const std::string& version) {
  if ((level + version).find_first_of("\r\n") != std::string::npos) return false;
  const std::string text =
      string_format("[LOG]\r\nLEVEL=%s\r\nVERSION=%s\r\n", level.c_str(), version.c_str());
  return ReplaceFile(path, text, kLogIniMode);
}

bool WriteLogIniPreservingVersion(const std::string& path, const std::string& level,
                                  const std::string& fallback_version) {
  const std::string recorded = ReadLogIniVersion(path);
  return WriteLogIni(path, level, recorded.empty() ? fallback_version : recorded);
}

bool EnforceInstallLogLevelPolicy(const std::string& path, const std::string& installed_version) {
  return ReadLogIniVersion(path) != installed_version &&
         WriteLogIni(path, "MESSAGE", installed_version);
}

std::optional<std::string> OpenProcessLog(const std::string& name) {
  const LOGLEVEL level = GetLogLevel();
  SetLogFileCountLimit(kLogFilesKept);
  if (InitLogger(GetLogPath().c_str()) != 0) return std::nullopt;
  for (int attempt = 0; attempt < kLoggerNameAttempts; ++attempt) {
    const std::string candidate = attempt == 0 ? name : name + std::to_string(attempt);
    ILog* log = nullptr;
    if (GetLogger(kFileLogger, candidate.c_str(), level, &log) == 0 && BindModuleLogger(log)) {
      return candidate;
    }
  }
  return std::nullopt;
}
