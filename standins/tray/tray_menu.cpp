#include "standins/tray/tray_menu.h"

#include "common/json_of.h"

namespace tray {
namespace {

JsonObject Op(const char* word) { return JsonOf({{"op", word}}); }

}  // namespace

Status Status::FromReply(const JsonObject& reply) {
  Status status{reply.BoolAt("is_init"),
                static_cast<ui::UserStatus>(reply.NumberAt("user_status"))};
  for (const JsonObject& entry : reply.ItemsAt("fb_list")) {
    status.titles << QString::fromStdString(entry.TextAt("fb_title"));
  }
  return status;
}

TrayMenu::TrayMenu() { Rebuild(); }

void TrayMenu::Update(const std::optional<Status>& status) {
  if (status && std::exchange(status_, *status) != *status) outdated_ = true;
  // An open menu that is emptied vanishes, and its entries would move under the pointer.
  if (!isVisible() && std::exchange(outdated_, false)) Rebuild();
}

void TrayMenu::Retranslate() {
  outdated_ = true;
  Update(std::nullopt);
}

void TrayMenu::Rebuild() {
  clear();
  Add(tr("Open"), true, Op("show"));
  addSeparator();
  for (const QString& title : status_.titles) {
    // A single "&" would mark a mnemonic, and a tab a short cut.
    Add(QString(title).replace('&', "&&").replace('\t', ' '), status_.is_init,
        JsonOf({{"op", "fb_open"}, {"fb_title", title.toStdString()}}));
  }
  if (!status_.titles.isEmpty()) addSeparator();
  if (status_.user_status == ui::UserStatus::signedIn) {
    Add(tr("Sign out"), status_.is_init, Op("logout"));
  } else {
    Add(tr("Sign in"), status_.is_init && status_.user_status == ui::UserStatus::signedOut,
        Op("login"));
  }
  Add(tr("Check for updates"), status_.is_init, Op("checkupdate"));
  addSeparator();
  Add(tr("Quit"), true, Op("quit"));
}

void TrayMenu::Add(const QString& text, bool enabled, const JsonObject& message) {
  addAction(text, this, [this, message] { emit chosen(message); })->setEnabled(enabled);
}

}  // namespace tray
