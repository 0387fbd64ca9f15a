#include "ui/screens/shell/shell_model.h"

#include "ui/flavor/flavor.h"
#include "ui/l10n/localization_scope.h"
#include "ui/shell/shell.h"

namespace ui {

ShellModel::ShellModel(Shell& shell, const Flavor& flavor, const LocalizationScope& l10n)
    : shell_(shell),
      l10n_(l10n),
      product_name_(flavor.productName),
      logo_("qrc:/ui/" + flavor.logoAsset),
      app_shell_("shell/AppShell.qml",
                 [this] { return std::shared_ptr<QObject>(this, [](QObject*) {}); }) {
  using Holders = std::initializer_list<const Observable*>;
  for (const auto* holder : Holders{&shell.signedIn, &shell.navigation, &shell.driveEditorOpen}) {
    holder->watch(this, &ShellModel::screenChanged);
  }
  for (const auto* holder : Holders{&shell.navigation, &shell.driveCount, &shell.activeUploads,
                                    &shell.activeTransfers}) {
    holder->watch(this, &ShellModel::updateRail);
  }
  connect(&l10n, &LocalizationScope::changed, this, &ShellModel::updateRail);
  shell.notices.watch(this, &ShellModel::noticeChanged);
  shell.updatePill.watch(this, &ShellModel::pillChanged);
  shell.dialogs.watch(this, &ShellModel::updateDialogs);
  updateRail();
  updateDialogs();
}

Screen ShellModel::rootScreen() const {
  return shell_.signedIn.state() ? app_shell_ : shell_.signIn;
}

Screen ShellModel::page() const {
  const NavDestination destination = shell_.navigation.state();
  if (destination == NavDestination::drives && shell_.driveEditorOpen.state()) {
    return shell_.driveEditor;
  }
  return shell_.pages[destination];
}

Screen ShellModel::accountTile() const { return shell_.accountTile; }
int ShellModel::hostCount() const { return static_cast<int>(shell_.hosts.size()); }
Screen ShellModel::host(int index) const { return shell_.hosts.at(index); }

NoticeView ShellModel::notice() const {
  const std::optional<Notice>& notice = shell_.notices.state();
  if (!notice) return {};
  constexpr std::pair<const char*, const char*> kLooks[] = {
      {"info_outline", tone::kSecondary},
      {"check_circle_outline", tone::kSuccess},
      {"warning_amber", tone::kWarning},
      {"error_outline", tone::kDanger}};
  const auto [icon, tone] = kLooks[static_cast<int>(notice->kind)];
  return {.shown = true,
          .key = notice->key,
          .text = notice->text,
          .icon = icon,
          .tone = tone,
          .actionLabel = notice->actionLabel,
          .actionKey = notice->actionKey,
          .closable = notice->showCloseIcon};
}

QVariant ShellModel::pill() const {
  const std::optional<QString>& label = shell_.updatePill.state();
  return label ? QVariant(*label) : QVariant();
}

void ShellModel::go(int destination) {
  spawn(shell_.navigation.go(static_cast<NavDestination>(destination)));
}

void ShellModel::runNoticeAction() { shell_.notices.runAction(); }
void ShellModel::closeNotice() { shell_.notices.close(); }
void ShellModel::pressPill() { emit shell_.updatePill.pressed.changed(); }

void ShellModel::updateRail() {
  const auto item = [this](NavDestination destination, const char* icon, const QString& label,
                           std::optional<int> badge = std::nullopt) {
    return RailItem{.key = navItemKey(destination),
                    .destination = static_cast<int>(destination),
                    .icon = icon,
                    .label = label,
                    .badge = badge ? QString::number(*badge) : QString(),
                    .selected = destination == shell_.navigation.state(),
                    .separated = destination == NavDestination::about};
  };
  const AppLocalizations& texts = l10n_.texts();
  const int active = shell_.activeUploads.state() + shell_.activeTransfers.state();
  rail_.setRows({
      item(NavDestination::drives, "storage", texts.navDrives(), shell_.driveCount.state()),
      item(NavDestination::browse, "grid_view", texts.navBrowse()),
      item(NavDestination::uploading, "file_upload", texts.navUploading(),
           active ? std::optional(active) : std::nullopt),
      item(NavDestination::settings, "settings", texts.navSettings()),
      item(NavDestination::about, "info_outline", texts.navAbout()),
  });
}

void ShellModel::updateDialogs() {
  std::vector<DialogRow> rows;
  for (const OpenDialog& dialog : shell_.dialogs.state()) {
    // A row keeps its model, so no other can have that address meanwhile.
    rows.push_back({QString::number(reinterpret_cast<quintptr>(dialog.model.get())),
                    {dialog.qml, [model = dialog.model] { return model; }}});
  }
  dialogs_.setRows(std::move(rows));
}

}  // namespace ui
