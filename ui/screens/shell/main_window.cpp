#include "ui/screens/shell/main_window.h"

#include <QIcon>
#include <QQuickWindow>

#include "ui/flavor/flavor.h"
#include "ui/screens/common/screen_window.h"
#include "ui/screens/shell/shell_model.h"
#include "ui/shell/shell.h"

namespace ui {

MainWindow::MainWindow(Shell& shell, const Flavor& flavor, Theme& theme,
                       const LocalizationScope& l10n)
    : model_(std::make_unique<ShellModel>(shell, flavor, l10n)),
      window_(std::make_unique<ScreenWindow>("shell/MainWindow.qml", model_.get(), theme, l10n)) {
  window().setIcon(QIcon(":/ui/" + flavor.logoAsset));
  QObject::connect(&window(), &QWindow::visibilityChanged, model_.get(),
                   [&shell](QWindow::Visibility now) {
                     shell.windowVisible.set(now != QWindow::Hidden && now != QWindow::Minimized);
                   });
  QObject::connect(&window(), &QWindow::activeChanged, model_.get(),
                   [this, &shell] { shell.windowActive.set(window().isActive()); });
}

MainWindow::~MainWindow() { window().disconnect(model_.get()); }

QQuickWindow& MainWindow::window() const { return window_->window(); }

}  // namespace ui
