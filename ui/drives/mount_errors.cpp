#include "ui/drives/mount_errors.h"

#include "common/control/result_codes.h"
#include "common/places.h"
#include "ui/l10n/app_localizations.h"
#include "ui/log/ts_log.h"

namespace ui {
namespace {

constexpr char kProduct[] = "Tessara";

// In the order of MountError. On this system, none answers -7 or -104.
constexpr struct {
  int code;
  const char* name;
} kErrors[] = {{ret_code::kFailed, "accessDenied"},
               {ret_code::kPathNotFound, "pathNotFound"},
               {ret_code::kConnectFailed, "connectionError"},
               {ret_code::kAlreadyMounted, "usedDriveLetter"},
               {ret_code::kMountFailed, "mountError"},
               {ret_code::kNoSession, "notExecutedChild"},
               {ret_code::kUploadsRunning, "existUploading"},
               {ret_code::kNotOpen, "notInit"},
               {-7, "noDriveLetter"},
               {ret_code::kBadArgument, "wrongParam"},
               {-104, "usedNetworkPath"},
               {ret_code::kCacheUnusable, "cachePathError"},
               {ret_code::kFSKitUnavailable, "fskitExtensionDisabled"},
               {ret_code::kCertificateError, "serverCertInvalid"},
               {0, "unknown"}};

constexpr const char* kKindNames[] = {"backend", "mountMissing", "openFailed", "busy",
                                      "command", "local",        "transport",  "unmountNoResponse"};

QString commandText(const AppLocalizations& texts, const QString& command, int code) {
  if (command == "add_drive") return texts.driveDuplicateFailed(code);
  if (command == "delete_drive") return texts.driveDeleteFailed(code);
  if (command == "publish") return texts.drivePublishFailed(code);
  if (command == "unpublish") return texts.driveUnpublishFailed(code);
  return texts.driveCommandFailed(code);
}

QString reasonText(const AppLocalizations& texts, FskitMountFailureReason reason) {
  using enum FskitMountFailureReason;
  switch (reason) {
    case serverUnreachable:
      return texts.mountErrorServerUnreachable();
    case signInRejected:
      return texts.mountErrorSignInRejected();
    case staleMountRecord:
      return texts.mountErrorStaleMountRecord();
    case extensionStartFailed:
      return texts.mountErrorExtensionStartFailed();
    case mountTimeout:
      return texts.mountErrorMountTimeout();
    case twoFactorRequired:
      break;
  }
  return texts.mountErrorTwoFactorRequired();
}

QString errorCodeText(const AppLocalizations& texts, MountError error, int code) {
  using enum MountError;
  switch (error) {
    case accessDenied:
      return texts.mountErrorAccessDenied();
    case pathNotFound:
      return texts.mountErrorPathNotFound();
    case connectionError:
      return texts.mountErrorConnection();
    case usedDriveLetter:
      return texts.mountErrorUsedDriveLetter();
    case mountError:
      return texts.mountErrorMount();
    case notExecutedChild:
      return texts.mountErrorNotExecutedChild();
    case existUploading:
      return texts.mountErrorExistUploading();
    case notInit:
      return texts.mountErrorNotInit(kProduct);
    case noDriveLetter:
      return texts.mountErrorNoDriveLetter();
    case wrongParam:
      return texts.mountErrorWrongParam();
    case usedNetworkPath:
      return texts.mountErrorUsedNetworkPath();
    case cachePathError:
      return texts.mountErrorCachePath();
    default:
      return texts.mountErrorUnknown(code);
  }
}

}  // namespace

MountError mountErrorOf(int code) {
  for (size_t i = 0; i < std::size(kErrors); ++i) {
    if (kErrors[i].code == code) return static_cast<MountError>(i);
  }
  return MountError::unknown;
}

MountFailure MountFailure::of(MountFailureKind kind) {
  return {.kind = kind, .ofUnmount = kind == MountFailureKind::unmountNoResponse};
}

MountFailure MountFailure::backend(int code, QString message) {
  return {.code = code, .error = mountErrorOf(code), .message = std::move(message)};
}

MountFailure MountFailure::local(QString message) {
  return {.message = std::move(message), .kind = MountFailureKind::local};
}

QString hostKeyText(const AppLocalizations& texts) {
  return texts.mountErrorHostKey(QString::fromStdString(GetKnownHostsPath()));
}

QString mountFailureText(const AppLocalizations& texts, const MountFailure& failure,
                         const QString& type, bool localDiskUnsupported) {
  using enum MountFailureKind;
  const int code = failure.code.value_or(0);
  if (localDiskUnsupported && type == "localdisk") return texts.localDiskUnsupportedBody();
  if (failure.kind == mountMissing) return texts.mountNotMounted();
  if (failure.kind == openFailed) return texts.driveOpenFailed();
  if (failure.kind == busy) return texts.mountBusy();
  if (failure.kind == command) return commandText(texts, failure.command, code);
  if (failure.error == MountError::serverCertInvalid) {
    return type == "sftp" ? hostKeyText(texts) : texts.mountErrorServerCertInvalid();
  }
  if (failure.error == MountError::fskitExtensionDisabled) {
    return failure.extensionNotRegistered ? texts.fskitNotRegisteredBody(kProduct)
                                          : texts.mountErrorFskitDisabled(kProduct);
  }
  if (failure.reason) return reasonText(texts, *failure.reason);
  if (!failure.message.isEmpty()) return failure.message;
  if (!failure.error) return texts.mountFailedNoResponse();
  return errorCodeText(texts, *failure.error, code);
}

std::optional<MountFailure> MountErrors::of(const QString& id) const {
  const auto found = state().find(id);
  return found == state().end() ? std::nullopt : std::optional(found->second);
}

bool MountErrors::has(const QString& id, MountFailureKind kind) const {
  const auto failure = of(id);
  return failure && failure->kind == kind;
}

void MountErrors::record(const QString& id, const MountFailure& failure) {
  QString line =
      "마운트 실패 기록 id=" + id + " kind=" + kKindNames[static_cast<int>(failure.kind)];
  if (failure.code) line += " code=" + QString::number(*failure.code);
  if (failure.error) line += QString(" error=") + kErrors[static_cast<int>(*failure.error)].name;
  if (!failure.command.isEmpty()) line += " cmd=" + failure.command;
  if (failure.reason) line += QString(" reason=") + nameOf(*failure.reason);
  if (failure.otherNameExhausted) line += " otherNameExhausted";
  if (!failure.message.isEmpty()) line += " msg=" + failure.message;
  TsLog::w("ipc", line);
  update([&](auto& records) { records[id] = failure; });
}

void MountErrors::clear(const QString& id) {
  update([&](auto& records) { records.erase(id); });
}

void MountErrors::clearAll() { setState({}); }

void MountErrors::retainIds(const QSet<QString>& ids) {
  update([&](auto& records) {
    std::erase_if(records, [&](const auto& entry) { return !ids.contains(entry.first); });
  });
}

}  // namespace ui
