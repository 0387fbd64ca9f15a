#include "connectors/tests/fake/json.h"

#include <json/reader.h>
#include <json/writer.h>

#include <memory>

namespace fake {

Value Object(std::initializer_list<std::pair<const char*, Value>> members) {
  Value object(Json::objectValue);
  for (const auto& [name, value] : members) object[name] = value;
  return object;
}

Value Array(std::initializer_list<Value> elements) {
  Value array(Json::arrayValue);
  for (const Value& element : elements) array.append(element);
  return array;
}

Value Parse(const std::string& text) {
  const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
  Value value;
  return reader->parse(text.data(), text.data() + text.size(), &value, nullptr) ? value : Value();
}

std::string ToText(const Value& value) {
  Json::StreamWriterBuilder writer;
  writer["indentation"] = "";
  return Json::writeString(writer, value);
}

}  // namespace fake
