#include "ui/desktop/system_appearance.h"

#include <QDBusConnection>
#include <QDBusVariant>

#include "platform/appearance.h"
#include "ui/state/task.h"
#include "ui/state/worker.h"

namespace ui {
namespace {

class PortalWatch : public QObject {
  Q_OBJECT

 public:
  PortalWatch(QObject* parent, std::function<void(bool)> tell)
      : QObject(parent), tell_(std::move(tell)) {}

  Task<> start() {
    const QPointer alive(this);
    co_await runOnWorker(&QDBusConnection::sessionBus);  // The first use waits for the bus.
    if (!alive) co_return;
    QDBusConnection::sessionBus().connect(QString(), "/org/freedesktop/portal/desktop",
                                          "org.freedesktop.portal.Settings", "SettingChanged", this,
                                          SLOT(onChanged(QString, QString, QDBusVariant)));
    const std::optional<bool> dark = co_await runOnWorker(&platform::AskDarkAppearance);
    if (alive && dark && !heard_) tell_(*dark);
  }

 private slots:
  void onChanged(const QString& group, const QString& key, const QDBusVariant& value) {
    if (group != "org.freedesktop.appearance" || key != "color-scheme") return;
    heard_ = true;
    tell_(value.variant().toUInt() == 1);
  }

 private:
  const std::function<void(bool)> tell_;
  bool heard_ = false;  // A change is newer than the first answer, whichever comes first.
};

}  // namespace

SystemAppearance::SystemAppearance() {
  spawn((new PortalWatch(this, [this](bool dark) { setState(dark); }))->start());
}

}  // namespace ui

#include "system_appearance.moc"
