// JSON for the fakes. They use JsonCpp directly, not the product's wrapper, so that a fault in the
// wrapper cannot hide on both ends of a request.
#pragma once

#include <json/value.h>

#include <initializer_list>
#include <string>
#include <utility>

namespace fake {

using Value = Json::Value;

// Object({{"id", item.id}, {"parent", Object({{"id", item.parent}})}})
Value Object(std::initializer_list<std::pair<const char*, Value>> members = {});
Value Array(std::initializer_list<Value> elements = {});

// Null when the text is no JSON.
Value Parse(const std::string& text);
std::string ToText(const Value& value);

}  // namespace fake
