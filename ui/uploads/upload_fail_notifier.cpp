#include "ui/uploads/upload_fail_notifier.h"

#include "ui/l10n/app_localizations.h"
#include "ui/log/ts_log.h"

namespace ui {

void UploadFailNotifier::attach(std::function<const AppLocalizations&()> texts,
                                std::function<void(const QString&)> sink) {
  texts_ = std::move(texts);
  sink_ = std::move(sink);
}

void UploadFailNotifier::onUploadFailed(const QString& fileName) {
  if (!sink_) return;
  ++pending_;
  last_name_ = fileName;
  if (!cool_down_.active()) TellPending();
}

void UploadFailNotifier::TellPending() {
  const int count = std::exchange(pending_, 0);
  if (count == 0) return;
  cool_down_ = clock_.After(std::chrono::seconds(30), [this] { TellPending(); });
  try {
    TsLog::m("helper", "업로드 실패 토스트를 보낸다");
    sink_(count == 1 ? texts_().uploadFailToastOne(last_name_)
                     : texts_().uploadFailToastMany(count));
  } catch (...) {
    TsLog::w("helper", "업로드 실패 토스트를 보내지 못했다", std::current_exception());
  }
}

}  // namespace ui
