#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "common/records.h"

namespace WEBDAV {

// The versions that the server last told of, and their tags, by which a delete names the one that
// it takes: somebody may save the file in between. Thread-safe. A drive may list a million files,
// so of their ids and times only hashes are kept.
class ListedTags {
 public:
  // `tag` may be empty. `looked_up`: the host has asked for this very file, and judges by the
  // answer whether it may go.
  void Note(const _FS_FILE_V2& file, const std::string& tag, bool looked_up) {
    const std::lock_guard lock(mutex_);
    const size_t size_and_time = VersionOf(file);
    Version& known = versions_[hash_(file.id)];
    looked_up |= known.looked_up && known.size_and_time == size_and_time;
    known = {size_and_time, std::make_unique<char[]>(tag.size() + 1), looked_up};
    tag.copy(known.tag.get(), tag.size());
  }
  // The tag, if there is one. Nothing when a listing has told of another version than `file` since:
  // the host must look first.
  std::optional<std::string> Find(const _FS_FILE_V2& file) const {
    const std::lock_guard lock(mutex_);
    const auto found = versions_.find(hash_(file.id));
    if (found == versions_.end()) return "";
    const Version& known = found->second;
    if (!known.looked_up && known.size_and_time != VersionOf(file)) return std::nullopt;
    return known.tag.get();
  }

 private:
  struct Version {
    size_t size_and_time = 0;
    std::unique_ptr<char[]> tag;  // A string would take twice the room.
    bool looked_up = false;
  };

  size_t VersionOf(const _FS_FILE_V2& file) const {
    return hash_(std::to_string(file.size) + " " + file.mtime);
  }

  const std::hash<std::string> hash_{};
  mutable std::mutex mutex_;
  std::unordered_map<size_t, Version> versions_;
};

}  // namespace WEBDAV
