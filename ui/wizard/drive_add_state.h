// Everything that the wizard's screens show.
#pragma once

#include "common/json_object.h"
#include "ui/drives/drive.h"
#include "ui/protocols/protocol_loader.h"
#include "ui/wizard/drive_form_values.h"

namespace ui {

enum class DriveAddView { main, auth, options, folder, proxy };
enum class DriveFormMode { add, edit };
enum class DriveField { name, color, remotePath, protocol, itemLocation, teamLoginMethod };
enum class DriveAddFailureKind {
  connect,
  serviceUnresponsive,
  schema,
  oauth,
  proxyAuth,
  otherAccount,  // Than the mounted drive's.
  save,
};

const char* nameOf(DriveAddView view);

struct DriveAddIdle {};  // No storage type is chosen.
struct DriveAddSchemaLoading {};
struct DriveAddReady {};
struct DriveAddAuthenticating {};  // The user signs in, in the web browser.
struct DriveAddConnecting {};
struct DriveAddConnected {
  std::optional<QString> userInfo;  // The account that the storage reported.
};
struct DriveAddSaving {};
struct DriveAddFailed {
  DriveAddFailureKind kind;
  std::optional<int> code;  // These two are the connector's.
  std::optional<QString> message;
};
using DriveAddStage =
    std::variant<DriveAddIdle, DriveAddSchemaLoading, DriveAddReady, DriveAddAuthenticating,
                 DriveAddConnecting, DriveAddConnected, DriveAddSaving, DriveAddFailed>;

struct DriveAddState {
  // Null in any other stage.
  template <class Stage>
  const Stage* in() const {
    return std::get_if<Stage>(&stage);
  }
  bool isEdit() const { return mode == DriveFormMode::edit; }
  bool isTeam() const { return itemType == DriveItemType::team; }
  bool isTeamMember() const { return isTeam() && !maintainer; }
  bool showsTeamLoginMethod() const;
  bool showsSaveAuthOnMain() const;
  bool fieldLocked(DriveField field) const;

  DriveAddStage stage;
  DriveAddView view = DriveAddView::main;
  DriveFormValues values;
  PtAuth authType = PtAuth::unknown;
  std::shared_ptr<const ProtocolForm> authForm;
  std::shared_ptr<const ProtocolForm> optionsForm;
  bool dirty = false;

  // Why the last save was refused. A tick rises at each refusal, so that each can be told.
  bool nameError = false;
  bool connectRequired = false;
  int connectRequiredTick = 0;
  bool remotePathRequired = false;
  int remotePathRequiredTick = 0;
  std::optional<int> saveErrorCode;

  // The same from a run's beginning to its end.
  DriveFormMode mode = DriveFormMode::add;
  DriveItemType itemType = DriveItemType::personal;
  bool maintainer = false;
  bool multiUser = false;
  bool isPublished = false;
  std::optional<Drive> editingDrive;
  JsonObject originInfo = JsonObject::GetEmptyObject();  // Its record when the edit began.
};

}  // namespace ui
