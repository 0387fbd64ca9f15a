// A drive of the signed-in account, as the agent's list tells of it.
#pragma once

#include <QString>
#include <optional>
#include <stdexcept>

class JsonObject;

namespace ui {

// In the order of the agent's numbers.
enum class DriveState { disconnected, connecting, connected, disconnecting };
enum class DriveItemType { personal, team };

struct DriveUsage {
  qint64 freeBytes = 0;
  qint64 totalBytes = 0;

  bool operator==(const DriveUsage&) const = default;
};

struct Drive {
  QString id;  // The agent's; it may change when the drive is edited.
  QString guid;
  QString name;
  QString type;
  DriveState state = DriveState::disconnected;
  std::optional<QString> mountPath;  // Where it is mounted now.
  std::optional<QString> configuredMountPath;
  QString mountType;
  std::optional<QString> accountLabel;
  std::optional<QString> colorName;
  bool isLocal = false;  // Kept on this device only; says nothing about its storage.
  bool needsPassword = false;
  std::optional<DriveUsage> usage;  // Measured by the drives controller.
  DriveItemType itemType = DriveItemType::personal;
  bool isPublished = false;
  bool teamModified = false;
  bool teamModifiedByMember = false;
  std::optional<bool> teamCanUnpublish;
  bool isQuillonDefaultDav = false;

  bool canUnpublish() const {
    return itemType == DriveItemType::team && teamCanUnpublish.value_or(true);
  }
  QString toString() const;  // For the log.
  bool operator==(const Drive&) const = default;
};

// No listed drive has the guid.
class DriveNotFoundException : public std::runtime_error {
 public:
  DriveNotFoundException() : std::runtime_error("DriveNotFoundException") {}
};

// One entry of "get_drives_list". Nothing for an entry that is no drive, or a malformed one.
std::optional<Drive> driveFromListItem(const JsonObject& entry);

DriveItemType driveItemTypeFromWire(const QString& text);
// Whether the drive record ("info") leaves the password to be asked for.
bool needsPasswordToConnect(const JsonObject& info);

// A drive letter becomes "E:\" and, back, "E". Any other path stays.
QString normalizeMountPath(const QString& path);
QString denormalizeMountPath(const QString& path);

// Whether a team drive waits for this user: to publish a change, or to enter their credentials.
bool driveNeedsTeamAction(const Drive& drive, bool multiUser, bool maintainer);

template <class AccountRole>
bool driveNeedsTeamActionOf(const Drive& drive, const AccountRole& role) {
  return driveNeedsTeamAction(drive, role.multiUser, role.maintainer);
}

}  // namespace ui
