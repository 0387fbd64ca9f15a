#include "ui/shell/notices.h"

namespace ui {

void Notices::showTsSnackBar(Notice notice) {
  const std::chrono::seconds time(notice.action_label.isEmpty() ? 4 : 6);
  expiry_ = clock_.After(time, [this] { Close(); });
  SetState(std::move(notice));
}

void Notices::showTsSnackBar(QString text, TsNoticeKind kind) {
  showTsSnackBar(Notice{.text = std::move(text), .kind = kind});
}

void Notices::Close() {
  expiry_.Cancel();
  SetState(std::nullopt);
}

void Notices::RunAction() {
  const auto notice = snapshot();
  Close();  // First: the action may show the next one.
  if (*notice && (*notice)->action) (*notice)->action();
}

}  // namespace ui
