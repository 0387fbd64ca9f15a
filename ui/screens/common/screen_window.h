// A window made from a QML file, with what all our QML files count on: `theme`, `l10n`, `toolkit`,
// the types of the module Tessara, and tooltips.
#pragma once

#include <QString>
#include <memory>

class QObject;
class QQmlEngine;
class QQuickWindow;

namespace ui {

class LocalizationScope;
class Theme;

class ScreenWindow {
 public:
  // `qml` lies below ui/screens/ and its root is a TsWindow, which gets `vm` unless that is null.
  // The window starts hidden. Throws std::runtime_error when the file doesn't load.
  ScreenWindow(const QString& qml, QObject* vm, Theme& theme, const LocalizationScope& l10n);
  ~ScreenWindow();

  QQuickWindow& window() const { return *window_; }

 private:
  std::unique_ptr<QQmlEngine> engine_;
  std::unique_ptr<QQuickWindow> window_;
};

}  // namespace ui
