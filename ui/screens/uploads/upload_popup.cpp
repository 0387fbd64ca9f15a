#include "ui/screens/uploads/upload_popup.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QIcon>
#include <QQuickWindow>
#include <QScreen>

#include "ui/flavor/flavor.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/ts_log.h"
#include "ui/uploads/upload_popup_gate.h"

namespace ui {
namespace {

// Qt has no word for it. On a hidden window it keeps what stands there already.
void keepOutOfTaskbar(const QWindow& window) {
  if (QGuiApplication::platformName() != "xcb") return;
  const auto id = static_cast<xcb_window_t>(window.winId());
  QGuiApplication::sync();  // The display must know the window.
  xcb_connection_t* const display = xcb_connect(nullptr, nullptr);
  const auto atom = [display](const std::string& name) {
    const auto asked = xcb_intern_atom(display, false, name.size(), name.c_str());
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> reply(
        xcb_intern_atom_reply(display, asked, nullptr), &free);
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
  };
  const xcb_atom_t skip = atom("_NET_WM_STATE_SKIP_TASKBAR");
  const auto set = xcb_change_property_checked(display, XCB_PROP_MODE_REPLACE, id,
                                               atom("_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 1, &skip);
  free(xcb_request_check(display, set));  // Before the window is shown.
  xcb_disconnect(display);
}

}  // namespace

QSize uploadPopupWindowSize(bool more, int rowCount) {
  return {320, std::clamp(rowCount, 0, 5) * 62 + 108 + (more ? 22 : 0)};
}

UploadPopup::UploadPopup(const StateHolder<UploadsState>& uploads, Theme& theme,
                         const LocalizationScope& l10n)
    : uploads_(uploads), l10n_(l10n), window_("uploads/UploadPopup.qml", this, theme, l10n) {
  qRegisterMetaType<UploadLine>();
  window().setIcon(QIcon(":/ui/" + Flavor().logoAsset));
  uploads_.follow(this, &UploadPopup::update);
}

void UploadPopup::update() {
  const UploadPopupRows shown = uploadPopupRows(uploads_.state());
  if (shown.rows.empty()) {
    if (rows_.count() > 0) emit ended();
    return;
  }
  std::vector<UploadPopupRow> rows;
  for (const UploadItemPtr& item : shown.rows) rows.push_back(popupRowView(l10n_.texts(), *item));
  rows_.setRows(std::move(rows));
  hidden_ = shown.hidden;
  emit changed();

  const QSize size = uploadPopupWindowSize(hidden_ > 0, rows_.count());
  if (size == size_) return;
  const bool first = !std::exchange(size_, size).isValid();
  constexpr int kMargin = 24;
  window().setMinimumSize(size);
  window().setMaximumSize(size);
  if (const QScreen* const screen = QGuiApplication::primaryScreen()) {
    QRect place(QPoint(), size);
    place.moveBottomRight(screen->availableGeometry().bottomRight() - QPoint(kMargin, kMargin));
    window().setGeometry(place);
  } else {  // The last display has been unplugged.
    TsLog::w("app", first ? "업로드 진행 팝업 창 설정 실패 — 기본 위치로 띄운다"
                          : "업로드 진행 팝업: 창 크기·위치를 바꾸지 못했다");
    window().resize(size);
  }
  if (!first) return;
  keepOutOfTaskbar(window());
  window().setVisible(true);
  TsLog::m("app", "업로드 진행 팝업 창 표시(비활성)");
}

}  // namespace ui
