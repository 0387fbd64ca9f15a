// Single values of a property list. The XML is read leniently: unknown entities and unclosed
// elements do no harm, and a text that breaks off only gives nothing.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace uninstall {

// The program that a launch item starts.
std::optional<std::string> programArgumentsFirst(std::string_view xml);

// The text that follows the key.
std::optional<std::string> StringOfKey(std::string_view xml, std::string_view key);

}  // namespace uninstall
