// The passing notice at the bottom of the window.
#pragma once

#include <functional>
#include <optional>

#include "ui/state/clock.h"
#include "ui/state/state_holder.h"

namespace ui {

enum class TsNoticeKind { info, success, warning, error };

struct Notice {
  QString text;
  TsNoticeKind kind = TsNoticeKind::info;
  QString key;
  bool showCloseIcon = false;
  // With a label the notice has a button, which closes it and calls `action`.
  QString actionLabel;
  std::function<void()> action;
  QString actionKey;
};

class Notices : public StateHolder<std::optional<Notice>> {
 public:
  explicit Notices(Clock& clock) : clock_(clock) {}

  // Replaces the notice that is shown. It goes by itself after 4 s, with a button after 6 s.
  void showTsSnackBar(Notice notice);
  void showTsSnackBar(QString text, TsNoticeKind kind = TsNoticeKind::info);

  void close();
  void runAction();

 private:
  Clock& clock_;
  Timer expiry_;
};

}  // namespace ui
