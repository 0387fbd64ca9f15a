#include "agent/settings/settings.h"

#include <unistd.h>

#include <filesystem>

#include "agent/base/log.h"
#include "agent/base/mount_service.h"
#include "common/aerror.h"
#include "common/control/agent_codes.h"
#include "common/files.h"
#include "common/json_of.h"
#include "common/log_settings.h"
#include "common/places.h"
#include "platform/disk.h"
#include "platform/log_level_name.h"
#include "platform/profile.h"

namespace agent {
namespace {

constexpr char kLowDiskKey[] = "notify_cache_path_size";
constexpr int kDefaultLowDiskGib = 10;

JsonObject Defaults() {
  return JsonOf({{"auto_update", true},
                 {"open_explorer", false},
                 {"beta_update", false},
                 {"drive_unlock", false},
                 {"fb_file_open_msg", false},
                 {"show_upload_progress", false},
                 {"cache_path", GetDefaultCachePath()},
                 {"cache_size", 4},
                 {"language", ""},
                 {"skip_version", ""},
                 {"sort_by", ""}});
}

// Whether a mount could make its folder there: as the user, not on a drive, and on a disk with hard
// links.
int CheckCacheFolder(const std::string& folder) {
  if (folder.empty()) return agent_code::kSuccess;  // The default.
  if (LiesOnADrive(folder)) return agent_code::kBadRequest;
  std::filesystem::path nearest = folder;
  while (access(nearest.c_str(), F_OK) != 0 && errno == ENOENT && nearest.has_relative_path())
    nearest = nearest.parent_path();
  if (access(nearest.c_str(), W_OK | X_OK) != 0) return AERROR::ACCESS_DENIED;
  return platform::HasHardLinks(nearest) ? agent_code::kSuccess : agent_code::kBadRequest;
}

bool StoreLowDiskLimit(const std::string& gib) {
  std::string path = GetTsfsIniPath();
  if (path.starts_with(GetResourcePath())) {
    // The user's file takes the shipped one's place, so it starts as a copy.
    const auto shipped = ReadWholeFile(path);
    if (!shipped && errno != ENOENT) return false;
    path = GetSettingsPath("tsfs.ini");
    if (access(path.c_str(), F_OK) != 0 && !ReplaceFile(path, shipped.value_or(""), 0600)) {
      return false;
    }
  }
  return WritePrivateProfileString("CACHE", kLowDiskKey, gib, path);
}

bool StoreLogLevel(const std::string& level) {
  if (!WriteLogIniPreservingVersion(GetLogIniPath(), level, kProductVersion)) return false;
  if (ILog* log = ModuleLogger()) log->SetLevel(StringToLogLevel(level));
  // A service that is not there reads the file when it starts.
  mount_service::Send(JsonOf({{"cmd", "set_loglevel"}, {"data", JsonOf({{"level", level}})}}),
                      mount_service::kShortLimitMs);
  return true;
}

}  // namespace

Settings::Settings() : group_("settings", Defaults()) {
  // The interface tells its free space, also before the first mount. One that the user has chosen
  // is not made: it may lie on a disk that is away.
  if (!CreateDirectoryRecursively(GetDefaultCachePath(), 0700)) {
    TS_LOG(WARNING, kLogAgent, "The cache folder cannot be made, errno = %d", errno);
  }
}

JsonObject Settings::Get() const {
  JsonObject settings = group_.Get();
  settings.Insert(kLowDiskKey,
                  GetPrivateProfileInt("CACHE", kLowDiskKey, kDefaultLowDiskGib, GetTsfsIniPath()));
  settings.Insert("loglevel", LogLevelName(GetLogLevel()));
  settings.Insert("log_path", GetLogPath());
  return settings;
}

int Settings::Set(const JsonObject& changes) {
  JsonObject before = Get();
  before.Remove("log_path");
  if (!HasKindsOf(changes, before)) return agent_code::kBadRequest;
  const std::string level = changes.TextAt("loglevel", before.TextAt("loglevel"));
  if (level != LogLevelName(StringToLogLevel(level))) return agent_code::kBadRequest;
  const std::string cache = changes.TextAt("cache_path", before.TextAt("cache_path"));
  if (cache != before.TextAt("cache_path")) {
    if (const int refusal = CheckCacheFolder(cache)) return refusal;
  }
  const std::string low_disk = changes.TextAt(kLowDiskKey, before.TextAt(kLowDiskKey));

  const bool stored = group_.Set(changes) &&
                      (low_disk == before.TextAt(kLowDiskKey) || StoreLowDiskLimit(low_disk)) &&
                      (level == before.TextAt("loglevel") || StoreLogLevel(level));
  return stored ? agent_code::kSuccess : agent_code::kFailed;
}

}  // namespace agent
