#include "ui/drives/drives_visit.h"

#include <QFileInfo>

#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/log_path.h"
#include "ui/log/ts_log.h"
#include "ui/shell/mobile_app_notice.h"
#include "ui/shell/shell.h"
#include "ui/shell/unopened_place.h"

namespace ui {

DrivesVisit::DrivesVisit(Drives& drives) : drives_(drives) {
  drives.page = this;
  drives.controller.follow(this, &DrivesVisit::measureNewlyMounted);
  drives.errors.watch(this, &DrivesVisit::measureNewlyMounted);
  drives.needs.shell.windowActive.watch(this, [this] {
    if (drives_.needs.shell.windowActive.state()) spawn(onResume());
  });
  // Once the page stands.
  QMetaObject::invokeMethod(
      this, [this] { spawn(greet()); }, Qt::QueuedConnection);
}

Task<> DrivesVisit::greet() {
  const QPointer alive(this);
  try {
    co_await maybeShowFskitOnboarding();
  } catch (const std::exception& error) {
    TsLog::w("ui", "FSKit 온보딩이 실패했다", error);
  }
  if (!alive) co_return;
  spawn(maybeShowMobileNotice());
  const FskitStatusResult status = co_await drives_.probes.fskitStatus();
  if (alive) local_disk_unsupported_.set(status.mountsThroughFskit());
}

Task<> DrivesVisit::maybeShowFskitOnboarding() {
  const QPointer alive(this);
  const QPointer drives(&drives_);
  if (drives->onboardingDone || std::exchange(drives->onboardingInFlight, true)) co_return;
  const FskitStatusResult status = co_await drives->probes.fskitStatus();
  if (drives) drives->onboardingInFlight = false;
  if (!alive || status.kind == FskitStatusResult::kFailed)
    co_return;  // The next visit tries again.
  drives->onboardingDone = true;
  if (status.onboarding == FskitOnboarding::enableExtension) {
    TsLog::m("ui", "FSKit 온보딩: 확장을 켜라는 안내");
    co_await showGuidance(FsExtensionStatus::fskitDisabled, true);
  } else if (status.onboarding == FskitOnboarding::notRegistered) {
    TsLog::m("ui", "FSKit 온보딩: 재설치 안내");
    co_await showGuidance(FsExtensionStatus::fskitNotRegistered, true);
  }
}

Task<> DrivesVisit::showGuidance(FsExtensionStatus status, bool reveal_window) {
  return drives_.guidance.show([=, this] {
    if (reveal_window) drives_.links.revealWindow("FSKit 안내");
    if (status == FsExtensionStatus::fskitNotRegistered) {
      return drives_.dialogs.showFskitNotRegisteredDialog();
    }
    return drives_.dialogs.showFskitEnableDialog([alive = QPointer(this)] {
      if (alive) spawn(alive->openExtensionSettings());
    });
  });
}

Task<> DrivesVisit::maybeShowMobileNotice() {
  if (drives_.guidance.open() || std::exchange(drives_.mobileNoticeTried, true)) return readyTask();
  const Drives::Needs& needs = drives_.needs;
  return runMobileAppNotice({
      .webSite = needs.mobileAppSite,
      .waitUntilVisible = drives_.links.windowVisible,
      .pageIsShown = [alive = QPointer(this)] { return !alive.isNull(); },
      .showDialog =
          [&needs] { return showMobileAppNoticeDialog(needs.shell.dialogs, needs.l10n.texts()); },
      .openAddress = needs.desktop.openExternalUrl,
  });
}

Task<> DrivesVisit::openExtensionSettings() const {
  static constexpr const char* kPanes[] = {
      "com.apple.ExtensionsPreferences?extensionPointIdentifier=com.apple.fskit.fsmodule",
      "com.apple.LoginItems-Settings.extension", "com.apple.ExtensionsPreferences"};
  const auto open = drives_.needs.desktop.openSystemSettings;
  try {
    for (const char* pane : kPanes) {
      const bool opened = co_await open(QString("x-apple.systempreferences:") + pane);
      if (opened) co_return;
    }
    TsLog::w("ui", "확장 설정을 열지 못했다");
  } catch (const std::exception& error) {
    TsLog::w("ui", "확장 설정 열기가 실패했다", error);
  }
}

Task<> DrivesVisit::onResume() {
  const QPointer alive(this);
  co_await drives_.controller.refresh();
  if (!alive) co_return;
  measured_.clear();
  measureNewlyMounted();
}

// Also those that something else has mounted, such as the agent at its start.
void DrivesVisit::measureNewlyMounted() {
  const auto list = drives_.controller.snapshot();
  if (!list->value) return;
  const QSet<QString> before = std::exchange(measured_, {});
  for (const Drive& drive : *list->value) {
    if (drive.state == DriveState::connected &&
        !drives_.errors.has(drive.id, MountFailureKind::mountMissing)) {
      measured_.insert(drive.id);
    }
  }
  for (const Drive& drive : *list->value) {
    if (measured_.contains(drive.id) && !before.contains(drive.id) &&
        !connecting_.contains(drive.id)) {
      spawn(drives_.controller.refreshUsage(drive));
    }
  }
}

Task<> DrivesVisit::run(QString id, DriveAction action) {
  const std::optional<Drive> drive = drives_.controller.find(id);
  if (!drive) return readyTask();
  switch (action) {
    case DriveAction::open:
      return openMountPath(*drive);
    case DriveAction::disconnect:
      return drives_.runDisconnectFlow(this, *drive);
    case DriveAction::connect:
    case DriveAction::retry:
      return connectDrive(id, false);
    case DriveAction::browse:
      drives_.links.openInBrowser(drive->guid);
      break;
    case DriveAction::log:
      openLog(*drive);
      break;
    case DriveAction::more:
      break;
  }
  return readyTask();
}

Task<> DrivesVisit::run(QString id, DriveMenuAction action) {
  using enum DriveMenuAction;
  const QPointer alive(this);
  const std::optional<Drive> found = drives_.controller.find(id);
  if (!found) co_return;
  const Drive& drive = *found;
  DrivesController& controller = drives_.controller;
  const MountDialogs& dialogs = drives_.dialogs;

  if (action == open) {
    co_await openMountPath(drive);
  } else if (action == log) {
    openLog(drive);
  } else if (action == edit) {
    drives_.links.startEditDrive(drive);
  } else if (action == remove) {
    const bool yes = co_await dialogs.confirmDeleteDrive(drive.name);
    if (alive && yes) co_await controller.deleteDrive(drive);
  } else if (action == duplicate) {
    co_await duplicateDrive(drive);
  } else {
    Task<bool> asked = action == unpublish
                           ? dialogs.confirmUnpublishDrive(drive.name)
                           : dialogs.confirmPublishDrive(drive.name, action == republish);
    const bool yes = co_await asked;
    if (alive && yes) co_await controller.setPublished(drive, action != unpublish);
  }
}

Task<> DrivesVisit::duplicateDrive(Drive drive) {
  const QPointer alive(this);
  DrivesController& controller = drives_.controller;
  QStringList names;
  for (const Drive& listed : *controller.state().value) names << listed.name;
  const QString name = copiedDriveName(drive.name, names);
  const bool yes = co_await drives_.dialogs.confirmDuplicateDrive(name, drive.name);
  if (!alive || !yes) co_return;
  co_await controller.duplicateDrive(drive, name);
  if (!alive || !copySignsInAnew(drive.type)) co_return;
  for (const Drive& listed : controller.state().value.value_or(DriveList())) {
    if (listed.name == name) co_return drives_.links.startEditDrive(listed);
  }
}

Task<> DrivesVisit::openMountPath(Drive drive) {
  const QPointer alive(this);
  if (drive.mountPath.value_or("").isEmpty()) co_return;
  if (drives_.errors.has(drive.id, MountFailureKind::openFailed)) drives_.errors.clear(drive.id);
  const bool opened = co_await drives_.needs.desktop.openPath(*drive.mountPath);
  if (!alive || opened) co_return;
  const MountPointStatus status = co_await drives_.probes.mountStatus(*drive.mountPath);
  if (!alive) co_return;
  if (status != MountPointStatus::mounted)
    co_return drives_.errors.record(drive.id, MountFailure::of(MountFailureKind::openFailed));
  // Nothing is wrong with the drive: no program here shows folders.
  const Drives::Needs& needs = drives_.needs;
  co_await tellPlaceUnlessOpened(readyTask(false), *drive.mountPath, drive.name,
                                 needs.shell.dialogs, needs.l10n.texts());
}

void DrivesVisit::openLog(const Drive& drive) {
  const Drives::Needs& needs = drives_.needs;
  const AppLocalizations& texts = needs.l10n.texts();
  const std::optional<QString> file = ts3svcLogFile(drive.name);
  if (!file) return;
  // A drive that was never mounted here has none yet.
  const QString place = QFile::exists(*file) ? *file : QFileInfo(*file).path();
  spawn(tellPlaceUnlessOpened(needs.desktop.revealFile(*file), place, texts.driveMenuLog(),
                              needs.shell.dialogs, texts));
}

Task<> DrivesVisit::restartServices(QString id) {
  const QPointer drives(&drives_);
  const std::optional<KillServicesResult> result = co_await drives->links.restartServices();
  if (drives && result) drives->slowUnmounts.setRestartResult(id, *result);
}

}  // namespace ui
