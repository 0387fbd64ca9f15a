// The order of the uploads page: which sections it has, and what stands in them.
#pragma once

#include <unordered_map>

#include "ui/browse/browse_transfer.h"
#include "ui/uploads/spool_entry.h"
#include "ui/uploads/uploads_state.h"

namespace ui {

UploadItem browseTransferToUploadItem(const BrowseTransfer& transfer);

// The browser's transfers as upload items. One that hasn't changed stays the same object.
class BrowseTransferRows {
 public:
  void update(const BrowseTransferState& state);

  UploadsState::Items liveRows;
  UploadsState::Items finishedDownloadRows;

 private:
  std::unordered_map<std::shared_ptr<const BrowseTransfer>, UploadItemPtr> converted_;
};

struct UploadRowItem {
  enum class Kind {
    spoolSection,
    spoolEntry,
    section,
    entry,
    waitingMore,
    failedNote,
    downloadedSection,
    downloaded
  };

  bool operator==(const UploadRowItem&) const = default;

  Kind kind;
  QString key;                                  // Its control key.
  int count = 0;                                // Of a section, or of the hidden rows.
  UploadStatus status = UploadStatus::waiting;  // Of a section.
  bool expanded = false;
  bool warns = false;  // Of the note: there is content that cancelling would lose.
  UploadItemPtr item;
  QString name;  // Of the item. With its path where another one of the drive has the same.
  bool fromBrowser = false;
  std::shared_ptr<const SpoolEntry> spooled;
};

std::vector<UploadRowItem> buildUploadRows(const UploadsState& uploads,
                                           const BrowseTransferRows& browser,
                                           const std::vector<SpoolEntry>& spool,
                                           bool waitingExpanded);

// What the buttons of the failed section act on: the selection, else all that have failed.
QStringList batchTargets(const UploadsState& state);
// Those that can still be retried or saved.
QStringList withoutRecovered(const UploadsState& state, const QStringList& keys);

}  // namespace ui
