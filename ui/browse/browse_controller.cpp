// Opening, listing, order and selection. The changes are in browse_operations.cpp.
#include "ui/browse/browse_controller.h"

#include "ui/browse/browse_errors.h"
#include "ui/browse/browse_prefs.h"
#include "ui/browse/flow.h"
#include "ui/browse/protocol_file_repository.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

using Published = AsyncValue<BrowserState>;

QString depthNote(const QString& guid, const QString& path) {
  return "drive_guid=" + guid + " depth=" + QString::number(browseSegmentsOf(path).size());
}

// SFTP and FTP have no word of their own for a missing folder.
bool mayBeMissingFolder(const std::exception_ptr& error) {
  const auto failure = errorAs<FileListException>(error);
  return failure && (failure->kind == FileListErrorKind::pathNotFound ||
                     failure->kind == FileListErrorKind::unknown);
}

// Another try at a refused sign-in could lock the account.
bool mayPassByItself(const std::exception_ptr& error) {
  const auto failure = errorAs<FileListException>(error);
  return failure && (failure->kind == FileListErrorKind::network ||
                     failure->kind == FileListErrorKind::timeout ||
                     failure->kind == FileListErrorKind::unknown);
}

}  // namespace

BrowseController::BrowseController(Clock& clock, TsbrSessionManager& sessions,
                                   ProtocolFileRepository& repository, BrowseRecentDrives& recent,
                                   const StateHolder<bool>& resumeLastPath)
    : StateHolder(Published::data({})),
      clock_(clock),
      sessions_(sessions),
      repository_(repository),
      recent_(recent),
      resume_last_path_(resumeLastPath) {}

Task<> BrowseController::openDrive(QString driveGuid) {
  if (driveGuid.isEmpty()) co_return;
  if (driveGuid == value().driveGuid) {
    if (value().error) co_await reconnect();
    co_return;
  }
  sessions_.release(value().driveGuid);
  QString path = resume_last_path_.state() ? recent_.lastPathOf(driveGuid) : QString();
  TsLog::m("browse", "드라이브를 연다 drive_guid=" + driveGuid);
  while (true) {
    const int generation = load_generation_ + 1;
    co_await load(driveGuid, path, false);
    if (path.isEmpty() || load_generation_ != generation || !mayBeMissingFolder(value().error))
      break;
    path = browseParentOf(path);
    TsLog::m("browse", "이어서 연 폴더가 없다 — 한 칸 물러난다 " + depthNote(driveGuid, path));
  }
}

Task<> BrowseController::enterFolder(FileEntry entry) {
  if (!entry.isDir || value().driveGuid.isEmpty()) return readyTask();
  return load(value().driveGuid, entry.path, false);
}

Task<> BrowseController::navigateTo(int depth) {
  const QString path = browsePathAt(value().path, depth);
  return path == value().path ? readyTask() : load(value().driveGuid, path, false);
}

Task<> BrowseController::refresh() { return load(value().driveGuid, value().path, true); }

Task<> BrowseController::reconnect() {
  sessions_.release(value().driveGuid);
  return load(value().driveGuid, value().path, false);
}

Task<> BrowseController::reconnectOnceBack() {
  if (!mayPassByItself(value().error) || std::exchange(looks_for_server_, true)) co_return;
  const int generation = load_generation_;
  const QString guid = value().driveGuid, path = value().path;
  sessions_.releaseUnlessTyped(guid);
  const std::exception_ptr error = co_await errorOf(repository_.list(guid, path));
  looks_for_server_ = false;
  if (generation == load_generation_ && !mayPassByItself(error)) co_await load(guid, path, true);
}

Task<> BrowseController::reconnectWith(BrowseSignIn signIn) {
  const QString guid = value().driveGuid;
  if (guid.isEmpty()) return readyTask();
  sessions_.release(guid);
  // The listing joins this open, and shows its failure.
  spawn(errorOf(sessions_.ensureWith(guid, std::move(signIn))));
  return load(guid, value().path, false);
}

void BrowseController::goHome() { toLauncher("런처로 돌아간다"); }

void BrowseController::cancelConnect() { toLauncher("연결을 취소한다(화면 복귀)"); }

