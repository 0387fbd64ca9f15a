// Reads a connector's form template. A text of the wrong kind throws an AERROR.
#pragma once

#include <QCoreApplication>
#include <string>
#include <vector>

#include "common/json_object.h"

namespace form_template {

inline QString Text(const JsonObject& entry, const char* attribute) {
  return QString::fromStdString(entry[attribute]);
}

inline QString Translated(const JsonObject& entry, const char* attribute) {
  return QCoreApplication::translate("QApplication", std::string(entry[attribute]).c_str());
}

inline std::string TypeOf(const JsonObject& entry) { return entry.TextAt("type"); }

inline bool IsGroupWithControls(const JsonObject& entry) {
  return TypeOf(entry) == "group" && entry.Find("controls");
}

// The names in the "order" of a section or group, which may have none.
inline std::vector<std::string> OrderOf(const JsonObject& holder) {
  std::vector<std::string> names;
  for (const JsonObject& name : holder.ItemsAt("order")) names.emplace_back(std::string(name));
  return names;
}

inline constexpr char kHoursBox[] = "spinbox_hours", kMinutesBox[] = "spinbox_mins";

}  // namespace form_template
