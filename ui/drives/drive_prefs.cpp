#include "ui/drives/drive_prefs.h"

#include "common/json_object.h"
#include "platform/user_defaults.h"
#include "ui/log/ts_log.h"
#include "ui/prefs/ui_prefs.h"

namespace ui {
namespace {

constexpr char kRecentKey[] = "ui.recentDrives";
constexpr char kSkipKey[] = "ui.skipUnmountConfirm";
constexpr int kMostRecent = 5;

std::string read(const char* key, const char* warning) {
  try {
    return platform::ReadUserDefault(kPreferencesDomain, key).value_or("");
  } catch (const std::exception& error) {
    TsLog::w("app", warning, error);
    return {};
  }
}

void write(const char* key, const std::string& value, const char* warning) {
  try {
    platform::WriteUserDefault(kPreferencesDomain, key, value);
  } catch (const std::exception& error) {
    TsLog::w("app", warning, error);
  }
}

// Stored as a JSON array.
QStringList readRecent() {
  QStringList keys;
  const auto stored = JsonObject::Parse(read(kRecentKey, "최근 사용 목록을 읽지 못했다"));
  for (int i = 0; stored && i < std::min(stored->GetArraySize(), kMostRecent); ++i) {
    if ((*stored)[i].IsText()) keys << QString::fromStdString((*stored)[i]);
  }
  return keys;
}

}  // namespace

QString driveRecentKey(const Drive& drive) {
  return drive.guid.isEmpty() ? '#' + drive.id : drive.guid;
}

RecentDrives::RecentDrives() : StateHolder(readRecent()) {}

void RecentDrives::record(const Drive& drive) {
  QStringList keys = state();
  keys.removeAll(driveRecentKey(drive));
  keys.prepend(driveRecentKey(drive));
  store(keys.mid(0, kMostRecent), "최근 사용 목록을 저장하지 못했다");
}

void RecentDrives::forget(const QString& key) {
  QStringList keys = state();
  keys.removeAll(key);
  store(keys, "최근 사용 목록에서 지우지 못했다");
}

void RecentDrives::replaceKey(const QString& old_key, const QString& new_key) {
  QStringList keys = state();
  std::replace(keys.begin(), keys.end(), old_key, new_key);
  store(keys, "최근 사용 목록의 열쇠를 바꾸지 못했다");
}

void RecentDrives::store(QStringList keys, const char* warning) {
  if (keys == state()) return;
  JsonObject stored = JsonObject::GetEmptyArray();
  for (const QString& key : keys) stored.InsertArrayItem(key.toStdString());
  write(kRecentKey, stored.ToText(), warning);
  setState(std::move(keys));
}

SkipUnmountConfirm::SkipUnmountConfirm()
    : StateHolder(read(kSkipKey, "「다시 묻지 않기」를 읽지 못했다") == "true") {}

void SkipUnmountConfirm::set() {
  write(kSkipKey, "true", "「다시 묻지 않기」를 저장하지 못했다");
  setState(true);
}

}  // namespace ui
