#pragma once

#include <string>

// Whether the library is as the build made it: "<path>.sig" holds its SHA-256. It is read, not
// loaded. This shows that it is intact, not who made it.
bool VerifyEmbeddedSignatures(const std::string& path);
