#include "common/json_object.h"

#include <json/json.h>

#include <cstring>
#include <utility>

#include "common/text.h"
#include "platform/unicode.h"

namespace {

bool ParseInto(std::string_view text, Json::Value* value) {
  static const auto* const builder = [] {
    auto* settings = new Json::CharReaderBuilder;
    (*settings)["collectComments"] = false;
    return settings;
  }();
  try {
    const std::unique_ptr<Json::CharReader> reader(builder->newCharReader());
    return !text.empty() && reader->parse(text.data(), text.data() + text.size(), value, nullptr);
  } catch (const Json::Exception&) {  // Nested too deeply.
    return false;
  }
}

void RequireKind(const Json::Value& value, Json::ValueType kind) {
  if (!value.isNull() && value.type() != kind) throw AERROR::JSON_ERROR;
}

struct Walk {
  const Json::Value* found = nullptr;
  bool blocked = false;  // The way led through a value that can't have members.
};

Walk Follow(const Json::Value& root, std::string_view path) {
  const Json::Value* value = &root;
  while (value && !path.empty()) {
    const std::string_view name = path.substr(0, path.find('/'));
    path.remove_prefix(std::min(name.size() + 1, path.size()));
    if (name.empty()) continue;
    if (!value->isObject() && !value->isNull()) return {.blocked = true};
    value = value->find(name.data(), name.data() + name.size());
  }
  return {.found = value};
}

const Json::Value* FollowOrThrow(const Json::Value& root, const char* path) {
  const Walk walk = Follow(root, OrEmpty(path));
  if (walk.blocked) throw AERROR::JSON_ERROR;
  return walk.found;
}

bool AllUtf8(const Json::Value& value) {
  const char *begin = nullptr, *end = nullptr;
  if (value.isString()) return !value.getString(&begin, &end) || platform::IsUtf8({begin, end});
  for (auto member = value.begin(); member != value.end(); ++member) {
    begin = member.memberName(&end);
    if ((begin && !platform::IsUtf8({begin, end})) || !AllUtf8(*member)) return false;
  }
  return true;
}

// The writer takes any byte for the start of a character, and swallows the letters after it.
Json::Value WithValidUtf8(const Json::Value& value) {
  if (value.isString()) return platform::ToValidUtf8(value.asString());
  if (!value.isObject() && !value.isArray()) return value;
  Json::Value mended(value.type());
  for (auto member = value.begin(); member != value.end(); ++member) {
    (value.isArray() ? mended[member.index()] : mended[platform::ToValidUtf8(member.name())]) =
        WithValidUtf8(*member);
  }
  return mended;
}

}  // namespace

JsonObject::JsonObject(std::unique_ptr<Json::Value> owned, Json::Value* value)
    : owned_(std::move(owned)), value_(owned_ ? owned_.get() : value) {}

JsonObject::JsonObject() : JsonObject(std::make_unique<Json::Value>(), nullptr) {}

JsonObject::JsonObject(const char* text) : JsonObject(text, text ? strlen(text) : 0) {}

JsonObject::JsonObject(const std::string& text) : JsonObject(text.data(), text.size()) {}

JsonObject::JsonObject(const char* text, unsigned length) : JsonObject() {
  if (text && !ParseInto({text, length}, value_)) throw AERROR::JSON_PARSE_FAILED;
}

JsonObject::JsonObject(const JsonObject& other)
    : JsonObject(other.owned_ ? std::make_unique<Json::Value>(*other.owned_) : nullptr,
                 other.value_) {}

JsonObject::JsonObject(JsonObject&& other) noexcept
    : owned_(std::move(other.owned_)), value_(std::exchange(other.value_, nullptr)) {}

JsonObject::~JsonObject() = default;

JsonObject& JsonObject::operator=(const JsonObject& other) & {
  // The copy is made before the old tree goes: `other` may be a view into it.
  owned_ = std::make_unique<Json::Value>(other.Value());
  value_ = owned_.get();
  return *this;
}

JsonObject& JsonObject::operator=(JsonObject&& other) & {
  if (!other.owned_ || this == &other) return *this = other;
  owned_ = std::move(other.owned_);
  value_ = std::exchange(other.value_, nullptr);
  return *this;
}

JsonObject JsonObject::Owning(Json::Value value) {
  return {std::make_unique<Json::Value>(std::move(value)), nullptr};
}

JsonObject JsonObject::Viewing(const Json::Value& value) {
  return {nullptr, const_cast<Json::Value*>(&value)};
}

std::optional<JsonObject> JsonObject::Parse(std::string_view text) {
  JsonObject json;
  if (!ParseInto(text, json.value_)) return std::nullopt;
  return json;
}

JsonObject JsonObject::GetEmptyObject() { return Owning(Json::objectValue); }
JsonObject JsonObject::GetEmptyArray() { return Owning(Json::arrayValue); }
JsonObject JsonObject::Copy() const { return Owning(Value()); }

Json::Value& JsonObject::Value() const {
  if (!value_) throw AERROR::JSON_NO_VALUE;
  return *value_;
}

Json::Value& JsonObject::Member(const char* name) {
  RequireKind(Value(), Json::objectValue);
  if (!name) throw AERROR::JSON_NO_NAME;
  return Value()[name];
}

JsonObject JsonObject::operator[](const char* name) { return Viewing(Member(name)); }

