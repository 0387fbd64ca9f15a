#pragma once

#include <string>

// The address of a cloud service, with its scheme. Section [ENDPOINTS] of the ini file that
// TS_ENDPOINTS names replaces the built-in one; that file is read on every call, so a connector
// asks once and keeps the answer.
std::string Endpoint(const std::string& key, std::string built_in);

inline std::string GoogleEndpoint() { return Endpoint("google", "https://www.googleapis.com"); }