void BrowseController::toLauncher(const char* reason) {
  const QString guid = value().driveGuid;
  if (guid.isEmpty()) return;
  TsLog::m("browse", reason + (" drive_guid=" + guid));
  spawn(load({}, {}, false));
  sessions_.release(guid);
}

Task<> BrowseController::driveEdited(QString driveGuid, bool rootChanged, Task<> listRefresh) {
  if (driveGuid.isEmpty()) co_return;
  TsLog::m("browse", "드라이브가 바뀌어 세션을 놓는다 drive_guid=" + driveGuid +
                         " root_changed=" + (rootChanged ? "true" : "false"));
  sessions_.release(driveGuid);
  if (rootChanged) recent_.clearLastPath(driveGuid);
  if (value().driveGuid != driveGuid) co_return;
  if (rootChanged) {
    // At once: the same paths now name other items.
    ++load_generation_;
    load_done_.complete();
    edit([](BrowserState& state) {
      state.entries.clear();
      state.selectedPaths = {};
      state.path.clear();
      state.isLoading = true;
    });
  }
  const std::exception_ptr error = co_await whileAlive(this, errorOf(std::move(listRefresh)));
  if (error) TsLog::w("browse", "드라이브 목록을 다시 읽지 못했다", error);
  if (value().driveGuid == driveGuid) co_await load(driveGuid, value().path, false);
}

void BrowseController::driveDeleted(const QString& driveGuid) {
  if (driveGuid.isEmpty()) return;
  TsLog::m("browse", "지운 드라이브를 잊는다 drive_guid=" + driveGuid);
  recent_.forget(driveGuid);
  if (value().driveGuid == driveGuid) toLauncher("지운 드라이브의 탐색을 닫는다");
  sessions_.release(driveGuid);
}

void BrowseController::reset() {
  ++load_generation_;
  load_done_.complete();
  arrived_.clear();
  scrollOffset = 0;
  selection_anchor_.reset();
  batch_progress_ = interrupted_work_ = std::nullopt;
  setState(Published::data({}));
}

Task<> BrowseController::load(QString driveGuid, QString path, bool preserveSelection) {
  const int generation = ++load_generation_;
  const Completer<> done;
  std::exchange(load_done_, done).complete();
  arrived_.clear();
  changed_meanwhile_.clear();

  BrowserState start{.isLoading = !driveGuid.isEmpty(),
                     .sortField = value().sortField,
                     .sortDirection = value().sortDirection,
                     .driveGuid = driveGuid,
                     .path = path};
  if (preserveSelection) {
    start.entries = value().entries;
    start.selectedPaths = value().selectedPaths;
    start.filter = value().filter;
  } else {
    scrollOffset = 0;
    selection_anchor_.reset();
  }
  setState(Published::data(start));
  if (driveGuid.isEmpty()) return readyTask();
  recent_.record(driveGuid, path);
  spawn(list(generation, std::move(start), done));
  return whileAlive(this, done.wait());
}

Task<> BrowseController::list(int generation, BrowserState start, Completer<> done) {
  std::exception_ptr error = co_await errorOf(listOnce(generation, start));
  const auto failure = errorAs<FileListException>(error);
  if (generation == load_generation_ && failure && failure->kind == FileListErrorKind::unknown) {
    // A new session tells more of a server that is down than a listing in the old one, and lists
    // the folder if it is back.
    sessions_.releaseUnlessTyped(start.driveGuid);
    error = co_await errorOf(repository_.hold(start.driveGuid));
    if (!error) error = co_await errorOf(listOnce(generation, start));
  }
  if (error && generation == load_generation_) {
    // Half a listing is not shown as the folder.
    BrowserState base = value();
    base.entries = browseMergeChunk({}, start.entries, base);
    base.selectedPaths.keepOnly(base.entries);
    base.loaded = 0;
    arrived_.clear();
    publishError(error, std::move(base));
  }
  done.complete();
}

