#include "ui/uploads/uploads_state.h"

#include <algorithm>

namespace ui {
namespace {

QString normalizeMount(const QString& path) {
  QString normal = path.toLower();
  while (normal.endsWith(':') || normal.endsWith('/') || normal.endsWith('\\')) normal.chop(1);
  return normal;
}

bool isOnDrive(const UploadItem& item, const QString& name, const QString& mountPath) {
  if (!name.isEmpty() && item.driveLabel == name) return true;
  const QString mount = normalizeMount(mountPath);
  return !mount.isEmpty() && normalizeMount(item.mountPoint) == mount;
}

}  // namespace

UploadsState::Items UploadsState::with(UploadStatus status) const {
  Items chosen;
  for (const UploadItemPtr& item : items) {
    if (item->status == status) chosen.push_back(item);
  }
  return chosen;
}

int UploadsState::activeCount() const {
  return std::ranges::count_if(items, [](const UploadItemPtr& item) { return !item->isFailed(); });
}

int UploadsState::failedUploadsOn(const QString& driveName, const QString& mountPath) const {
  return std::ranges::count_if(items, [&](const UploadItemPtr& item) {
    return item->isFailed() && item->recovery == UploadRecovery::none &&
           item->direction == UploadDirection::upload && isOnDrive(*item, driveName, mountPath);
  });
}

std::optional<bool> isUploadDriveMounted(const std::optional<std::vector<Drive>>& drives,
                                         const UploadItem& item) {
  if (!drives) return std::nullopt;
  return std::ranges::any_of(*drives, [&](const Drive& drive) {
    return drive.state == DriveState::connected &&
           isOnDrive(item, drive.name, drive.mountPath.value_or(""));
  });
}

}  // namespace ui
