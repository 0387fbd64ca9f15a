#include "ui/screens/browse/browse_page_model.h"

#include "ui/browse/browse_host.h"
#include "ui/drives/drive_lookup.h"
#include "ui/l10n/localization_scope.h"

namespace ui {
namespace {

constexpr Duration kFilterPause = std::chrono::milliseconds(300);

template <class T>
bool assign(T& target, T value) {
  return std::exchange(target, value) != value;
}

}  // namespace

Screen browsePage(BrowseHost& host, Clock& clock, const LocalizationScope& l10n) {
  return {"browse/BrowsePage.qml",
          [&] { return std::make_shared<BrowsePageModel>(host, clock, l10n); }};
}

BrowsePageModel::BrowsePageModel(BrowseHost& host, Clock& clock, const LocalizationScope& l10n)
    : host_(host),
      controller_(host.browser.controller),
      clock_(clock),
      l10n_(l10n),
      rows_(host.browser, l10n, this),
      lock_rows_(this) {
  const Browser& browser = host.browser;
  const auto update = [this] { updateView(); };
  const auto update_drives = [this] { updateDrives(false); };
  const auto update_lock_rows = [this] { updateLockRows(); };
  for (const Observable* source : std::initializer_list<const Observable*>{
           &controller_, &browser.locks, &browser.lockPanel, &browser.transfers.activeCount(),
           &host.currentDrive(), &host.reauth}) {
    source->watch(this, update);
  }
  host.drives.watch(this, update_drives);
  host.currentDrive().watch(this, update_drives);
  browser.recent.watch(this, update_drives);
  browser.locks.watch(this, update_lock_rows);
  browser.lockPanel.watch(this, update_lock_rows);
  const auto update_all = [this] {
    updateView();
    updateDrives(false);
    updateLockRows();
  };
  connect(&l10n, &LocalizationScope::changed, this, update_all);
  update_all();
  host.pageShown.set(true);
  pick(controller_.value().driveGuid);  // An error of the last visit may be over.
}

BrowsePageModel::~BrowsePageModel() { host_.pageShown.set(false); }

void BrowsePageModel::updateView() {
  const auto snapshot = controller_.snapshot();
  const BrowserState& state = *snapshot->value;
  rows_.update();
  if (assign(view_, browsePageViewOf(l10n_.texts(), host_, rows_.entries()))) emit viewChanged();
  const std::optional<Drive>& drive = host_.currentDrive().state();
  if (assign(crumbs_, browseCrumbsOf(drive ? drive->name : state.driveGuid, state.path))) {
    emit crumbsChanged();
  }
  // What was typed for another folder is dropped.
  if (assign(seen_filter_, {state.filter, browseTransferKey(state.driveGuid, state.path)})) {
    filter_pause_.cancel();
    if (assign(filter_text_, state.filter)) emit filterTextChanged();
  }
  if (!menu_open_) return;
  if (menu_selection_ != state.selectedPaths) return emit menuOutdated();
  updateMenu();
  if (menu_.empty()) emit menuOutdated();
}

void BrowsePageModel::updateDrives(bool always) {
  const AppLocalizations& texts = l10n_.texts();
  const std::vector<Drive> all = host_.drives.state().value.value_or(std::vector<Drive>());
  const auto cards_of = [&](const std::vector<Drive>& drives) {
    std::vector<DriveCardView> cards;
    for (const Drive& drive : drives) cards.push_back(driveCardOf(texts, drive));
    return cards;
  };
  const std::vector<Drive> found = browsableDrives(all, launcherQuery());
  std::vector<DriveCardView> recent;
  for (const BrowseRecentEntry& entry : host_.browser.recent.state()) {
    const std::optional<Drive> drive = driveWithGuid(found, entry.guid);
    if (!drive) continue;
    recent.push_back(driveCardOf(texts, *drive));
    recent.back().subtitle = entry.lastPath.isEmpty()
                                 ? texts.browseDriveRoot()
                                 : browseSegmentsOf(entry.lastPath).join(" › ");
  }
  const std::optional<Drive>& current = host_.currentDrive().state();
  bool changed = always;
  changed |= assign(recent_cards_, recent);
  changed |= assign(all_cards_, cards_of(found));
  changed |= assign(chip_cards_, cards_of(browsableDrives(all, chip_query_)));
  changed |= assign(has_drives_, !browsableDrives(all, {}).empty());
  changed |= assign(drive_, current ? driveCardOf(texts, *current) : DriveCardView());
  if (changed) emit drivesChanged();
}

void BrowsePageModel::updateMenu() {
  const ActionAvailability& actions = host_.browser.actions().state();
  if (assign(menu_,
             browseMenuOf(l10n_.texts(), controller_.value(), actions, menu_on_background_))) {
    emit menuChanged();
  }
}

void BrowsePageModel::updateLockRows() {
  const DriveLockState& locks = host_.browser.locks.state();
  const LockedFilesPanelState& panel = host_.browser.lockPanel.state();
  const QSet<QString> missing =
      panel.driveGuid == locks.driveGuid ? panel.missing : QSet<QString>();
  lock_rows_.setRows(buildLockedFileRows(l10n_.texts(), locks, missing));
}

QString BrowsePageModel::launcherQuery() const { return host_.launcherQuery.state(); }

void BrowsePageModel::setLauncherQuery(const QString& query) {
  host_.launcherQuery.set(query);
  updateDrives(true);
}

void BrowsePageModel::setChipQuery(const QString& query) {
  if (assign(chip_query_, query)) updateDrives(true);
}

void BrowsePageModel::editFilter(const QString& text) {
  if (assign(filter_text_, text)) emit filterTextChanged();
  filter_pause_ = clock_.after(kFilterPause, [this] { controller_.setFilter(filter_text_); });
}

double BrowsePageModel::scrollOffset() const { return controller_.scrollOffset; }

void BrowsePageModel::setScrollOffset(double offset) { controller_.scrollOffset = offset; }

void BrowsePageModel::pick(const QString& driveGuid) { spawn(controller_.openDrive(driveGuid)); }

void BrowsePageModel::navigateTo(int depth) { spawn(controller_.navigateTo(depth)); }

void BrowsePageModel::run(const QString& command) {
  BrowseCommands& commands = host_.commands;
  Browser& browser = host_.browser;
  const QString label = drive_.name;
  const std::map<QString, std::function<void()>> table = {
      {"download", [&] { spawn(commands.runDownload(label)); }},
      {"rename", [&] { spawn(commands.runRename()); }},
      {"move", [&] { spawn(commands.runMove()); }},
      {"delete", [&] { spawn(commands.runDelete()); }},
      {"newFolder", [&] { spawn(commands.runNewFolder()); }},
      {"uploadFiles", [&] { spawn(commands.runUploadFiles(label)); }},
      {"uploadFolder", [&] { spawn(commands.runUploadFolder(label)); }},
      {"refresh", [&] { spawn(controller_.refresh()); }},
      {"refreshWithLocks", [&] { spawn(commands.runRefresh()); }},
      {"lock", [&] { spawn(commands.runLock(commands.lockTargets())); }},
      {"unlock", [&] { spawn(commands.runUnlock(commands.lockTargets())); }},
      {"forceUnlock", [&] { spawn(commands.runForceUnlock(commands.lockTargets())); }},
      {"lockedFiles", [&] { spawn(browser.lockPanel.open()); }},
      {"toggleLockPanel", [&] { browser.lockPanel.toggle(); }},
      {"refreshLockPanel", [&] { spawn(browser.lockPanel.refresh()); }},
      {"toggleAll",
       [&] { view_.allSelected ? controller_.clearSelection() : controller_.selectAll(); }},
      {"home", [&] { controller_.goHome(); }},
      {"cancelConnect", [&] { controller_.cancelConnect(); }},
      {"reconnect", [&] { spawn(controller_.reconnect()); }},
      {"cancelSignIn", [&] { host_.reauth.cancelSignIn(); }},
      {"cancelTransfers", [&] { spawn(browser.transfers.cancelAll()); }}};
  table.at(command)();
}

void BrowsePageModel::sortBy(const QString& field) {
  const bool reverse = field == view_.sortField && view_.ascending;
  controller_.setSort(field == "size"       ? BrowserSortField::size
                      : field == "modified" ? BrowserSortField::modified
                                            : BrowserSortField::name,
                      reverse ? SortDirection::descending : SortDirection::ascending);
}

bool BrowsePageModel::pressKey(int key) {
  const FileEntries selected = browseSelectedEntries(controller_.value());
  if (key == Qt::Key_Escape) {
    controller_.clearSelection();
  } else if (key == Qt::Key_Delete && view_.canDelete) {
    spawn(host_.commands.runDelete());
  } else if (key == Qt::Key_Return && selected.size() == 1 && selected[0]->isDir) {
    spawn(controller_.enterFolder(*selected[0]));
  } else {
    return false;
  }
  return true;
}

QString BrowsePageModel::pathAt(int row) const {
  return rows_.at(row) ? rows_.at(row)->path : QString();
}

bool BrowsePageModel::isFolderAt(int row) const { return rows_.at(row) && rows_.at(row)->isDir; }

void BrowsePageModel::tap(const QString& path, bool shift) {
  if (path.isEmpty()) return controller_.clearSelection();
  if (std::ranges::count(rows_.entries(), path, &FileEntry::path) == 0) return;
  shift ? controller_.extendSelectionTo(path) : controller_.toggleSelect(path);
}

void BrowsePageModel::open(int row) {
  if (const FileEntryRef entry = rows_.at(row)) spawn(controller_.enterFolder(*entry));
}

bool BrowsePageModel::prepareMenu(int row) {
  const QString path = pathAt(row);
  menu_open_ = false;
  menu_on_background_ = path.isEmpty();
  if (!path.isEmpty() && !controller_.value().selectedPaths.contains(path))
    controller_.selectOnly(path);
  menu_selection_ = controller_.value().selectedPaths;
  updateMenu();
  return menu_open_ = !menu_.empty();
}

int BrowsePageModel::beginDrag(const QString& path) {
  dragged_.clear();
  if (!view_.folderReady || path.isEmpty()) return 0;
  if (!controller_.value().selectedPaths.contains(path)) controller_.selectOnly(path);
  dragged_ = browseSelectedEntries(controller_.value());
  return dragged_.size();
}

bool BrowsePageModel::canDropInto(const QString& folder) const {
  return view_.folderReady && browseCanDropInto(folder, dragged_, controller_.value().path);
}

void BrowsePageModel::dropInto(const QString& folder) {
  if (canDropInto(folder)) spawn(host_.commands.runMoveToUnlocked(folder));
  dragged_.clear();
}

void BrowsePageModel::dropUrls(const QList<QUrl>& urls) {
  QStringList paths;
  for (const QUrl& url : urls) paths.append(url.toLocalFile());
  if (view_.folderReady) spawn(host_.commands.runUploadPaths(drive_.name, paths));
}

void BrowsePageModel::goToLock(const QString& serverPath) {
  const auto path =
      lockEntryPathOf(host_.browser.locks.state().remotePath.value_or(""), serverPath);
  if (path) spawn(controller_.enterFolder({.path = browseParentOf(*path), .isDir = true}));
}

void BrowsePageModel::releaseLock(const QString& serverPath) {
  const DriveLockState& locks = host_.browser.locks.state();
  if (!locks.byServerPath.contains(serverPath)) return;
  const LockedFile lock = locks.byServerPath[serverPath];
  const std::vector<BrowseLockTarget> target = {
      {lock.remoteId, browseBasename(serverPath), lock.serverPath}};
  spawn(locks.isMine(lock) ? host_.commands.runUnlock(target)
                           : host_.commands.runForceUnlock(target));
}

}  // namespace ui
