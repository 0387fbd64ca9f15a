// Where the main window lies, and how a remembered place is brought back onto a screen.
#pragma once

#include <QRectF>
#include <QString>
#include <optional>
#include <vector>

#include "ui/state/clock.h"

namespace ui {

inline constexpr QSize kDefaultWindowSize(1200, 800);
inline constexpr QSize kMinimumWindowSize(900, 600);

// The position is that of the frame, title bar included.
struct WindowGeometry {
  QRectF rect() const { return {x, y, width, height}; }
  QString toString() const;
  bool operator==(const WindowGeometry&) const = default;

  double x = 0, y = 0, width = 0, height = 0;
};

// Fits it to the display that shows most of it, and moves it only when no piece of its title bar
// could be reached. Nothing when it lies on none.
std::optional<WindowGeometry> clampToVisible(const WindowGeometry& geometry,
                                             const std::vector<QRectF>& displays);

// The geometry in the preferences. Failures are only logged.
class TsWindowGeometryStore {
 public:
  explicit TsWindowGeometryStore(Clock& clock) : clock_(clock) {}

  static std::optional<WindowGeometry> load();

  // Saves it when two seconds have passed without another.
  void scheduleSave(const WindowGeometry& geometry);
  // Saves at once what is waiting.
  void flush();

 private:
  void save() const;

  Clock& clock_;
  WindowGeometry latest_;
  Timer timer_;
};

}  // namespace ui
