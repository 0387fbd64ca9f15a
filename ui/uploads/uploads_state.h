// All uploads of the mounted drives at one moment.
#pragma once

#include <QHash>
#include <QSet>
#include <vector>

#include "ui/drives/drive.h"
#include "ui/uploads/upload_item.h"

namespace ui {

// How many items of a command were not done, by reason.
struct UploadCommandError {
  int skipped = 0;
  int failed = 0;
  int needsMount = 0;
  int saveNeedsMount = 0;

  bool operator==(const UploadCommandError&) const = default;
};

struct UploadsState {
  using Items = std::vector<UploadItemPtr>;

  UploadItemPtr find(const QString& key) const { return byKey.value(key); }  // Or null.
  Items failed() const { return with(UploadStatus::failed); }
  Items waiting() const { return with(UploadStatus::waiting); }
  Items uploading() const { return with(UploadStatus::uploading); }
  int activeCount() const;  // All that have not failed.
  // Those whose content only the drive has. Either may be empty.
  int failedUploadsOn(const QString& driveName, const QString& mountPath) const;

  Items items;  // In the order of their first events.
  QHash<QString, UploadItemPtr> byKey;
  QSet<QString> selected;                          // Failed ones only.
  std::optional<UploadCommandError> commandError;  // Of the last command that ended.
  // Of the commands that are running.
  int batchDone = 0;
  int batchTotal = 0;
  qint64 lastArrival = 0;  // An upload that begins after this moment gets a higher number.

 private:
  Items with(UploadStatus status) const;
};

// Nothing while the list is not known.
std::optional<bool> isUploadDriveMounted(const std::optional<std::vector<Drive>>& drives,
                                         const UploadItem& item);

}  // namespace ui
