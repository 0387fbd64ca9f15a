#include "ui/uploads/upload_rows.h"

namespace ui {
namespace {

using Kind = UploadRowItem::Kind;
using Rows = std::vector<UploadRowItem>;

constexpr int kWaitingShown = 3;

UploadRowItem rowOf(Kind kind, const UploadItemPtr& item, bool fromBrowser) {
  return {.kind = kind,
          .key = "uploads.row." + item->originPath,
          .item = item,
          .fromBrowser = fromBrowser};
}

void addSection(Rows& rows, UploadStatus status, const char* name, const UploadsState& uploads,
                const BrowseTransferRows& browser, bool waitingExpanded) {
  const auto belongs = [&](const UploadItemPtr& item) { return item->status == status; };
  const int own = std::ranges::count_if(uploads.items, belongs);
  const int count = own + std::ranges::count_if(browser.liveRows, belongs);
  if (count == 0) return;
  rows.push_back({Kind::section, QString("uploads.section.") + name, count, status});
  if (status == UploadStatus::failed && own > 0) {
    const bool warns = std::ranges::any_of(uploads.items, [&](const UploadItemPtr& item) {
      return belongs(item) && item->recovery == UploadRecovery::none;
    });
    rows.push_back({.kind = Kind::failedNote, .key = "uploads.failed.noteRow", .warns = warns});
  }

  const bool folds = status == UploadStatus::waiting && count > kWaitingShown;
  int room = folds && !waitingExpanded ? kWaitingShown : count;
  for (const bool fromBrowser : {false, true}) {
    for (const UploadItemPtr& item : fromBrowser ? browser.liveRows : uploads.items) {
      if (belongs(item) && room-- > 0) rows.push_back(rowOf(Kind::entry, item, fromBrowser));
    }
  }
  if (folds) {
    rows.push_back({.kind = Kind::waitingMore,
                    .key = "uploads.waiting.moreRow",
                    .count = count - kWaitingShown,
                    .expanded = waitingExpanded});
  }
}

QString pathOnDrive(const UploadRowItem& row) {
  return row.fromBrowser ? row.item->path : row.item->originPath.section('/', 1);
}

void nameItems(Rows& rows) {
  QHash<std::pair<QString, QString>, int> counts;
  for (UploadRowItem& row : rows) {
    if (!row.item) continue;
    row.name = uploadFileName(row.item->path);
    ++counts[{row.item->driveLabel, row.name}];
  }
  for (UploadRowItem& row : rows) {
    if (row.item && counts[{row.item->driveLabel, row.name}] > 1) row.name = pathOnDrive(row);
  }
}

}  // namespace

UploadItem browseTransferToUploadItem(const BrowseTransfer& transfer) {
  using enum BrowseTransferStatus;
  const bool download = transfer.kind == BrowseTransferKind::download;
  return {.originPath = transfer.key(),
          .path = transfer.remotePath,
          .driveLabel = transfer.driveLabel,
          .status = transfer.status == queued   ? UploadStatus::waiting
                    : transfer.status == failed ? UploadStatus::failed
                                                : UploadStatus::uploading,
          .direction = download ? UploadDirection::download : UploadDirection::upload,
          .total = transfer.total,
          .sent = transfer.sent,
          .speed = transfer.speed,
          .errorMessage = transfer.errorMessage,
          .busy = transfer.cancelling,
          .savedPath = download && transfer.status == completed ? transfer.localPath : ""};
}

void BrowseTransferRows::update(const BrowseTransferState& state) {
  auto known = std::exchange(converted_, {});
  const auto convert = [&](const BrowseTransferState::Rows& transfers) {
    UploadsState::Items items;
    for (const auto& transfer : transfers) {
      UploadItemPtr& item = converted_[transfer] = known[transfer];
      if (!item) item = std::make_shared<const UploadItem>(browseTransferToUploadItem(*transfer));
      items.push_back(item);
    }
    return items;
  };
  liveRows = convert(state.liveRows());
  finishedDownloadRows = convert(state.finishedDownloadRows());
}

Rows buildUploadRows(const UploadsState& uploads, const BrowseTransferRows& browser,
                     const std::vector<SpoolEntry>& spool, bool waitingExpanded) {
  Rows rows;
  if (!spool.empty())
    rows.push_back({Kind::spoolSection, "uploads.section.spool", int(spool.size())});
  for (const SpoolEntry& entry : spool) {
    rows.push_back({.kind = Kind::spoolEntry,
                    .key = "uploads.spool.row." + entry.rowId(),
                    .spooled = std::make_shared<const SpoolEntry>(entry)});
  }
  addSection(rows, UploadStatus::uploading, "uploading", uploads, browser, waitingExpanded);
  addSection(rows, UploadStatus::waiting, "waiting", uploads, browser, waitingExpanded);
  addSection(rows, UploadStatus::failed, "failed", uploads, browser, waitingExpanded);
  if (const int count = browser.finishedDownloadRows.size()) {
    rows.push_back({Kind::downloadedSection, "uploads.section.downloaded", count});
  }
  for (const UploadItemPtr& item : browser.finishedDownloadRows)
    rows.push_back(rowOf(Kind::downloaded, item, true));
  nameItems(rows);
  return rows;
}

QStringList batchTargets(const UploadsState& state) {
  QStringList keys;
  for (const UploadItemPtr& item : state.items) {
    if (item->isFailed() && (state.selected.isEmpty() || state.selected.contains(item->originPath)))
      keys << item->originPath;
  }
  return keys;
}

QStringList withoutRecovered(const UploadsState& state, const QStringList& keys) {
  QStringList rest;
  for (const QString& key : keys) {
    const UploadItemPtr item = state.find(key);
    if (!item || item->recovery == UploadRecovery::none) rest << key;
  }
  return rest;
}

}  // namespace ui
