// One run of the wizard, from begin() or beginEdit() until it is saved or left. It owns the
// connection of a passed test, and a sign-in in the browser; both end with it.
//
// drive_add_controller.cpp  beginning, the forms, the sub-views, leaving
// drive_add_connecting.cpp  the test, with the sign-in and the silent refresh around it
// drive_add_saving.cpp      all that is sent to the agent
#pragma once

#include <QPointer>
#include <deque>

#include "ui/state/state_holder.h"
#include "ui/state/turn_queue.h"
#include "ui/wizard/drive_add_repository.h"
#include "ui/wizard/drive_add_state.h"

namespace ui {

class Drives;
struct AccountRole;
struct DriveOAuth;
struct FsEvent;
struct DriveRecordInputs;

class DriveAddController : public StateHolder<DriveAddState> {
 public:
  // Tells the browser of a saved edit. `listRefresh` is the drives list's reload.
  using EditObserver =
      std::function<void(const QString& guid, bool rootChanged, Task<> listRefresh)>;

  struct Needs {
    Drives& drives;
    const DriveAddRepository& repository;
    const DriveOAuth& oauth;
    ProtocolSchemaLoader loadSchemas;
    QString productName;
    Value<bool>& open;
    EditObserver driveEdited;
  };

  explicit DriveAddController(Needs needs);
  ~DriveAddController() override;

  void begin(const AccountRole& role, DriveItemType itemType);
  // Ends when the forms are read and the stored sign-in, if there is one, has been tested.
  Task<> beginEdit(AccountRole role, Drive drive, JsonObject info, DriveFormValues values);

  Task<> selectProtocol(QString type);
  void setValues(DriveFormValues values);
  void setAuthField(const QString& key, const FormValue& value);
  void setOptionField(const QString& key, const FormValue& value);

  void setView(DriveAddView view);
  // Keeps what was entered. With `resume`, a connect() that led here goes on.
  Task<> closeSubView(bool resume = true);
  void cancelSubView();

  // Unless it is silent, it first leads through the forms that the storage needs, or the browser.
  Task<> connect(bool silent = false);
  void disconnect();
  void cancelAuthentication() { auth_cancel_.complete(); }

  // One at a time, since each holds one of the service's few workers. A question whose `asker` has
  // gone before its turn is not sent.
  Task<QString> remoteRootId(QPointer<QObject> asker);
  Task<std::vector<RemoteFolder>> listRemoteFolders(QPointer<QObject> asker, QString parentId);
  Task<> applyRemoteFolder(QString root, QString path);

  Task<> save();
  // Both close the wizard. The record's own sign-in may have been renewed meanwhile, which they
  // store; one that the user has made takes effect only with save(): it may be another account's.
  Task<> cancel();
  Task<> discard();  // Also back to the first state.

  // Asks for a storage's two-factor code; empty when there is none.
  std::function<Task<QString>(QString driveName)> tfaPrompt = [](QString) {
    return readyTask(QString());
  };

 private:
  // Held by a flow across its waits. It lapses when a later step takes over, or the run ends.
  using Turn = QPointer<QObject>;

  struct SubViewEntry {
    DriveFormValues values;
    DriveAddView view;
  };

  Turn takeTurn();
  void setStage(DriveAddStage stage);
  void fail(DriveAddFailureKind kind) { setStage(DriveAddFailed{kind}); }
  Task<> loadSchemas(Turn turn, QString type, bool reset_values);
  void setField(const ProtocolForm* form, FormValues DriveFormValues::*map, const QString& key,
                const FormValue& value);
  void endConnectSequence();
  void destroySession();
  Task<> leave(bool reset);
  void close(bool reset);
  const JsonObject& originInfo() const;
  QStringList existingNames() const;
  // With a number in each field that wants one.
  DriveFormValues readableValues() const;

  bool walkSubViews();
  Task<bool> runOAuth(Turn turn, QString type);
  Task<> test(Turn turn, bool silent);
  Task<> storeRenewedTokens(Turn turn, QString type, JsonObject used);
  void onServiceEvent(const FsEvent& event);
  JsonObject usedSignIn() const;  // Null without one.
  Task<ProtocolSession> connectWithTfa(Turn turn, ConnectionTest test);
  bool hasStoredSignInValues() const;
  std::optional<QString> savedRcloneSession() const;
  QString autoName(const QString& type) const;
  bool connectsByItself() const;
  Task<> autoConnectOnEdit(Turn turn);
  Task<> silentRefreshAndReconnect(Turn turn, QString type);

  Task<> saveNew();
  Task<> saveEdit(Drive drive);
  void finishEdit(const Drive& drive, const JsonObject& sent, const std::optional<QString>& new_id);
  void refused(int code);
  DriveRecordInputs recordInputs() const;
  JsonObject buildEditInfo() const;
  void applyServerOwnedTeamKeys(JsonObject& record, bool cancelled) const;
  Task<bool> readOriginAgain();
  std::optional<JsonObject> newSignIn() const;
  std::optional<JsonObject> recordForCancel() const;
  Task<> saveProtocolInfoOnCancel();
  Task<> saveSilentRefresh(Turn turn, QString type, JsonObject connect_info);

  const Needs needs_;
  std::unique_ptr<QObject> turn_;
  ProtocolSession session_;
  bool session_is_stored_ = false;          // It was opened with the record's own sign-in.
  std::optional<JsonObject> connect_info_;  // Of this run's sign-in or silent refresh.
  bool connect_info_stored_ = false;        // Then the record's tokens are at least as new.
  bool signed_in_anew_ = false;             // By the user, and not with what the record holds.
  Completer<> auth_cancel_;
  const Completer<> ended_;
  std::optional<JsonObject> saved_origin_info_;  // The record as it was last read or written.
  std::deque<DriveAddView> pending_views_;       // Still to be filled in before the test.
  bool resuming_ = false;
  bool leaving_ = false;
  std::vector<SubViewEntry> view_stack_;
  TurnQueue listings_;
};

}  // namespace ui
