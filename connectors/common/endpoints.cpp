#include "connectors/common/endpoints.h"

#include <cstdlib>

#include "platform/profile.h"

std::string Endpoint(const std::string& key, std::string built_in) {
  const char* const file = std::getenv("TS_ENDPOINTS");
  const auto address = file ? ReadProfileValue("ENDPOINTS", key, file) : std::nullopt;
  return address.value_or("").empty() ? built_in : *address;
}
