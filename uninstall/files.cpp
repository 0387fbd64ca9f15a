#include "uninstall/files.h"

#include <algorithm>
#include <filesystem>

#include "common/path.h"
#include "platform/mounts.h"
#include "platform/own_folder.h"

namespace uninstall {

namespace fs = std::filesystem;

bool pathExists(const std::string& path) {
  std::error_code error;
  return fs::exists(fs::symlink_status(path, error));
}

Listing readDirNames(const std::string& path) {
  Listing listing;
  if (fs::is_symlink(path, listing.error)) {
    return {.error = std::make_error_code(std::errc::not_a_directory)};
  }
  for (fs::directory_iterator entry(path, listing.error); !listing.error && entry != end(entry);
       entry.increment(listing.error)) {
    listing.names.push_back(entry->path().filename());
  }
  std::ranges::sort(listing.names);
  return listing;
}

bool HoldsVolume(const std::string& path) {
  std::error_code error;
  const fs::path folder = fs::canonical(ParentPath(path), error);
  const std::string real = error ? path : JoinPath(folder.string(), get_file_name(path));
  return std::ranges::any_of(platform::MountTable(), [&](const platform::MountEntry& volume) {
    return PathBelow(real, volume.path).has_value();
  });
}

bool IsOwnFolder(const std::string& path) {
  return !HoldsVolume(path) && platform::OpenOwnFolder(path);  // A volume may not answer.
}

std::error_code RemoveAll(const std::string& path) {
  if (HoldsVolume(path)) return std::make_error_code(std::errc::device_or_resource_busy);
  std::error_code error;
  fs::remove_all(path, error);
  return error;
}

}  // namespace uninstall