Task<> BrowseController::listOnce(int generation, BrowserState start) {
  if (generation != load_generation_) co_return;
  arrived_.clear();
  const auto on_entries = [this, generation, loaded = 0](FileEntries chunk) mutable {
    if (generation != load_generation_) return;
    loaded += chunk.size();
    const auto outdated = [this](const FileEntryRef& entry) {
      return changed_meanwhile_.contains(entry->path);
    };
    chunk.erase(std::remove_if(chunk.begin(), chunk.end(), outdated), chunk.end());
    arrived_ = browseMergeChunk(arrived_, std::move(chunk), value());
    edit([&](BrowserState& state) {
      state.entries = arrived_;
      state.loaded = loaded;
    });
  };
  const FolderListing listing =
      co_await repository_.listChunked(start.driveGuid, start.path, on_entries);
  if (generation != load_generation_) co_return;
  edit([&](BrowserState& state) {
    state.entries = std::exchange(arrived_, {});
    state.selectedPaths.keepOnly(state.entries);
    state.isLoading = false;
    state.truncated = listing.truncated;
  });
}

void BrowseController::edit(const std::function<void(BrowserState&)>& edit) {
  update([&](Published& published) { edit(*published.value); });
}

void BrowseController::publishError(const std::exception_ptr& error, BrowserState base) {
  if (isReauthRequired(error)) {
    TsLog::m("browse", "재인증 필요 감지 drive_guid=" + base.driveGuid);
    setState(Published::failure(error, std::move(base)));
    emit reauthRequired();
    return;
  }
  TsLog::w("browse", "목록을 읽지 못했다 " + depthNote(base.driveGuid, base.path), error);
  base.isLoading = false;
  base.error = error;
  setState(Published::data(std::move(base)));
}

void BrowseController::setSort(BrowserSortField field, SortDirection direction) {
  edit([&](BrowserState& state) {
    state.sortField = field;
    state.sortDirection = direction;
    state.entries = browseMergeChunk({}, state.entries, state);
    arrived_ = browseMergeChunk({}, arrived_, state);
  });
}

void BrowseController::setFilter(const QString& text) {
  if (text != value().filter) edit([&](BrowserState& state) { state.filter = text; });
}

void BrowseController::selectOnly(const QString& path) {
  selection_anchor_ = path;
  edit([&](BrowserState& state) {
    state.selectedPaths = {};
    state.selectedPaths.add(path);
  });
}

void BrowseController::toggleSelect(const QString& path) {
  selection_anchor_ = path;
  if (value().selectedPaths.contains(path)) return deselect({path});
  edit([&](BrowserState& state) { state.selectedPaths.add(path); });
}

void BrowseController::extendSelectionTo(const QString& path) {
  const FileEntries visible = browseVisibleEntries(value());
  const auto target = std::ranges::find(visible, path, &FileEntry::path);
  const auto anchor = std::ranges::find(visible, selection_anchor_.value_or(""), &FileEntry::path);
  if (target == visible.end() || anchor == visible.end()) return toggleSelect(path);
  edit([&](BrowserState& state) {
    for (auto entry = std::min(target, anchor); entry <= std::max(target, anchor); ++entry) {
      state.selectedPaths.add((*entry)->path);
    }
  });
}

void BrowseController::selectAll() {
  edit([](BrowserState& state) {
    state.selectedPaths = {};
    for (const FileEntryRef& entry : browseVisibleEntries(state))
      state.selectedPaths.add(entry->path);
  });
}

void BrowseController::clearSelection() {
  selection_anchor_.reset();
  edit([](BrowserState& state) { state.selectedPaths = {}; });
}

void BrowseController::deselect(const QSet<QString>& paths) {
  if (!paths.isEmpty()) edit([&](BrowserState& state) { state.selectedPaths.remove(paths); });
}

BrowseBatch BrowseController::selectedBatch() const {
  QHash<QString, FileEntryRef> by_path;
  for (const FileEntryRef& entry : browseSelectedEntries(value())) by_path[entry->path] = entry;
  BrowseBatch batch{value().driveGuid, value().path, {}};
  for (const QString& path : value().selectedPaths.paths()) {
    if (const FileEntryRef entry = by_path.value(path)) batch.entries.append(entry);
  }
  return batch;
}

}  // namespace ui
