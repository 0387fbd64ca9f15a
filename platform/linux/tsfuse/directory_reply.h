// The answer to one read of a folder: names, with all that a lookup of each would tell.
#pragma once

#include <sys/stat.h>

#include <span>
#include <string_view>
#include <vector>

#include "platform/linux/tsfuse/inode_table.h"

namespace platform::tsfuse {

// How long the kernel keeps a name or attributes.
inline constexpr int kKernelCacheSeconds = 1;
// Attributes that show another number than the inode's id depend on who asks.
inline int AttributeCacheSeconds(InodeId inode, const struct stat& attributes) {
  return attributes.st_ino == inode ? kKernelCacheSeconds : 0;
}

class DirectoryReply {
 public:
  explicit DirectoryReply(size_t capacity) : capacity_(capacity) {}

  // One name that the kernel can't take would make it refuse the whole answer.
  static bool IsAcceptable(std::string_view name);
  bool HasRoomFor(std::string_view name) const;

  // The kernel counts it as a lookup of `inode`, unless the name is "." or "..". `next` is the
  // offset at which it goes on after this entry.
  void Add(std::string_view name, InodeId inode, const struct stat& attributes, off_t next);

  std::span<const char> bytes() const { return bytes_; }

 private:
  const size_t capacity_;
  std::vector<char> bytes_;
};

}  // namespace platform::tsfuse
