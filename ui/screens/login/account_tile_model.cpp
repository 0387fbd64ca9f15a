#include "ui/screens/login/account_tile_model.h"

#include <QTextBoundaryFinder>

#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/theme_mode.h"
#include "ui/shell/shell.h"

namespace ui {

AccountTileModel::AccountTileModel(Needs needs) : needs_(std::move(needs)) {
  needs_.email.Watch(this, &AccountTileModel::changed);
  needs_.theme_mode.Watch(this, &AccountTileModel::changed);
}

QString AccountTileModel::initial() const {
  const QString address = email();
  QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, address);
  return address.left(characters.toNextBoundary()).toUpper();
}

QString AccountTileModel::themeMode() const { return themeModeName(needs_.theme_mode.state()); }

void AccountTileModel::setDark(bool dark) {
  needs_.theme_mode.setMode(dark ? ThemeMode::dark : ThemeMode::light);
}

void AccountTileModel::CloseMenu() {
  menu_open_ = false;
  emit changed();
}

Task<> AccountTileModel::ManageAccount() {
  const QPointer alive(this);
  CloseMenu();
  const std::optional<QString> url = co_await needs_.console_url();
  bool opened = false;
  if (alive && url) opened = co_await needs_.desktop.openExternalUrl(*url);
  if (!alive || opened) co_return;
  needs_.shell.notices.showTsSnackBar(needs_.l10n.texts().accountManageFailed(),
                                      TsNoticeKind::error);
}

Task<> AccountTileModel::Logout() {
  const QPointer alive(this);
  CloseMenu();
  const AppLocalizations& texts = needs_.l10n.texts();
  Alert alert("shell.logout.dialog", texts.logoutConfirmTitle());
  if (const int count = needs_.mounted_drives()) alert.Text(texts.logoutConfirmBody(count));
  // They end with the sign-in.
  if (const int count = needs_.shell.active_transfers.state())
    alert.Text(texts.browseStatusTransfers(count), tone::kWarning);
  alert.Button("shell.logout.cancel", texts.logoutConfirmCancel())
      .Filled("shell.logout.ok", texts.logoutConfirmOk());
  const bool confirmed = co_await needs_.shell.dialogs.Confirm(alert);
  if (!alive || !confirmed) co_return;
  const bool signed_out = co_await needs_.logout();
  if (!alive || signed_out) co_return;
  needs_.shell.notices.showTsSnackBar(needs_.l10n.texts().logoutFailed(), TsNoticeKind::error);
}

}  // namespace ui
