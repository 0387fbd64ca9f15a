#pragma once

#include <ctime>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "common/records.h"

namespace PCLOUD {

// The download links of the files that were read last, by path. A link keeps leading to the content
// that the path had when the link was made, so it must go whenever that may have changed.
// Thread-safe.
class LinkCache {
 public:
  static constexpr size_t kCapacity = 1000;

  // Nothing when there is no link, or it is about to expire.
  std::optional<std::string> Find(const std::string& path);

  // Take the epoch before asking the service for a link, and hand it to Put: a link that was under
  // way while something changed is not kept.
  unsigned long long epoch() const;
  void Put(const std::string& path, std::string url, std::time_t expiry, unsigned long long epoch);

  // The item at `path`, or something below it, may have been replaced.
  void Drop(const std::string& path);
  // The service has described this file: its link goes unless it looks as it did before.
  void Reported(const _FS_FILE_V2& file);

 private:
  struct Link {
    std::string path;
    std::string url;
    std::time_t expiry;
  };
  struct File {
    std::string mtime;
    long long size = -1;  // never reported
    std::optional<std::list<Link>::iterator> link;
  };

  void DropLink(File& file);

  mutable std::mutex mutex_;
  std::map<std::string, File> files_;
  std::list<Link> links_;  // the one used last comes first
  unsigned long long epoch_ = 0;
};

}  // namespace PCLOUD
