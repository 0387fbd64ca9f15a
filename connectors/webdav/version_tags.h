#pragma once

#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>

// The tag (RFC 9110, "ETag") that the last look-up of a file has told. An upload that names it
// replaces no other version. Thread-safe.
class VersionTags {
 public:
  // A weak tag, or none, stands for no certain version.
  void Note(const std::string& id, std::string tag) {
    constexpr size_t kMost = 1000;  // Without a tag an upload is as good as any other server's.
    const std::lock_guard lock(mutex_);
    if (tags_.size() >= kMost) tags_.clear();
    if (tag.starts_with('"')) {
      tags_[id] = std::move(tag);
    } else {
      tags_.erase(id);
    }
  }

  // Empty when none is known. An upload takes it, as it makes a new version.
  std::string Take(const std::string& id) {
    const std::lock_guard lock(mutex_);
    const auto found = tags_.extract(id);
    return found ? std::move(found.mapped()) : std::string();
  }

 private:
  std::mutex mutex_;
  std::unordered_map<std::string, std::string> tags_;
};
