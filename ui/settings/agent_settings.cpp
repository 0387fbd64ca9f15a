#include "ui/settings/agent_settings.h"

#include <QStringList>

#include "ui/util/json_fields.h"

namespace ui {
namespace {

// Calls visit(name, JSON key, field) for each field.
template <class Settings, class Visit>
void forEachField(Settings& settings, Visit visit) {
  visit("openExplorer", "open_explorer", settings.openExplorer);
  visit("autoUpdate", "auto_update", settings.autoUpdate);
  visit("betaUpdate", "beta_update", settings.betaUpdate);
  visit("driveUnlock", "drive_unlock", settings.driveUnlock);
  visit("fbFileOpenMsg", "fb_file_open_msg", settings.fbFileOpenMsg);
  visit("showUploadProgress", "show_upload_progress", settings.showUploadProgress);
  visit("cachePath", "cache_path", settings.cachePath);
  visit("cacheSize", "cache_size", settings.cacheSize);
  visit("notifyCachePathSize", "notify_cache_path_size", settings.notifyCachePathSize);
  visit("logLevel", "loglevel", settings.logLevel);
  visit("language", "language", settings.language);
  visit("skipVersion", "skip_version", settings.skipVersion);
  visit("sortBy", "sort_by", settings.sortBy);
  visit("logPath", "log_path", settings.logPath);
}

void read(const JsonObject& map, const char* key, bool& field) { field = boolOf(map, key); }
void read(const JsonObject& map, const char* key, qint64& field) {
  field = looseIntegerOf(map, key);
}
void read(const JsonObject& map, const char* key, QString& field) { field = looseTextOf(map, key); }

std::string plain(const QString& field) { return field.toStdString(); }
auto plain(JsonNumber auto field) { return field; }

JsonObject allFields(const AgentSettings& settings) {
  JsonObject map;
  forEachField(settings, [&](auto, auto key, const auto& field) { map.Insert(key, plain(field)); });
  return map;
}

}  // namespace

AgentSettings AgentSettings::fromJson(const JsonObject& map) {
  AgentSettings settings;
  forEachField(settings, [&](auto, auto key, auto& field) { read(map, key, field); });
  return settings;
}

JsonObject AgentSettings::toWire() const {
  JsonObject map = allFields(*this);
  map.Remove("log_path");
  return map;
}

QString AgentSettings::toString() const {
  const JsonObject map = allFields(*this);
  QStringList fields;
  forEachField(*this, [&](const char* name, const char* key, const auto&) {
    fields << QString(name) + ": " + displayTextOf(map[key]);
  });
  return "AgentSettings(" + fields.join(", ") + ")";
}

}  // namespace ui
