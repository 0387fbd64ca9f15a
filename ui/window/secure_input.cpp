#include "ui/window/secure_input.h"

#include <QGuiApplication>
#include <QVariant>

#include "ui/log/ts_log.h"

namespace ui {

bool focusIsInObscuredField(const QObject* focused) {
  if (!focused || !focused->property("visible").toBool()) return false;
  for (const QObject* control = focused; control; control = control->parent()) {
    // Widgets and Qt Quick agree on the name, and on 0 for plain text.
    if (const QVariant mode = control->property("echoMode"); mode.isValid())
      return mode.toInt() != 0;
  }
  return false;
}

void SecureInputGuard::install() {
  connect(qGuiApp, &QGuiApplication::focusObjectChanged, this, &SecureInputGuard::update,
          Qt::UniqueConnection);
}

void SecureInputGuard::update() {
  const bool wanted = focusIsInObscuredField(QGuiApplication::focusObject());
  if (std::exchange(sent_, wanted) == wanted || !set_wanted_) return;
  const QString request = QString("보안 입력 %1 요청").arg(wanted ? "켬" : "끔");
  try {
    set_wanted_(wanted);
    TsLog::d("ui", request + " — 가린 칸 초점 (#48)");
  } catch (const std::exception& error) {
    TsLog::w("ui", request + " 실패 (#48)", error);
  }
}

}  // namespace ui
