// The half of BrowseController that changes a drive, and keeps the listing in step.
#include "ui/browse/browse_controller.h"
#include "ui/browse/browse_errors.h"
#include "ui/browse/conflict_name_resolver.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"

namespace ui {

// Marks the folder as busy while it lives. Going elsewhere takes the mark off.
class BrowseController::Busy {
 public:
  Busy(BrowseController& browser, const QString& driveGuid, const QString& folder)
      : browser_(browser) {
    browser.batch_progress_.reset();
    if (!browser.shows(driveGuid, folder)) return;
    serial_ = ++browser.busy_serial_;
    browser.edit([](BrowserState& state) { state.busy = true; });
  }
  ~Busy() {
    if (serial_ != browser_.busy_serial_ || !browser_.value().busy) return;
    browser_.edit([](BrowserState& state) { state.busy = false; });
  }

 private:
  BrowseController& browser_;
  int serial_ = -1;
};

void BrowseController::showPlanning(const QString& driveGuid, const QString& folder,
                                    bool planning) {
  if (!shows(driveGuid, folder) || value().isPlanning == planning) return;
  edit([planning](BrowserState& state) { state.isPlanning = planning; });
}

Task<BrowseFailures> BrowseController::moveSelected(BrowseBatch batch, QString destination) {
  if (!browseCanDropInto(destination, batch.entries, batch.folder)) co_return BrowseFailures();
  const Busy busy(*this, batch.driveGuid, batch.folder);
  const DriveAccess drive = co_await repository_.hold(batch.driveGuid);
  // The source too: a remembered id may be that of an item that has gone elsewhere.
  co_await repository_.list(drive, batch.folder);
  QStringList names;
  for (const FileEntryRef& entry : batch.entries) names.append(entry->name);
  const FolderListing there = co_await repository_.listFor(drive, destination, names);
  ConflictNameResolver taken;
  for (const FileEntryRef& entry : there.entries) taken.add(entry->name);
  names = taken.claimBatch(names);
  const Operation move = [&, next = 0](DriveAccess held, FileEntry entry) mutable {
    return repository_.move(held, entry, joinBrowsePath(destination, names[next++]));
  };
  const BrowseFailures failures = co_await apply(batch, drive, move);
  if (shows(batch.driveGuid, destination)) spawn(refresh());
  co_return failures;
}

Task<BrowseFailures> BrowseController::deleteSelected(BrowseBatch batch) {
  const Busy busy(*this, batch.driveGuid, batch.folder);
  const DriveAccess drive = co_await repository_.hold(batch.driveGuid);
  // What was a file may be a folder by now, and some servers would delete that just the same.
  co_await repository_.list(drive, batch.folder);
  const Operation remove = [this](DriveAccess held, FileEntry entry) {
    return repository_.remove(held, entry);
  };
  co_return co_await apply(batch, drive, remove);
}

Task<BrowseFailures> BrowseController::apply(BrowseBatch batch, DriveAccess drive,
                                             Operation operation) {
  BrowseFailures failures;
  QSet<QString> done;
  std::exception_ptr lapsed;
  for (const FileEntryRef& entry : std::as_const(batch.entries)) {
    std::exception_ptr error = lapsed;
    if (!lapsed) error = co_await errorOf(operation(drive, *entry));
    if (!error) {
      done.insert(entry->path);
      continue;
    }
    if (!lapsed && isReauthRequired(error)) lapsed = error;
    failures.push_back({entry->name, entry->path, error});
  }
  replace(batch.driveGuid, batch.folder, done);
  // Only the open drive can be signed in to again; for another, the user gets the list.
  if (lapsed && value().driveGuid == batch.driveGuid) {
    batch_progress_ = {batch.driveGuid, done.size(), batch.entries.size()};
    std::rethrow_exception(lapsed);
  }
  co_return failures;
}

Task<DriveAccess> BrowseController::holdWithFreeName(QString driveGuid, QString folder,
                                                     QString name, QString except) {
  try {
    const DriveAccess drive = co_await repository_.hold(driveGuid);
    const FolderListing listing = co_await repository_.listFor(drive, folder, QStringList(name));
    if (listing.find(name, except)) throw FileOpException(FileOpErrorKind::alreadyExists);
    co_return drive;
  } catch (...) {
    std::rethrow_exception(asOpError(std::current_exception(), driveGuid));
  }
}

Task<> BrowseController::rename(QString driveGuid, FileEntry entry, QString newName) {
  const QString folder = browseParentOf(entry.path);
  const Busy busy(*this, driveGuid, folder);
  const DriveAccess drive = co_await holdWithFreeName(driveGuid, folder, newName, entry.path);
  const QString id = co_await repository_.rename(drive, entry, newName);
  FileEntry renamed =
      makeFileEntry(folder, newName, entry.isDir, entry.sizeBytes, entry.modifiedAt, id);
  renamed.typeCategory = entry.typeCategory;
  replace(driveGuid, folder, {entry.path}, renamed);
}

Task<> BrowseController::createFolder(QString driveGuid, QString parentPath, QString name) {
  const Busy busy(*this, driveGuid, parentPath);
  const DriveAccess drive = co_await holdWithFreeName(driveGuid, parentPath, name, QString());
  const QString id = co_await repository_.mkdir(drive, parentPath, name);
  FileEntry folder = makeFileEntry(parentPath, name, true, 0, now(), id);
  folder.typeCategory = FileTypeCategory::folder;
  replace(driveGuid, parentPath, {}, folder);
}

void BrowseController::noteUploaded(const QString& driveGuid, const QString& name,
                                    const QString& parentPath, const QString& remoteId,
                                    qint64 sizeBytes) {
  replace(driveGuid, parentPath, {},
          makeFileEntry(parentPath, name, false, sizeBytes, now(), remoteId));
}

void BrowseController::noteFolderCreated(const QString& driveGuid, const QString& name,
                                         const QString& parentPath) {
  const FileEntry folder = makeFileEntry(parentPath, name, true, 0, now());
  if (!shows(driveGuid, parentPath)) return;
  if (std::ranges::count(value().entries, folder.path, &FileEntry::path) > 0) return;
  replace(driveGuid, parentPath, {}, folder);
}

bool BrowseController::shows(const QString& driveGuid, const QString& folder) const {
  return value().driveGuid == driveGuid && value().path == folder;
}

void BrowseController::replace(const QString& driveGuid, const QString& folder, QSet<QString> paths,
                               const std::optional<FileEntry>& added) {
  if (!shows(driveGuid, folder)) return;
  FileEntries chunk;
  if (added) {
    paths.insert(added->path);
    chunk.append(std::make_shared<FileEntry>(*added));
  }
  const auto replace_in = [&](FileEntries& entries) {
    const auto goes = [&](const FileEntryRef& entry) { return paths.contains(entry->path); };
    if (std::ranges::any_of(std::as_const(entries), goes)) {
      entries.erase(std::remove_if(entries.begin(), entries.end(), goes), entries.end());
    }
    entries = browseMergeChunk(entries, chunk, value());
  };
  if (value().isLoading) {
    changed_meanwhile_.unite(paths);
    replace_in(arrived_);
  }
  edit([&](BrowserState& state) {
    replace_in(state.entries);
    state.selectedPaths.remove(paths);
  });
}

QDateTime BrowseController::now() const {
  return QDateTime::fromSecsSinceEpoch(std::chrono::system_clock::to_time_t(clock_.now()), Qt::UTC);
}

void BrowseController::reportError(const std::exception_ptr& error) {
  const std::optional<InterruptedWork> progress = std::exchange(batch_progress_, std::nullopt);
  if (const auto lapse = errorAs<ReauthRequiredException>(error)) {
    if (lapse->driveGuid != value().driveGuid) return;
    interrupted_work_ = progress.value_or(InterruptedWork{.driveGuid = lapse->driveGuid});
  }
  publishError(error, value());
}

void BrowseController::reportLapsedSignIn(const QString& driveGuid,
                                          const std::exception_ptr& error) {
  if (driveGuid == value().driveGuid && !state().error) publishError(error, value());
}

std::optional<InterruptedWork> BrowseController::takeInterruptedWork() {
  return std::exchange(interrupted_work_, std::nullopt);
}

}  // namespace ui
