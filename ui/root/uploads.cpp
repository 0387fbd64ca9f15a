#include "platform/process.h"
#include "ui/browse/browse_host.h"
#include "ui/drives/drives.h"
#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/root/features.h"
#include "ui/screens/uploads/uploads_page_model.h"
#include "ui/settings/agent_settings_controller.h"
#include "ui/shell/burst_notifier.h"
#include "ui/state/worker.h"
#include "ui/uploads/recovered_uploads.h"
#include "ui/uploads/recovered_uploads_host.h"
#include "ui/uploads/upload_popup_gate.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

Task<bool> allowsPopup(const DriveProbes& probes) {
  co_return isUploadPopupAllowed(co_await probes.fskitStatus());
}

UploadsController& addController(Foundation& root, Backend& backend, Drives& drives) {
  auto& uploads = root.make<UploadsController>(UploadsController::Needs{
      .clock = root.outside.clock,
      .service = backend.channels.fs(),
      .agent = &backend.channels.agent(),
      .isDriveMounted =
          [&](const UploadItem& item) {
            return isUploadDriveMounted(drives.controller.state().value, item);
          },
      .saveByCopy = [&] { return usesFskit(drives.probes.fskitStatus); },
      .findRecovered =
          [](QStringList keys) {
            return runOnWorker(
                [keys] { return findRecoveredUploads(resolveRecoveredUploadsRoot(), keys); });
          }});
  QObject::connect(&backend.channels, &Channels::renewed, &uploads, &UploadsController::reset);
  QObject::connect(&drives.repository, &DrivesRepository::agentMountChanged, &uploads,
                   [&](const JsonObject& event) {
                     if (textOrEmpty(event, "data/method") == "disconnected")
                       uploads.endMount(event);
                   });
  uploads.watch(&uploads, [&] { root.shell.activeUploads.set(uploads.state().activeCount()); });
  drives.links.resetUploads = [&] { uploads.reset(); };
  drives.links.failedUploadsOn = [&](const QString& name, const QString& path) {
    return uploads.state().failedUploadsOn(name, path);
  };
  return uploads;
}

// `reason` follows the text about one.
BurstNotifier* makeToasts(Foundation& root, HelperChannel& tray, const char* kind,
                          QString (AppLocalizations::*one)(const QString&) const,
                          QString (AppLocalizations::*many)(qint64) const,
                          const QString& (AppLocalizations::*reason)() const = nullptr) {
  return &root.make<BurstNotifier>(
      root.outside.clock, kind,
      [&tray, one, reason](const QString& name) {
        const QString text = (tray.texts().*one)(name);
        tray.showCriticalToast(reason ? text + " " + (tray.texts().*reason)() : text);
      },
      [&tray, many](int count) { tray.showCriticalToast((tray.texts().*many)(count)); });
}

void addToasts(Foundation& root, HelperChannel& tray, const UploadsController& uploads,
               const BrowseTransferController& transfers) {
  using Texts = AppLocalizations;
  BurstNotifier* const of_uploads =
      makeToasts(root, tray, "실패", &Texts::uploadFailToastOne, &Texts::uploadFailToastMany);
  QObject::connect(&uploads, &UploadsController::uploadFailed, of_uploads, &BurstNotifier::add);
  QObject::connect(&transfers, &BrowseTransferController::uploadFailed, of_uploads,
                   &BurstNotifier::add);
  QObject::connect(
      &uploads, &UploadsController::changeFailed,
      makeToasts(root, tray, "실패", &Texts::changeFailToastOne, &Texts::changeFailToastMany),
      &BurstNotifier::add);
  QObject::connect(&uploads, &UploadsController::deleteSparedOthersWork,
                   makeToasts(root, tray, "실패", &Texts::changeFailToastOne,
                              &Texts::changeFailToastMany, &Texts::uploadsReasonSavedByOthers),
                   &BurstNotifier::add);
  QObject::connect(&uploads, &UploadsController::renameFoundNameTaken,
                   makeToasts(root, tray, "실패", &Texts::changeFailToastOne,
                              &Texts::changeFailToastMany, &Texts::uploadsReasonAlreadyExists),
                   &BurstNotifier::add);
  QObject::connect(&uploads, &UploadsController::itemStale,
                   makeToasts(root, tray, "바뀌어 막힌 파일", &Texts::staleItemToastOne,
                              &Texts::staleItemToastMany),
                   &BurstNotifier::add);
}

