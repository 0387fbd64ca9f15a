#include "ui/browse/browse_dialogs.h"

#include <QRegularExpression>

#include "ui/browse/browse_errors.h"
#include "ui/browse/drive_lock_state.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {

NameDialogModel::NameDialogModel(AppLocalizations texts, QString initialValue,
                                 QSet<QString> existingNames, Submit submit)
    : texts_(std::move(texts)),
      initial_value_(std::move(initialValue)),
      existing_names_(std::move(existingNames)),
      submit_(std::move(submit)),
      text_(initial_value_) {}

QString NameDialogModel::message() const {
  if (failure_) return browseOpErrorText(texts_, failure_);
  if (text_.contains('/')) return texts_.browseNameErrorSlash();
  return existing_names_.contains(text_.trimmed()) ? texts_.browseNameErrorDuplicate() : QString();
}

bool NameDialogModel::canConfirm() const {
  const QString name = text_.trimmed();
  return !busy_ && !name.isEmpty() && name != initial_value_ && !name.contains('/') &&
         !existing_names_.contains(name);
}

void NameDialogModel::edit(const QString& text) {
  text_ = text;
  failure_ = nullptr;
  emit changed();
}

void NameDialogModel::submit() {
  if (canConfirm()) spawn(run());
}

Task<> NameDialogModel::run() {
  const QPointer alive(this);
  busy_ = true;
  setDismissible(false);
  emit changed();
  const std::exception_ptr failure = co_await submit_(text_.trimmed());
  if (!alive) co_return;
  if (!failure || isReauthRequired(failure)) co_return close();
  failure_ = failure;
  busy_ = false;
  setDismissible(true);
  emit changed();
}

MoveDialogModel::MoveDialogModel(AppLocalizations texts, ProtocolFileRepository& repository,
                                 BrowseBatch batch)
    : texts_(std::move(texts)), repository_(repository), batch_(std::move(batch)), folders_(this) {
  for (const FileEntryRef& entry : batch_.entries) sources_.insert(entry->path);
  enter({});
}

QString MoveDialogModel::location() const {
  if (atSource()) return texts_.browseMoveSameFolder();
  return path_.isEmpty() ? texts_.browseDriveRoot() : path_;
}

void MoveDialogModel::enter(const QString& path) {
  if (sources_.contains(path)) return;
  path_ = path;
  loading_ = true;
  error_.clear();
  folders_.setRows({});
  emit moved();
  emit changed();
  spawn(load(++generation_));
}

Task<> MoveDialogModel::load(int generation) {
  const auto wanted = [alive = QPointer(this), generation] {
    return alive && alive->generation_ == generation;
  };
  const auto on_entries = [this, wanted](const FileEntries& chunk) {
    if (!wanted() || std::ranges::none_of(chunk, &FileEntry::isDir)) return;
    std::vector<MoveFolderRow> rows = folders_.rows();
    for (const FileEntryRef& entry : chunk) {
      if (entry->isDir) rows.push_back({entry->path, entry->name, sources_.contains(entry->path)});
    }
    folders_.setRows(std::move(rows));
  };
  const std::exception_ptr error =
      co_await errorOf(repository_.listChunked(batch_.driveGuid, path_, on_entries));
  if (!wanted()) co_return;
  loading_ = false;
  if (error) error_ = browseErrorText(texts_, error);
  emit changed();
}

void MoveDialogModel::confirm() {
  if (canConfirm()) close(path_);
}

QString browseNamesSample(const AppLocalizations& texts, const QStringList& names) {
  constexpr int kSampled = 3;
  const QString sample = names.mid(0, kSampled).join(" · ");
  return names.size() > kSampled ? texts.browseConflictSampleMore(sample, names.size() - kSampled)
                                 : sample;
}

ConflictDialogModel::ConflictDialogModel(const AppLocalizations& texts,
                                         const BrowseUploadPlan& plan,
                                         const DriveLockState& locks) {
  QStringList paths;
  for (const BrowseBlockedFolder& folder : plan.blocked) paths.append(folder.path);
  bool locked = false, of_folder = false;
  for (const BrowseUploadCandidate& file : plan.conflicts()) {
    paths.append(joinBrowsePath(file.parentPath, file.name));
    of_folder |= file.conflictWithFolder;
    locked |= locks.driveGuid == plan.drive.guid && !file.existingName.isEmpty() &&
              locks.lockOf(joinBrowsePath(file.parentPath, file.existingName));
  }
  count_ = paths.size();
  QStringList names;
  for (const QString& path : std::as_const(paths)) names.append(browseBasename(path));
  sample_ = browseNamesSample(texts, names);

  can_overwrite_ = !locked && !of_folder && plan.blocked.empty();
  overwrite_hint_ = can_overwrite_ ? texts.browseConflictOverwriteHint()
                    : locked       ? texts.browseConflictOverwriteLocked()
                    : of_folder    ? texts.browseConflictOverwriteFolder()
                                   : texts.browseConflictOverwriteFileInTheWay();

  const QString example =
      plan.existingNames[browseParentOf(paths.value(0))].resolve(names.value(0));
  const auto parts = QRegularExpression(R"(^(.+ )(\(\d+\))(.*)$)").match(example);
  suggestion_ = parts.hasMatch() ? parts.capturedTexts().mid(1) : QStringList(example);
}

void ConflictDialogModel::select(int choice) {
  if (choice == static_cast<int>(BrowseConflictChoice::overwrite) && !can_overwrite_) return;
  choice_ = choice;
  emit changed();
}

FailuresDialogModel::FailuresDialogModel(const AppLocalizations& texts,
                                         const BrowseFailures& failures) {
  for (const BrowseFailure& failure : failures) {
    rows_.append(QVariantMap{{"path", failure.path},
                             {"name", failure.name},
                             {"reason", browseOpErrorText(texts, failure.error)}});
  }
}

}  // namespace ui
