#include "ui/drives/mount_probes.h"

#include <unistd.h>

#include <QDateTime>
#include <QFileInfo>
#include <QTime>
#include <filesystem>
#include <map>

#include "platform/disk.h"
#include "platform/mounts.h"
#include "platform/process.h"
#include "platform/system.h"
#include "ui/log/ts_log.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

namespace fs = std::filesystem;

constexpr char kVolumes[] = "/Volumes/";
constexpr char kInstallReceipt[] = "/var/db/receipts/com.orvel.Tessara3.install.pkg.plist";

bool isObstacle(const std::string& path, bool unreadable_is_obstacle) {
  // First, and from the table: a look into a stuck volume would never return.
  if (platform::IsMounted(path)) return true;
  std::error_code error;
  const fs::file_type type = fs::symlink_status(path, error).type();
  if (type == fs::file_type::not_found || type == fs::file_type::none) return false;
  if (type != fs::file_type::directory) return true;
  const bool empty = fs::is_empty(path, error);
  // The mount takes what was saved there while the drive was off to the recovery folder.
  if (!error) return !empty && access(path.c_str(), W_OK) != 0;
  TsLog::w("app", "마운트 지점을 읽지 못했다 — 비었는지 알 수 없다", error.message());
  return unreadable_is_obstacle || (error.value() != EACCES && error.value() != EPERM);
}

template <class Result>
using Flights = std::map<QString, Completer<Result>>;

template <class Result>
Task<Result> fly(std::shared_ptr<Flights<Result>> flights, QString key, Task<Result> work) {
  const Completer<Result> outcome;
  co_await completeWith(outcome, std::move(work));
  flights->erase(key);
  co_return co_await outcome.wait();
}

// Who asks while the work for that key runs gets its result.
template <class Result>
std::function<Task<Result>(QString)> oneAtATime(std::function<Task<Result>(QString)> work) {
  return [work, flights = std::make_shared<Flights<Result>>()](QString key) {
    const auto [flight, is_new] = flights->try_emplace(key);
    const Completer<Result> outcome = flight->second;
    if (is_new) completeWith(outcome, fly(flights, key, work(key)));
    return outcome.wait();
  };
}

template <class Result>
std::function<Task<Result>(QString)> onWorker(Result (*probe)(const QString&)) {
  return oneAtATime<Result>(
      [probe](QString path) { return runOnWorker([=] { return probe(path); }); });
}

Task<QSet<QString>> scanOrNothing(VolumeScan scan) {
  try {
    co_return co_await scan();
  } catch (const std::exception& error) {
    TsLog::w("app", "/Volumes 훑기 실패 — 아무것도 주장하지 않는다", error);
  }
  co_return QSet<QString>();
}

Task<QSet<QString>> inTimeOrNothing(Clock& clock, Duration timeout, Task<QSet<QString>> scan) {
  try {
    co_return co_await withTimeout(clock, timeout, std::move(scan));
  } catch (const TimeoutException&) {
    const QTime time = QTime::fromMSecsSinceStartOfDay(static_cast<int>(timeout.count()));
    TsLog::w("app", "/Volumes 훑기가 " + time.toString("h:mm:ss.zzz") +
                        "000 안에 끝나지 않았다 — 멈춘 볼륨이 있다");
  }
  co_return QSet<QString>();
}

std::optional<std::chrono::system_clock::time_point> readInstallTime() {
  // A missing file's time is invalid, and earlier than any other.
  const QDateTime latest =
      std::max(QFileInfo(kInstallReceipt).lastModified(),
               QFileInfo(QString::fromStdString(platform::ExecutablePath())).metadataChangeTime());
  if (!latest.isValid()) return std::nullopt;
  return std::chrono::system_clock::time_point(Duration(latest.toMSecsSinceEpoch()));
}

}  // namespace

const char* nameOf(CleanupResult result) {
  constexpr const char* kNames[] = {"notNeeded", "cleaned", "occupied", "failed"};
  return kNames[static_cast<int>(result)];
}

MountPointStatus mountPointStatusOf(const QString& path) {
  if (!path.startsWith('/') || path == "/") return MountPointStatus::unknown;
  const std::string place = path.toStdString();
  return platform::IsMounted(place) && !platform::IsDead(place) ? MountPointStatus::mounted
                                                                : MountPointStatus::notMounted;
}

QSet<QString> mountedVolumeNames(const QSet<QString>& excludedFsTypes) {
  QSet<QString> names;
  for (const platform::MountEntry& volume : platform::MountTable()) {
    if (!volume.path.starts_with(kVolumes)) continue;
    const QString name = QString::fromStdString(volume.path.substr(sizeof kVolumes - 1));
    if (name.contains('/') || excludedFsTypes.contains(QString::fromStdString(volume.type)))
      continue;
    if (!platform::IsDead(volume.path)) names.insert(name);
  }
  // A stuck volume may have held this up for long, and others have been taken off meanwhile.
  for (const QString& name : QSet<QString>(names)) {
    if (!platform::IsMounted(kVolumes + name.toStdString())) names.remove(name);
  }
  return names;
}

std::optional<DriveUsage> diskSpaceOf(const QString& path) {
  const auto space = platform::GetDiskSpace(path.toStdString());
  if (!space || space->total == 0) return std::nullopt;
  const auto bounded = [](unsigned long long bytes) {
    return static_cast<qint64>(std::min<unsigned long long>(bytes, INT64_MAX));
  };
  return DriveUsage{bounded(space->available), bounded(space->total)};
}

bool needsMountPointCleanup(const QString& path, bool fskit, bool isWindows) {
  return !isWindows && !path.isEmpty() && isObstacle(path.toStdString(), !fskit);
}

CleanupResult cleanupMountPoint(const QString& path, bool isWindows) {
  if (!needsMountPointCleanup(path, false, isWindows)) return CleanupResult::notNeeded;
  const std::string place = path.toStdString();
  if (platform::IsMounted(place)) {
    const int error = platform::Unmount(place, false);
    if (error)
      TsLog::w("app", "마운트 지점 정리 명령을 실행하지 못했다", platform::ErrorText(error));
    if (platform::IsMounted(place)) return CleanupResult::failed;
  }
  // A plain user may not remove a folder of /Volumes; an empty one is no obstacle.
  if (rmdir(place.c_str()) == 0 || !isObstacle(place, true)) return CleanupResult::cleaned;
  return CleanupResult::occupied;
}

VolumeScan guardedVolumeScan(Clock& clock, VolumeScan scan, Duration timeout) {
  const auto shared = oneAtATime<QSet<QString>>([scan](QString) { return scanOrNothing(scan); });
  return [&clock, shared, timeout] { return inTimeOrNothing(clock, timeout, shared(QString())); };
}

DriveProbes DriveProbes::ofSystem(Clock& clock) {
  // The sibling product's volumes are never ours.
  const VolumeScan scan = [] { return runOnWorker([] { return mountedVolumeNames({"pvxfs"}); }); };
  return {
      .mountedVolumes = guardedVolumeScan(clock, scan, std::chrono::seconds(3)),
      .mountStatus = onWorker(mountPointStatusOf),
      .diskSpace = onWorker(diskSpaceOf),
      .needsCleanup =
          [](QString path, bool fskit) {
            return runOnWorker([=] { return needsMountPointCleanup(path, fskit); });
          },
      .cleanup = onWorker(+[](const QString& path) { return cleanupMountPoint(path); }),
      .fskitStatus =
          cachingFskitStatusSource([&clock] { return queryFskitStatus(clock, fskitStatusCall); }),
      .installTime = readInstallTime,
  };
}

}  // namespace ui
