// The application's window, with whatever the shell says it shows.
#pragma once

#include <memory>

class QQuickWindow;

namespace ui {

class LocalizationScope;
class ScreenWindow;
class ShellModel;
class Theme;
struct Flavor;
struct Shell;

// It must end before the holders that its screens use.
class MainWindow {
 public:
  // Hidden at first, 1200 x 800.
  MainWindow(Shell& shell, const Flavor& flavor, Theme& theme, const LocalizationScope& l10n);
  ~MainWindow();

  QQuickWindow& window() const;

 private:
  const std::unique_ptr<ShellModel> model_;
  const std::unique_ptr<ScreenWindow> window_;
};

}  // namespace ui
