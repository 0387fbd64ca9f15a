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
  for (const auto* holder :
       Holders{&shell.signed_in, &shell.navigation, &shell.drive_editor_open}) {
    holder->Watch(this, &ShellModel::screenChanged);
  }
  for (const auto* holder : Holders{&shell.navigation, &shell.drive_count, &shell.active_uploads,
                                    &shell.active_transfers}) {
    holder->Watch(this, &ShellModel::UpdateRail);
  }
  connect(&l10n, &LocalizationScope::changed, this, &ShellModel::UpdateRail);
  shell.notices.Watch(this, &ShellModel::noticeChanged);
  shell.update_pill.Watch(this, &ShellModel::pillChanged);
  shell.dialogs.Watch(this, &ShellModel::UpdateDialogs);
  UpdateRail();
  UpdateDialogs();
}

Screen ShellModel::rootScreen() const {
  return shell_.signed_in.state() ? app_shell_ : shell_.sign_in;
}

Screen ShellModel::page() const {
  const NavDestination destination = shell_.navigation.state();
  if (destination == NavDestination::drives && shell_.drive_editor_open.state()) {
    return shell_.drive_editor;
  }
  return shell_.pages[destination];
}

Screen ShellModel::accountTile() const { return shell_.account_tile; }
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
          .actionLabel = notice->action_label,
          .actionKey = notice->action_key,
          .closable = notice->show_close_icon};
}

QVariant ShellModel::pill() const {
  const std::optional<QString>& label = shell_.update_pill.state();
  return label ? QVariant(*label) : QVariant();
}

void ShellModel::go(int destination) {
  Spawn(shell_.navigation.go(static_cast<NavDestination>(destination)));
}

void ShellModel::runNoticeAction() { shell_.notices.RunAction(); }
void ShellModel::closeNotice() { shell_.notices.Close(); }
void ShellModel::pressPill() { emit shell_.update_pill.pressed.changed(); }

void ShellModel::UpdateRail() {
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
  const int active = shell_.active_uploads.state() + shell_.active_transfers.state();
  rail_.SetRows({
      item(NavDestination::drives, "storage", texts.navDrives(), shell_.drive_count.state()),
      item(NavDestination::browse, "grid_view", texts.navBrowse()),
      item(NavDestination::uploading, "file_upload", texts.navUploading(),
           active ? std::optional(active) : std::nullopt),
      item(NavDestination::settings, "settings", texts.navSettings()),
      item(NavDestination::about, "info_outline", texts.navAbout()),
  });
}

void ShellModel::UpdateDialogs() {
  std::vector<DialogRow> rows;
  for (const OpenDialog& dialog : shell_.dialogs.state()) {
    // A row keeps its model, so no other can have that address meanwhile.
    rows.push_back({QString::number(reinterpret_cast<quintptr>(dialog.model.get())),
                    {dialog.qml, [model = dialog.model] { return model; }}});
  }
  dialogs_.SetRows(std::move(rows));
}

}  // namespace ui
