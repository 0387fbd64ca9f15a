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

AlertText lossWarning(const QString& text, const QString& note, bool saved) {
  return {.text = text,
          .box = tone::kWarning,
          .note = note,
          .noteTone = saved ? tone::kSuccess : tone::kWarning,
          .noteKey = "uploads.cancel.savedNote"};
}

Task<UploadCancelChoice> choose(Dialogs& dialogs, Alert alert) {
  using enum UploadCancelChoice;
  const AlertAnswer answer = co_await dialogs.ask(alert);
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
  return choose(dialogs, Alert(kCancelDialog, texts.uploadsCancelManyTitle(count))
                             .withText(lossWarning(texts.uploadsCancelManyBody(), note, !unsaved))
                             .withButton(kClose, texts.commonClose())
                             .withDanger(kOk, texts.uploadsCancelManyOk()));
}

Task<UploadCancelChoice> confirmCancelUpload(Dialogs& dialogs, const AppLocalizations& texts,
                                             const UploadItem& item, const QString& name) {
  Alert alert(kCancelDialog, texts.uploadsCancelOneTitle(name));
  if (item.recovery == UploadRecovery::kept) {
    alert.withBox(texts.uploadsRowRecoveredKept())
        .withFilled(kOpenRecovered, texts.recoveredUploadsOpen());
  } else if (item.recovery == UploadRecovery::lost) {
    alert.withBox(texts.uploadsRowRecoveredLost());
  } else {
    const bool saved = !item.savedPath.isEmpty();
    const QString note = saved ? texts.uploadsCancelOneSaved() : texts.uploadsCancelOneUnsaved();
    alert.withText(lossWarning(texts.uploadsCancelOneBody(), note, saved))
        .withFilled(kSave, texts.uploadsSaveLocal());
  }
  return choose(
      dialogs,
      alert.withButton(kClose, texts.commonClose()).withDanger(kOk, texts.uploadsCancelOneOk()));
}

Task<bool> confirmSpoolDelete(Dialogs& dialogs, const AppLocalizations& texts,
                              const SpoolEntry& entry) {
  return dialogs.confirm(
      Alert("uploads.spool.delete.dialog", texts.spoolDeleteTitle(entry.displayName()))
          .withText(texts.spoolDeleteBody())
          .withButton(kSpoolCancel, texts.commonCancel())
          .withDanger(kSpoolConfirm, texts.spoolDelete()));
}

Task<bool> confirmSpoolRequeue(Dialogs& dialogs, const AppLocalizations& texts,
                               const SpoolEntry& entry) {
  return dialogs.confirm(
      Alert("uploads.spool.requeue.dialog", texts.spoolRequeueTitle(entry.displayName()))
          .withText(texts.spoolRequeueBody())
          .withButton(kSpoolCancel, texts.commonCancel())
          .withFilled(kSpoolConfirm, texts.spoolRequeue()));
}

Task<> openRecoveredFolder(const Desktop& desktop, Dialogs& dialogs, const AppLocalizations& texts,
                           QString folder) {
  return tellPlaceUnlessOpened(desktop.openPath(folder), folder, texts.recoveredUploadsTitle(),
                               dialogs, texts);
}

}  // namespace ui
