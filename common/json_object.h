// The one JSON type of the system.
//
// An object either owns a tree or is a view of a value inside another's tree. Look-ups give views,
// and a copy of a view is one too: Insert and Remove on either change the original, and neither may
// outlive it. Copy() gives a value of one's own. Copying an owner copies the tree. Assigning copies
// the value, and writes into no tree. Failures are thrown as AERROR: JSON_ERROR for a wrong kind.
// Const operations may run side by side; nothing else is thread-safe.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "common/aerror.h"

namespace Json {
class Value;
}

template <class T>
concept JsonNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, char>;

class JsonObject {
 public:
  JsonObject();  // null
  // Parse the text; JSON_PARSE_FAILED when it is none, or empty. A null pointer gives null.
  explicit JsonObject(const char* text);
  explicit JsonObject(const std::string& text);
  JsonObject(const char* text, unsigned length);

  // Parses without throwing.
  static std::optional<JsonObject> Parse(std::string_view text);
  static JsonObject GetEmptyObject();
  static JsonObject GetEmptyArray();

  JsonObject(const JsonObject& other);
  JsonObject(JsonObject&& other) noexcept;  // `other` has no value then: JSON_NO_VALUE.
  JsonObject& operator=(const JsonObject& other) &;
  JsonObject& operator=(JsonObject&& other) &;
  ~JsonObject();

  // A member or element. A missing one is created as null; on a const object it only reads as null.
  JsonObject operator[](const char* name);
  const JsonObject operator[](const char* name) const;
  JsonObject operator[](const std::string& name) { return (*this)[name.c_str()]; }
  const JsonObject operator[](const std::string& name) const { return (*this)[name.c_str()]; }
  JsonObject operator[](int index);
  const JsonObject operator[](int index) const;

  // Paths name members, separated by "/"; empty parts are skipped. Both throw when the way leads
  // through a value that is neither object nor null; GetObject ACCESS_VIOLATION for a missing one.
  bool HasObject(const char* path) const;
  JsonObject GetObject(const char* path) const;

  // For texts from outside: these never throw. What is missing, null or of a kind that does not
  // convert gives nothing or the fallback. NumberAt also reads a decimal number in a text.
  std::optional<JsonObject> Find(const char* path) const;
  std::string TextAt(const char* path, std::string_view fallback = {}) const;
  long long NumberAt(const char* path, long long fallback = 0) const;
  bool BoolAt(const char* path, bool fallback = false) const;
  std::vector<JsonObject> ItemsAt(const char* path) const;  // Views of an array's elements.

  bool IsValid() const;  // Anything but null.
  bool IsObject() const;
  bool IsArray() const;
  bool IsText() const;
  bool IsNumber() const;
  bool IsBool() const;
  std::vector<std::string> GetKeys() const;  // Ascending; none for null.
  int GetArraySize() const;                  // 0 for anything but an array.

  // Null gives "", 0 or false. Numbers and booleans convert to text, but a text to nothing else.
  operator std::string() const;
  template <JsonNumber T>
  operator T() const {
    return static_cast<T>(As<Widest<T>>());
  }

  // Set a member to a copy of the value; null becomes an object first. Always true.
  bool Insert(const char* name, const char* text);
  bool Insert(const char* name, const std::string& text);
  bool Insert(const char* name, const JsonObject& value);
  template <JsonNumber T>
  bool Insert(const char* name, T number) {
    return InsertNumber(name, static_cast<Widest<T>>(number));
  }
  // Append a copy; null becomes an array first.
  void InsertArrayItem(const char* text);
  void InsertArrayItem(const std::string& text);
  void InsertArrayItem(const JsonObject& value);
  void Remove(const char* name);

  JsonObject Copy() const;
  // Compact, members in name order, and pure ASCII, so that it also fits into an HTTP header.
  // What is not UTF-8 is written as U+FFFD.
  std::string ToText() const;

 private:
  template <class T>
  using Widest = std::conditional_t<
      std::is_same_v<T, bool>, bool,
      std::conditional_t<std::is_floating_point_v<T>, double,
                         std::conditional_t<std::is_signed_v<T>, long long, unsigned long long>>>;

  static JsonObject Owning(Json::Value value);
  static JsonObject Viewing(const Json::Value& value);
  JsonObject(std::unique_ptr<Json::Value> owned, Json::Value* value);

  Json::Value& Value() const;
  Json::Value& Member(const char* name);
  template <class T>
  T As() const;
  template <class T>
  bool InsertNumber(const char* name, T number);

  std::unique_ptr<Json::Value> owned_;  // Null in a view.
  Json::Value* value_;
};
