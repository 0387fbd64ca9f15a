// File Provider domains: drives that the system's file manager shows without a mounted volume.
#pragma once

#include <string>
#include <system_error>

namespace platform {

// Both wait for the system's answer: no error, or why it refused.
std::error_code AddDomain(const std::string& identifier, const std::string& display_name);
std::error_code RemoveDomain(const std::string& identifier, const std::string& display_name);

}  // namespace platform
