// The mounted volumes. Only IsDead talks to a volume, so nothing else can hang on a stuck one.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace platform {

struct MountEntry {
  std::string path;
  std::string source;
  std::string type;  // For a FUSE volume its subtype: "tessara", "tsfs".
  bool is_fuse = false;
  int device_minor = 0;
  uid_t fuse_owner = 0;  // The user who mounted a FUSE volume.
};

std::vector<MountEntry> MountTable();

// The topmost volume at `path`. Links in the folders above it are followed.
std::optional<MountEntry> FindMount(const std::string& path);
inline bool IsMounted(const std::string& path) { return FindMount(path).has_value(); }

// Whether `path` is a FUSE volume whose process has ended. Blocks while a living one is stuck.
bool IsDead(const std::string& path);

// 0 or an errno. With `force`, open files don't hold it up and waiting requests fail at once.
[[nodiscard]] int Unmount(const std::string& path, bool force);

// Fails every waiting and future request of the FUSE volume; it stays in the table. 0 or an errno.
[[nodiscard]] int AbortFuseConnection(const MountEntry& volume);

}  // namespace platform
