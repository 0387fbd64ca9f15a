#include "ui/util/json_fields.h"

#include <algorithm>
#include <cmath>

namespace ui {

JsonObject memberOf(const JsonObject& object, const char* name) {
  return object.IsObject() ? object[name].Copy() : JsonObject();
}

bool hasMember(const JsonObject& object, const char* name) {
  return object.IsObject() && std::ranges::count(object.GetKeys(), name) > 0;
}

JsonObject overlaid(const JsonObject& object, const JsonObject& over) {
  JsonObject both = object.IsObject() ? object.Copy() : JsonObject::GetEmptyObject();
  if (!over.IsObject()) return both;
  for (const std::string& key : over.GetKeys()) both.Insert(key.c_str(), over[key]);
  return both;
}

std::optional<QString> textOf(const JsonObject& object, const char* name) {
  const JsonObject value = memberOf(object, name);
  const QString text = value.IsText() ? displayTextOf(value) : QString();
  return text.isEmpty() ? std::nullopt : std::optional(text);
}

QString looseTextOf(const JsonObject& object, const char* name) {
  const JsonObject value = memberOf(object, name);
  return value.IsText() || value.IsNumber() ? displayTextOf(value) : QString();
}

qint64 integerOf(const JsonObject& object, const char* name) {
  const JsonObject value = memberOf(object, name);
  if (!value.IsNumber()) return looseTextOf(object, name).toLongLong();
  const double number = value;
  return std::abs(number) < 9e18 ? static_cast<qint64>(number) : 0;
}

bool boolOf(const JsonObject& object, const char* name) {
  const JsonObject value = memberOf(object, name);
  return value.IsBool() && static_cast<bool>(value);
}

bool flagOf(const JsonObject& object, const char* name) {
  return boolOf(object, name) || looseTextOf(object, name).toLower() == "true";
}

QString TextMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsText() ? QString::fromStdString(*member) : QString();
}

std::optional<int> IntMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  if (!member || !member->IsNumber()) return std::nullopt;
  return static_cast<int>(object.NumberAt(path));
}

qint64 Int64Member(const JsonObject& object, const char* path, qint64 fallback) {
  constexpr double kLargest = 9e18;
  const auto number = NumberMember(object, path);
  return number ? static_cast<qint64>(std::clamp(*number, -kLargest, kLargest)) : fallback;
}

std::optional<double> NumberMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  if (!member || !member->IsNumber()) return std::nullopt;
  return static_cast<double>(*member);
}

bool HasObjectMember(const JsonObject& object, const char* path) {
  const auto member = object.Find(path);
  return member && member->IsObject();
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
