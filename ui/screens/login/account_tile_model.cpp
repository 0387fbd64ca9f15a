#include "ui/screens/login/account_tile_model.h"

#include <QTextBoundaryFinder>

#include "ui/desktop/desktop.h"
#include "ui/l10n/localization_scope.h"
#include "ui/prefs/theme_mode.h"
#include "ui/shell/shell.h"

namespace ui {

AccountTileModel::AccountTileModel(Needs needs) : needs_(std::move(needs)) {
  needs_.email.watch(this, &AccountTileModel::changed);
  needs_.themeMode.watch(this, &AccountTileModel::changed);
}

QString AccountTileModel::initial() const {
  const QString address = email();
  QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, address);
  return address.left(characters.toNextBoundary()).toUpper();
}

QString AccountTileModel::themeMode() const { return themeModeName(needs_.themeMode.state()); }

void AccountTileModel::setDark(bool dark) {
  needs_.themeMode.setMode(dark ? ThemeMode::dark : ThemeMode::light);
}

void AccountTileModel::closeMenu() {
  menu_open_ = false;
  emit changed();
}

Task<> AccountTileModel::manageAccountFlow() {
  const QPointer alive(this);
  closeMenu();
  const std::optional<QString> url = co_await needs_.consoleUrl();
  bool opened = false;
  if (alive && url) opened = co_await needs_.desktop.openExternalUrl(*url);
  if (!alive || opened) co_return;
  needs_.shell.notices.showTsSnackBar(needs_.l10n.texts().accountManageFailed(),
                                      TsNoticeKind::error);
}

Task<> AccountTileModel::logoutFlow() {
  const QPointer alive(this);
  closeMenu();
  const AppLocalizations& texts = needs_.l10n.texts();
  Alert alert("shell.logout.dialog", texts.logoutConfirmTitle());
  if (const int count = needs_.mountedDrives()) alert.withText(texts.logoutConfirmBody(count));
  // They end with the sign-in.
  if (const int count = needs_.shell.activeTransfers.state())
    alert.withText(texts.browseStatusTransfers(count), tone::kWarning);
  alert.withButton("shell.logout.cancel", texts.logoutConfirmCancel())
      .withFilled("shell.logout.ok", texts.logoutConfirmOk());
  const bool confirmed = co_await needs_.shell.dialogs.confirm(alert);
  if (!alive || !confirmed) co_return;
  const bool signed_out = co_await needs_.logout();
  if (!alive || signed_out) co_return;
  needs_.shell.notices.showTsSnackBar(needs_.l10n.texts().logoutFailed(), TsNoticeKind::error);
}

}  // namespace ui
