#include "ui/util/json_fields.h"

#include <algorithm>

namespace ui {

JsonObject memberOf(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member ? member->Copy() : JsonObject();
}

JsonObject objectOf(const JsonObject& object, const char* path) {
  return hasObject(object, path) ? memberOf(object, path) : JsonObject::GetEmptyObject();
}

bool hasObject(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsObject();
}

bool hasMember(const JsonObject& object, const char* name) {
  return object.IsObject() && std::ranges::count(object.GetKeys(), name) > 0;
}

std::optional<QString> textOf(const JsonObject& object, const char* path) {
  const QString text = textOrEmpty(object, path);
  return text.isEmpty() ? std::nullopt : std::optional(text);
}

QString textOrEmpty(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsText() ? displayTextOf(*member) : QString();
}

std::optional<double> numberOf(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  if (!member || !member->IsNumber()) return std::nullopt;
  return static_cast<double>(*member);
}

std::optional<qint64> integerOf(const JsonObject& object, const char* path) {
  constexpr double kLargest = 9e18;
  const std::optional<double> number = numberOf(object, path);
  if (!number) return std::nullopt;
  return static_cast<qint64>(std::clamp(*number, -kLargest, kLargest));
}

bool boolOf(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsBool() && static_cast<bool>(*member);
}

QString looseTextOf(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && (member->IsText() || member->IsNumber()) ? displayTextOf(*member) : QString();
}

qint64 looseIntegerOf(const JsonObject& object, const char* path) {
  return integerOf(object, path).value_or(textOrEmpty(object, path).toLongLong());
}

bool looseBoolOf(const JsonObject& object, const char* path) {
  return boolOf(object, path) || textOrEmpty(object, path).toLower() == "true";
}

JsonObject overlaid(const JsonObject& object, const JsonObject& over) {
  JsonObject both = object.IsObject() ? object.Copy() : JsonObject::GetEmptyObject();
  if (!over.IsObject()) return both;
  for (const std::string& key : over.GetKeys()) both.Insert(key.c_str(), over[key]);
  return both;
}

QString displayTextOf(const JsonObject& value) {
  return QString::fromStdString(value.IsText() ? static_cast<std::string>(value) : value.ToText());
}

QString kindOf(const JsonObject& value) {
  if (value.IsObject()) return "Map";
  if (value.IsArray()) return "List";
  if (value.IsText()) return "String";
  if (value.IsBool()) return "bool";
  return value.IsValid() ? "num" : "null";
}

}  // namespace ui
