#include "ui/window/window_geometry.h"

#include <algorithm>
#include <cmath>

#include "platform/user_defaults.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/ui_prefs.h"

namespace ui {
namespace {

constexpr double kTitleBarHeight = 28;
constexpr double kGripWidth = 120;
constexpr std::chrono::seconds kSaveDelay(2);

constexpr std::pair<const char*, double WindowGeometry::*> kPreferences[] = {
    {"window.x", &WindowGeometry::x},
    {"window.y", &WindowGeometry::y},
    {"window.width", &WindowGeometry::width},
    {"window.height", &WindowGeometry::height}};

QString real(double number) { return QString::number(number, 'f', 1); }

bool isGrabbable(const QRectF& window, const std::vector<QRectF>& displays) {
  return std::ranges::any_of(displays, [&](const QRectF& display) {
    const double shared_width =
        std::min(window.right(), display.right()) - std::max(window.left(), display.left());
    return display.top() <= window.top() &&
           display.bottom() >= window.top() + std::min(window.height(), kTitleBarHeight) &&
           shared_width >= std::min(window.width(), kGripWidth);
  });
}

const QRectF* bestOverlap(const QRectF& window, const std::vector<QRectF>& displays) {
  const QRectF* best = nullptr;
  double largest = 0;
  for (const QRectF& display : displays) {
    const QRectF overlap = display & window;
    if (const double area = overlap.width() * overlap.height(); area > largest) {
      largest = area;
      best = &display;
    }
  }
  return best;
}

}  // namespace

QString WindowGeometry::toString() const {
  return QString("WindowGeometry(%1, %2, %3x%4)").arg(real(x), real(y), real(width), real(height));
}

std::optional<WindowGeometry> clampToVisible(const WindowGeometry& geometry,
                                             const std::vector<QRectF>& displays) {
  const QRectF* display = bestOverlap(geometry.rect(), displays);
  if (!display) return std::nullopt;
  WindowGeometry fitted = geometry;
  fitted.width =
      std::max<double>(kMinimumWindowSize.width(), std::min(geometry.width, display->width()));
  fitted.height =
      std::max<double>(kMinimumWindowSize.height(), std::min(geometry.height, display->height()));
  if (isGrabbable(fitted.rect(), displays)) return fitted;
  fitted.x = std::max(display->left(), std::min(geometry.x, display->right() - fitted.width));
  fitted.y = std::max(display->top(), std::min(geometry.y, display->bottom() - fitted.height));
  return fitted;
}

std::optional<WindowGeometry> TsWindowGeometryStore::load() {
  WindowGeometry geometry;
  try {
    for (const auto& [key, member] : kPreferences) {
      const std::optional<std::string> text = platform::ReadUserDefault(kPreferencesDomain, key);
      if (!text) return std::nullopt;
      bool is_number = false;
      geometry.*member = QString::fromStdString(*text).toDouble(&is_number);
      if (!is_number || !std::isfinite(geometry.*member)) throw std::invalid_argument(key);
    }
  } catch (const std::exception& error) {
    TsLog::w("app", "저장된 창 위치를 읽지 못했다 — 기본 위치로 띄운다", error);
    return std::nullopt;
  }
  return geometry;
}

void TsWindowGeometryStore::scheduleSave(const WindowGeometry& geometry) {
  latest_ = geometry;
  timer_ = clock_.after(kSaveDelay, [this] { save(); });
}

void TsWindowGeometryStore::flush() {
  if (!timer_.active()) return;
  timer_.cancel();
  save();
}

void TsWindowGeometryStore::save() const {
  try {
    for (const auto& [key, member] : kPreferences) {
      platform::WriteUserDefault(kPreferencesDomain, key, real(latest_.*member).toStdString());
    }
  } catch (const std::exception& error) {
    TsLog::w("app", "창 위치를 저장하지 못했다", error);
  }
}

}  // namespace ui
