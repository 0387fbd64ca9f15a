// Names and values as they stand in the addresses and forms of a sign-in.
#pragma once

#include <map>
#include <string>
#include <string_view>

using Parameters = std::map<std::string, std::string>;

// "a=1&b=2" of `args` without the client's secret, and then of `custom`. The servers expect the
// values as they are, so only what would break the address is escaped.
std::string WriteParameters(const Parameters& args, const Parameters& custom = {});

// The pieces that are a name, one "=" and a value. Nothing is decoded.
Parameters ReadParameters(std::string_view text);
