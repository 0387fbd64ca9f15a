// What the file system itself says about mounts, beside what the agent reports.
#pragma once

#include <QSet>
#include <QString>
#include <functional>
#include <optional>

#include "ui/drives/drive.h"
#include "ui/drives/fskit_status.h"

namespace ui {

enum class MountPointStatus { mounted, notMounted, unknown };
enum class CleanupResult { notNeeded, cleaned, occupied, failed };

const char* nameOf(CleanupResult result);

// ---- These block, some as long as a drive's process is stuck. ----

// A volume whose process has ended is not mounted.
MountPointStatus mountPointStatusOf(const QString& path);
// The names of the living volumes in /Volumes.
QSet<QString> mountedVolumeNames(const QSet<QString>& excludedFsTypes);
std::optional<DriveUsage> diskSpaceOf(const QString& path);

// Whether a volume, dead or alive, a file, or a full folder of somebody else is at `path`.
bool needsMountPointCleanup(const QString& path, bool fskit = false, bool isWindows = false);
// Takes off a volume that nobody uses, and an empty folder. Never deletes a file.
CleanupResult cleanupMountPoint(const QString& path, bool isWindows = false);

// ---- For the event loop. ----

using VolumeScan = std::function<Task<QSet<QString>>()>;

// Callers share the scan in flight. One that fails or takes longer than `timeout` gives no names.
VolumeScan guardedVolumeScan(Clock& clock, VolumeScan scan, Duration timeout);

// What the drives ask of the system. A test replaces single ones.
struct DriveProbes {
  // All run on workers, at most one for each question and path: a stuck drive costs a few threads,
  // however often it is asked about.
  static DriveProbes ofSystem(Clock& clock);

  VolumeScan mountedVolumes;
  std::function<Task<MountPointStatus>(QString path)> mountStatus;
  std::function<Task<std::optional<DriveUsage>>(QString path)> diskSpace;
  std::function<Task<bool>(QString path, bool fskit)> needsCleanup;
  std::function<Task<CleanupResult>(QString path)> cleanup;
  FskitStatusSource fskitStatus;
  // When the application was last installed or replaced.
  std::function<std::optional<std::chrono::system_clock::time_point>()> installTime;
};

}  // namespace ui