const JsonObject JsonObject::operator[](const char* name) const {
  RequireKind(Value(), Json::objectValue);
  if (!name) throw AERROR::JSON_NO_NAME;
  const Json::Value* member = Value().find(name, name + strlen(name));
  return member ? Viewing(*member) : JsonObject();
}

JsonObject JsonObject::operator[](int index) {
  RequireKind(Value(), Json::arrayValue);
  if (index < 0) throw AERROR::JSON_ERROR;
  return Viewing(Value()[index]);
}

const JsonObject JsonObject::operator[](int index) const {
  RequireKind(Value(), Json::arrayValue);
  return index >= 0 && index < GetArraySize() ? Viewing(std::as_const(Value())[index])
                                              : JsonObject();
}

bool JsonObject::HasObject(const char* path) const { return FollowOrThrow(Value(), path); }

JsonObject JsonObject::GetObject(const char* path) const {
  const Json::Value* found = FollowOrThrow(Value(), path);
  if (!found) throw AERROR::ACCESS_VIOLATION;
  return Viewing(*found);
}

std::optional<JsonObject> JsonObject::Find(const char* path) const {
  const Json::Value* found = value_ ? Follow(*value_, OrEmpty(path)).found : nullptr;
  if (!found || found->isNull()) return std::nullopt;
  return Viewing(*found);
}

std::string JsonObject::TextAt(const char* path, std::string_view fallback) const {
  const auto found = Find(path);
  if (!found || found->IsObject() || found->IsArray()) return std::string(fallback);
  return found->value_->asString();
}

long long JsonObject::NumberAt(const char* path, long long fallback) const {
  const auto found = Find(path);
  if (!found) return fallback;
  if (found->IsText()) return ParseInteger(found->value_->asString()).value_or(fallback);
  try {
    return *found;
  } catch (AERROR) {
    return fallback;
  }
}

bool JsonObject::BoolAt(const char* path, bool fallback) const {
  const auto found = Find(path);
  return found && (found->IsBool() || found->IsNumber()) ? found->value_->asBool() : fallback;
}

std::vector<JsonObject> JsonObject::ItemsAt(const char* path) const {
  std::vector<JsonObject> items;
  if (const auto found = Find(path); found && found->IsArray()) {
    for (const Json::Value& item : *found->value_) items.push_back(Viewing(item));
  }
  return items;
}

bool JsonObject::IsValid() const { return !Value().isNull(); }
bool JsonObject::IsObject() const { return Value().isObject(); }
bool JsonObject::IsArray() const { return Value().isArray(); }
bool JsonObject::IsText() const { return Value().isString(); }
bool JsonObject::IsNumber() const { return Value().isNumeric(); }
bool JsonObject::IsBool() const { return Value().isBool(); }

std::vector<std::string> JsonObject::GetKeys() const {
  RequireKind(Value(), Json::objectValue);
  return Value().getMemberNames();
}

int JsonObject::GetArraySize() const { return IsArray() ? static_cast<int>(Value().size()) : 0; }

JsonObject::operator std::string() const {
  if (IsObject() || IsArray()) throw AERROR::JSON_ERROR;
  return Value().asString();
}

template <class T>
T JsonObject::As() const {
  try {
    if constexpr (std::is_same_v<T, long long>) {
      return Value().asInt64();
    } else if constexpr (std::is_same_v<T, unsigned long long>) {
      return Value().asUInt64();
    } else {
      return Value().as<T>();
    }
  } catch (const Json::Exception&) {
    throw AERROR::JSON_ERROR;
  }
}
template bool JsonObject::As() const;
template double JsonObject::As() const;
template long long JsonObject::As() const;
template unsigned long long JsonObject::As() const;

template <class T>
bool JsonObject::InsertNumber(const char* name, T number) {
  if constexpr (std::is_same_v<T, long long>) {
    Member(name) = Json::Int64{number};
  } else if constexpr (std::is_same_v<T, unsigned long long>) {
    Member(name) = Json::UInt64{number};
  } else {
    Member(name) = number;
  }
  return true;
}
template bool JsonObject::InsertNumber(const char*, bool);
template bool JsonObject::InsertNumber(const char*, double);
template bool JsonObject::InsertNumber(const char*, long long);
template bool JsonObject::InsertNumber(const char*, unsigned long long);

bool JsonObject::Insert(const char* name, const char* text) {
  return Insert(name, std::string(OrEmpty(text)));
}

bool JsonObject::Insert(const char* name, const std::string& text) {
  Member(name) = text;
  return true;
}

bool JsonObject::Insert(const char* name, const JsonObject& value) {
  Json::Value copy = value.Value();  // First: `value` may be a view of this very tree.
  Member(name) = std::move(copy);
  return true;
}

void JsonObject::InsertArrayItem(const char* text) { InsertArrayItem(std::string(OrEmpty(text))); }

void JsonObject::InsertArrayItem(const std::string& text) { InsertArrayItem(Owning(text)); }

void JsonObject::InsertArrayItem(const JsonObject& value) {
  RequireKind(Value(), Json::arrayValue);
  Value().append(Json::Value(value.Value()));
}

void JsonObject::Remove(const char* name) {
  if (name && IsObject()) Value().removeMember(name);
}

std::string JsonObject::ToText() const {
  Json::FastWriter writer;
  writer.omitEndingLineFeed();
  return AllUtf8(Value()) ? writer.write(Value()) : writer.write(WithValidUtf8(Value()));
}
