#include "standins/tray/tray_helper.h"

#include <QCoreApplication>
#include <QLocale>

#include "common/json_of.h"
#include "standins/tray/notices.h"
#include "ui/platform/detached.h"
#include "ui/prefs/ui_prefs.h"
#include "ui/state/worker.h"

namespace tray {
namespace {

// Blocks. Nothing when the interface is there, but too busy to answer within a second.
std::optional<Status> AskForStatus() {
  try {
    const ui::HelperConnection interface(ui::helperUiSocketName());
    interface.write(JsonOf({{"op", "get_status_ts"}}));
    return Status::FromReply(JsonObject(interface.read().toStdString()));
  } catch (const std::system_error& error) {
    return error.code() == std::errc::timed_out ? std::nullopt : std::optional(Status());
  } catch (...) {
    return Status();
  }
}

}  // namespace

TrayHelper::TrayHelper()
    : server_(ui::helperTraySocketName(),
              [this](const QString& op, const JsonObject& message) {
                OnMessage(op, QString::fromStdString(message.TextAt("msg")));
                return std::nullopt;
              }),
      icon_(QIcon(":/ui/assets/logo_tessara.png")) {
  connect(&menu_, &TrayMenu::chosen, this, &TrayHelper::TellInterface);
  connect(&menu_, &QMenu::aboutToShow, this, [this] {
    // Awaited here: the menu's size and place are settled when this returns.
    ++last_question_;
    menu_.Update(AskForStatus());
  });
  connect(&icon_, &QSystemTrayIcon::activated, this, [this](auto reason) {
    if (reason == QSystemTrayIcon::Trigger) TellInterface(JsonOf({{"op", "show"}}));
  });
  connect(service_.get(), &ui::FsChannel::received, this, &TrayHelper::OnServiceEvent);
  LoadLanguage();
  icon_.setToolTip("Tessara");
  icon_.setContextMenu(&menu_);
  icon_.show();
  ui::spawn(RefreshStatus());
  ui::spawn(service_->init());
}

void TrayHelper::OnMessage(const QString& op, const QString& text) {
  if (op == "set_tooltip_tray") {
    icon_.setToolTip(text);
  } else if (op == "show_message_info_tray") {
    ShowNotice(icon_, Urgency::kInformation, text);
  } else if (op == "show_message_critical_tray") {
    ShowNotice(icon_, Urgency::kCritical, text);
  } else if (op == "change_language_helper") {
    LoadLanguage();
  }
  ui::spawn(RefreshStatus());
}

// The drives go on when the interface has ended, so this comes straight from the service.
void TrayHelper::OnServiceEvent(const ui::FsEvent& event) {
  if (event.method != "insufficient_cache_drive" || !event.raw.BoolAt("data/show_noti")) return;
  ShowNotice(icon_, Urgency::kCritical,
             tr("The disk that holds the cache is running out of space: %1 GB left.\n%2")
                 .arg(QString::number(event.raw.NumberAt("data/free_space")),
                      QString::fromStdString(event.raw.TextAt("data/cache_path"))));
}

void TrayHelper::TellInterface(const JsonObject& message) {
  const std::string op = message.TextAt("op");
  try {
    ui::HelperConnection(ui::helperUiSocketName()).write(message);
  } catch (const std::system_error&) {
    try {
      if (op == "show") ui::startDetached(ui::bundlePath("MacOS/Tessara3"));
    } catch (const std::runtime_error&) {
      ShowNotice(icon_, Urgency::kCritical, tr("Tessara could not be started."));
    }
  }
  if (op == "quit") QCoreApplication::quit();
}

void TrayHelper::LoadLanguage() {
  const int number = ui::readUiPref(ui::kHelperLanguageKey).value_or("").toInt();
  const bool known = number > QLocale::C && number <= QLocale::LastLanguage;
  const QString code = QLocale(known ? QLocale::Language(number) : QLocale::English).name();
  QCoreApplication::removeTranslator(&translation_);
  if (translation_.load("Tessara_helper_" + code, ui::helperTranslationsDir())) {
    QCoreApplication::installTranslator(&translation_);
  }
  menu_.Retranslate();
}

ui::Task<> TrayHelper::RefreshStatus() {
  const int question = ++last_question_;
  const std::optional<Status> status = co_await ui::runOnWorker(&AskForStatus);
  if (question == last_question_) menu_.Update(status);
}

}  // namespace tray
