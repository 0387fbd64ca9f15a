#include "agent/settings/settings_group.h"

#include <QSettings>
#include <algorithm>

#include "agent/base/log.h"
#include "common/places.h"
#include "common/text.h"

namespace agent {
namespace {

class GroupInFile : public QSettings {
 public:
  explicit GroupInFile(const char* name)
      : QSettings(QString::fromStdString(GetSettingsPath("tsagent.conf")), IniFormat) {
    beginGroup(name);
  }
};

}  // namespace

bool HasKindsOf(const JsonObject& values, const JsonObject& model) {
  return values.IsObject() && std::ranges::all_of(model.GetKeys(), [&](const std::string& key) {
           const JsonObject value = values[key];
           if (!value.IsValid()) return true;
           if (model[key].IsText()) return value.IsText();
           if (model[key].IsBool()) return value.IsBool();
           return ParseInteger(value.ToText()).value_or(-1) >= 0;
         });
}

SettingsGroup::SettingsGroup(const char* name, const JsonObject& defaults)
    : name_(name), values_(defaults.Copy()) {
  const GroupInFile file(name_);
  unread_ = file.status() == QSettings::AccessError;
  if (unread_) TS_LOG(ERROR, kLogAgent, "The group [%s] of tsagent.conf cannot be read", name_);
  for (const std::string& key : defaults.GetKeys()) {
    const QVariant stored = file.value(key.c_str());
    if (!stored.isValid()) continue;
    if (defaults[key].IsText()) {
      values_.Insert(key.c_str(), stored.toString().toStdString());
    } else if (defaults[key].IsBool()) {
      values_.Insert(key.c_str(), stored.toBool());
    } else {
      values_.Insert(key.c_str(), stored.toLongLong());
    }
  }
}

JsonObject SettingsGroup::Get() const {
  const std::lock_guard lock(mutex_);
  return values_;
}

bool SettingsGroup::Set(const JsonObject& changes) {
  if (unread_) return false;  // It would write the defaults over what is there.
  const std::lock_guard lock(mutex_);
  JsonObject changed = values_;
  GroupInFile file(name_);
  const auto put = [&file](const JsonObject& values) {
    for (const std::string& key : values.GetKeys()) {
      file.setValue(key.c_str(), QString::fromStdString(values[key]));
    }
  };
  for (const std::string& key : values_.GetKeys()) {
    if (changes[key].IsValid()) changed.Insert(key.c_str(), changes[key]);
  }
  put(changed);
  file.sync();
  if (file.status() == QSettings::AccessError) {
    TS_LOG(ERROR, kLogAgent, "The group [%s] of tsagent.conf cannot be written", name_);
    put(values_);  // Or else Qt would store the refused values with the next write that works.
    return false;
  }
  values_ = changed;
  return true;
}

}  // namespace agent
