// The browser's downloads and uploads, as the screens see them.
#pragma once

#include "ui/browse/file_entry.h"

namespace ui {

enum class BrowseTransferKind { download, upload };
enum class BrowseTransferStatus { queued, active, completed, failed, cancelled };

// The list has at most one transfer for each key.
inline QString browseTransferKey(const QString& driveGuid, const QString& remotePath) {
  return driveGuid + ':' + remotePath;
}

struct BrowseTransfer {
  QString key() const { return browseTransferKey(driveGuid, remotePath); }
  QString remoteName() const { return browseBasename(remotePath); }
  QString parentPath() const { return browseParentOf(remotePath); }
  bool isTerminal() const { return status > BrowseTransferStatus::active; }

  QString driveGuid;
  QString driveLabel;
  QString remotePath;
  QString localPath;  // Of a completed download: where the file really is.
  QString name;       // At the receiving end.
  BrowseTransferKind kind = BrowseTransferKind::download;
  BrowseTransferStatus status = BrowseTransferStatus::queued;
  qint64 order = 0;
  qint64 total = 0;
  qint64 sent = 0;
  double speed = 0;      // Bytes a second.
  QString errorMessage;  // Empty unless it has failed.
  qint64 opId = 0;       // The library's; 0 until it starts.
  bool overwrite = false;
  bool cancelling = false;  // It ends when the server has answered.
};

struct BrowseTransferState {
  using Rows = QVector<std::shared_ptr<const BrowseTransfer>>;

  // Queued, active and failed ones.
  Rows liveRows() const {
    return where([](const BrowseTransfer& row) {
      return !row.isTerminal() || row.status == BrowseTransferStatus::failed;
    });
  }
  Rows finishedDownloadRows() const {
    return where([](const BrowseTransfer& row) {
      return row.kind == BrowseTransferKind::download &&
             row.status == BrowseTransferStatus::completed;
    });
  }

  Rows transfers;       // By `order`. A row that hasn't changed is the same object as before.
  int activeCount = 0;  // Queued or active.

 private:
  Rows where(bool (*wanted)(const BrowseTransfer&)) const {
    Rows rows;
    for (const auto& row : transfers) {
      if (wanted(*row)) rows.append(row);
    }
    return rows;
  }
};

}  // namespace ui
