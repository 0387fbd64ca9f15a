#include "ui/about/update_dialog.h"

#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/shell/unopened_place.h"

namespace ui {

Task<> startUpdateDownload(const Desktop& desktop, const UpdateOffer& offer, Dialogs& dialogs,
                           const AppLocalizations& texts) {
  return tellPlaceUnlessOpened(desktop.openExternalUrl(offer.downloadUrl), offer.downloadUrl,
                               texts.aboutDownload(), dialogs, texts);
}

Task<> openReleaseNotes(const Desktop& desktop, const QString& url, Dialogs& dialogs,
                        const AppLocalizations& texts) {
  return tellPlaceUnlessOpened(desktop.openExternalUrl(url), url, texts.aboutReleaseNotes(),
                               dialogs, texts);
}

UpdateDialogModel::UpdateDialogModel(UpdateOffer offer, QString product, const Desktop& desktop,
                                     Dialogs& dialogs, const LocalizationScope& l10n)
    : offer_(std::move(offer)),
      product_(std::move(product)),
      desktop_(desktop),
      dialogs_(dialogs),
      l10n_(l10n) {
  setDismissible(!offer_.force);
}

void UpdateDialogModel::download() {
  spawn(startUpdateDownload(desktop_, offer_, dialogs_, l10n_.texts()));
  if (!offer_.force) close(true);
}

void UpdateDialogModel::openNotes() {
  spawn(openReleaseNotes(desktop_, offer_.releaseNoteUrl, dialogs_, l10n_.texts()));
}

Task<UpdateDialogChoice> showUpdateOfferDialog(Dialogs& dialogs, const Desktop& desktop,
                                               UpdateOffer offer, QString product,
                                               const LocalizationScope& l10n) {
  const auto model = std::make_shared<UpdateDialogModel>(offer, product, desktop, dialogs, l10n);
  const QVariant answer = co_await dialogs.show("about/UpdateDialog.qml", model);
  co_return answer.toBool() ? UpdateDialogChoice::update : UpdateDialogChoice::later;
}

bool isUpdateDialogOpen(const Dialogs& dialogs) {
  return std::ranges::any_of(dialogs.state(), [](const OpenDialog& dialog) {
    return qobject_cast<UpdateDialogModel*>(dialog.model.get()) != nullptr;
  });
}

}  // namespace ui
