#include "ui/screens/drives/drives_page_model.h"

#include <algorithm>

#include "ui/l10n/localization_scope.h"

namespace ui {

Screen drivesScreen(Drives& drives) {
  return {"drives/DrivesPage.qml", [&drives] { return std::make_shared<DrivesPageModel>(drives); }};
}

DrivesPageModel::DrivesPageModel(Drives& drives) : drives_(drives), visit_(drives) {
  for (const Observable* holder : std::initializer_list<const Observable*>{
           &drives.controller, &drives.errors, &drives.recent, &drives.query, &drives.settling,
           &drives.slowUnmounts, &drives.refusedSignIns, &drives.links.role,
           &visit_.localDiskUnsupported()}) {
    holder->watch(this, &DrivesPageModel::update);
  }
  connect(&drives.needs.l10n, &LocalizationScope::changed, this, &DrivesPageModel::update);
  connect(&visit_, &DrivesVisit::mountStarted, this,
          [this](const QString& id) { emit mountStarted(driveRowKey(id)); });
  connect(&visit_, &DrivesVisit::mountFailed, this,
          [this](const QString& id) { emit mountFailed(driveRowKey(id)); });
  update();
}

DriveFacts DrivesPageModel::factsOf(const Drive& drive) const {
  const auto& slow = drives_.slowUnmounts.state();
  return {.failure = drives_.errors.of(drive.id),
          .signInRefused = drives_.refusedSignIns.state().contains(drive.guid),
          .role = drives_.links.role.state(),
          .busy = drives_.controller.isBusy(drive.id),
          .settling = drives_.settling.state().has_value(),
          .localDiskUnsupported = visit_.localDiskUnsupported().state(),
          .slowUnmount = slow.contains(drive.id) ? std::optional(slow.at(drive.id)) : std::nullopt};
}

void DrivesPageModel::update() {
  const AppLocalizations& texts = drives_.needs.l10n.texts();
  const auto list = drives_.controller.snapshot();
  DrivesPageView view{.body = list->error && !list->loading ? "error" : "loading",
                      .query = drives_.query.state(),
                      .refreshing = list->loading,
                      .settling = drives_.settling.state().has_value()};
  std::vector<DriveRowView> rows;
  if (list->value) {
    const DriveList& drives = *list->value;
    for (const DriveRowItem& item : buildDriveRows(drives, view.query, drives_.recent.state())) {
      rows.push_back(item.drive ? driveRowOf(*item.drive, factsOf(*item.drive), texts)
                                : driveHeaderOf(item, texts));
    }
    const auto count = [&](DriveState state) {
      return static_cast<int>(std::ranges::count(drives, state, &Drive::state));
    };
    view.body = drives.empty() ? "empty" : rows.empty() ? "noMatch" : "list";
    view.subtitle =
        texts.drivesSubtitle(static_cast<int>(drives.size()),
                             count(DriveState::connected) + count(DriveState::disconnecting));
    view.refreshFailed = list->error != nullptr;
    if (count(DriveState::connecting) > 0) view.settling = false;  // Its row says so.
  }
  rows_.setRows(std::move(rows));
  if (std::exchange(view_, view) != view) emit changed();
}

void DrivesPageModel::refresh() { spawn(drives_.controller.refresh()); }
void DrivesPageModel::search(const QString& query) { drives_.query.set(query); }
void DrivesPageModel::addDrive() { drives_.links.startAddDrive(); }

void DrivesPageModel::press(const QString& id, int action) {
  spawn(visit_.run(id, static_cast<DriveAction>(action)));
}

void DrivesPageModel::choose(const QString& id, int menu_action) {
  spawn(visit_.run(id, static_cast<DriveMenuAction>(menu_action)));
}

void DrivesPageModel::mountUnderOtherName(const QString& id) {
  spawn(visit_.connectUnderOtherName(id));
}

void DrivesPageModel::openExtensionSettings() { spawn(visit_.openExtensionSettings()); }
void DrivesPageModel::restartServices(const QString& id) { spawn(visit_.restartServices(id)); }

}  // namespace ui
