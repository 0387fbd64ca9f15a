// Places, shows and hides the main window, and remembers where it was. Closing it never ends the
// application. Event loop only.
#pragma once

#include <QPoint>
#include <QPointer>

#include "ui/prefs/theme_mode.h"
#include "ui/window/window_geometry.h"

class QWindow;

namespace ui {

class WindowControl : public QObject {
  Q_OBJECT

 public:
  explicit WindowControl(Clock& clock) : store_(clock) {}

  // Once, with a window that has not been shown. Where `has_tray` answers false, closing only
  // minimises: nothing would be left to bring the window back with.
  void setupTsWindow(QWindow& window, const QString& title, bool start_hidden,
                     std::function<bool()> has_tray);

  // These do nothing before the set-up, or once the window is gone.
  void bringWindowToFront();
  void hide();
  // The title bar is the desktop's, which has no use for it: the brightness is only recorded, as
  // the window's property "darkTitleBar".
  void syncWindowBrightness(ThemeMode mode, bool system_is_dark);

 signals:
  void focused();
  void exitRequested();  // Ctrl+Q.

 private:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void onClose();
  void checkDrift();
  void remember();

  TsWindowGeometryStore store_;
  QPointer<QWindow> window_;
  std::function<bool()> has_tray_;
  std::optional<QPoint> wanted_position_;  // Until the window has been seen there.
};

}  // namespace ui
