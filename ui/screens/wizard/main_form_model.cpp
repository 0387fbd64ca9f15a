#include "ui/screens/wizard/main_form_model.h"

#include "ui/drives/drives.h"
#include "ui/drives/provider_icons.h"
#include "ui/l10n/localization_scope.h"

namespace ui {
namespace {

ProtocolChoice choiceOf(const QString& type) {
  return {type, providerLabel(type), providerIconAsset(type), providerInitials(type)};
}

QString failureText(const AppLocalizations& texts, const DriveAddFailed& failed,
                    const QString& type) {
  using enum DriveAddFailureKind;
  if (failed.kind == serviceUnresponsive) return texts.driveAddServiceUnresponsive();
  if (failed.code) {
    const MountFailure failure = MountFailure::backend(*failed.code, failed.message.value_or(""));
    return texts.driveAddConnectFailed() + " " + mountFailureText(texts, failure, type);
  }
  if (failed.kind == schema) return texts.driveAddSchemaFailed();
  if (failed.kind == oauth) {
    return (texts.driveAddOauthFailed() + " " + failed.message.value_or("")).trimmed();
  }
  if (failed.kind == proxyAuth) return texts.proxyAuthReenterPassword();
  if (failed.kind == otherAccount) return texts.driveEditOtherAccount();
  return texts.driveAddConnectFailed();
}

}  // namespace

MainFormModel::MainFormModel(DriveAddController& run, Drives& drives) : run_(run), drives_(drives) {
  qRegisterMetaType<ProtocolChoice>();
  qRegisterMetaType<StorageView>();
  run.follow(this, &MainFormModel::refresh);
  drives.controller.watch(this, &MainFormModel::refresh);
  drives.refusedSignIns.watch(this, &MainFormModel::refresh);
  connect(&drives.needs.l10n, &LocalizationScope::changed, this, &MainFormModel::refresh);
  spawn(findOffers());
}

Task<> MainFormModel::findOffers() {
  const QPointer alive(this);
  const std::vector<ProtocolEntry> installed = co_await usableProtocols();
  if (!alive) co_return;
  offered_ = installed;
  refresh();
  const bool local_disk = co_await localDiskSupported(drives_.probes.fskitStatus);
  if (!alive || local_disk) co_return;
  std::erase_if(offered_, [](const ProtocolEntry& entry) { return entry.type == "localdisk"; });
  refresh();
}

void MainFormModel::setFlag(const QString& key, bool on) {
  for (const MountSwitch& flag : kMountSwitches) {
    if (key == flag.key) set(flag.field, on);
  }
}

void MainFormModel::unmount() {
  if (const auto drive = editedDrive()) spawn(drives_.runDisconnectFlow(this, *drive));
}

void MainFormModel::restartServices() { spawn(drives_.links.restartServices()); }

std::optional<Drive> MainFormModel::editedDrive() const {
  const std::optional<Drive>& drive = run_.state().editingDrive;
  return drive ? drives_.controller.find(drive->id).value_or(*drive) : drive;
}

bool MainFormModel::isMounted() const {
  return editedDrive().value_or(Drive()).state != DriveState::disconnected;
}

void MainFormModel::refresh() {
  const DriveAddState& state = run_.state();
  const DriveFormValues& values = state.values;
  const AppLocalizations& texts = drives_.needs.l10n.texts();
  MainFormView view{.namePrefix = state.isTeam() ? kTeamPrefix : "",
                    .name = values.name,
                    .nameLocked = state.fieldLocked(DriveField::name),
                    .nameError = !state.nameError            ? QString()
                                 : values.name.contains('/') ? texts.browseNameErrorSlash()
                                                             : texts.driveAddNameExists(),
                    .color = values.colorName,
                    .colorLocked = state.fieldLocked(DriveField::color),
                    .storage = storage(),
                    .showsLocation = !state.fieldLocked(DriveField::itemLocation),
                    .localItem = values.localItem,
                    .mountType = values.mount.mountType,
                    .showsTeamLogin = state.showsTeamLoginMethod(),
                    .useTeamAdminCredentials = values.useTeamAdminCredentials,
                    .autoConnect = static_cast<int>(values.mount.autoConnect),
                    .writable = values.mount.writable,
                    .backgroundUpload = values.mount.backgroundUpload,
                    .showsGlobal = state.multiUser};
  for (const MountSwitch& flag : kMountSwitches) view.flags[flag.key] = values.mount.*flag.field;
  if (const std::optional<int> code = state.saveErrorCode) {
    view.saveError =
        state.isEdit() ? texts.driveEditSaveFailed(*code) : texts.driveAddSaveFailed(*code);
  }
  if (std::exchange(view_, view) != view) emit changed();
  const std::vector<ProtocolChoice> choices = offeredChoices();
  if (std::exchange(choices_, choices) != choices) emit choicesChanged();
}

std::vector<ProtocolChoice> MainFormModel::offeredChoices() const {
  const AppLocalizations& texts = drives_.needs.l10n.texts();
  const QString headers[] = {texts.driveAddGroupCommon(), texts.driveAddGroupCloud(),
                             texts.driveAddGroupOther()};
  std::vector<ProtocolChoice> choices;
  std::optional<ProtocolRow::Group> group;
  for (const ProtocolEntry& entry : offered_) {
    if (std::exchange(group, entry.group) != entry.group) {
      choices.push_back({.label = headers[static_cast<int>(entry.group)]});
    }
    choices.push_back(choiceOf(entry.type));
  }
  const std::optional<QString>& type = run_.state().values.type;
  if (type && std::ranges::count(offered_, *type, &ProtocolEntry::type) == 0) {
    choices.push_back(choiceOf(*type));
  }
  return choices;
}

StorageView MainFormModel::storage() const {
  const DriveAddState& state = run_.state();
  const DriveFormValues& values = state.values;
  const Drive edited = editedDrive().value_or(Drive());
  const bool mounted = isMounted();
  // Its files wait for a new sign-in, which the mount takes from the saved drive.
  const bool refused = drives_.refusedSignIns.state().contains(edited.guid);
  const bool connecting = state.in<DriveAddConnecting>();
  const bool busy = connecting || state.in<DriveAddSaving>();
  const auto* connected = state.in<DriveAddConnected>();
  StorageView view{
      .chosen = values.type ? choiceOf(*values.type) : ProtocolChoice(),
      .canChoose = !state.fieldLocked(DriveField::protocol) && !state.isEdit() && !busy,
      .mounted = mounted,
      .connecting = connecting,
      .connected = connected != nullptr,
      .canConnect = values.type && !state.in<DriveAddIdle>() &&
                    !state.in<DriveAddSchemaLoading>() && !busy && (!mounted || refused),
      .hasOptions = state.optionsForm != nullptr,
      .showsSaveAuth = state.showsSaveAuthOnMain(),
      .saveAuth = values.saveAuth,
      .connectRequired = state.connectRequired,
      .remotePath = values.remotePath.isEmpty() ? "/" : values.remotePath,
      .canBrowse = connected && !state.fieldLocked(DriveField::remotePath) && !mounted,
      .remotePathRequired = state.remotePathRequired};
  if (connected) view.account = connected->userInfo.value_or(view.chosen.label);
  if (const auto* failed = state.in<DriveAddFailed>()) {
    view.failure = failureText(drives_.needs.l10n.texts(), *failed, view.chosen.type);
    view.offersRestart = failed->kind == DriveAddFailureKind::serviceUnresponsive;
  } else if (refused && state.in<DriveAddReady>()) {
    view.failure = drives_.needs.l10n.texts().mountErrorSignInRejected();
  }
  return view;
}

}  // namespace ui
