#pragma once

#include <optional>
#include <string_view>

namespace _FTP {

// The month, from 1 to 12, that a listing means by this word, in any of the languages that servers
// write. The letters A to Z count as small ones.
std::optional<int> MonthByName(std::string_view word);

}  // namespace _FTP
