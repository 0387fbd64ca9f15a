#pragma once

#include <string>
#include <string_view>

// The address of a cloud service, with its scheme: "https://api.box.com" for "box_api". Section
// [ENDPOINTS] of the ini file that TS_ENDPOINTS names replaces the built-in ones; that file is read
// on every call, so a connector asks once and keeps the answer. Empty for an unknown key.
std::string Endpoint(std::string_view key);
