// Turns the kernel's requests, which name inodes, into calls of the Operations, which take paths.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "platform/linux/tsfuse/abandoned_changes.h"
#include "platform/linux/tsfuse/inode_table.h"
#include "platform/linux/tsfuse/libfuse.h"
#include "platform/linux/tsfuse/moved_folders.h"
#include "platform/linux/tsfuse/notice_sender.h"
#include "platform/linux/tsfuse/request.h"
#include "platform/linux/tsfuse/shown_names.h"
#include "platform/tsfuse.h"

namespace platform::tsfuse {

class Dispatcher {
 public:
  // The table for fuse_lowlevel_new, whose user data must be the Dispatcher.
  static const fuse_lowlevel_ops& Handlers();

  Dispatcher(Operations& operations, fuse_chan* channel)
      : operations_(operations),
        channel_(channel),
        notices_(channel),
        changes_(channel, operations) {}

  void Invalidate(const std::string& path, Stale what);
  // The paths, as the kernel spells them, of the files that are open and have a name.
  std::vector<std::string> OpenPaths() const;
  // From now on every request counts as interrupted.
  void SetVolumeGone() { volume_gone_ = true; }
  const std::atomic<bool>& volume_gone() const { return volume_gone_; }

 private:
  // Names and attributes (dispatcher.cpp).
  void Lookup(Request& request, fuse_ino_t folder, const char* name);
  void Forget(Request& request, fuse_ino_t inode, unsigned long count);
  void GetAttr(Request& request, fuse_ino_t inode, fuse_file_info* info);
  void SetAttr(Request& request, fuse_ino_t inode, struct stat* values, int which,
               fuse_file_info* info);
  void MakeNode(Request& request, fuse_ino_t folder, const char* name, mode_t mode, dev_t device);
  void MakeDir(Request& request, fuse_ino_t folder, const char* name, mode_t mode);
  void MakeSymlink(Request& request, const char* link, fuse_ino_t folder, const char* name);
  void Unlink(Request& request, fuse_ino_t folder, const char* name);
  void RemoveDir(Request& request, fuse_ino_t folder, const char* name);
  void Rename(Request& request, fuse_ino_t folder, const char* name, fuse_ino_t new_folder,
              const char* new_name);
  void StatFs(Request& request, fuse_ino_t inode);

  // Open files and folders (dispatcher_files.cpp).
  void Create(Request& request, fuse_ino_t folder, const char* name, mode_t mode,
              fuse_file_info* info);
  void Open(Request& request, fuse_ino_t inode, fuse_file_info* info);
  void Read(Request& request, fuse_ino_t inode, size_t size, off_t offset, fuse_file_info* info);
  void Write(Request& request, fuse_ino_t inode, const char* data, size_t size, off_t offset,
             fuse_file_info* info);
  void Flush(Request& request, fuse_ino_t inode, fuse_file_info* info);
  void Sync(Request& request, fuse_ino_t inode, int data_only, fuse_file_info* info);
  void Release(Request& request, fuse_ino_t inode, fuse_file_info* info);
  void OpenDir(Request& request, fuse_ino_t inode, fuse_file_info* info);
  void ReadDir(Request& request, fuse_ino_t inode, size_t size, off_t offset, fuse_file_info* info);
  void ReleaseDir(Request& request, fuse_ino_t inode, fuse_file_info* info);

  // Calls `call(Target)` for the inode, or for `name` in it. A path is only a snapshot: when the
  // call finds nothing because the file or a folder above it was being renamed, it is made again.
  template <class Call>
  int WithTarget(InodeId inode, const char* name, Call call);
  // The same for a call that changes something.
  template <class Call>
  int Change(Request& request, InodeId inode, const char* name, Call call) {
    const InodeId folder = name ? inode : inodes_.FolderOf(inode);
    return changes_.Run(request, {folder}, /*keeps_folder=*/false,
                        [&] { return WithTarget(inode, name, call); });
  }
  // The same for a mkdir, delete or rename of `name`; `call` gets its path. For `after_abandoned`
  // see AbandonedChanges.
  int ChangeName(Request& request, const InodeTable::NameChange& change, const char* name,
                 const std::function<int(const std::string&)>& call,
                 const std::function<void(int)>& after_abandoned = {});
  Target Locate(InodeId inode, const char* name) const;
  // Whether an abandoned rename is about to give the name, or the inode's, to another item. A
  // program that changes it now means the old one, and would destroy the renamed one.
  bool WillMeanAnother(InodeId inode, const char* name);

  void Remove(Request& request, InodeId folder, const char* name,
              int (Operations::*remove)(const std::string&));
  void ReplyWithEntry(Request& request, InodeId folder, const char* name, bool is_new);
  // Puts the number that the program is to see into `attributes`.
  void Number(InodeId inode, struct stat* attributes);
  fuse_entry_param RememberEntry(InodeId folder, const char* name, const struct stat& attributes,
                                 bool is_new);
  int ApplyAttributes(const Target& file, const struct stat& values, int which, Handle handle);
  std::vector<std::string>& NamesOf(uint64_t open_folder);

  Operations& operations_;
  fuse_chan* const channel_;
  InodeTable inodes_;
  NoticeSender notices_;
  AbandonedChanges changes_;
  std::atomic<bool> volume_gone_ = false;

  std::mutex folders_mutex_;
  std::unordered_map<uint64_t, std::vector<std::string>> open_folders_;
  std::atomic<uint64_t> last_open_folder_ = 0;
  MovedFolders moved_folders_;
  ShownNames shown_names_;
};

template <class Call>
int Dispatcher::WithTarget(InodeId inode, const char* name, Call call) {
  const uint64_t last_rename = inodes_.LastRename(inode);
  const Target target = Locate(inode, name);
  if (target.path.empty() && target.handle == 0) return -ENOENT;
  const int result = call(target);
  if (result != -ENOENT && result != -EIO) return result;
  if (!inodes_.WaitForRenames(inode)) return result;
  if (Locate(inode, name).path == target.path && inodes_.LastRename(inode) == last_rename)
    return result;

  // The next rename waits now: a program that renames without end would spoil each new try, too.
  const InodeTable::NameChange hold = {inode};
  if (!inodes_.BeginChange(hold)) return result;
  const Target now = Locate(inode, name);
  const int second = now.path.empty() && now.handle == 0 ? -ENOENT : call(now);
  inodes_.EndChange(hold);
  return second;
}

// For a file that the kernel found by a name that has gone since: ESTALE makes it look the path up
// again, so that the program gets the file that has the name now, or ENOENT.
inline int LookAgainIfMissing(int result) { return result == -ENOENT ? -ESTALE : result; }

}  // namespace platform::tsfuse
