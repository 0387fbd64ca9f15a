// Members of the agent's and the service's messages, where their kind matters.
#pragma once

#include <QString>
#include <optional>

#include "common/json_object.h"

namespace ui {

// Empty unless it is a text.
inline QString TextMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsText() ? QString::fromStdString(*member) : QString();
}

inline std::optional<int> IntMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  if (!member || !member->IsNumber()) return std::nullopt;
  return static_cast<int>(object.NumberAt(path));
}

inline bool HasObjectMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsObject();
}

}  // namespace ui
