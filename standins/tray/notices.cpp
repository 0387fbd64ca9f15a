#include "standins/tray/notices.h"

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusReply>
#include <QSystemTrayIcon>

namespace tray {
namespace {

constexpr char kTitle[] = "Tessara";
constexpr int kAnswerLimitMs = 1000;

QDBusMessage NotificationCall(const char* method) {
  return QDBusMessage::createMethodCall("org.freedesktop.Notifications",
                                        "/org/freedesktop/Notifications",
                                        "org.freedesktop.Notifications", method);
}

// A notice may hold a file's name, which a notification server would read as markup.
QString ForNotificationServer(const QString& text) {
  const QDBusReply<QStringList> abilities = QDBusConnection::sessionBus().call(
      NotificationCall("GetCapabilities"), QDBus::Block, kAnswerLimitMs);
  const bool plain = abilities.isValid() && !abilities.value().contains("body-markup");
  return plain ? text : text.toHtmlEscaped();
}

// Qt passes the messages of such a tray on to the notification server; for others it draws them.
bool TrayIsOnTheBus() {
  const QDBusConnectionInterface* bus = QDBusConnection::sessionBus().interface();
  return bus && bus->isServiceRegistered("org.kde.StatusNotifierWatcher");
}

}  // namespace

void ShowNotice(QSystemTrayIcon& icon, Urgency urgency, const QString& text) {
  const bool critical = urgency == Urgency::kCritical;
  if (QSystemTrayIcon::isSystemTrayAvailable()) {
    return icon.showMessage(kTitle, TrayIsOnTheBus() ? ForNotificationServer(text) : text,
                            critical ? QSystemTrayIcon::Critical : QSystemTrayIcon::Information);
  }
  const QVariantMap hints{{"urgency", QVariant::fromValue<uchar>(critical ? 2 : 1)}};
  const uint replaces_none = 0;
  const int usual_time = -1;
  QDBusMessage call = NotificationCall("Notify");
  call.setArguments({kTitle, replaces_none, critical ? "dialog-error" : "dialog-information",
                     kTitle, ForNotificationServer(text), QStringList(), hints, usual_time});
  QDBusConnection::sessionBus().send(call);
}

}  // namespace tray
