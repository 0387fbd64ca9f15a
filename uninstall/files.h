// The disk, as the removal uses it. None of these follows a link at the end of a path.
#pragma once

#include <string>
#include <system_error>
#include <vector>

namespace uninstall {

struct Listing {
  std::vector<std::string> names;  // Sorted.
  std::error_code error;           // Also for what is no folder.
};

bool pathExists(const std::string& path);
Listing readDirNames(const std::string& path);

// Whether a volume is mounted at `path` or below it. Its files are not the product's.
bool HoldsVolume(const std::string& path);

// Whether it is a folder of this user's, and no volume nor link.
bool IsOwnFolder(const std::string& path);

// A missing path is no error. Removes nothing of a folder that holds a volume.
std::error_code RemoveAll(const std::string& path);

}  // namespace uninstall
