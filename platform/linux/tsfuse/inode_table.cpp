/*
 * Holds the inodes in one map, with two indexes of raw pointers into it, by folded name and by the
 * volume's file number. An inode is made by Remember, may lose its name to Detach, and lives on
 * without one until Forget has used up its look-ups. One mutex guards all of this, and the private
 * helpers expect it to be held. Methods that affect other names return notices instead of sending
 * them, so no lock is held while the kernel is told. Renames and other changes of names are
 * bracketed by BeginChange and EndChange, whose waiters sleep on one condition variable.
 */
#include "platform/linux/tsfuse/inode_table.h"

#include <algorithm>
#include <chrono>

#include "platform/unicode.h"

namespace platform::tsfuse {
namespace {

template <class Map, class Key, class Value>
void EraseEntry(Map& map, const Key& key, const Value& value) {
  // Many entries may share the key, so only the pair with this value goes. Finding none is fine:
  // an inode whose file number is still 0 isn't in by_file_.
  const auto [begin, end] = map.equal_range(key);
  const auto entry = std::find_if(begin, end, [&](const auto& e) { return e.second == value; });
  if (entry != end) map.erase(entry);
}

}  // namespace

InodeTable::NameKey InodeTable::KeyOf(InodeId folder, std::string_view name) {
  // "Foo" and "foo" in one folder get the same key. It needs nothing from the table, so public
  // methods compute it before they lock.
  return std::hash<std::string>()(ToLower(Normalize(name, NormalForm::kComposed))) + folder;
}

// Where nobody has the file open, the next open drops the pages. A notice about them comes late,
// and would make the kernel refuse the attributes that it is just being told.
Notice InodeTable::Inode::NoticeOf(Stale what) const {
  const bool only_attributes = what == Stale::kContent && handles.empty();
  return {only_attributes ? Stale::kAttributes : what, id, folder, name};
}

InodeTable::InodeTable() { inodes_[kRootInode] = {.id = kRootInode, .is_folder = true}; }

Target InodeTable::Locate(InodeId id) const {
  std::lock_guard lock(mutex_);
  if (id == kRootInode) return {"/"};
  const Inode* inode = Find(id);
  Target target;
  if (inode && !inode->handles.empty()) target.handle = inode->handles.back();
  // Built from the end: "b" in folder "a" gives "/b", then "/a/b".
  for (; inode && inode->id != kRootInode; inode = Find(inode->folder)) {
    target.path.insert(0, inode->name).insert(0, 1, '/');
  }
  // The walk ran into an inode without a name instead of reaching the root, so no path leads here.
  // The handle stays in the target, as an open file can still be reached by it.
  if (!inode) target.path.clear();
  return target;
}

bool InodeTable::IsFolder(InodeId id) const {
  std::lock_guard lock(mutex_);
  const Inode* inode = Find(id);
  return inode && inode->is_folder;
}

std::vector<InodeId> InodeTable::OpenFiles() const {
  std::lock_guard lock(mutex_);
  std::vector<InodeId> open;
  for (const auto& [id, inode] : inodes_) {
    if (!inode.handles.empty()) open.push_back(id);
  }
  return open;
}

InodeId InodeTable::FirstAlias(InodeId id) {
  std::lock_guard lock(mutex_);
  const Inode* inode = Find(id);
  if (!inode) return id;
  for (const Inode* alias : AliasesOf(*inode)) {
    // Aliases that have lost their names don't count, but the inode's own id does, named or not.
    // With named aliases 5 and 12, inode 9 yields 5.
    if (alias->folder != 0) id = std::min(id, alias->id);
  }
  return id;
}

InodeId InodeTable::Remember(InodeId folder, std::string_view name, const struct stat& attributes,
                             bool is_new) {
  const NameKey key = KeyOf(folder, name);
  const bool is_folder = S_ISDIR(attributes.st_mode);
  std::lock_guard lock(mutex_);
  Inode* inode = Find(key, folder, name);
  if (inode) {
    // The open handle still reads the old file, so the new one needs an id of its own. If nothing
    // is open, the inode is kept and SetFile merely distrusts its pages.
    const bool replaced_while_open = inode->file != attributes.st_ino && !inode->handles.empty();
    if (is_new || replaced_while_open || inode->is_folder != is_folder) {
      // The old inode only loses its name; the kernel still holds look-ups on it and will Forget
      // it by its id.
      Detach(*inode);
      inode = nullptr;
    }
  }
  if (!inode) {
    inode = &inodes_[++last_id_];
    inode->id = last_id_;
    inode->is_folder = is_folder;
    Attach(*inode, key, folder, name);
  }
  // Counts known names too, since Forget subtracts every time the kernel was told.
  ++inode->lookups;
  SetFile(*inode, attributes.st_ino);
  Tell(*inode, attributes);
  return inode->id;
}

void InodeTable::Forget(InodeId id, uint64_t count) {
  std::lock_guard lock(mutex_);
  Inode* inode = Find(id);
  if (!inode || id == kRootInode) return;
  // Capped, because the count is unsigned: 5 taken from 3 must give 0 and not wrap round.
  inode->lookups -= std::min(count, inode->lookups);
  if (inode->lookups > 0) return;
  // Both indexes point at the inode, so their entries must go before the inode itself is erased.
  Detach(*inode);
  EraseEntry(by_file_, inode->file, inode);
  inodes_.erase(id);
}

void InodeTable::NoteAttributes(InodeId id, struct stat* attributes) {
  std::lock_guard lock(mutex_);
  Inode* inode = Find(id);
  if (!inode) return;
  // By the size of what has taken its place the kernel would cut the open one.
  if (inode->file != attributes->st_ino && !inode->handles.empty()) {
    attributes->st_size = inode->told_size;
    attributes->st_blocks = inode->told_blocks;
    attributes->st_mtim = {.tv_sec = inode->told_time, .tv_nsec = 0};
  }
  // The file number is deliberately not updated here: the next Remember or Opened still sees the
  // difference, and distrusts the pages through SetFile.
  Tell(*inode, *attributes);
}

void InodeTable::Wrote(InodeId id, off_t end) {
  std::lock_guard lock(mutex_);
  // Only ever raises the size: a write that ends at 100 in a file of 500 leaves 500.
  if (Inode* inode = Find(id)) inode->told_size = std::max(inode->told_size, end);
}

off_t InodeTable::ToldSize(InodeId id) const {
  std::lock_guard lock(mutex_);
  const Inode* inode = Find(id);
  return inode ? inode->told_size : 0;
}

std::optional<InodeTable::KernelCopy> InodeTable::Opened(InodeId id, const OpenedFile& file) {
  std::lock_guard lock(mutex_);
  Inode* inode = Find(id);
  if (!inode || inode->folder == 0) return std::nullopt;
  // No handle has been entered at any of these early returns, so the caller still has to release
  // it.
  if (inode->file != file.attributes.st_ino && !inode->handles.empty()) return std::nullopt;
  // No notice corrects the size by which the kernel reads: it would go on to the old end, and show
  // zeros there. Only its own look-up does.
  if (inode->told_size > file.attributes.st_size) return std::nullopt;
  SetFile(*inode, file.attributes.st_ino);
  inode->handles.push_back(file.handle);

  const std::vector<Inode*> aliases = AliasesOf(*inode);
  for (Inode* alias : aliases) DistrustPages(*alias);
  const KernelCopy copy = {
      .pages_valid = file.confirmed && inode->pages_valid && aliases.empty(),
      .attributes_valid = file.confirmed && inode->told_size == file.attributes.st_size &&
                          inode->told_time == file.attributes.st_mtime,
  };
  if (!copy.pages_valid) {
    inode->pages_valid = false;
    // The pages count as valid again only once this handle is used or closed. If handle 5 is
    // opened before 4 is used, 5 takes its place here, and a read by 4 changes nothing.
    inode->dropping = file.handle;
  }
  return copy;
}

void InodeTable::Used(InodeId id, Handle handle) {
  std::lock_guard lock(mutex_);
  if (Inode* inode = Find(id)) NoteDropped(*inode, handle);
}

void InodeTable::NoteDropped(Inode& inode, Handle handle) {
  // Also ends here if the pages were distrusted since that open, as DistrustPages clears
  // `dropping`.
  if (inode.dropping != handle) return;
  inode.dropping = 0;
  inode.pages_valid = AliasesOf(inode).empty();
}

void InodeTable::Closed(InodeId id, Handle handle) {
  std::lock_guard lock(mutex_);
  Inode* inode = Find(id);
  if (!inode) return;
  std::erase(inode->handles, handle);
  // A file may be closed without a read, and its close shows as well that the reply to the open
  // has arrived.
  NoteDropped(*inode, handle);
}

std::vector<Notice> InodeTable::Written(InodeId id) {
  std::vector<Notice> notices;
  std::lock_guard lock(mutex_);
  if (const Inode* inode = Find(id)) AddAliasNotices(*inode, Stale::kContent, notices);
  return notices;
}

std::vector<Notice> InodeTable::Removed(InodeId folder, std::string_view name) {
  const NameKey key = KeyOf(folder, name);
  std::vector<Notice> notices;
  std::lock_guard lock(mutex_);
  if (Inode* inode = Find(key, folder, name)) {
    AddAliasNotices(*inode, Stale::kName, notices);
    Detach(*inode);
  }
  return notices;
}

std::vector<Notice> InodeTable::Renamed(InodeId folder, std::string_view name, InodeId new_folder,
                                        std::string_view new_name) {
  const NameKey key = KeyOf(folder, name), new_key = KeyOf(new_folder, new_name);
  std::vector<Notice> notices;
  std::lock_guard lock(mutex_);
  Inode* source = Find(key, folder, name);
  if (Inode* replaced = Find(new_key, new_folder, new_name)) {
    // Comes before the notices for the source: if both are names of one file, as in `mv Foo foo`,
    // the replaced alias is nameless by then and gets no notice.
    Detach(*replaced);
    // With the same file on both sides, the source's notices below cover the same aliases, so
    // these would be duplicates.
    if (!source || source->file != replaced->file)
      AddAliasNotices(*replaced, Stale::kName, notices);
  }
  if (source) {
    AddAliasNotices(*source, Stale::kName, notices);
    Detach(*source);
    Attach(*source, new_key, new_folder, new_name);
    // The counter is shared by the whole table, so a rename there and back still leaves a number
    // not seen before.
    source->last_rename = ++last_rename_;
  }
  return notices;
}

InodeId InodeTable::Child(InodeId folder, std::string_view name) {
  const NameKey key = KeyOf(folder, name);
  std::lock_guard lock(mutex_);
  const Inode* inode = Find(key, folder, name);
  return inode ? inode->id : 0;
}

InodeId InodeTable::FolderOf(InodeId id) const {
  std::lock_guard lock(mutex_);
  const Inode* inode = Find(id);
  return inode ? inode->folder : 0;
}

template <class Predicate>
bool InodeTable::Wait(std::unique_lock<std::mutex>& lock, Predicate done) const {
  constexpr std::chrono::milliseconds kInterruptCheck{50};
  // An interrupt doesn't notify the condition, so it is looked for every 50 ms. The lock is held
  // again on return, whatever the result.
  while (!change_ended_.wait_for(lock, kInterruptCheck, done)) {
    if (RequestInterrupted()) return false;
  }
  return true;
}

// Once entered, a change waits only for those that were entered before it.
bool InodeTable::BeginChange(const NameChange& change) {
  const auto way_is_free = [&] {
    return !IsRenamingAtOrAbove(change.folder) && !IsRenamingAtOrAbove(change.new_folder);
  };
  const auto lies_below = [&](const NameChange* other) {
    return other != &change &&
           (LiesIn(other->folder, change.renamed) || LiesIn(other->new_folder, change.renamed));
  };
  std::unique_lock lock(mutex_);
  if (!Wait(lock, way_is_free)) return false;
  // Entered before the second wait, so that new changes below the renamed folder stop at their
  // first one. If a mkdir runs inside folder 7, a rename of 7 waits for it, while a later mkdir
  // there waits for the rename. The table keeps only the address, so `change` must outlive its
  // EndChange.
  changes_.push_back(&change);
  if (Wait(lock, [&] { return std::ranges::none_of(changes_, lies_below); })) return true;
  // EndChange takes the same mutex, which can't be locked twice. It also wakes those that have
  // begun to wait for this change.
  lock.unlock();
  EndChange(change);
  return false;
}

void InodeTable::EndChange(const NameChange& change) {
  std::lock_guard lock(mutex_);
  std::erase(changes_, &change);
  // Wakes all, since each waiter has a condition of its own.
  change_ended_.notify_all();
}

bool InodeTable::IsBeingTaken(InodeId id, std::string_view name) const {
  std::lock_guard lock(mutex_);
  return IsBeingTakenLocked(id, name);
}

bool InodeTable::IsBeingTakenLocked(InodeId id, std::string_view name) const {
  if (name.empty()) {
    const Inode* inode = Find(id);
    if (!inode || inode->folder == 0) return false;
    id = inode->folder;
    name = inode->name;
  }
  const NameKey key = KeyOf(id, name);
  return std::ranges::any_of(changes_, [&](const NameChange* change) {
    // Compares keys, so a rename to "foo" also counts as taking "Foo". Changes that aren't renames
    // have no new name and are passed over.
    return !change->new_name.empty() && KeyOf(change->new_folder, change->new_name) == key;
  });
}

bool InodeTable::WaitWhileBeingTaken(InodeId id) const {
  std::unique_lock lock(mutex_);
  return Wait(lock, [&] { return !IsBeingTakenLocked(id, {}); });
}

bool InodeTable::WaitForRenames(InodeId id) const {
  std::unique_lock lock(mutex_);
  return Wait(lock, [&] { return !IsRenamingAtOrAbove(id); });
}

uint64_t InodeTable::LastRename(InodeId id) const {
  std::lock_guard lock(mutex_);
  uint64_t last = 0;
  for (const Inode* inode = Find(id); inode; inode = Find(inode->folder))
    last = std::max(last, inode->last_rename);
  // The highest number on the way up is enough, because each rename gets a higher one than all
  // before: with 2 on the file and 5 on its folder the result is 5, and the next rename of either
  // raises it.
  return last;
}

bool InodeTable::IsRenamingAtOrAbove(InodeId id) const {
  return std::ranges::any_of(changes_,
                             [&](const NameChange* change) { return LiesIn(id, change->renamed); });
}

bool InodeTable::LiesIn(InodeId id, InodeId folder) const {
  // No inode has the id 0, so a change that renames nothing, with `renamed` 0, holds nobody up.
  const Inode* inode = Find(id);
  while (inode && inode->id != folder) inode = Find(inode->folder);
  return inode != nullptr;
}

std::vector<Notice> InodeTable::Invalidate(std::string_view path, Stale what) {
  std::lock_guard lock(mutex_);
  std::vector<Inode*> found = {Find(kRootInode)};
  while (!path.empty() && !found.empty()) {
    const std::string_view name = path.substr(0, path.find('/'));
    // "/a/b" yields an empty name, which is skipped, then "a", then "b"; the cap is for the last
    // name, which no slash follows.
    path.remove_prefix(std::min(path.size(), name.size() + 1));
    if (name.empty()) continue;
    std::vector<Inode*> children;
    for (const Inode* folder : found) {
      // Goes by the key alone, so all spellings that the kernel knows are followed, and one path
      // can lead to several inodes.
      const auto [begin, end] = by_name_.equal_range(KeyOf(folder->id, name));
      for (auto entry = begin; entry != end; ++entry) children.push_back(entry->second);
    }
    found = std::move(children);
  }

  std::vector<Notice> notices;
  for (Inode* inode : found) {
    if (what == Stale::kContent) DistrustPages(*inode);
    // The root has no name in a folder that the kernel could drop.
    if (what != Stale::kName || inode->id != kRootInode) notices.push_back(inode->NoticeOf(what));
  }
  return notices;
}

InodeTable::Inode* InodeTable::Find(InodeId id) {
  // The pointer stays good while others are added, as unordered_map doesn't move its elements;
  // only Forget ends it.
  const auto entry = inodes_.find(id);
  return entry == inodes_.end() ? nullptr : &entry->second;
}

const InodeTable::Inode* InodeTable::Find(InodeId id) const {
  return const_cast<InodeTable*>(this)->Find(id);
}

InodeTable::Inode* InodeTable::Find(NameKey key, InodeId folder, std::string_view name) {
  const auto [begin, end] = by_name_.equal_range(key);
  const auto entry = std::find_if(begin, end, [&](const auto& e) {
    return e.second->folder == folder && e.second->name == name;
  });
  return entry == end ? nullptr : entry->second;
}

void InodeTable::Attach(Inode& inode, NameKey key, InodeId folder, std::string_view name) {
  // The inode must have no name at this point, or its old entry in by_name_ would stay behind.
  inode.folder = folder;
  inode.name = name;
  by_name_.emplace(key, &inode);
}

void InodeTable::Detach(Inode& inode) {
  // The key is made from the stored folder and name, so they may change only through Attach and
  // Detach. A second Detach does nothing.
  if (inode.folder != 0) EraseEntry(by_name_, KeyOf(inode.folder, inode.name), &inode);
  inode.folder = 0;
}

void InodeTable::SetFile(Inode& inode, ino_t file) {
  if (inode.file == file) return;
  // Needs the old number, so it must come before the assignment below.
  EraseEntry(by_file_, inode.file, &inode);
  by_file_.emplace(file, &inode);
  inode.file = file;
  DistrustPages(inode);
}

void InodeTable::DistrustPages(Inode& inode) {
  inode.pages_valid = false;
  inode.dropping = 0;
}

void InodeTable::Tell(Inode& inode, const struct stat& attributes) {
  inode.told_size = attributes.st_size;
  inode.told_blocks = attributes.st_blocks;
  inode.told_time = attributes.st_mtime;
}

std::vector<InodeTable::Inode*> InodeTable::AliasesOf(const Inode& inode) {
  std::vector<Inode*> aliases;
  const auto [begin, end] = by_file_.equal_range(inode.file);
  for (auto entry = begin; entry != end; ++entry) {
    // Includes inodes that have lost their names, since they may still be open and have pages;
    // callers that need a name check `folder`.
    if (entry->second != &inode) aliases.push_back(entry->second);
  }
  return aliases;
}

void InodeTable::AddAliasNotices(const Inode& inode, Stale what, std::vector<Notice>& notices) {
  for (const Inode* alias : AliasesOf(inode)) {
    if (alias->folder != 0) notices.push_back(alias->NoticeOf(what));
  }
}

}  // namespace platform::tsfuse
