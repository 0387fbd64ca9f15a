#include "connectors/pcloud/storage_servers.h"

#include <algorithm>

#include "common/url.h"

namespace PCLOUD {
namespace {

std::string ServerOf(const std::string& link) {
  const UrlParts parts = SplitUrl(link);
  return parts.host + ":" + parts.port;
}

}  // namespace

std::string StorageServers::Choose(const std::vector<std::string>& links) {
  const std::lock_guard lock(mutex_);
  const auto chosen = std::ranges::find_if(
      links, [&](const std::string& link) { return !failed_.contains(ServerOf(link)); });
  if (chosen != links.end()) return *chosen;
  for (const std::string& link : links) failed_.erase(ServerOf(link));
  return links.at(0);
}

bool StorageServers::HasFailed(const std::string& link) const {
  const std::lock_guard lock(mutex_);
  return failed_.contains(ServerOf(link));
}

void StorageServers::NoteFailure(const std::string& link) {
  const std::lock_guard lock(mutex_);
  failed_.insert(ServerOf(link));
}

}  // namespace PCLOUD
