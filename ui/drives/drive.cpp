#include "ui/drives/drive.h"

#include <QRegularExpression>

#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {
namespace {

std::optional<long long> integer(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  const long long whole = object.NumberAt(path);
  if (!member || !member->IsNumber() || static_cast<double>(*member) != whole) return std::nullopt;
  return whole;
}

// A boolean, or its name as a text.
std::optional<bool> flag(const JsonObject& object, const char* path) {
  const QString text = QString::fromStdString(object.TextAt(path)).toLower();
  if (text != "true" && text != "false") return std::nullopt;
  return text == "true";
}

DriveState stateOf(const JsonObject& entry, const QString& id) {
  const long long state = integer(entry, "state").value_or(0);
  if (state >= 0 && state <= 3) return static_cast<DriveState>(state);
  TsLog::w("ipc", QString("drive state 가 0..3 밖이다 (%1) — disconnected 로 읽는다 (id=%2)")
                      .arg(QString::number(state), id));
  return DriveState::disconnected;
}

}  // namespace

std::optional<Drive> driveFromListItem(const JsonObject& entry) {
  Drive drive;
  const auto numeric_id = integer(entry, "id");
  drive.id = numeric_id ? QString::number(*numeric_id) : textOf(entry, "id").value_or("");
  drive.guid = textOf(entry, "guid").value_or("");
  if (drive.guid.toLower() == "order_drive") return std::nullopt;

  const auto skip = [&](const char* lack) {
    TsLog::w("ipc", QString("drive 항목에 %1 없다 — 건너뛴다 (id=%2 drive_guid=%3)")
                        .arg(lack, drive.id, drive.guid));
    return std::nullopt;
  };
  const auto info = entry.Find("data/info");
  if (!info || !info->IsObject()) return skip("data.info 가");
  drive.type = textOf(*info, "type").value_or("");
  if (drive.type.isEmpty()) return skip("info.type 이");

  drive.name =
      textOf(*info, "mount_info/name").value_or(drive.type + " (" + drive.guid.left(6) + ")");
  drive.state = stateOf(entry, drive.id);
  if (const auto mounted = textOf(entry, "mounted")) drive.mountPath = normalizeMountPath(*mounted);
  drive.configuredMountPath = textOf(*info, "mount_info/mount_path");
  drive.mountType = textOf(*info, "mount_info/mount_type").value_or("network drive");
  drive.accountLabel = textOf(*info, "user_info");
  drive.colorName = textOf(*info, "color");
  drive.isLocal = drive.id.endsWith("_local");
  drive.needsPassword = needsPasswordToConnect(*info);
  drive.itemType = driveItemTypeFromWire(textOf(*info, "item_type").value_or(""));
  drive.isPublished = flag(*info, "is_published").value_or(false);
  drive.teamModified = flag(*info, "team_drive_modified").value_or(false);
  drive.teamModifiedByMember = flag(*info, "team_drive_modified_by_member").value_or(false);
  drive.teamCanUnpublish = flag(*info, "team_drive_can_unpublish");
  drive.isQuillonDefaultDav =
      drive.type == "dav" &&
      textOf(*info, "connect_info/values/url/value").value_or("").contains("quillon");
  return drive;
}

QString Drive::toString() const {
  const auto flag = [](std::optional<bool> value) -> QString {
    return !value ? "null" : *value ? "true" : "false";
  };
  constexpr const char* kStates[] = {"disconnected", "connecting", "connected", "disconnecting"};
  const std::pair<const char*, QString> fields[] = {
      {"guid", guid},
      {"name", name},
      {"type", type},
      {"state", QString("DriveState.") + kStates[static_cast<int>(state)]},
      {"mountPath", mountPath.value_or("null")},
      {"configuredMountPath", configuredMountPath.value_or("null")},
      {"mountType", mountType},
      {"accountLabel", accountLabel.value_or("null")},
      {"colorName", colorName.value_or("null")},
      {"isLocal", flag(isLocal)},
      {"needsPassword", flag(needsPassword)},
      {"usage", usage ? QString("DriveUsage(freeBytes: %1, totalBytes: %2)")
                            .arg(usage->freeBytes)
                            .arg(usage->totalBytes)
                      : "null"},
      {"itemType",
       itemType == DriveItemType::team ? "DriveItemType.team" : "DriveItemType.personal"},
      {"isPublished", flag(isPublished)},
      {"teamModified", flag(teamModified)},
      {"teamModifiedByMember", flag(teamModifiedByMember)},
      {"teamCanUnpublish", flag(teamCanUnpublish)},
      {"isQuillonDefaultDav", flag(isQuillonDefaultDav)}};
  QString text = "Drive(id: " + id;
  for (const auto& [field, value] : fields) text += QString(", ") + field + ": " + value;
  return text + ")";
}

DriveItemType driveItemTypeFromWire(const QString& text) {
  return text == "team" ? DriveItemType::team : DriveItemType::personal;
}

bool needsPasswordToConnect(const JsonObject& info) {
  const auto saved = info.Find("connect_info/values/saveuserpassword/value");
  return saved && saved->IsBool() && !static_cast<bool>(*saved);
}

QString normalizeMountPath(const QString& path) {
  static const QRegularExpression letter("^[A-Za-z]:?$");
  return letter.match(path).hasMatch() ? path.left(1).toUpper() + ":\\" : path;
}

QString denormalizeMountPath(const QString& path) {
  static const QRegularExpression letter(R"(^[A-Za-z]:?\\?$)");
  return letter.match(path).hasMatch() ? path.left(1).toUpper() : path;
}

bool driveNeedsTeamAction(const Drive& drive, bool multiUser, bool maintainer) {
  if (drive.itemType != DriveItemType::team) return false;
  return maintainer ? drive.teamModified : multiUser && !drive.teamModifiedByMember;
}

}  // namespace ui
