#include "ui/browse/drive_lock_state.h"

#include "platform/unicode.h"

namespace ui {
namespace {

QString withoutTrailingSlashes(QString path) {
  while (path.size() > 1 && path.endsWith('/')) path.chop(1);
  return path;
}

QString trimLeadingSlash(const QString& path) {
  QString rest = path.trimmed();
  while (rest.startsWith('/')) rest.remove(0, 1);
  return rest;
}

QString normalizeLockRemotePath(const QString& path) {
  const QString normal = normalizeLockServerPath(path);
  return normal == "/" ? QString() : normal;
}

// A browser path, spelled as a lock's would be.
QString keyOf(const QString& entry_path) {
  return trimLeadingSlash(normalizeLockServerPath(entry_path));
}

QStringList entryPathsFor(const QString& server_path, const std::optional<QString>& remote_path) {
  QStringList paths;
  if (remote_path) {
    paths.append(lockEntryPathOf(*remote_path, server_path).value_or(""));
  } else {
    for (int at = 0; at >= 0; at = server_path.indexOf('/', at + 1))
      paths += server_path.mid(at + 1);
  }
  paths.removeAll("");
  return paths;
}

}  // namespace

QString normalizeLockServerPath(const QString& path) {
  const QString text =
      QString::fromStdString(unicodeNFC(path.trimmed().toStdString())).replace('\\', '/');
  return withoutTrailingSlashes(text.isEmpty() || text.startsWith('/') ? text : '/' + text);
}

std::optional<QString> lockEntryPathOf(const QString& remotePath, const QString& serverPath) {
  const QString root = normalizeLockRemotePath(remotePath),
                path = normalizeLockServerPath(serverPath);
  if (path.isEmpty()) return std::nullopt;
  if (root.isEmpty()) return trimLeadingSlash(path);
  if (!browseIsWithin(path, root)) return std::nullopt;
  return path.mid(root.size() + 1);
}

QString lockServerPathOf(const QString& entryPath, const QString& remotePath) {
  const QString root = normalizeLockRemotePath(remotePath), rest = trimLeadingSlash(entryPath);
  return rest.isEmpty() && !root.isEmpty() ? root : root + '/' + rest;
}

std::optional<QString> lockLocalPathOf(const QString& entryPath, const QString& mountPath) {
  const QString mount = withoutTrailingSlashes(mountPath.trimmed());
  if (mount.isEmpty()) return std::nullopt;
  return joinBrowsePath(mount, trimLeadingSlash(entryPath));
}

void DriveLockState::setFiles(const std::vector<LockedFile>& files) {
  byServerPath.clear();
  byEntryPath.clear();
  lockedFolders.clear();
  for (const LockedFile& file : files) {
    const QString key = normalizeLockServerPath(file.serverPath);
    if (key.isEmpty()) continue;
    byServerPath[key] = file;
    for (QString path : entryPathsFor(key, remotePath)) {
      if (!byEntryPath.contains(path)) byEntryPath[path] = file;
      while (!(path = browseParentOf(path)).isEmpty()) lockedFolders.insert(path);
    }
  }
}

int DriveLockState::mineCount() const {
  return std::ranges::count_if(files(), [this](const LockedFile& file) { return isMine(file); });
}

bool DriveLockState::isMine(const LockedFile& file) const {
  return file.lockOwner && !myDeviceGuid.isEmpty() && file.deviceGuid == myDeviceGuid;
}

std::optional<LockedFile> DriveLockState::lockOf(const QString& entryPath) const {
  if (byEntryPath.isEmpty()) return std::nullopt;
  const auto lock = byEntryPath.find(keyOf(entryPath));
  return lock == byEntryPath.end() ? std::nullopt : std::optional(*lock);
}

bool DriveLockState::folderHasLocked(const QString& path) const {
  return !lockedFolders.isEmpty() && lockedFolders.contains(keyOf(path));
}

bool DriveLockState::blocksEdit(const FileEntry& entry) const {
  return rowLockFor(entry).has_value();
}

std::optional<BrowseRowLock> DriveLockState::rowLockFor(const FileEntry& entry) const {
  if (entry.isDir) {
    if (!folderHasLocked(entry.path)) return std::nullopt;
    return BrowseRowLock{.badge = BrowseLockBadge::folder};
  }
  const std::optional<LockedFile> lock = lockOf(entry.path);
  if (!lock) return std::nullopt;
  return BrowseRowLock{isMine(*lock) ? BrowseLockBadge::mine : BrowseLockBadge::other,
                       lock->operatedBy, lock->deviceName};
}

std::optional<QString> DriveLockState::serverPathOf(const QString& entryPath) const {
  if (!remotePath) return std::nullopt;
  return lockServerPathOf(entryPath, *remotePath);
}

}  // namespace ui
