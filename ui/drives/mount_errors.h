// Why a drive's last mount, unmount or command failed. Its row tells it until the next attempt.
#pragma once

#include <QSet>
#include <QString>
#include <map>
#include <optional>

#include "ui/drives/fskit_status.h"
#include "ui/state/state_holder.h"

namespace ui {

class AppLocalizations;

enum class MountError {
  accessDenied,
  pathNotFound,
  connectionError,
  usedDriveLetter,
  mountError,
  notExecutedChild,
  existUploading,
  notInit,
  noDriveLetter,
  wrongParam,
  usedNetworkPath,
  cachePathError,
  fskitExtensionDisabled,
  serverCertInvalid,
  unknown,
};

MountError mountErrorOf(int code);

enum class MountFailureKind {
  backend,            // The agent or the service gave a code.
  mountMissing,       // Said to be mounted, but the folder is no mount.
  openFailed,         // The mounted folder could not be opened.
  busy,               // The agent is still at work on this drive.
  command,            // Deleting, duplicating or publishing gave a code.
  local,              // Found here; the message is ready to be shown.
  transport,          // No answer.
  unmountNoResponse,  // No answer to an unmount, and the drive is still listed as mounted.
};

struct MountFailure {
  static MountFailure of(MountFailureKind kind);
  static MountFailure backend(int code, QString message = QString());
  static MountFailure local(QString message);

  std::optional<int> code;
  std::optional<MountError> error;
  QString message;
  bool extensionNotRegistered = false;
  std::optional<FskitMountFailureReason> reason;
  bool otherNameExhausted = false;
  QString command;
  MountFailureKind kind = MountFailureKind::backend;
  bool ofUnmount = false;

  bool operator==(const MountFailure&) const = default;
};

// `type` is the storage's.
QString mountFailureText(const AppLocalizations& texts, const MountFailure& failure,
                         const QString& type = {}, bool localDiskUnsupported = false);
// SFTP, which has no certificates, knows a server by its key.
QString hostKeyText(const AppLocalizations& texts);

// At most one record for each drive id.
class MountErrors : public StateHolder<std::map<QString, MountFailure>> {
 public:
  std::optional<MountFailure> of(const QString& id) const;
  bool has(const QString& id, MountFailureKind kind) const;

  void record(const QString& id, const MountFailure& failure);
  void clear(const QString& id);
  void clearAll();
  void retainIds(const QSet<QString>& ids);
};

}  // namespace ui
