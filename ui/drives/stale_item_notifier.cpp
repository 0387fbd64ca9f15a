#include "ui/drives/stale_item_notifier.h"

#include <QStringList>

#include "ui/ffi/fs_channel.h"
#include "ui/l10n/app_localizations.h"
#include "ui/log/ts_log.h"
#include "ui/util/json_fields.h"

namespace ui {

void StaleItemNotifier::attach(std::function<const AppLocalizations&()> texts,
                               std::function<void(const QString&)> send) {
  texts_ = std::move(texts);
  send_ = std::move(send);
}

void StaleItemNotifier::onEvent(const FsEvent& event) {
  if (!send_ || event.cmd != "fs_event" || event.method != "stale_item") return;
  const QString path = textOrEmpty(event.raw, "data/path");
  if (path.isEmpty()) return;
  const QStringList parts = QString(path).replace('\\', '/').split('/', Qt::SkipEmptyParts);
  last_name_ = parts.isEmpty() ? path : parts.last();
  ++count_;
  if (!cool_down_.active()) SendCounted();
}

void StaleItemNotifier::SendCounted() {
  const int count = std::exchange(count_, 0);
  if (count == 0) return;
  cool_down_ = clock_.After(std::chrono::seconds(30), [this] { SendCounted(); });
  try {
    TsLog::m("helper", "바뀌어 막힌 파일 토스트를 보낸다");
    send_(count == 1 ? texts_().staleItemToastOne(last_name_) : texts_().staleItemToastMany(count));
  } catch (const std::exception& error) {
    TsLog::w("helper", "바뀌어 막힌 파일 토스트를 보내지 못했다", error);
  }
}

}  // namespace ui
