#include "ui/drives/drive_lookup.h"

#include "common/path.h"
#include "platform/unicode.h"
#include "ui/l10n/app_localizations.h"

namespace ui {

std::optional<Drive> driveWithGuid(const std::vector<Drive>& drives, const QString& guid) {
  for (const Drive& drive : drives) {
    if (!guid.isEmpty() && drive.guid.compare(guid, Qt::CaseInsensitive) == 0) return drive;
  }
  return std::nullopt;
}

std::optional<Drive> driveForLocalPath(const std::vector<Drive>& drives, const QString& path) {
  const std::string composed = unicodeNFC(path.toStdString());
  std::optional<Drive> best;
  size_t shortest_rest = std::string::npos;
  for (const Drive& drive : drives) {
    const std::string mount = unicodeNFC(drive.mountPath.value_or("").toStdString());
    if (drive.isLocal || mount.empty()) continue;
    if (const auto rest = PathBelow(mount, composed); rest && rest->size() < shortest_rest) {
      best = drive;
      shortest_rest = rest->size();
    }
  }
  return best;
}

QString driveStateLabel(const AppLocalizations& texts, DriveState state) {
  switch (state) {
    case DriveState::connecting:
      return texts.driveStateConnecting();
    case DriveState::connected:
      return texts.driveStateConnected();
    case DriveState::disconnecting:
      return texts.driveStateDisconnecting();
    case DriveState::disconnected:
      break;
  }
  return texts.driveStateDisconnected();
}

}  // namespace ui
