// Why an upload has failed, in the user's words.
#pragma once

#include "ui/uploads/upload_item.h"

namespace ui {

class AppLocalizations;

enum class UploadFailureReason {
  writeRejected,
  interrupted,
  timedOut,
  accessDenied,
  notFound,
  alreadyExists,
  invalidName,
  network,
  auth,
  certificate,
  hostKey,
  localUnreadable,
  notDownloaded,
  awaitsServer,
  savedByOthers,
  lockedByOthers,
  unknown
};

// Whether it is the service's name of a result code, and not somebody's sentence.
bool isInternalUploadError(const QString& text);
// Nothing for a sentence, which is shown as it is.
std::optional<UploadFailureReason> uploadFailureReason(const QString& text);

struct FailureText {
  QString headline;
  QString tooltip;  // The headline, and below it what the service has said.
};
FailureText uploadFailureText(const AppLocalizations& texts, const UploadItem& item);
FailureText spoolFailureText(const AppLocalizations& texts, const QString& lastError, qint64 code);

}  // namespace ui
