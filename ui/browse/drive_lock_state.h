// The locks of one drive, and how the lock service's paths meet the browser's and the disk's.
#pragma once

#include <QHash>
#include <QMap>
#include <QSet>
#include <optional>

#include "ui/browse/file_entry.h"
#include "ui/browse/file_lock.h"

namespace ui {

// With "/" for "\", one in front and none at the end; composed, as the mount service keys its
// locks.
QString normalizeLockServerPath(const QString& path);
// `remotePath` is the folder on the storage at which the drive begins. Nothing for a lock outside
// it.
std::optional<QString> lockEntryPathOf(const QString& remotePath, const QString& serverPath);
QString lockServerPathOf(const QString& entryPath, const QString& remotePath);
// Nothing without a mount path.
std::optional<QString> lockLocalPathOf(const QString& entryPath, const QString& mountPath);

enum class BrowseLockBadge { mine, other, folder };

struct BrowseRowLock {
  BrowseLockBadge badge;
  QString user;
  QString device;
};

struct DriveLockState {
  // Replaces the locks; `remotePath` has to be set first.
  void setFiles(const std::vector<LockedFile>& files);
  std::vector<LockedFile> files() const { return {byServerPath.begin(), byServerPath.end()}; }

  int lockedCount() const { return byServerPath.size(); }
  int mineCount() const;
  // Taken by this account on this device.
  bool isMine(const LockedFile& file) const;
  std::optional<LockedFile> lockOf(const QString& entryPath) const;
  bool folderHasLocked(const QString& path) const;
  // Any lock does, one's own too.
  bool blocksEdit(const FileEntry& entry) const;
  std::optional<BrowseRowLock> rowLockFor(const FileEntry& entry) const;
  std::optional<QString> serverPathOf(const QString& entryPath) const;

  QString driveGuid;
  QString mountPath;
  QString channel;  // Of the open lock session.
  int driveId = 0;
  // Nothing when it could not be read: a lock then counts for every path that it ends in.
  std::optional<QString> remotePath = QString();
  QString myDeviceGuid;
  QMap<QString, LockedFile> byServerPath;  // By the normalised path.
  QHash<QString, LockedFile> byEntryPath;
  QSet<QString> lockedFolders;
  bool lockable = false;
  bool sessionReady = false;
  bool isLoading = false;
  std::exception_ptr error;
};

}  // namespace ui
