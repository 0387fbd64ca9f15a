// The questions before content that exists only on this computer is given up or moved.
#pragma once

#include "ui/shell/dialogs.h"
#include "ui/uploads/spool_entry.h"
#include "ui/uploads/upload_item.h"

namespace ui {

class AppLocalizations;
struct Desktop;

enum class UploadCancelChoice { dismissed, confirmed, saveInstead, openRecovered };

// For a batch, of which `unsaved` have no local copy; and for the upload of one row.
Task<UploadCancelChoice> confirmCancelUpload(Dialogs& dialogs, const AppLocalizations& texts,
                                             int count, int unsaved);
Task<UploadCancelChoice> confirmCancelUpload(Dialogs& dialogs, const AppLocalizations& texts,
                                             const UploadItem& item, const QString& name);

Task<bool> confirmSpoolDelete(Dialogs& dialogs, const AppLocalizations& texts,
                              const SpoolEntry& entry);
Task<bool> confirmSpoolRequeue(Dialogs& dialogs, const AppLocalizations& texts,
                               const SpoolEntry& entry);

// Of files that were kept. Tells where the folder is when no program opens it.
Task<> openRecoveredFolder(const Desktop& desktop, Dialogs& dialogs, const AppLocalizations& texts,
                           QString folder);

}  // namespace ui
