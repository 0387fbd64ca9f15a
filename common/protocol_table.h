#pragma once

#include <string_view>

// The module whose library, "lib<module>*.dylib", serves a drive type; empty for an unknown type.
// Not every module is shipped, and the library itself has the last word on what it serves.
std::string_view ModuleOfProtocol(std::string_view type);
