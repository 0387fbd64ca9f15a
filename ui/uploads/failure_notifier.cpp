#include "ui/uploads/failure_notifier.h"

#include "ui/log/ts_log.h"

namespace ui {

void FailureNotifier::attach(std::function<QString(const QString& name, int count)> wording,
                             std::function<void(const QString&)> sink) {
  wording_ = std::move(wording);
  sink_ = std::move(sink);
}

void FailureNotifier::onFailure(const QString& fileName) {
  if (!sink_) return;
  ++pending_;
  last_name_ = fileName;
  if (!cool_down_.active()) TellPending();
}

void FailureNotifier::TellPending() {
  const int count = std::exchange(pending_, 0);
  if (count == 0) return;
  cool_down_ = clock_.After(std::chrono::seconds(30), [this] { TellPending(); });
  try {
    TsLog::m("helper", "실패 토스트를 보낸다");
    sink_(wording_(last_name_, count));
  } catch (...) {
    TsLog::w("helper", "실패 토스트를 보내지 못했다", std::current_exception());
  }
}

}  // namespace ui
