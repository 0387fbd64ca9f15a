#include "ui/uploads/upload_dialogs.h"

#include "ui/desktop/desktop.h"
#include "ui/l10n/app_localizations.h"
#include "ui/shell/unopened_place.h"

namespace ui {
namespace {

constexpr char kCancelDialog[] = "uploads.cancel.dialog", kClose[] = "uploads.cancel.close",
               kOk[] = "uploads.cancel.ok", kSave[] = "uploads.cancel.save",
               kOpenRecovered[] = "uploads.cancel.openRecovered";
constexpr char kSpoolCancel[] = "uploads.spool.dialog.cancel",
               kSpoolConfirm[] = "uploads.spool.dialog.confirm";

AlertText LossWarning(const QString& text, const QString& note, bool saved) {
  return {.text = text,
          .box = tone::kWarning,
          .note = note,
          .noteTone = saved ? tone::kSuccess : tone::kWarning,
          .noteKey = "uploads.cancel.savedNote"};
}

Task<UploadCancelChoice> Choose(Dialogs& dialogs, Alert alert) {
  using enum UploadCancelChoice;
  const AlertAnswer answer = co_await dialogs.Ask(alert);
  const QString& key = answer.button;
  co_return key == kOk    ? confirmed
  : key == kSave          ? saveInstead
  : key == kOpenRecovered ? openRecovered
                          : dismissed;
}

}  // namespace

Task<UploadCancelChoice> confirmCancelUpload(Dialogs& dialogs, const AppLocalizations& texts,
                                             int count, int unsaved) {
  const QString note =
      unsaved ? texts.uploadsCancelUnsaved(unsaved) : texts.uploadsCancelAllSaved();
  return Choose(dialogs, Alert(kCancelDialog, texts.uploadsCancelManyTitle(count))
                             .Text(LossWarning(texts.uploadsCancelManyBody(), note, !unsaved))
                             .Button(kClose, texts.commonClose())
                             .Danger(kOk, texts.uploadsCancelManyOk()));
}

Task<UploadCancelChoice> confirmCancelUpload(Dialogs& dialogs, const AppLocalizations& texts,
                                             const UploadItem& item) {
  Alert alert(kCancelDialog, texts.uploadsCancelOneTitle(uploadFileName(item.path)));
  if (item.recovery == UploadRecovery::kept) {
    alert.Box(texts.uploadsRowRecoveredKept()).Filled(kOpenRecovered, texts.recoveredUploadsOpen());
  } else if (item.recovery == UploadRecovery::lost) {
    alert.Box(texts.uploadsRowRecoveredLost());
  } else {
    const bool saved = !item.savedPath.isEmpty();
    const QString note = saved ? texts.uploadsCancelOneSaved() : texts.uploadsCancelOneUnsaved();
    alert.Text(LossWarning(texts.uploadsCancelOneBody(), note, saved))
        .Filled(kSave, texts.uploadsSaveLocal());
  }
  return Choose(dialogs,
                alert.Button(kClose, texts.commonClose()).Danger(kOk, texts.uploadsCancelOneOk()));
}

Task<bool> confirmSpoolDelete(Dialogs& dialogs, const AppLocalizations& texts,
                              const SpoolEntry& entry) {
  return dialogs.Confirm(
      Alert("uploads.spool.delete.dialog", texts.spoolDeleteTitle(entry.displayName()))
          .Text(texts.spoolDeleteBody())
          .Button(kSpoolCancel, texts.commonCancel())
          .Danger(kSpoolConfirm, texts.spoolDelete()));
}

Task<bool> confirmSpoolRequeue(Dialogs& dialogs, const AppLocalizations& texts,
                               const SpoolEntry& entry) {
  return dialogs.Confirm(
      Alert("uploads.spool.requeue.dialog", texts.spoolRequeueTitle(entry.displayName()))
          .Text(texts.spoolRequeueBody())
          .Button(kSpoolCancel, texts.commonCancel())
          .Filled(kSpoolConfirm, texts.spoolRequeue()));
}

Task<> openRecoveredFolder(const Desktop& desktop, Dialogs& dialogs, const AppLocalizations& texts,
                           QString folder) {
  return tellPlaceUnlessOpened(desktop.openPath(folder), folder, texts.recoveredUploadsTitle(),
                               dialogs, texts);
}

}  // namespace ui
