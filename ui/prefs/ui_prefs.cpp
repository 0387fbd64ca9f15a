#include "ui/prefs/ui_prefs.h"

#include "platform/user_defaults.h"
#include "ui/log/ts_log.h"

namespace ui {

std::optional<QString> readUiPref(const QString& key) {
  try {
    const auto value = platform::ReadUserDefault(kPreferencesDomain, key.toStdString());
    if (value) return QString::fromStdString(*value);
  } catch (const std::exception& error) {
    TsLog::w("app", "UI 설정을 읽지 못했다 (" + key + ")", error);
  }
  return std::nullopt;
}

void writeUiPref(const QString& key, const std::optional<QString>& value) {
  try {
    platform::WriteUserDefault(kPreferencesDomain, key.toStdString(),
                               value ? std::optional(value->toStdString()) : std::nullopt);
  } catch (const std::exception& error) {
    TsLog::w("app", "UI 설정을 저장하지 못했다 (" + key + ")", error);
  }
}

}  // namespace ui
