#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>

#include "common/records.h"

namespace WEBDAV {

// The tags of the versions that the server last told of, by which a delete names the one that it
// takes: somebody may save the file in between. Thread-safe. A drive may list a million files, so
// of their ids and times only hashes are kept.
class ListedTags {
 public:
  // Without a tag the former one is forgotten.
  void Note(const _FS_FILE_V2& file, const std::string& tag) {
    const std::lock_guard lock(mutex_);
    if (tag.empty()) {
      tags_.erase(hash_(file.id));
    } else {
      tags_[hash_(file.id)] = {VersionOf(file), tag};
    }
  }
  // Empty when that is not the version that the server last told of.
  std::string Find(const _FS_FILE_V2& file) const {
    const std::lock_guard lock(mutex_);
    const auto known = tags_.find(hash_(file.id));
    const bool is_same = known != tags_.end() && known->second.first == VersionOf(file);
    return is_same ? known->second.second : "";
  }

 private:
  size_t VersionOf(const _FS_FILE_V2& file) const {
    return hash_(std::to_string(file.size) + " " + file.mtime);
  }

  const std::hash<std::string> hash_{};
  mutable std::mutex mutex_;
  std::unordered_map<size_t, std::pair<size_t, std::string>> tags_;
};

}  // namespace WEBDAV
