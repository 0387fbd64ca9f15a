// The user's global settings. The agent keeps them, and has their defaults
// (agent/settings/settings.cpp).
#pragma once

#include <QString>

class JsonObject;

namespace ui {

struct AgentSettings {
  static constexpr char kStateName[] = "SettingsState";

  // What is missing or of another kind reads as false, empty or 0.
  static AgentSettings fromJson(const JsonObject& map);
  JsonObject toWire() const;  // Without the log folder.
  QString toString() const;
  bool operator==(const AgentSettings&) const = default;

  bool openExplorer = false;  // After a mount.
  bool autoUpdate = false;
  bool betaUpdate = false;
  bool driveUnlock = false;    // At an unmount.
  bool fbFileOpenMsg = false;  // Name the path of a finished download.
  bool showUploadProgress = false;
  QString cachePath;
  qint64 cacheSize = 0;            // GB
  qint64 notifyCachePathSize = 0;  // GB of free space; 0 is off.
  QString logLevel;
  QString language;  // qtLanguageIdOf, as a text.
  QString skipVersion;
  QString sortBy;  // Only carried along.
  QString logPath;
};

}  // namespace ui
