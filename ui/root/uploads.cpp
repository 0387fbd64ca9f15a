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

Task<bool> AllowsPopup(const DriveProbes& probes) {
  co_return isUploadPopupAllowed(co_await probes.fskit_status());
}

UploadsController& AddController(Foundation& root, Backend& backend, Drives& drives) {
  auto& uploads = root.Make<UploadsController>(UploadsController::Needs{
      .clock = root.outside.clock,
      .service = backend.channels.fs(),
      .agent = &backend.channels.agent(),
      .is_drive_mounted =
          [&](const UploadItem& item) {
            return isUploadDriveMounted(drives.controller.state().value, item);
          },
      .save_by_copy = [&] { return usesFskit(drives.probes.fskit_status); },
      .find_recovered =
          [](QStringList keys) {
            return RunOnWorker(
                [keys] { return findRecoveredUploads(resolveRecoveredUploadsRoot(), keys); });
          }});
  QObject::connect(&backend.channels, &Channels::renewed, &uploads, &UploadsController::reset);
  QObject::connect(&drives.repository, &DrivesRepository::agentMountChanged, &uploads,
                   [&](const JsonObject& event) {
                     if (textOrEmpty(event, "data/method") == "disconnected")
                       uploads.endMount(event);
                   });
  uploads.Watch(&uploads, [&] { root.shell.active_uploads.Set(uploads.state().activeCount()); });
  drives.links.reset_uploads = [&] { uploads.reset(); };
  drives.links.failed_uploads_on = [&](const QString& name, const QString& path) {
    return uploads.state().failedUploadsOn(name, path);
  };
  return uploads;
}

BurstNotifier* MakeToasts(Foundation& root, HelperChannel& tray, const char* kind,
                          QString (AppLocalizations::*one)(const QString&) const,
                          QString (AppLocalizations::*many)(qint64) const) {
  return &root.Make<BurstNotifier>(
      root.outside.clock, kind,
      [&tray, one](const QString& name) { tray.showCriticalToast((tray.texts().*one)(name)); },
      [&tray, many](int count) { tray.showCriticalToast((tray.texts().*many)(count)); });
}

void AddToasts(Foundation& root, HelperChannel& tray, const UploadsController& uploads,
               const BrowseTransferController& transfers) {
  using Texts = AppLocalizations;
  BurstNotifier* const of_uploads =
      MakeToasts(root, tray, "실패", &Texts::uploadFailToastOne, &Texts::uploadFailToastMany);
  QObject::connect(&uploads, &UploadsController::uploadFailed, of_uploads, &BurstNotifier::Add);
  QObject::connect(&transfers, &BrowseTransferController::uploadFailed, of_uploads,
                   &BurstNotifier::Add);
  QObject::connect(
      &uploads, &UploadsController::changeFailed,
      MakeToasts(root, tray, "실패", &Texts::changeFailToastOne, &Texts::changeFailToastMany),
      &BurstNotifier::Add);
  QObject::connect(&uploads, &UploadsController::itemStale,
                   MakeToasts(root, tray, "바뀌어 막힌 파일", &Texts::staleItemToastOne,
                              &Texts::staleItemToastMany),
                   &BurstNotifier::Add);
}

void AddPopupGate(Foundation& root, Backend& backend, const DriveProbes& probes,
                  AgentSettingsController& settings, const UploadsController& uploads) {
  auto& wanted = root.Make<Value<AsyncValue<bool>>>();
  settings.Follow(&wanted, [&] {
    AsyncValue<bool> value{.loading = settings.state().loading};
    if (const auto known = settings.settings()) value.value = known->showUploadProgress;
    wanted.Set(value);
  });
  auto& gate = root.Make<UploadPopupGate>(UploadPopupGate::Needs{
      .uploads = uploads,
      .show_upload_progress = wanted,
      .reload_settings =
          [&] {
            // Earlier it would fail, and the settings read themselves once the gate is ready.
            if (backend.gate.state().ready()) Spawn(settings.reload());
          },
      .allowed_here = [&] { return AllowsPopup(probes); },
      .spawn = [] { return spawnUploadPopupProcess(platform::ExecutablePath()); }});
  QObject::connect(&backend.channels, &Channels::renewed, &gate,
                   &UploadPopupGate::onServiceRestarted);
}

void AddScreens(Foundation& root, const LocalizationScope& l10n, Drives& drives,
                BrowseTransferController& transfers, UploadsController& uploads) {
  Shell& shell = root.shell;
  const SpoolCli tool(root.outside.clock,
                      bundledTs3cmdPath(QString::fromStdString(platform::ExecutablePath())));
  const UploadsPageModel::Needs page{
      .uploads = uploads,
      .spool =
          root.Make<SpoolController>(tool, [&] { return usesFskit(drives.probes.fskit_status); }),
      .transfers = {.state = transfers,
                    .cancel = [&](const QString& key) { Spawn(transfers.cancel(key)); },
                    .retry = [&](const QString& key) { Spawn(transfers.retry(key)); },
                    .dismiss = [&](const QString& key) { transfers.dismiss(key); },
                    .dismiss_finished_downloads = [&] { transfers.dismissFinishedDownloads(); }},
      .drives = drives.controller,
      .window_active = shell.window_active,
      .l10n = l10n,
      .dialogs = shell.dialogs,
      .desktop = root.outside.desktop};
  shell.pages[NavDestination::uploading] = {
      "uploads/UploadsPage.qml", [page] { return std::make_shared<UploadsPageModel>(page); }};

  const RecoveredUploadsHost::Needs host{.root = resolveRecoveredUploadsRoot(),
                                         .l10n = l10n,
                                         .dialogs = shell.dialogs,
                                         .desktop = root.outside.desktop,
                                         .window_active = shell.window_active,
                                         .recheck = drives.links.recovered_uploads_recheck,
                                         .signed_in = shell.signed_in};
  shell.hosts.insert(shell.hosts.begin(),
                     {"", [host] { return std::make_shared<RecoveredUploadsHost>(host); }});
}

}  // namespace

UploadsController& AddUploads(Foundation& root, Appearance& appearance, Backend& backend,
                              Drives& drives, Settings& settings, BrowseHost& browse) {
  BrowseTransferController& transfers = browse.browser.transfers;
  UploadsController& uploads = AddController(root, backend, drives);
  AddToasts(root, backend.tray, uploads, transfers);
  AddPopupGate(root, backend, drives.probes, settings.controller, uploads);
  AddScreens(root, appearance.l10n, drives, transfers, uploads);
  return uploads;
}

}  // namespace ui
