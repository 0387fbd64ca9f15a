// The dialog that offers an update. A required one can't be closed.
#pragma once

#include "ui/about/update_checker.h"
#include "ui/shell/dialogs.h"

namespace ui {

class AppLocalizations;
class LocalizationScope;
struct Desktop;

// There is no installer: the browser fetches the new build. Without one, the user is told where it
// is, as with the notes.
Task<> startUpdateDownload(const Desktop& desktop, const UpdateOffer& offer, Dialogs& dialogs,
                           const AppLocalizations& texts);
Task<> openReleaseNotes(const Desktop& desktop, const QString& url, Dialogs& dialogs,
                        const AppLocalizations& texts);

enum class UpdateDialogChoice { update, later };

class UpdateDialogModel : public DialogModel {
  Q_OBJECT
  Q_PROPERTY(QString product MEMBER product_ CONSTANT)
  Q_PROPERTY(QString latest READ latest CONSTANT)
  Q_PROPERTY(QString current READ current CONSTANT)
  Q_PROPERTY(bool beta READ beta CONSTANT)
  Q_PROPERTY(bool forced READ forced CONSTANT)
  Q_PROPERTY(bool hasNotes READ hasNotes CONSTANT)

 public:
  UpdateDialogModel(UpdateOffer offer, QString product, const Desktop& desktop, Dialogs& dialogs,
                    const LocalizationScope& l10n);

  QString latest() const { return offer_.latest; }
  QString current() const { return offer_.current; }
  bool beta() const { return offer_.beta; }
  bool forced() const { return offer_.force; }
  bool hasNotes() const { return !offer_.releaseNoteUrl.isEmpty(); }

  Q_INVOKABLE void download();
  Q_INVOKABLE void openNotes();

 private:
  const UpdateOffer offer_;
  QString product_;
  const Desktop& desktop_;
  Dialogs& dialogs_;
  const LocalizationScope& l10n_;
};

Task<UpdateDialogChoice> showUpdateOfferDialog(Dialogs& dialogs, const Desktop& desktop,
                                               UpdateOffer offer, QString product,
                                               const LocalizationScope& l10n);
bool isUpdateDialogOpen(const Dialogs& dialogs);

}  // namespace ui
