#include "ui/wizard/drive_add_controller.h"

#include "common/json_of.h"
#include "ui/drives/drives.h"
#include "ui/ffi/fs_channel.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"
#include "ui/wizard/drive_settings_builder.h"
#include "ui/wizard/late_tokens.h"
#include "ui/wizard/oauth_latest_tokens.h"

namespace ui {

DriveAddController::DriveAddController(Needs needs) : needs_(std::move(needs)) {
  QObject::connect(&needs_.drives.needs.service, &FsChannel::received, this,
                   &DriveAddController::onServiceEvent);
}

DriveAddController::~DriveAddController() {
  cancelAuthentication();
  destroySession();
  ended_.complete();
}

DriveAddController::Turn DriveAddController::takeTurn() {
  cancelAuthentication();
  turn_ = std::make_unique<QObject>();
  return turn_.get();
}

void DriveAddController::setStage(DriveAddStage stage) {
  update([&](DriveAddState& next) { next.stage = stage; });
}

void DriveAddController::begin(const AccountRole& role, DriveItemType itemType) {
  DriveAddState first{
      .itemType = itemType, .maintainer = role.maintainer, .multiUser = role.multiUser};
  if (first.isTeam()) first.values.colorName = "purple";
  setState(std::move(first));
  needs_.open.set(true);
}

Task<> DriveAddController::beginEdit(AccountRole role, Drive drive, JsonObject info,
                                     DriveFormValues values) {
  values.localItem = drive.isLocal;
  DriveAddState first{.values = values,
                      .mode = DriveFormMode::edit,
                      .itemType = driveItemTypeFromWire(looseTextOf(info, "item_type")),
                      .maintainer = role.maintainer,
                      .multiUser = role.multiUser,
                      .isPublished = drive.isPublished,
                      .editingDrive = drive,
                      .originInfo = info.Copy()};
  if (values.type) first.stage = DriveAddSchemaLoading();
  const Turn turn = takeTurn();
  setState(std::move(first));
  needs_.open.set(true);
  if (!values.type) co_return;
  co_await loadSchemas(turn, *values.type, false);
  if (turn) co_await autoConnectOnEdit(turn);
}

Task<> DriveAddController::selectProtocol(QString type) {
  if (state().values.type == type || state().in<DriveAddSaving>() || leaving_) co_return;
  const Turn turn = takeTurn();
  endConnectSequence();
  // A folder, a connection and tokens mean nothing to another storage.
  destroySession();
  update([&](DriveAddState& next) {
    next.stage = DriveAddSchemaLoading();
    next.values.type = type;
    next.values.auth = next.values.options = FormValues();
    next.values.remoteRoot = next.values.remotePath = QString();
    next.authForm = next.optionsForm = nullptr;
    next.authType = PtAuth::unknown;
    next.dirty = true;
    next.nameError = next.remotePathRequired = false;
  });
  co_await loadSchemas(turn, type, true);
}

Task<> DriveAddController::loadSchemas(Turn turn, QString type, bool reset_values) {
  ProtocolSchemas schemas;
  try {
    schemas = co_await needs_.loadSchemas(type);
  } catch (const std::exception& error) {
    TsLog::w("ui", "폼 스키마를 열지 못했다 type=" + type, error);
    if (turn) fail(DriveAddFailureKind::schema);
    co_return;
  }
  if (!turn) co_return;
  update([&](DriveAddState& next) {
    next.stage = DriveAddReady();
    next.authType = schemas.authType;
    next.authForm = schemas.authForm;
    next.optionsForm = schemas.optionsForm;
    if (!reset_values) return;
    if (next.authForm) next.values.auth = initialFormValues(*next.authForm);
    if (next.optionsForm) next.values.options = initialFormValues(*next.optionsForm);
    // Without its box, nobody could switch it on again.
    if (!next.showsSaveAuthOnMain()) next.values.saveAuth = true;
  });
}

void DriveAddController::setValues(DriveFormValues values) {
  update([&](DriveAddState& next) {
    next.values = std::move(values);
    next.dirty = true;
    next.nameError = false;
  });
}

void DriveAddController::setAuthField(const QString& key, const FormValue& value) {
  setField(state().authForm.get(), &DriveFormValues::auth, key, value);
}

void DriveAddController::setOptionField(const QString& key, const FormValue& value) {
  setField(state().optionsForm.get(), &DriveFormValues::options, key, value);
}

void DriveAddController::setField(const ProtocolForm* form, FormValues DriveFormValues::*map,
                                  const QString& key, const FormValue& value) {
  if (!form) return;
  DriveFormValues values = state().values;
  (values.*map)[key] = value;
  values.*map = applyRules(form->rules, values.*map, key);
  setValues(values);
}

DriveFormValues DriveAddController::readableValues() const {
  DriveFormValues values = state().values;
  if (const auto& form = state().authForm) values.auth = withReadableNumbers(*form, values.auth);
  if (const auto& form = state().optionsForm) {
    values.options = withReadableNumbers(*form, values.options);
  }
  return values;
}

void DriveAddController::setView(DriveAddView view) {
  if (view == DriveAddView::main) {
    view_stack_.clear();
  } else {
    view_stack_.push_back({state().values, state().view});
  }
  update([&](DriveAddState& next) { next.view = view; });
}

Task<> DriveAddController::closeSubView(bool resume) {
  DriveAddView below = DriveAddView::main;
  if (!view_stack_.empty()) {
    below = view_stack_.back().view;
    view_stack_.pop_back();
  }
  // The proxy's form opens above another, whose OK still has to connect.
  if (!resume && below == DriveAddView::main) endConnectSequence();
  update([&](DriveAddState& next) { next.view = below; });
  if (resuming_ && below == DriveAddView::main) co_await connect();
}

void DriveAddController::cancelSubView() {
  if (view_stack_.empty()) return spawn(closeSubView(false));
  const SubViewEntry below = std::move(view_stack_.back());
  view_stack_.pop_back();
  if (below.view == DriveAddView::main) endConnectSequence();
  update([&](DriveAddState& next) {
    next.view = below.view;
    next.values = below.values;
  });
}

void DriveAddController::endConnectSequence() {
  resuming_ = false;
  pending_views_.clear();
}

Task<QString> DriveAddController::remoteRootId(QPointer<QObject> asker) {
  const QPointer alive(this);
  const TurnQueue::Turn place(listings_);
  co_await place.wait();
  if (!alive || !asker) co_return QString();
  co_return co_await needs_.repository.rootId(session_.id);
}

Task<std::vector<RemoteFolder>> DriveAddController::listRemoteFolders(QPointer<QObject> asker,
                                                                      QString parentId) {
  const QPointer alive(this);
  const TurnQueue::Turn place(listings_);
  co_await place.wait();
  if (!alive || !asker) co_return std::vector<RemoteFolder>();
  co_return co_await needs_.repository.listFolders(session_.id, parentId);
}

Task<> DriveAddController::applyRemoteFolder(QString root, QString path) {
  DriveFormValues values = state().values;
  values.remoteRoot = root;
  values.remotePath = path;
  setValues(values);
  if (!localDiskNeedsRemotePath(values.type.value_or(""), path)) {
    update([](DriveAddState& next) { next.remotePathRequired = false; });
  }
  return closeSubView();
}

// Not waited for: the service answers only when a listing that hangs has ended.
void DriveAddController::destroySession() {
  if (const auto pid = textOf(session_.protocolInfo, "pid")) {
    const JsonObject latest = connectInfoWithLatestTokens(
        JsonOf({{"connect_info", usedSignIn()}, {"protocol_info", session_.protocolInfo}}));
    keepTokensOfLeftCalls({&needs_.drives, state().values.type.value_or(""), latest, ended_}, *pid,
                          needs_.repository.callLimit);
  }
  spawn(needs_.repository.destroy(session_.id));
  session_ = ProtocolSession();
  connect_info_.reset();
  connect_info_stored_ = signed_in_anew_ = false;
}

Task<> DriveAddController::cancel() { return leave(false); }
Task<> DriveAddController::discard() { return leave(true); }

Task<> DriveAddController::leave(bool reset) {
  if (std::exchange(leaving_, true)) co_return;
  const QPointer alive(this);
  takeTurn();
  co_await saveProtocolInfoOnCancel();
  if (alive) close(reset);
}

void DriveAddController::close(bool reset) {
  leaving_ = true;
  destroySession();
  if (reset) setState(DriveAddState());
  needs_.open.set(false);
}

const JsonObject& DriveAddController::originInfo() const {
  return saved_origin_info_ ? *saved_origin_info_ : state().originInfo;
}

// Of the other drives, a team drive's with its prefix.
QStringList DriveAddController::existingNames() const {
  QStringList names;
  const std::optional<Drive>& own = state().editingDrive;
  for (const Drive& drive : needs_.drives.controller.state().value.value_or(DriveList())) {
    if (!own || drive.id != own->id) names << drive.name;
  }
  return names;
}

}  // namespace ui
