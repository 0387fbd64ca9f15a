#include "ui/window/window_control.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QWindow>

#include "ui/log/ts_log.h"

namespace ui {
namespace {

constexpr int kDriftTolerance = 2;
constexpr int kFrameHeight = 40;  // At most. The real one isn't known before the window is shown.

std::optional<WindowGeometry> restoredGeometry() {
  const std::optional<WindowGeometry> saved = TsWindowGeometryStore::load();
  if (!saved) return std::nullopt;
  std::vector<QRectF> displays;
  for (const QScreen* screen : QGuiApplication::screens()) {
    displays.emplace_back(screen->availableGeometry());
  }
  if (displays.empty()) {
    TsLog::w("app", "화면 목록 조회 실패/타임아웃 — 창 위치 보정을 건너뛴다");
    return saved;
  }
  const std::optional<WindowGeometry> visible = clampToVisible(*saved, displays);
  if (!visible) {
    TsLog::m("app",
             "저장된 창 위치 " + saved->toString() + " 가 보이는 화면에 없다 — 기본 위치로 띄운다");
  } else if (visible != saved) {
    TsLog::m("app", "창 위치 보정 " + saved->toString() + " → " + visible->toString());
  }
  return visible;
}

// Smaller on a screen on which the window's foot would be out of sight.
QSize usualSize(const QWindow& window) {
  const QSize room = window.screen()->availableSize() - QSize(0, kFrameHeight);
  return kDefaultWindowSize.boundedTo(room).expandedTo(kMinimumWindowSize);
}

// On a screen that is too small even for that, its title bar stays within reach.
QPoint centred(const QWindow& window) {
  const QRect area = window.screen()->availableGeometry();
  const QSize frame = window.size() + QSize(0, kFrameHeight);
  const QSize margin = (area.size() - frame).expandedTo({0, 0}) / 2;
  return area.topLeft() + QPoint(margin.width(), margin.height());
}

QString pointText(QPoint point) { return QString("%1.0,%2.0").arg(point.x()).arg(point.y()); }

}  // namespace

void WindowControl::setupTsWindow(QWindow& window, const QString& title, bool start_hidden,
                                  std::function<bool()> has_tray) {
  window_ = &window;
  has_tray_ = std::move(has_tray);
  const std::optional<WindowGeometry> restored = restoredGeometry();
  window.setTitle(title);
  window.setMinimumSize(kMinimumWindowSize);
  window.resize(restored ? restored->rect().size().toSize() : usualSize(window));
  if (restored) wanted_position_ = restored->rect().topLeft().toPoint();
  window.setFramePosition(wanted_position_.value_or(centred(window)));
  window.installEventFilter(this);

  if (start_hidden) return TsLog::m("app", "창 숨김 유지 (--tray)");
  bringWindowToFront();
  const QString usual = QString("기본 %1x%2 중앙").arg(window.width()).arg(window.height());
  TsLog::m("app", "창 표시 " + (restored ? restored->toString() : usual));
}

void WindowControl::bringWindowToFront() {
  if (!window_) return;
  // Wayland brings only a new window to the front, and leaves a minimised one where it is.
  if (QGuiApplication::platformName().startsWith("wayland") && !window_->isActive()) {
    window_->hide();
  }
  if (!window_->isVisible() && wanted_position_) window_->setFramePosition(*wanted_position_);
  window_->setWindowStates(window_->windowStates() & ~Qt::WindowMinimized);
  window_->setVisible(true);
  if (QGuiApplication::platformName() != "offscreen") window_->raise();
  window_->requestActivate();
}

void WindowControl::hide() {
  store_.flush();
  if (!window_ || !window_->isVisible()) return;
  // The window manager forgets the place of a window that is taken off the screen.
  if (window_->visibility() == QWindow::Windowed) wanted_position_ = window_->framePosition();
  window_->hide();
}

void WindowControl::syncWindowBrightness(ThemeMode mode, bool system_is_dark) {
  if (!window_) return;
  window_->setProperty("darkTitleBar",
                       mode == ThemeMode::system ? system_is_dark : mode == ThemeMode::dark);
}

bool WindowControl::eventFilter(QObject*, QEvent* event) {
  switch (event->type()) {
    case QEvent::Close:
      event->ignore();
      onClose();
      return true;
    case QEvent::KeyPress: {
      const auto* key = static_cast<QKeyEvent*>(event);
      if (key->key() != Qt::Key_Q || key->modifiers() != Qt::ControlModifier) return false;
      emit exitRequested();
      return true;
    }
    case QEvent::FocusIn:
      emit focused();
      return false;
    case QEvent::Expose:
      checkDrift();
      return false;
    case QEvent::Move:
    case QEvent::Resize:
      remember();
      return false;
    default:
      return false;
  }
}

void WindowControl::onClose() {
  TsLog::m("app", "창 닫기 — 숨긴다 (via=" + QGuiApplication::platformName() + ")");
  if (has_tray_()) {
    hide();
  } else {
    store_.flush();
    window_->setWindowStates(window_->windowStates() | Qt::WindowMinimized);
  }
  TsLog::m("app", "창 숨김 완료");
}

void WindowControl::checkDrift() {
  if (!wanted_position_ || !window_->isVisible() || !window_->isExposed()) return;
  const QPoint wanted = *std::exchange(wanted_position_, std::nullopt);
  const QPoint actual = window_->framePosition(), drift = actual - wanted;
  if (std::abs(drift.x()) < kDriftTolerance && std::abs(drift.y()) < kDriftTolerance) return;
  TsLog::m("app", "창이 요청한 자리에 없다 " + pointText(actual) + " — " + pointText(wanted) +
                      " 로 한 번 다시 맞춘다");
  window_->setFramePosition(wanted);
}

// A window that is not on the screen is reported at places where it never was.
void WindowControl::remember() {
  if (!window_->isExposed() || !window_->isVisible()) return;
  const QRectF place(window_->framePosition(), window_->size());
  store_.scheduleSave({place.x(), place.y(), place.width(), place.height()});
}

}  // namespace ui
