#include "common/places.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "common/path.h"
#include "common/text.h"
#include "platform/mounts.h"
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

std::string GetKnownHostsPath() {
  return GetAppDataPath() + "/" + GetSDKName() + "/known_hosts";  // Also without a product name.
}

std::string GetUploadNotesPath(const std::string& drive_id) {
  const std::string folder = GetSettingsPath("unfinished uploads");
  return folder.empty() ? folder : JoinPath(folder, CleanLocalName(drive_id));
}

std::string GetTsfsIniPath() {
  if (const char* chosen = getenv("TS_TSFS_INI"); chosen && *chosen) return chosen;
  const std::string own = GetSettingsPath("tsfs.ini");
  return access(own.c_str(), R_OK) == 0 ? own : GetResourcePath() + "tsfs.ini";
}

std::string GetLogPath() { return GetHomePath() + "/Library/Logs/" + GetSDKName() + "/ts3log"; }

std::string GetSocketPath(const std::string& name) {
  const std::string usual = "/tmp/" + name;
  struct stat status;
  const bool taken = lstat(usual.c_str(), &status) == 0 && status.st_uid != geteuid();
  return taken ? GetSettingsPath(name) : usual;
}

std::string GetDefaultCachePath() { return GetHomePath() + "/." + GetSDKName() + "/_cache_"; }

bool LiesOnADrive(const std::string& folder) {
  constexpr std::string_view kVolumes = "/Volumes";
  const std::vector<platform::MountEntry> volumes = platform::MountTable();
  const auto is_on_drive = [&](const std::string& path) {
    const platform::MountEntry* disk = nullptr;  // The innermost volume that holds it.
    for (const platform::MountEntry& volume : volumes) {
      if (PathBelow(volume.path, path) && (!disk || volume.path.size() >= disk->path.size())) {
        disk = &volume;
      }
    }
    if (disk && (disk->type == "tessara" || disk->type == "tsfs")) return true;
    // Beside other disks, that folder holds only the mount points of drives.
    return PathBelow(kVolumes, path) &&
           (!disk || PathBelow(kVolumes, disk->path).value_or("").empty());
  };
  std::error_code error;
  return is_on_drive(folder) ||
         is_on_drive(std::filesystem::weakly_canonical(folder, error).native());
}
