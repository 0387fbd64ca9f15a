#include "connectors/ftpcore/settings.h"

#include <algorithm>

namespace _FTP {

void Settings::SetAddress(std::string_view address) {
  constexpr std::string_view kAfterScheme = "://";
  const size_t scheme_end = address.find(kAfterScheme);
  const size_t host = scheme_end == address.npos ? 0 : scheme_end + kAfterScheme.size();
  const size_t path = std::min(address.find('/', host), address.size());
  url = address.substr(0, path);
  root_path = address.substr(path);
  while (root_path.ends_with('/')) root_path.pop_back();
}

}  // namespace _FTP
