#include "ui/wizard/drive_add_state.h"

namespace ui {

const char* nameOf(DriveAddView view) {
  constexpr const char* kNames[] = {"main", "auth", "options", "folder", "proxy"};
  return kNames[static_cast<int>(view)];
}

bool DriveAddState::showsTeamLoginMethod() const {
  return !fieldLocked(DriveField::teamLoginMethod) && authType == PtAuth::custom;
}

bool DriveAddState::showsSaveAuthOnMain() const {
  return values.type && !in<DriveAddIdle>() && !in<DriveAddSchemaLoading>() && isOAuth(authType);
}

bool DriveAddState::fieldLocked(DriveField field) const {
  switch (field) {
    case DriveField::protocol:
      return isTeamMember() || (isTeam() && isEdit());
    case DriveField::itemLocation:
      return isTeam();
    case DriveField::teamLoginMethod:
      return !isTeam() || !maintainer;
    default:
      return isTeamMember() || (isTeam() && isPublished);
  }
}

}  // namespace ui
