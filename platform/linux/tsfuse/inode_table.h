// What the kernel knows of a volume: its inodes, each one name in one folder.
//
// The kernel heeds case and the volume doesn't, so one file may have several inodes, its aliases.
// They can't share one: the kernel would take `mv Foo foo` for a move onto itself and do nothing.
#pragma once

#include <sys/stat.h>

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/tsfuse.h"

namespace platform::tsfuse {

using InodeId = uint64_t;
inline constexpr InodeId kRootInode = 1;

// One thing that the kernel must drop.
struct Notice {
  Stale what;
  InodeId inode;
  InodeId folder;  // These two for Stale::kName.
  std::string name;
};

// Thread-safe. Ids are never used twice.
class InodeTable {
 public:
  InodeTable();

  // The path, empty when the name has gone, and the newest open handle.
  Target Locate(InodeId id) const;
  bool IsFolder(InodeId id) const;
  std::vector<InodeId> OpenFiles() const;
  // The one id by which all aliases of the inode's file can be known.
  InodeId FirstAlias(InodeId id);

  // The kernel is about to be told of `name`, and will Forget it as often as it was told.
  // `is_new`: the item has just been made, so an inode that had the name is another one's.
  InodeId Remember(InodeId folder, std::string_view name, const struct stat& attributes,
                   bool is_new = false);
  void Forget(InodeId id, uint64_t count);
  // The kernel is about to be told these. While a file is open, its size, blocks and time stay as
  // they were told: another file has its name by now.
  void NoteAttributes(InodeId id, struct stat* attributes);
  void Wrote(InodeId id, off_t end);  // By a write the kernel knows where the file ends at least.
  off_t ToldSize(InodeId id) const;   // The last one told, which the kernel may not have heeded.

  struct KernelCopy {
    bool pages_valid;
    bool attributes_valid;
  };
  // Enters the handle and says what the kernel may keep. Nothing when the kernel must look the name
  // up again first: the file has lost its name or become shorter, or the name means another one
  // while the old one is still open, and the two must not share their pages.
  std::optional<KernelCopy> Opened(InodeId id, const OpenedFile& file);
  // The kernel reads by the handle, so it has had the reply to its open.
  void Used(InodeId id, Handle handle);
  void Closed(InodeId id, Handle handle);

  // These three answer the notices for the aliases, which the kernel can't know to be affected.
  std::vector<Notice> Written(InodeId id);
  std::vector<Notice> Removed(InodeId folder, std::string_view name);
  std::vector<Notice> Renamed(InodeId folder, std::string_view name, InodeId new_folder,
                              std::string_view new_name);

  // A mkdir, delete or rename. The kernel lets one run while a folder above it is being renamed;
  // the server would then be told of a path that has gone, or is just being copied.
  struct NameChange {
    InodeId folder;
    InodeId new_folder = folder;  // These three for a rename.
    InodeId renamed = 0;
    std::string_view new_name = {};
  };
  InodeId Child(InodeId folder, std::string_view name);  // 0 when the kernel knows none.
  InodeId FolderOf(InodeId id) const;                    // 0 for the root, and for what has gone.
  // Waits for the renames above the change, then for the changes below what it renames. False when
  // interrupted; else its paths hold until EndChange, which must follow.
  bool BeginChange(const NameChange& change);
  void EndChange(const NameChange& change);
  // Whether a rename is just giving this name to another item; without a name, the inode's own.
  bool IsBeingTaken(InodeId id, std::string_view name = {}) const;
  bool WaitWhileBeingTaken(InodeId id) const;  // False when interrupted.
  // Waits while the inode or a folder above it is being renamed; false when interrupted.
  bool WaitForRenames(InodeId id) const;
  // Another number whenever the inode or a folder above it has been renamed, if only there and
  // back.
  uint64_t LastRename(InodeId id) const;

  // The notices that make the kernel drop `what` of `path`; none when it knows nothing of it.
  std::vector<Notice> Invalidate(std::string_view path, Stale what);

 private:
  struct Inode {
    Notice NoticeOf(Stale what) const;

    InodeId id = 0;
    InodeId folder = 0;  // 0 for the root and once the name has gone.
    std::string name;    // As the kernel spells it.
    uint64_t lookups = 0;
    uint64_t last_rename = 0;
    ino_t file = 0;  // The volume's own number.
    off_t told_size = 0;
    blkcnt_t told_blocks = 0;
    time_t told_time = 0;
    bool is_folder = false;
    bool pages_valid = false;
    // With the reply to this one's open the kernel drops the pages. Another open that kept them
    // until then would begin to read the old version, and go on with the new one.
    Handle dropping = 0;
    std::vector<Handle> handles;
  };

  // The same for all spellings of a name in a folder. Two names may share it by chance, which costs
  // a needless notice or wait.
  using NameKey = size_t;
  static NameKey KeyOf(InodeId folder, std::string_view name);

  Inode* Find(InodeId id);
  const Inode* Find(InodeId id) const;
  Inode* Find(NameKey key, InodeId folder, std::string_view name);
  bool IsRenamingAtOrAbove(InodeId id) const;
  bool IsBeingTakenLocked(InodeId id, std::string_view name) const;
  bool LiesIn(InodeId id, InodeId folder) const;  // Or is it.
  template <class Predicate>
  bool Wait(std::unique_lock<std::mutex>& lock, Predicate done) const;
  void Attach(Inode& inode, NameKey key, InodeId folder, std::string_view name);
  void Detach(Inode& inode);
  void SetFile(Inode& inode, ino_t file);
  static void DistrustPages(Inode& inode);
  void NoteDropped(Inode& inode, Handle handle);
  void Tell(Inode& inode, const struct stat& attributes);
  std::vector<Inode*> AliasesOf(const Inode& inode);
  void AddAliasNotices(const Inode& inode, Stale what, std::vector<Notice>& notices);

  mutable std::mutex mutex_;
  mutable std::condition_variable change_ended_;
  std::vector<const NameChange*> changes_;
  std::unordered_map<InodeId, Inode> inodes_;
  std::unordered_multimap<NameKey, Inode*> by_name_;
  std::unordered_multimap<ino_t, Inode*> by_file_;
  InodeId last_id_ = kRootInode;
  uint64_t last_rename_ = 0;
};

}  // namespace platform::tsfuse