void addPopupGate(Foundation& root, Backend& backend, const DriveProbes& probes,
                  AgentSettingsController& settings, const UploadsController& uploads) {
  auto& wanted = root.make<Value<AsyncValue<bool>>>();
  settings.follow(&wanted, [&] {
    AsyncValue<bool> value{.loading = settings.state().loading};
    if (const auto known = settings.settings()) value.value = known->showUploadProgress;
    wanted.set(value);
  });
  auto& gate = root.make<UploadPopupGate>(UploadPopupGate::Needs{
      .uploads = uploads,
      .showUploadProgress = wanted,
      .reloadSettings =
          [&] {
            // Earlier it would fail, and the settings read themselves once the gate is ready.
            if (backend.gate.state().ready()) spawn(settings.reload());
          },
      .allowedHere = [&] { return allowsPopup(probes); },
      .spawn = [] { return spawnUploadPopupProcess(platform::ExecutablePath()); }});
  QObject::connect(&backend.channels, &Channels::renewed, &gate,
                   &UploadPopupGate::onServiceRestarted);
}

void addScreens(Foundation& root, const LocalizationScope& l10n, Drives& drives,
                BrowseTransferController& transfers, UploadsController& uploads) {
  Shell& shell = root.shell;
  const SpoolCli tool(root.outside.clock,
                      bundledTs3cmdPath(QString::fromStdString(platform::ExecutablePath())));
  const UploadsPageModel::Needs page{
      .uploads = uploads,
      .spool =
          root.make<SpoolController>(tool, [&] { return usesFskit(drives.probes.fskitStatus); }),
      .transfers = {.state = transfers,
                    .cancel = [&](const QString& key) { spawn(transfers.cancel(key)); },
                    .retry = [&](const QString& key) { spawn(transfers.retry(key)); },
                    .dismiss = [&](const QString& key) { transfers.dismiss(key); },
                    .dismissFinishedDownloads = [&] { transfers.dismissFinishedDownloads(); }},
      .drives = drives.controller,
      .windowActive = shell.windowActive,
      .l10n = l10n,
      .dialogs = shell.dialogs,
      .desktop = root.outside.desktop};
  shell.pages[NavDestination::uploading] = {
      "uploads/UploadsPage.qml", [page] { return std::make_shared<UploadsPageModel>(page); }};

  const RecoveredUploadsHost::Needs host{
      .root = resolveRecoveredUploadsRoot(),
      .l10n = l10n,
      .dialogs = shell.dialogs,
      .desktop = root.outside.desktop,
      .windowActive = shell.windowActive,
      .recheck = drives.links.recoveredUploadsRecheck,
      .signedIn = shell.signedIn,
      .showKept = [&](const QHash<QString, QString>& copies) { uploads.showRecovered(copies); }};
  shell.hosts.insert(shell.hosts.begin(),
                     {"", [host] { return std::make_shared<RecoveredUploadsHost>(host); }});
}

}  // namespace

UploadsController& addUploads(Foundation& root, Appearance& appearance, Backend& backend,
                              Drives& drives, Settings& settings, BrowseHost& browse) {
  BrowseTransferController& transfers = browse.browser.transfers;
  UploadsController& uploads = addController(root, backend, drives);
  addToasts(root, backend.tray, uploads, transfers);
  addPopupGate(root, backend, drives.probes, settings.controller, uploads);
  addScreens(root, appearance.l10n, drives, transfers, uploads);
  return uploads;
}

}  // namespace ui
