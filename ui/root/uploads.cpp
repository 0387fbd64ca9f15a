#include "platform/process.h"
#include "ui/browse/browse_host.h"
#include "ui/drives/drives.h"
#include "ui/helper/helper_channel.h"
#include "ui/ipc/channels.h"
#include "ui/root/app_root.h"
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

void AddController(AppRoot& root) {
  Drives& drives = *root.drives;
  UploadsController* const uploads = root.uploads =
      root.Make<UploadsController>(UploadsController::Needs{
          .clock = root.outside.clock,
          .service = root.channels->fs(),
          .agent = &root.channels->agent(),
          .is_drive_mounted =
              [&drives](const UploadItem& item) {
                return isUploadDriveMounted(drives.controller.state().value, item);
              },
          .save_by_copy = [&drives] { return usesFskit(drives.probes.fskit_status); },
          .find_recovered =
              [](QStringList keys) {
                return RunOnWorker(
                    [keys] { return findRecoveredUploads(resolveRecoveredUploadsRoot(), keys); });
              }});
  QObject::connect(root.channels, &Channels::renewed, uploads, &UploadsController::reset);
  QObject::connect(&drives.repository, &DrivesRepository::agentMountChanged, uploads,
                   [uploads](const JsonObject& event) {
                     if (textOrEmpty(event, "data/method") == "disconnected")
                       uploads->endMount(event);
                   });
  uploads->Watch(
      uploads, [&root, uploads] { root.shell.active_uploads.Set(uploads->state().activeCount()); });
  drives.links.reset_uploads = [uploads] { uploads->reset(); };
  drives.links.failed_uploads_on = [uploads](const QString& name, const QString& path) {
    return uploads->state().failedUploadsOn(name, path);
  };
}

BurstNotifier* MakeToasts(AppRoot& root, const char* kind,
                          QString (AppLocalizations::*one)(const QString&) const,
                          QString (AppLocalizations::*many)(qint64) const) {
  return root.Make<BurstNotifier>(
      root.outside.clock, kind,
      [&root, one](const QString& name) {
        root.tray->showCriticalToast((root.tray->texts().*one)(name));
      },
      [&root, many](int count) {
        root.tray->showCriticalToast((root.tray->texts().*many)(count));
      });
}

void AddToasts(AppRoot& root) {
  using Texts = AppLocalizations;
  BurstNotifier* const of_uploads =
      MakeToasts(root, "실패", &Texts::uploadFailToastOne, &Texts::uploadFailToastMany);
  QObject::connect(root.uploads, &UploadsController::uploadFailed, of_uploads, &BurstNotifier::Add);
  QObject::connect(&root.browse->browser.transfers, &BrowseTransferController::uploadFailed,
                   of_uploads, &BurstNotifier::Add);
  QObject::connect(
      root.uploads, &UploadsController::changeFailed,
      MakeToasts(root, "실패", &Texts::changeFailToastOne, &Texts::changeFailToastMany),
      &BurstNotifier::Add);
  QObject::connect(
      root.uploads, &UploadsController::itemStale,
      MakeToasts(root, "바뀌어 막힌 파일", &Texts::staleItemToastOne, &Texts::staleItemToastMany),
      &BurstNotifier::Add);
}

void AddPopupGate(AppRoot& root) {
  AgentSettingsController& settings = *root.settings;
  auto* const wanted = root.Make<Value<AsyncValue<bool>>>();
  settings.Follow(wanted, [wanted, &settings] {
    AsyncValue<bool> value{.loading = settings.state().loading};
    if (const auto known = settings.settings()) value.value = known->showUploadProgress;
    wanted->Set(value);
  });
  auto* const gate = root.Make<UploadPopupGate>(UploadPopupGate::Needs{
      .uploads = *root.uploads,
      .show_upload_progress = *wanted,
      .reload_settings =
          [&] {
            // Earlier it would fail, and the settings read themselves once the gate is ready.
            if (root.gate->state().ready()) Spawn(settings.reload());
          },
      .allowed_here = [&root] { return AllowsPopup(root.drives->probes); },
      .spawn = [] { return spawnUploadPopupProcess(platform::ExecutablePath()); }});
  QObject::connect(root.channels, &Channels::renewed, gate, &UploadPopupGate::onServiceRestarted);
}

void AddScreens(AppRoot& root) {
  Shell& shell = root.shell;
  const SpoolCli tool(root.outside.clock,
                      bundledTs3cmdPath(QString::fromStdString(platform::ExecutablePath())));
  BrowseTransferController& transfers = root.browse->browser.transfers;
  const UploadsPageModel::Needs page{
      .uploads = *root.uploads,
      .spool = *root.Make<SpoolController>(
          tool, [&root] { return usesFskit(root.drives->probes.fskit_status); }),
      .transfers = {
          .state = transfers,
          .cancel = [&transfers](const QString& key) { Spawn(transfers.cancel(key)); },
          .retry = [&transfers](const QString& key) { Spawn(transfers.retry(key)); },
          .dismiss = [&transfers](const QString& key) { transfers.dismiss(key); },
          .dismiss_finished_downloads = [&transfers] { transfers.dismissFinishedDownloads(); }},
      .drives = root.drives->controller,
      .window_active = shell.window_active,
      .l10n = *root.l10n,
      .dialogs = shell.dialogs,
      .desktop = root.outside.desktop};
  shell.pages[NavDestination::uploading] = {
      "uploads/UploadsPage.qml", [page] { return std::make_shared<UploadsPageModel>(page); }};

  const RecoveredUploadsHost::Needs host{.root = resolveRecoveredUploadsRoot(),
                                         .l10n = *root.l10n,
                                         .dialogs = shell.dialogs,
                                         .desktop = root.outside.desktop,
                                         .window_active = shell.window_active,
                                         .recheck = root.drives->links.recovered_uploads_recheck,
                                         .signed_in = shell.signed_in};
  shell.hosts.insert(shell.hosts.begin(),
                     {"", [host] { return std::make_shared<RecoveredUploadsHost>(host); }});
}

}  // namespace

void AddUploads(AppRoot& root) {
  AddController(root);
  AddToasts(root);
  AddPopupGate(root);
  AddScreens(root);
}

}  // namespace ui
