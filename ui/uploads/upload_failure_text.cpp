#include "ui/uploads/upload_failure_text.h"

#include <QRegularExpression>
#include <QStringList>

#include "ui/drives/mount_errors.h"
#include "ui/l10n/app_localizations.h"

namespace ui {
namespace {

using enum UploadFailureReason;

constexpr std::pair<UploadFailureReason, const char*> kCodeNames[] = {
    {writeRejected, "FILE_WRITE_FAILED NET_WRITE_FAILED"},
    {interrupted, "UPLOAD_CANCELED CANCEL"},
    {timedOut, "TIMEDOUT SOCK_TIMEOUT SOCK_PROXY_CONNECTION_TIMEOUT"},
    {accessDenied, "ACCESS_DENIED NO_ACCESS NO_PRIVILEGE READ_ONLY_FILE WRITE_PROTECT"},
    {notFound, "FILE_NOT_FOUND PATH_NOT_FOUND INVALID_DIRECTORY"},
    {alreadyExists, "FILE_EXISTS ALREADY_EXISTS"},
    {invalidName, "INVALID_NAME"},
    {hostKey, "CERT_NEED_CONFIRM"},
    {auth, "AUTH_ERROR AUTH_FAILED AUTH_RETRY FS_NEED_AUTHORIZE"},
    {localUnreadable, "CACHE_NOT_OPENED CACHE_READ_FAILED FILE_OPEN_FAILED FILE_READ_FAILED"}};

// Where the service tells one, it says more than the code.
constexpr std::pair<UploadFailureReason, const char*> kCauseNames[] = {
    {notDownloaded, "download"},
    {awaitsServer, kAwaitsServer},
    {savedByOthers, "saved_by_others"},
    {lockedByOthers, "locked_by_others"}};

QString reasonText(const AppLocalizations& texts, UploadFailureReason reason,
                   UploadDirection direction) {
  switch (reason) {
    case writeRejected:
      return texts.uploadsReasonWriteRejected();
    case interrupted:
      return texts.uploadsReasonInterrupted();
    case timedOut:
      return texts.uploadsReasonTimedOut();
    case accessDenied:
      return texts.uploadsReasonAccessDenied();
    case notFound:
      return texts.uploadsReasonNotFound();
    case alreadyExists:
      return texts.uploadsReasonAlreadyExists();
    case invalidName:
      return texts.uploadsReasonInvalidName();
    case network:
      return texts.uploadsReasonNetwork();
    case auth:
      return texts.uploadsReasonAuth();
    case certificate:
      return texts.uploadsReasonCertificate();
    case hostKey:
      return hostKeyText(texts);
    case localUnreadable:
      return texts.uploadsReasonLocalUnreadable();
    case notDownloaded:
      return texts.uploadsReasonUnknownDownload();
    case awaitsServer:
      return texts.uploadsReasonAwaitsServer();
    case savedByOthers:
      return texts.uploadsReasonSavedByOthers();
    case lockedByOthers:
      return texts.browseLockBadgeOtherUnknown();
    case unknown:
      break;
  }
  return direction == UploadDirection::download ? texts.uploadsReasonUnknownDownload()
                                                : texts.uploadsReasonUnknown();
}

FailureText textOf(const AppLocalizations& texts, UploadDirection direction, const QString& message,
                   const QString& detail, const QString& cause = {}) {
  auto reason = uploadFailureReason(message);
  // The server lets the file wait, and only the user can change that.
  const bool needs_user = reason == auth || reason == certificate || reason == hostKey;
  for (const auto& [meant, name] : kCauseNames) {
    if (cause == name && !(needs_user && meant == awaitsServer)) reason = meant;
  }
  const QString headline = reason ? reasonText(texts, *reason, direction) : message;
  QStringList lines = {headline};
  if (!message.isEmpty() && message != headline) lines << message;
  if (!detail.isEmpty() && !lines.contains(detail)) lines << detail;
  return {headline, lines.join('\n')};
}

}  // namespace

bool isInternalUploadError(const QString& text) {
  static const QRegularExpression code_name("\\AAERROR::[A-Z0-9_]+\\z");
  return text == "Unknown" || code_name.match(text).hasMatch();
}

std::optional<UploadFailureReason> uploadFailureReason(const QString& text) {
  if (text.isEmpty()) return unknown;
  if (!isInternalUploadError(text)) return std::nullopt;
  const QString name = text.section("::", 1);
  for (const auto& [reason, names] : kCodeNames) {
    if (QString(names).split(' ').contains(name)) return reason;
  }
  return name.startsWith("CERT_") ? certificate : name.startsWith("SOCK_") ? network : unknown;
}

FailureText uploadFailureText(const AppLocalizations& texts, const UploadItem& item) {
  return textOf(texts, item.direction, item.errorMessage, item.errorDetail, item.errorCause);
}

FailureText spoolFailureText(const AppLocalizations& texts, const QString& lastError, qint64 code) {
  return textOf(texts, UploadDirection::upload, lastError, code ? QString::number(code) : "");
}

}  // namespace ui
