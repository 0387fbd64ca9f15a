#include "ui/about/update_dialog.h"

#include "ui/desktop/desktop.h"

namespace ui {

Task<bool> startUpdateDownload(const Desktop& desktop, const QString& url) {
  return desktop.openExternalUrl(url);
}

UpdateDialogModel::UpdateDialogModel(UpdateOffer offer, QString product, const Desktop& desktop)
    : offer_(std::move(offer)), product_(std::move(product)), desktop_(desktop) {
  set_dismissible(!offer_.force);
}

void UpdateDialogModel::download() {
  Spawn(startUpdateDownload(desktop_, offer_.downloadUrl));
  if (!offer_.force) close(true);
}

void UpdateDialogModel::openNotes() { Spawn(desktop_.openExternalUrl(offer_.releaseNoteUrl)); }

Task<UpdateDialogChoice> showUpdateOfferDialog(Dialogs& dialogs, const Desktop& desktop,
                                               UpdateOffer offer, QString product) {
  const auto model = std::make_shared<UpdateDialogModel>(offer, product, desktop);
  const QVariant answer = co_await dialogs.Show("about/UpdateDialog.qml", model);
  co_return answer.toBool() ? UpdateDialogChoice::update : UpdateDialogChoice::later;
}

bool isUpdateDialogOpen(const Dialogs& dialogs) {
  return std::ranges::any_of(dialogs.state(), [](const OpenDialog& dialog) {
    return qobject_cast<UpdateDialogModel*>(dialog.model.get()) != nullptr;
  });
}

}  // namespace ui
