#include "ui/screens/wizard/drive_add_page_model.h"

#include "ui/drives/drives.h"
#include "ui/drives/provider_icons.h"
#include "ui/l10n/localization_scope.h"
#include "ui/protocols/protocol_catalog.h"
#include "ui/shell/shell.h"
#include "ui/wizard/wizard.h"

namespace ui {
namespace {

// What a mounted drive takes anew: what proves who the user is, at B2 also the id that each key has
// of its own. The form also wants the account where nobody keeps it; the mount goes on with its
// own, and with the old address.
QStringList keysWhileMounted(const ProtocolForm& form, const JsonObject& record) {
  const bool is_unsaved = needsPasswordToConnect(record);
  QStringList keys;
  for (const ProtocolField& field : form.fields()) {
    const bool is_proof = field.type == ControlType::password ||
                          field.type == ControlType::browse || field.key == "account_id";
    if (is_proof || (is_unsaved && field.isCredential())) keys << field.key;
  }
  return keys;
}

}  // namespace

DriveAddPageModel::DriveAddPageModel(Wizard& wizard)
    : wizard_(wizard),
      run_(wizard.run()),
      shown_(run_->snapshot()),
      main_(*run_, wizard.drives),
      proxy_(*run_) {
  const Drives& drives = wizard.drives;
  drives.needs.shell.navigation.guard.install(this, [&wizard] { return wizard.confirmLeave(); });
  run_->tfaPrompt = [&drives, page = QPointer(this)](QString name) {
    return page ? drives.dialogs.promptDriveTfaCode(name) : readyTask(QString());
  };
  enter(shown_->view);
  run_->follow(this, &DriveAddPageModel::refresh);
  connect(&drives.needs.l10n, &LocalizationScope::changed, this, &DriveAddPageModel::refresh);
}

void DriveAddPageModel::refresh() {
  const auto before = std::exchange(shown_, run_->snapshot());
  const DriveAddView view = shown_->view;
  if (view != before->view) {
    if (folders_) folders_->close();
    enter(view);
  }
  if (auth_form_ && view == DriveAddView::auth) auth_form_->show(shown_->values.auth);
  if (options_form_ && view == DriveAddView::options) options_form_->show(shown_->values.options);
  updateFrame();
  tellRefusals(*before);
}

// The model that is replaced lives until the screen has let go of it.
void DriveAddPageModel::enter(DriveAddView view) {
  if (view == DriveAddView::auth || view == DriveAddView::options) {
    const auto old =
        std::exchange(view == DriveAddView::auth ? auth_form_ : options_form_, makeForm(view));
    emit subViewsChanged();
  } else if (view == DriveAddView::folder) {
    const auto old = std::exchange(folders_, std::make_unique<FolderPickerModel>(*run_));
    connect(folders_.get(), &FolderPickerModel::changed, this, &DriveAddPageModel::updateFrame);
    emit subViewsChanged();
  }
}

std::unique_ptr<DynamicForm> DriveAddPageModel::makeForm(DriveAddView view) {
  const bool auth = view == DriveAddView::auth;
  const auto form = auth ? shown_->authForm : shown_->optionsForm;
  if (!form) return nullptr;
  const auto report = [this, view, auth](const QString& key, const FormValue& value) {
    // A box also reports when it loses the focus, which must not undo a Cancel.
    if (run_->state().view != view) return;
    auth ? run_->setAuthField(key, value) : run_->setOptionField(key, value);
  };
  const Drives::Needs& needs = wizard_.drives.needs;
  DynamicForm::Needs of_form{form, report, needs.l10n, needs.desktop, shown_->isTeamMember()};
  if (auth && main_.isMounted()) of_form.editableKeys = keysWhileMounted(*form, shown_->originInfo);
  return std::make_unique<DynamicForm>(of_form,
                                       auth ? shown_->values.auth : shown_->values.options);
}

void DriveAddPageModel::updateFrame() {
  const DriveAddState& state = *shown_;
  const AppLocalizations& texts = wizard_.drives.needs.l10n.texts();
  const std::optional<QString>& type = state.values.type;
  DriveAddFrame frame{
      .view = nameOf(state.view), .submitLabel = texts.driveAddSubViewOk(), .canSubmit = true};
  switch (state.view) {
    case DriveAddView::main:
      frame.title = state.isTeam() ? texts.driveAddTeamTitle() : texts.driveAddTitle();
      if (state.isEdit()) {
        frame.title = state.isTeam() ? texts.driveEditTeamTitle() : texts.driveEditTitle();
      }
      frame.badge = state.isTeam() ? texts.driveAddBadgeTeam() : texts.driveAddBadgePersonal();
      frame.submitLabel = state.isEdit() ? texts.driveEditSubmit() : texts.driveAddSubmit();
      frame.saving = state.in<DriveAddSaving>();
      frame.canSubmit = type && !state.values.name.trimmed().isEmpty() && !frame.saving;
      break;
    case DriveAddView::auth:
    case DriveAddView::options:
      frame.badge = state.view == DriveAddView::auth ? texts.driveAddAuthentication()
                                                     : texts.driveAddOptions();
      frame.title = type ? providerLabel(*type) : frame.badge;
      break;
    case DriveAddView::folder:
      frame.title = texts.driveAddSelectFolder();
      frame.canSubmit = folders_->selection();
      break;
    case DriveAddView::proxy:
      frame.title = texts.driveAddProxySettings();
      break;
  }
  if (type && protocolNoticeOf(*type)) frame.notice = texts.driveAddNoticePasswordRequired();
  if (state.in<DriveAddAuthenticating>()) frame = {"wait", texts.driveAddWaitAuthTitle()};
  if (std::exchange(frame_, frame) != frame) emit frameChanged();
}

void DriveAddPageModel::tellRefusals(const DriveAddState& before) {
  const AppLocalizations& texts = wizard_.drives.needs.l10n.texts();
  Notices& notices = wizard_.drives.needs.shell.notices;
  if (shown_->connectRequired && shown_->connectRequiredTick != before.connectRequiredTick) {
    notices.showTsSnackBar(texts.driveAddConnectFirst(texts.driveAddConnect()),
                           TsNoticeKind::warning);
  }
  if (shown_->remotePathRequired &&
      shown_->remotePathRequiredTick != before.remotePathRequiredTick) {
    notices.showTsSnackBar(texts.driveAddLocalDiskPickFolder(texts.driveAddBrowseFolder()),
                           TsNoticeKind::warning);
  }
}

void DriveAddPageModel::completeForm() {
  if (auth_form_ && shown_->view == DriveAddView::auth) auth_form_->complete();
  if (options_form_ && shown_->view == DriveAddView::options) options_form_->complete();
}

void DriveAddPageModel::openProxy() {
  completeForm();
  run_->setView(DriveAddView::proxy);
}

void DriveAddPageModel::back() {
  if (shown_->in<DriveAddAuthenticating>()) return run_->cancelAuthentication();
  if (shown_->view == DriveAddView::main) return spawn(wizard_.confirmLeave());
  completeForm();
  spawn(run_->closeSubView(false));
}

void DriveAddPageModel::cancel() {
  if (shown_->in<DriveAddAuthenticating>()) return run_->cancelAuthentication();
  shown_->view == DriveAddView::main ? spawn(run_->cancel()) : run_->cancelSubView();
}

void DriveAddPageModel::submit() {
  if (!frame_.canSubmit) return;
  if (shown_->view == DriveAddView::main) return spawn(run_->save());
  completeForm();
  if (shown_->view == DriveAddView::proxy) proxy_.accept();
  if (shown_->view != DriveAddView::folder) return spawn(run_->closeSubView());
  const RemoteFolderNode& folder = *folders_->selection();
  spawn(run_->applyRemoteFolder(folder.id, folder.path()));
}

}  // namespace ui
