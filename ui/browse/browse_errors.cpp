#include "ui/browse/browse_errors.h"

#include <QRegularExpression>

#include "browse/tsbrowse.h"
#include "common/aerror.h"
#include "common/control/lock_codes.h"
#include "common/control/result_codes.h"
#include "ui/browse/file_lock.h"
#include "ui/drives/drive.h"
#include "ui/drives/mount_errors.h"
#include "ui/l10n/app_localizations.h"
#include "ui/state/task.h"

namespace ui {
namespace {

constexpr const char* kListKinds[] = {"network", "authInvalid",     "pathNotFound",
                                      "timeout", "unsupportedType", "certificateInvalid",
                                      "unknown"};
constexpr const char* kOpKinds[] = {"network",          "alreadyExists",   "notEmpty", "notFound",
                                    "permissionDenied", "unsupportedType", "unknown"};

std::string described(const QString& type, const char* kind, const QString& detail) {
  return (type + '(' + kind + ')' + (detail.isEmpty() ? "" : ": " + detail)).toStdString();
}

std::string reauthText(const QString& guid, const QString& message,
                       std::optional<BrowseAuthRequirement> requirement) {
  const char* head = !requirement ? "ReauthRequiredException("
                     : requirement == BrowseAuthRequirement::password
                         ? "BrowseAuthException(password, "
                         : "BrowseAuthException(twoFactor, ";
  return head + ("driveGuid=" + guid + "): " + message).toStdString();
}

// Null unless the error is about the session rather than the operation.
std::exception_ptr sessionError(const std::exception_ptr& error, const QString& guid) {
  if (isReauthRequired(error) || errorAs<BrowseTeamSetupRequiredException>(error) ||
      errorAs<BrowseLockedException>(error) || errorAs<DriveNotFoundException>(error)) {
    return error;
  }
  const auto refusal = errorAs<TsbrException>(error);
  if (!refusal || refusal->code != TSBR_REAUTH_REQUIRED) return nullptr;
  return std::make_exception_ptr(ReauthRequiredException(guid, refusal->msg));
}

FileListErrorKind listKindOf(const TsbrException& refusal) {
  using enum FileListErrorKind;
  if (refusal.aerror >= AERROR::CERT_INVALID && refusal.aerror <= AERROR::CERT_ISSUER_NOT_FOUND) {
    return certificateInvalid;
  }
  switch (refusal.code) {
    case TSBR_CONNECT_FAILED:
    case TSBR_NETWORK:
      return network;
    case TSBR_ACCESS_DENIED:
    case TSBR_SECOND_FACTOR_REQUIRED:
      return authInvalid;
    case TSBR_PATH_NOT_FOUND:
    case TSBR_FILE_NOT_FOUND:
      return pathNotFound;
    case TSBR_TIMED_OUT:
      return timeout;
    case TSBR_NOT_SUPPORTED:
      return unsupportedType;
    default:
      return unknown;
  }
}

FileOpErrorKind opKindOf(FileListErrorKind kind) {
  using enum FileOpErrorKind;
  constexpr FileOpErrorKind kByListKind[] = {network,         permissionDenied, notFound, network,
                                             unsupportedType, network,          unknown};
  return kByListKind[static_cast<int>(kind)];
}

FileOpErrorKind opKindOf(const TsbrException& refusal) {
  if (refusal.code == TSBR_ALREADY_EXISTS) return FileOpErrorKind::alreadyExists;
  if (refusal.code == TSBR_DIR_NOT_EMPTY) return FileOpErrorKind::notEmpty;
  return opKindOf(listKindOf(refusal));
}

// The storage's own words are shown only where we have none.
QString detailOf(const std::exception_ptr& error, bool unknown) {
  const auto refusal = errorAs<TsbrException>(error);
  if (!unknown || (refusal && refusal->msg == kTsbrListFailed)) return {};
  return refusal ? refusal->msg : errorText(error);
}

}  // namespace

TsbrException::TsbrException(int code, const QString& msg, int aerror)
    : runtime_error("TsbrException(code=" + std::to_string(code) +
                    ", aerror=" + std::to_string(aerror) + "): " + msg.toStdString()),
      code(code),
      msg(msg),
      aerror(aerror) {}

FileListException::FileListException(FileListErrorKind kind, const QString& detail,
                                     std::exception_ptr cause)
    : runtime_error(described("FileListException", kListKinds[static_cast<int>(kind)], detail)),
      kind(kind),
      detail(detail),
      cause(std::move(cause)) {}

FileOpException::FileOpException(FileOpErrorKind kind, const QString& detail,
                                 std::exception_ptr cause)
    : runtime_error(described("FileOpException", kOpKinds[static_cast<int>(kind)], detail)),
      kind(kind),
      detail(detail),
      cause(std::move(cause)) {}

ReauthRequiredException::ReauthRequiredException(const QString& driveGuid, const QString& message,
                                                 std::optional<BrowseAuthRequirement> requirement)
    : runtime_error(reauthText(driveGuid, message, requirement)),
      driveGuid(driveGuid),
      requirement(requirement) {}

bool isReauthRequired(const std::exception_ptr& error) {
  return errorAs<ReauthRequiredException>(error).has_value();
}

bool isFileOpError(const std::exception_ptr& error, FileOpErrorKind kind) {
  const auto failure = errorAs<FileOpException>(error);
  return failure && failure->kind == kind;
}

std::exception_ptr fileOpError(FileOpErrorKind kind) {
  return std::make_exception_ptr(FileOpException(kind));
}

std::exception_ptr asListError(const std::exception_ptr& error, const QString& driveGuid) {
  if (errorAs<FileListException>(error)) return error;
  if (const auto of_session = sessionError(error, driveGuid)) return of_session;
  const auto refusal = errorAs<TsbrException>(error);
  const FileListErrorKind kind = refusal ? listKindOf(*refusal) : FileListErrorKind::unknown;
  return std::make_exception_ptr(
      FileListException(kind, detailOf(error, kind == FileListErrorKind::unknown), error));
}

std::exception_ptr asOpError(const std::exception_ptr& error, const QString& driveGuid) {
  if (errorAs<FileOpException>(error)) return error;
  if (const auto of_session = sessionError(error, driveGuid)) return of_session;
  if (const auto listing = errorAs<FileListException>(error)) {
    return std::make_exception_ptr(
        FileOpException(opKindOf(listing->kind), listing->detail, error));
  }
  const auto refusal = errorAs<TsbrException>(error);
  const FileOpErrorKind kind = refusal ? opKindOf(*refusal) : FileOpErrorKind::unknown;
  return std::make_exception_ptr(
      FileOpException(kind, detailOf(error, kind == FileOpErrorKind::unknown), error));
}

QString browseErrorText(const AppLocalizations& texts, const std::exception_ptr& error) {
  if (const auto listing = errorAs<FileListException>(error)) {
    switch (listing->kind) {
      using enum FileListErrorKind;
      case network:
        return texts.browseErrorNetwork();
      case authInvalid:
        return texts.browseErrorAuthInvalid();
      case pathNotFound:
        return texts.browseErrorPathNotFound();
      case timeout:
        return texts.browseErrorTimeout();
      case unsupportedType:
        return texts.browseErrorUnsupported();
      case certificateInvalid: {
        const auto refusal = errorAs<TsbrException>(listing->cause);
        return refusal && refusal->aerror == AERROR::CERT_NEED_CONFIRM
                   ? hostKeyText(texts)
                   : texts.mountErrorServerCertInvalid();
      }
      case unknown:
        return listing->detail.isEmpty()
                   ? texts.browseErrorUnexplained()
                   : texts.browseErrorUnknown(browseErrorDetail(listing->detail));
    }
  }
  if (errorAs<BrowseCredentialsRejectedException>(error) || isReauthRequired(error)) {
    return texts.browseErrorAuthInvalid();
  }
  if (errorAs<BrowseReauthFailedException>(error)) return texts.browseReauthFailed();
  if (const auto locked = errorAs<BrowseLockedException>(error)) {
    return locked->overwrites ? texts.browseConflictOverwriteLocked()
                              : texts.browseLockBlocksEdit();
  }
  if (errorAs<BrowseTeamSetupRequiredException>(error)) return texts.browseErrorTeamSetupRequired();
  if (errorAs<DriveNotFoundException>(error)) return texts.browseErrorDriveNotFound();
  const bool of_change = errorAs<FileOpException>(error).has_value();
  return texts.browseErrorUnknown(
      browseErrorDetail(of_change ? browseOpErrorText(texts, error) : errorText(error)));
}

QString browseOpErrorText(const AppLocalizations& texts, const std::exception_ptr& error) {
  if (const auto failure = errorAs<FileOpException>(error)) {
    switch (failure->kind) {
      using enum FileOpErrorKind;
      case network:
        return texts.browseOpErrorNetwork();
      case alreadyExists:
        return texts.browseOpErrorAlreadyExists();
      case notEmpty:
        return texts.browseOpErrorNotEmpty();
      case notFound:
        return texts.browseOpErrorNotFound();
      case permissionDenied:
        return texts.browseOpErrorPermissionDenied();
      case unsupportedType:
        return texts.browseOpErrorUnsupported();
      case unknown:
        // Only a listing can fail without a word, such as the one before an upload.
        return failure->detail.isEmpty() ? texts.browseErrorUnexplained() : failure->detail;
    }
  }
  return sessionError(error, {}) ? browseErrorText(texts, error) : errorText(error);
}

QString browseLockErrorText(const AppLocalizations& texts, const std::exception_ptr& error) {
  if (errorAs<TflsSendException>(error)) return texts.browseLockSessionFailed();
  const auto refusal = errorAs<TflsFailedException>(error);
  if (!refusal) return {};
  if (refusal->code == ret_code::kNoAnswer) return texts.browseOpErrorNetwork();
  switch (static_cast<lock_code::Refusal>(refusal->code)) {
    case lock_code::kNoSuchDrive:
      return texts.browseErrorDriveNotFound();
    case lock_code::kAlreadyLocked:
    case lock_code::kLockedByOtherUser:
    case lock_code::kLockedOnOtherDevice:
    case lock_code::kNotLocked:
    case lock_code::kPushServerError:
      break;
  }
  return {};
}

QString browseLockedByText(const AppLocalizations& texts, const QString& user,
                           const QString& device) {
  if (user.isEmpty() && device.isEmpty()) return texts.browseLockBadgeOtherUnknown();
  if (user.isEmpty() || device.isEmpty()) return texts.browseLockBadgeOtherBy(user + device);
  return texts.browseLockBadgeOther(user, device);
}

QString browseErrorDetail(QString text) {
  constexpr int kLongest = 200;
  if (text.contains("<html") || text.contains("<!DOCTYPE")) {
    text.replace(QRegularExpression("<[^>]*>"), " ");
  }
  text = text.simplified();
  return text.size() > kLongest ? text.left(kLongest) + "…" : text;
}

}  // namespace ui
