#include "platform/linux/tsfuse/directory_reply.h"

#include <dirent.h>

#include <cstddef>
#include <cstring>

#include "platform/linux/tsfuse/libfuse.h"

namespace platform::tsfuse {
namespace {

constexpr size_t kLongestKernelName = 1024;

size_t EntrySize(std::string_view name) {
  return FUSE_DIRENT_ALIGN(FUSE_NAME_OFFSET_DIRENTPLUS + name.size());
}

fuse_attr KernelAttributes(const struct stat& from) {
  fuse_attr to = {};
  to.ino = from.st_ino;
  to.size = from.st_size;
  to.blocks = from.st_blocks;
  to.atime = from.st_atim.tv_sec;
  to.mtime = from.st_mtim.tv_sec;
  to.ctime = from.st_ctim.tv_sec;
  to.atimensec = from.st_atim.tv_nsec;
  to.mtimensec = from.st_mtim.tv_nsec;
  to.ctimensec = from.st_ctim.tv_nsec;
  to.mode = from.st_mode;
  to.nlink = from.st_nlink;
  to.uid = from.st_uid;
  to.gid = from.st_gid;
  to.blksize = from.st_blksize;
  return to;
}

}  // namespace

bool DirectoryReply::IsAcceptable(std::string_view name) {
  return !name.empty() && name.size() <= kLongestKernelName && name.find('/') == name.npos &&
         name.find('\0') == name.npos;
}

bool DirectoryReply::HasRoomFor(std::string_view name) const {
  return bytes_.size() + EntrySize(name) <= capacity_;
}

void DirectoryReply::Add(std::string_view name, InodeId inode, const struct stat& attributes,
                         off_t next) {
  const size_t start = bytes_.size();
  bytes_.resize(start + EntrySize(name));
  auto* entry = reinterpret_cast<fuse_direntplus*>(bytes_.data() + start);
  entry->entry_out.nodeid = inode;
  entry->entry_out.entry_valid = kKernelCacheSeconds;
  entry->entry_out.attr_valid = AttributeCacheSeconds(inode, attributes);
  entry->entry_out.attr = KernelAttributes(attributes);
  entry->dirent.ino = attributes.st_ino;
  entry->dirent.off = next;
  entry->dirent.namelen = name.size();
  entry->dirent.type = IFTODT(attributes.st_mode);
  std::memcpy(bytes_.data() + start + FUSE_NAME_OFFSET_DIRENTPLUS, name.data(), name.size());
}

}  // namespace platform::tsfuse
