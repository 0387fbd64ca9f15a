#pragma once

#include <QSystemTrayIcon>
#include <QTranslator>

#include "standins/tray/tray_menu.h"
#include "ui/ffi/fs_channel.h"
#include "ui/helper/helper_transport.h"

namespace tray {

// The icon, and its talk with the interface. It asks for the status when that may have changed and
// when the user is about to see it, never by the clock.
class TrayHelper : public QObject {
  Q_OBJECT

 public:
  // Throws as ui::HelperServerHandle does.
  TrayHelper();

 private:
  void OnMessage(const QString& op, const QString& text);
  void OnServiceEvent(const ui::FsEvent& event);
  void TellInterface(const JsonObject& message);
  void LoadLanguage();
  ui::Task<> RefreshStatus();

  const ui::HelperServerHandle server_;
  QTranslator translation_;
  TrayMenu menu_;
  QSystemTrayIcon icon_;
  const std::shared_ptr<ui::FsChannel> service_ = ui::newFfiFsChannel();
  int last_question_ = 0;
};

}  // namespace tray
