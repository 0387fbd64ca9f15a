#include "ui/screens/uploads/uploads_page_model.h"

#include "ui/drives/provider_icons.h"
#include "ui/l10n/localization_scope.h"
#include "ui/shell/unopened_place.h"
#include "ui/uploads/upload_dialogs.h"

namespace ui {

using Kind = UploadRowItem::Kind;

QString UploadsPageRow::shape() const {
  if (row.item || row.spooled) return "entry";
  return row.kind == Kind::waitingMore ? "more" : row.kind == Kind::failedNote ? "note" : "header";
}

QString UploadsPageRow::title() const { return sectionTitle(page->needs_.l10n.texts(), row); }

UploadEntryView UploadsPageRow::entry() const {
  const AppLocalizations& texts = page->needs_.l10n.texts();
  if (row.spooled) return spoolView(texts, row, running);
  if (!row.item) return {};
  if (row.kind == Kind::downloaded) return downloadedView(texts, *row.item);
  UploadEntryView view = uploadView(texts, row);
  view.selected = selected;
  if (const auto& drives = page->needs_.drives.state().value;
      drives && !row.item->mountPoint.isEmpty()) {
    const auto drive =
        std::ranges::find(*drives, std::optional(row.item->mountPoint), &Drive::mountPath);
    if (drive != drives->end()) view.avatar = QVariant::fromValue(avatarOf(*drive));
  }
  return view;
}

UploadsPageModel::UploadsPageModel(Needs needs) : needs_(std::move(needs)) {
  qRegisterMetaType<UploadLine>();
  qRegisterMetaType<UploadButton>();
  qRegisterMetaType<UploadEntryView>();
  needs_.uploads.watch(this, &UploadsPageModel::rebuild);
  needs_.spool.watch(this, &UploadsPageModel::rebuild);
  needs_.drives.watch(this, &UploadsPageModel::reword);
  connect(&needs_.l10n, &LocalizationScope::changed, this, &UploadsPageModel::reword);
  needs_.transfers.state.follow(this, [this] {
    transfers_.update(needs_.transfers.state.state());
    rebuild();
  });
  needs_.windowActive.watch(this, [this] {
    if (needs_.windowActive.state()) spawn(needs_.spool.refresh());
  });
  spawn(needs_.spool.refresh(true));
}

void UploadsPageModel::reword() {
  ++revision_;
  rebuild();
}

void UploadsPageModel::rebuild() {
  const AppLocalizations& texts = needs_.l10n.texts();
  const UploadsState& uploads = needs_.uploads.state();
  const SpoolState& spool = needs_.spool.state();
  std::vector<UploadsPageRow> rows;
  for (UploadRowItem& item :
       buildUploadRows(uploads, transfers_, spool.entries, waiting_expanded_)) {
    UploadsPageRow row{.key = item.key, .page = this, .revision = revision_};
    row.selected = item.item && uploads.selected.contains(item.item->originPath);
    if (item.spooled && spool.busy.contains(item.spooled->rowId()))
      row.running = spool.busy[item.spooled->rowId()];
    row.row = std::move(item);
    rows.push_back(std::move(row));
  }
  batch_ = batchView(texts, uploads);
  command_error_ = uploads.commandError ? commandErrorText(texts, *uploads.commandError) : "";
  spool_notice_ = spool.notice ? spoolNoticeView(texts, *spool.notice) : UploadLine();
  rows_.setRows(std::move(rows));
  emit changed();
}

void UploadsPageModel::press(const QString& rowKey, const QString& action) {
  const auto found = std::ranges::find(rows_.rows(), rowKey, &UploadsPageRow::key);
  if (found == rows_.rows().end()) return;
  const UploadRowItem row = found->row;
  if (row.spooled) {
    spawn(pressOnSpool(*row.spooled, action));
  } else if (row.fromBrowser) {
    pressOnTransfer(*row.item, action);
  } else if (row.item) {
    pressOnUpload(row, action);
  }
}

void UploadsPageModel::pressOnUpload(const UploadRowItem& row, const QString& action) {
  const UploadItemPtr item = row.item;
  if (action == "check") needs_.uploads.toggleSelected(item->originPath);
  if (action == "retry") spawn(needs_.uploads.retry({item->originPath}));
  if (action == "save") spawn(saveOne(item));
  if (action == "cancel") spawn(cancelOne(item, row.name));
  if (action == "openRecovered") openRecovered(*item);
}

void UploadsPageModel::pressOnTransfer(const UploadItem& item, const QString& action) {
  if (action == "retry") {
    needs_.transfers.retry(item.originPath);
  } else if (action == "reveal") {
    const AppLocalizations& texts = needs_.l10n.texts();
    spawn(tellPlaceUnlessOpened(needs_.desktop.revealFile(item.savedPath), item.savedPath,
                                texts.browseShowInFolder(), needs_.dialogs, texts));
  } else if (action == "cancel" && !item.isFailed()) {
    needs_.transfers.cancel(item.originPath);
  } else {
    needs_.transfers.dismiss(item.originPath);
  }
}

Task<> UploadsPageModel::pressOnSpool(SpoolEntry entry, QString action) {
  const QPointer alive(this);
  if (action == "extract") {
    const std::optional<QString> folder = co_await needs_.desktop.chooseFolder(QString());
    if (alive && folder && !folder->isEmpty()) spawn(needs_.spool.extract(entry, *folder));
  } else if (action == "requeue") {
    const bool yes = co_await confirmSpoolRequeue(needs_.dialogs, needs_.l10n.texts(), entry);
    if (alive && yes) spawn(needs_.spool.requeue(entry));
  } else {
    const bool yes = co_await confirmSpoolDelete(needs_.dialogs, needs_.l10n.texts(), entry);
    if (alive && yes) spawn(needs_.spool.remove(entry));
  }
}

// For an unmounted drive nothing is asked: the controller then tells that it must be mounted.
Task<> UploadsPageModel::saveOne(UploadItemPtr item) {
  QString target;
  if (!needs_.uploads.isKnownUnmounted(*item)) {
    const QPointer alive(this);
    const std::optional<QString> chosen =
        co_await needs_.desktop.chooseSavePath(uploadFileName(item->path));
    target = chosen.value_or("");
    if (!alive || target.isEmpty()) co_return;
  }
  spawn(needs_.uploads.saveOne(item->originPath, target));
}

Task<> UploadsPageModel::saveManyFlow(QStringList keys) {
  const bool all_unmounted = std::ranges::all_of(std::as_const(keys), [this](const QString& key) {
    return needs_.uploads.isKnownUnmounted(*needs_.uploads.state().find(key));
  });
  QString folder;
  if (!all_unmounted) {
    const QPointer alive(this);
    const std::optional<QString> chosen = co_await needs_.desktop.chooseFolder(QString());
    folder = chosen.value_or("");
    if (!alive || folder.isEmpty()) co_return;
  }
  spawn(needs_.uploads.saveToFolder(folder, keys));
}

Task<> UploadsPageModel::cancelOne(UploadItemPtr item, QString name) {
  const qint64 asked_about = needs_.uploads.state().lastArrival;
  const QPointer alive(this);
  const UploadCancelChoice choice =
      co_await confirmCancelUpload(needs_.dialogs, needs_.l10n.texts(), *item, name);
  if (!alive) co_return;
  if (choice == UploadCancelChoice::confirmed)
    spawn(needs_.uploads.cancel(QStringList(item->originPath), asked_about));
  if (choice == UploadCancelChoice::saveInstead) spawn(saveOne(item));
  if (choice == UploadCancelChoice::openRecovered) openRecovered(*item);
}

Task<> UploadsPageModel::cancelManyFlow(QStringList keys) {
  if (keys.isEmpty()) co_return;
  const qint64 asked_about = needs_.uploads.state().lastArrival;
  const int unsaved = std::ranges::count_if(std::as_const(keys), [this](const QString& key) {
    return needs_.uploads.state().find(key)->savedPath.isEmpty();
  });
  const QPointer alive(this);
  const UploadCancelChoice choice =
      co_await confirmCancelUpload(needs_.dialogs, needs_.l10n.texts(), keys.size(), unsaved);
  if (alive && choice == UploadCancelChoice::confirmed)
    spawn(needs_.uploads.cancel(keys, asked_about));
}

void UploadsPageModel::openRecovered(const UploadItem& item) {
  spawn(openRecoveredFolder(needs_.desktop, needs_.dialogs, needs_.l10n.texts(),
                            item.recoveredPath.section('/', 0, -2)));
}

void UploadsPageModel::toggleAll() {
  batch_.allSelected ? needs_.uploads.clearSelection() : needs_.uploads.selectAllFailed();
}

void UploadsPageModel::toggleWaiting() {
  waiting_expanded_ = !waiting_expanded_;
  rebuild();
}

void UploadsPageModel::retryMany() {
  const UploadsState& state = needs_.uploads.state();
  spawn(needs_.uploads.retry(withoutRecovered(state, batchTargets(state))));
}

void UploadsPageModel::saveMany() {
  const UploadsState& state = needs_.uploads.state();
  spawn(saveManyFlow(withoutRecovered(state, batchTargets(state))));
}

void UploadsPageModel::cancelMany() { spawn(cancelManyFlow(batchTargets(needs_.uploads.state()))); }

void UploadsPageModel::clearDownloads() { needs_.transfers.dismissFinishedDownloads(); }

}  // namespace ui
