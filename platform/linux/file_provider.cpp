#include "platform/file_provider.h"

// Linux has no File Provider manager, so it refuses every domain.

namespace platform {

std::error_code AddDomain(const std::string&, const std::string&) {
  return std::make_error_code(std::errc::not_supported);
}

std::error_code RemoveDomain(const std::string&, const std::string&) {
  return std::make_error_code(std::errc::not_supported);
}

}  // namespace platform
