#pragma once

#include <optional>
#include <string>

// The name of the character set of the process's locale.
constexpr char kLocaleCharset[] = "";

// `text` converted from one character set to another; nothing when either set is unknown, the text
// is not valid in `from`, or something would be lost.
std::optional<std::string> ConvertCharset(const char* to, const char* from,
                                          const std::string& text);
