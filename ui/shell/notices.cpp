#include "ui/shell/notices.h"

namespace ui {

void Notices::showTsSnackBar(Notice notice) {
  const std::chrono::seconds time(notice.actionLabel.isEmpty() ? 4 : 6);
  expiry_ = clock_.after(time, [this] { close(); });
  setState(std::move(notice));
}

void Notices::showTsSnackBar(QString text, TsNoticeKind kind) {
  showTsSnackBar(Notice{.text = std::move(text), .kind = kind});
}

void Notices::close() {
  expiry_.cancel();
  setState(std::nullopt);
}

void Notices::runAction() {
  const auto notice = snapshot();
  close();  // First: the action may show the next one.
  if (*notice && (*notice)->action) (*notice)->action();
}

}  // namespace ui
