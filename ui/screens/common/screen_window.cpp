#include "ui/screens/common/screen_window.h"

#include <QQmlContext>
#include <QQmlEngine>
#include <QQuickWindow>
#include <stdexcept>

#include "ui/l10n/localization_scope.h"
#include "ui/screens/common/painted_items.h"
#include "ui/screens/common/screen_loader.h"
#include "ui/screens/common/toolkit.h"
#include "ui/screens/common/tooltip_watch.h"
#include "ui/theme/theme.h"

namespace ui {
namespace {

bool prepareQtQuick() {
  // Without a graphics card, OpenGL costs three times the memory and ten times the processor.
  if (!qEnvironmentVariableIsSet("QT_QUICK_BACKEND")) {
    QQuickWindow::setSceneGraphBackend(QSGRendererInterface::Software);
  }
  qmlRegisterType<ScreenLoader>("Tessara", 1, 0, "ScreenLoader");
  qmlRegisterType<TooltipWatch>("Tessara", 1, 0, "TooltipWatch");
  qmlRegisterType<Arc>("Tessara", 1, 0, "Arc");
  qmlRegisterType<GradientBox>("Tessara", 1, 0, "GradientBox");
  return true;
}

}  // namespace

ScreenWindow::ScreenWindow(const QString& qml, QObject* vm, Theme& theme,
                           const LocalizationScope& l10n) {
  [[maybe_unused]] static const bool prepared = prepareQtQuick();
  engine_ = std::make_unique<QQmlEngine>();
  engine_->rootContext()->setContextProperty("theme", &theme);
  engine_->rootContext()->setContextProperty("toolkit", new Toolkit(engine_.get()));
  l10n.exposeTo(*engine_);
  window_.reset(
      qobject_cast<QQuickWindow*>(createFromQml(qml, vm, engine_->rootContext(), nullptr)));
  if (!window_) throw std::runtime_error(qml.toStdString() + " gives no window");
}

ScreenWindow::~ScreenWindow() {
  window_.reset();
  // Closed dialogs and the like, which must not outlive the engine or the holders.
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

}  // namespace ui
