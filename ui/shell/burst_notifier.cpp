#include "ui/shell/burst_notifier.h"

#include "ui/log/ts_log.h"

namespace ui {

void BurstNotifier::add(const QString& name) {
  ++pending_;
  last_name_ = name;
  if (!cool_down_.active()) tellPending();
}

void BurstNotifier::tellPending() {
  const int count = std::exchange(pending_, 0);
  if (count == 0) return;
  cool_down_ = clock_.after(std::chrono::seconds(30), [this] { tellPending(); });
  try {
    TsLog::m("helper", kind_ + " 토스트를 보낸다");
    count == 1 ? one_(last_name_) : many_(count);
  } catch (...) {
    TsLog::w("helper", kind_ + " 토스트를 보내지 못했다", std::current_exception());
  }
}

}  // namespace ui
