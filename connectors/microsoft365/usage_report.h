#pragma once

#include <string_view>

namespace SHAREPOINT {

struct Usage {
  unsigned long long total = 0;
  unsigned long long used = 0;
};

// Adds up Graph's table of a tenant's sites, which has commas between its columns and a line for
// each site. What is missing or unreadable counts as 0.
Usage ParseUsageReport(std::string_view report);

}  // namespace SHAREPOINT
