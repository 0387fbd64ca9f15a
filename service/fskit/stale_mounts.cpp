#include "service/fskit/stale_mounts.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "service/drives/mount_point_client.h"
#include "service/fskit/drive_config.h"

namespace {

// The paths that the volume's source may stand for: a "%" in it may also be the path's own.
std::vector<std::string> SourcePaths(const platform::MountEntry& volume) {
  if (volume.type != kFSKitVolumeType) return {};
  return {remove_duplicated_slashes(DecodeMountSource(volume.source)),
          remove_duplicated_slashes(volume.source)};
}

// False when the folder is there but can't be read.
bool RemoveConfigFiles(const std::string& folder) {
  std::error_code error;
  for (const std::filesystem::path& file : std::filesystem::directory_iterator(folder, error)) {
    if (file.extension() != ".json" || unlink(file.c_str()) != 0) continue;
    TS_LOG(MESSAGE, kLogService, "FSKit session: removed stale drive config %s",
           file.filename().c_str());
  }
  if (!error || error == std::errc::no_such_file_or_directory) return true;
  TS_LOG(ERROR, kLogService,
         "FSKit session: cannot open %s (errno %d) -- stale volumes of this product will not be "
         "cleaned",
         folder.c_str(), error.value());
  return false;
}

void RemoveVolume(const std::string& mount_point) {
  TS_LOG(MESSAGE, kLogService, "FSKit session: unmounting %s volume left by a previous ts3svc: %s",
         kFSKitVolumeType, mount_point.c_str());
  int error = platform::Unmount(mount_point, /*force=*/false);
  if (error != 0) error = platform::Unmount(mount_point, /*force=*/true);
  if (error != 0 && error != EINVAL) {  // Which says that it has just gone by itself.
    TS_LOG(ERROR, kLogService,
           "FSKit session: could not unmount stale %s volume %s, errno %d -- leaving it",
           kFSKitVolumeType, mount_point.c_str(), error);
  } else if (const auto name = MountPointBasename(mount_point)) {
    MountPoint_Remove(*name);
  }
}

}  // namespace

std::optional<std::string> MountPointBasename(const std::string& mount_point) {
  constexpr std::string_view kVolumes = "/Volumes/";
  if (!mount_point.starts_with(kVolumes)) return std::nullopt;
  std::string name = mount_point.substr(kVolumes.size());
  name.erase(name.find_last_not_of('/') + 1);
  return IsPlainName(name) ? std::optional(name) : std::nullopt;
}

std::string DecodeMountSource(std::string_view source) {
  constexpr std::string_view kScheme = "file://";
  return URLDecode(source.substr(source.starts_with(kScheme) ? kScheme.size() : 0));
}

bool IsMountedFrom(const platform::MountEntry& volume, const std::string& config_path) {
  return std::ranges::count(SourcePaths(volume), remove_duplicated_slashes(config_path)) > 0;
}

std::vector<std::string> StaleFSKitMountsToUnmount(const std::vector<platform::MountEntry>& table,
                                                   const std::string& config_folder) {
  const std::string prefix = remove_duplicated_slashes(config_folder + "/");
  const auto is_ours = [&](const std::string& source) { return source.starts_with(prefix); };
  std::vector<std::string> mount_points;
  for (const platform::MountEntry& volume : table) {
    if (!config_folder.empty() && std::ranges::any_of(SourcePaths(volume), is_ours)) {
      mount_points.push_back(volume.path);
    }
  }
  return mount_points;
}

void CleanupStaleFSKitMounts() {
  const std::string folder = DriveConfigDir();
  if (!RemoveConfigFiles(folder)) return;
  for (const std::string& mount_point : StaleFSKitMountsToUnmount(platform::MountTable(), folder)) {
    RemoveVolume(mount_point);
  }
}
