// All that the service learns of a failed FSKit mount is what the mount tool printed. These turn
// that into a result and into words for the user.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/process.h"

struct MountFailure {
  int code = 0;         // A `ret_code`; 0 for success.
  std::string message;  // For the user.
  std::string reason;   // A word for the client, or empty.
};

// `stale_record`: the system still records a mount at the mount point, though none is there.
MountFailure ClassifyMountFailure(const platform::ToolResult& run, bool stale_record);

// Whether the system's record of live mounts, a property list, names that mount point for this
// boot.
bool LiveFSSettingsHasMountRecord(std::string_view settings, const std::string& mount_path,
                                  std::string_view boot_id);

// ---- Trying again ----

inline constexpr int kMountAttempts = 3;
inline constexpr std::chrono::milliseconds kPauseBetweenMountAttempts{3000};

// Only an extension that could not be started, as happens right after an update, is worth it.
bool ShouldRetryFSKitMount(const platform::ToolResult& run);

struct MountOutcome {
  platform::ToolResult last_run;
  int attempts = 0;
};

// `may_retry` is asked before each pause, with the number of the attempt that would follow.
MountOutcome RunFSKitMountWithRetry(const std::function<platform::ToolResult()>& run,
                                    const std::function<bool(int attempt)>& may_retry,
                                    const std::function<void(std::chrono::milliseconds)>& sleep);

// ---- A mount point that can't be made ----

struct MountPointObservation {
  bool exists = false;
  bool is_folder = false;
  bool is_link = false;
  uid_t owner = 0;
  std::string owner_name;     // Empty when it can't be looked up.
  std::optional<bool> empty;  // Unknown for what is no folder, or can't be opened.
};

// Follows no link.
MountPointObservation ObserveMountPoint(const std::string& path);

// `error` is the helper's errno, `uid` the user who wants to mount.
MountFailure DescribeMountPointCreateFailure(int error, const std::string& path, uid_t uid,
                                             const MountPointObservation& found);
