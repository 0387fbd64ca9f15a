#include "ui/screens/uploads/upload_views.h"

#include <QDateTime>

#include "ui/l10n/app_localizations.h"
#include "ui/shell/tone.h"
#include "ui/uploads/upload_failure_text.h"
#include "ui/util/size_format.h"

namespace ui {
namespace {

QString joined(QStringList parts, const QString& between) {
  parts.removeAll(QString());
  return parts.join(between);
}

UploadLine lineOf(const FailureText& failure) {
  return {failure.headline, tone::kDanger, failure.tooltip};
}

QString figures(const UploadItem& item) {
  if (item.status != UploadStatus::uploading) return item.total > 0 ? formatSize(item.total) : "";
  // A server may take minutes to store a file that it has, and nothing moves any more.
  const bool moves = item.speed > 0 && (item.total == 0 || item.sent < item.total);
  return joined({item.total > 0 ? formatSizePair(item.sent, item.total) : "",
                 moves ? formatUploadSpeed(item.speed) : ""},
                " · ");
}

UploadLine remark(const AppLocalizations& texts, const UploadItem& item, const QString& key) {
  if (item.recovery == UploadRecovery::kept)
    return {texts.uploadsRowRecoveredKept(), tone::kSecondary, "", key + ".recovered"};
  if (item.recovery == UploadRecovery::lost)
    return {texts.uploadsRowRecoveredLost(), tone::kDanger, "", key + ".recovered"};
  if (!item.failedAction) return {};
  QString text = texts.uploadsRowRetryFailed();
  if (item.failedAction == UploadAction::saveAs) {
    text = item.failedNeedsMount ? texts.uploadsRowSaveNeedsMount() : texts.uploadsRowSaveFailed();
  } else if (item.failedAction == UploadAction::cancel) {
    text =
        item.failedNeedsMount ? texts.uploadsRowCancelNeedsMount() : texts.uploadsRowCancelFailed();
  }
  return {text, tone::kDanger, "", key + ".actionFailed"};
}

void addFailedActions(const AppLocalizations& texts, const UploadItem& item,
                      UploadEntryView& view) {
  const bool enabled = item.canCommand() && !item.busy;
  if (item.recovery == UploadRecovery::none) {
    view.first = {"retry", texts.uploadsRetry(), enabled};
    view.second = {"save", texts.uploadsSaveLocal(), enabled};
    if (!item.canCommand()) view.buttonsTooltip = texts.uploadsNotActionable();
  } else if (!item.recoveredPath.isEmpty()) {
    view.second = {"openRecovered", texts.recoveredUploadsOpen(), true};
  }
  view.last = {"cancel", texts.commonCancel(), enabled, true};
}

UploadLine spoolReason(const AppLocalizations& texts, const SpoolEntry& entry) {
  if (!entry.hasPayload) return {texts.spoolRowNoContent(), tone::kDanger};
  if (entry.incomplete) {
    const bool alike = formatSize(entry.payloadSize) == formatSize(entry.size);
    const auto size = [&](qint64 bytes) {
      return formatSize(bytes) + (alike ? " (" + QString::number(bytes) + " B)" : "");
    };
    const QString text =
        entry.payloadSize == entry.size
            ? texts.spoolRowIncomplete()
            : texts.spoolRowIncompleteSize(size(entry.payloadSize), size(entry.size));
    return {text, tone::kDanger, joined({text, entry.incompleteReason, entry.lastError}, "\n")};
  }
  if (entry.kind == SpoolKind::forgotten) return {texts.spoolReasonForgotten(), tone::kSecondary};
  return lineOf(spoolFailureText(texts, entry.lastError, entry.lastErrorCode));
}

}  // namespace

UploadEntryView uploadView(const AppLocalizations& texts, const UploadRowItem& row) {
  const UploadItem& item = *row.item;
  UploadEntryView view{
      .selectable = item.isFailed() && !row.fromBrowser,
      .icon = "insert_drive_file",
      .iconTone = tone::kMuted,
      .title = {.text = row.name, .tooltip = item.path},
      .driveLabel = item.driveLabel,
      .progress = item.status == UploadStatus::uploading ? uploadProgress(item) : -1};
  if (!item.savedPath.isEmpty()) view.savedTooltip = texts.uploadsSavedTooltip(item.savedPath);
  if (!item.isFailed()) {
    view.subtitle = {figures(item), tone::kMuted};
    view.status.text = item.status == UploadStatus::waiting
                           ? texts.uploadsWaitingStatus()
                           : QString::number(static_cast<int>(100 * view.progress)) + '%';
    if (row.fromBrowser) view.last = {"cancel", texts.commonCancel(), !item.busy, true};
    return view;
  }
  view.reason = lineOf(uploadFailureText(texts, item));
  view.remark = remark(texts, item, row.key);
  if (row.fromBrowser) {
    view.first = {"retry", texts.uploadsRetry(), true};
    view.last = {"cancel", texts.uploadsDismissTransfer(), true, true};
  } else if (item.saving) {
    view.status = {.text = texts.uploadsSaving(), .key = row.key + ".saving"};
  } else {
    addFailedActions(texts, item, view);
  }
  return view;
}

UploadEntryView downloadedView(const AppLocalizations& texts, const UploadItem& item) {
  return {.icon = "download_done",
          .iconTone = tone::kSuccess,
          .title = {uploadFileName(item.path)},
          .subtitle = {item.savedPath, tone::kMuted},
          .progress = -1,
          .first = {"reveal", texts.uploadsRevealDownload(), true},
          .dismissible = true};
}

UploadEntryView spoolView(const AppLocalizations& texts, const UploadRowItem& row,
                          std::optional<SpoolAction> running) {
  const SpoolEntry& entry = *row.spooled;
  const QDateTime time = QDateTime::fromSecsSinceEpoch(entry.time().value_or(0));
  const QStringList details = {entry.remotePath,
                               entry.size > 0 || entry.hasSidecar() ? formatSize(entry.size) : "",
                               entry.time() ? texts.browseModifiedAt(time, time) : ""};
  UploadEntryView view{.icon = "cloud_off",
                       .iconTone = tone::kMuted,
                       .title = {.text = entry.displayName(), .tooltip = entry.remotePath},
                       .subtitle = {joined(details, " · "), tone::kMuted},
                       .reason = spoolReason(texts, entry),
                       .progress = -1};
  if (running == SpoolAction::extract) {
    view.status = {.text = texts.uploadsSaving(), .key = row.key + ".busy"};
    return view;
  }
  if (entry.hasPayload) view.first = {"extract", texts.spoolExtract(), !running};
  if (entry.canRequeue()) view.second = {"requeue", texts.spoolRequeue(), !running};
  view.last = {"delete", texts.spoolDelete(), !running, true};
  return view;
}

QString sectionTitle(const AppLocalizations& texts, const UploadRowItem& row) {
  if (row.kind == UploadRowItem::Kind::spoolSection) return texts.spoolSectionTitle();
  if (row.kind == UploadRowItem::Kind::downloadedSection) return texts.uploadsSectionDownloaded();
  if (row.status == UploadStatus::waiting) return texts.uploadsSectionWaiting();
  return row.status == UploadStatus::failed ? texts.uploadsSectionFailed()
                                            : texts.uploadsSectionUploading();
}

UploadBatchView batchView(const AppLocalizations& texts, const UploadsState& state) {
  const int selected = state.selected.size();
  UploadBatchView view;
  view.allSelected = selected > 0 && selected == std::ssize(state.items) - state.activeCount();
  view.someSelected = selected > 0 && !view.allSelected;
  if (state.batchTotal > 1) {
    view.progress = texts.uploadsBatchProgress(state.batchDone, state.batchTotal);
    return view;
  }
  const QStringList targets = batchTargets(state);
  if (targets.isEmpty()) return view;
  view.cancel = selected ? texts.uploadsCancelSelected(selected) : texts.uploadsBatchCancelAll();
  if (const int count = withoutRecovered(state, targets).size()) {
    view.retry = selected ? texts.uploadsRetrySelected(count) : texts.uploadsRetryAll();
    view.save = selected ? texts.uploadsSaveSelected(count) : texts.uploadsSaveAll();
  }
  return view;
}

QString commandErrorText(const AppLocalizations& texts, const UploadCommandError& error) {
  QStringList parts;
  if (error.failed) parts << texts.uploadsErrorFailed(error.failed);
  if (error.skipped) parts << texts.uploadsErrorSkipped(error.skipped);
  if (error.needsMount) parts << texts.uploadsErrorNeedsMount(error.needsMount);
  if (error.saveNeedsMount) parts << texts.uploadsErrorSaveNeedsMount(error.saveNeedsMount);
  return parts.join(' ');
}

UploadLine spoolNoticeView(const AppLocalizations& texts, const SpoolNotice& notice) {
  using enum SpoolNotice::Kind;
  if (notice.kind == extracted) return {texts.spoolExtractDone(notice.text), tone::kSuccess};
  if (notice.kind == requeued) return {texts.spoolRequeueDone(notice.text), tone::kSuccess};
  const QString text = notice.kind == listFailed               ? texts.spoolListFailed()
                       : notice.action == SpoolAction::extract ? texts.spoolExtractFailed()
                       : notice.action == SpoolAction::requeue ? texts.spoolRequeueFailed()
                                                               : texts.spoolDeleteFailed();
  return {text, tone::kDanger, notice.text};
}

UploadPopupRow popupRowView(const AppLocalizations& texts, const UploadItem& item) {
  const QString key = "uploadPopup.row." + item.originPath, name = uploadFileName(item.path);
  if (item.isFailed()) return {key, name, lineOf(uploadFailureText(texts, item)), 1, tone::kDanger};
  const QString status = item.status == UploadStatus::waiting ? texts.uploadsWaitingStatus()
                         : item.total > 0                     ? figures(item)
                                                              : texts.uploadsPopupPreparing();
  return {key, name, {status, tone::kSecondary}, uploadProgress(item), tone::kBrand};
}

}  // namespace ui
