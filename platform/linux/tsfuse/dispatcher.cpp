#include "platform/linux/tsfuse/dispatcher.h"

#include "platform/linux/tsfuse/directory_reply.h"
#include "platform/process.h"
#include "platform/unicode.h"

namespace platform::tsfuse {
namespace {

// No inode's id has this bit, so the kernel isn't allowed to keep a number that has it.
constexpr InodeId kOtherSpelling = 1ULL << 62;

// Makes a libfuse handler of a member that takes a Request in the place of its first argument.
template <auto Member, Request::Kind kKind, class... Arguments>
void Handler(fuse_req_t handle, Arguments... arguments) {
  auto* dispatcher = static_cast<Dispatcher*>(fuse_req_userdata(handle));
  Request request(handle, kKind, dispatcher->volume_gone());
  (dispatcher->*Member)(request, arguments...);
}

time_t TimeToSet(int which, int given_bit, int now_bit, time_t given) {
  if (which & now_bit) return time(nullptr);
  if (!(which & given_bit)) return 0;
  return given == 0 ? 1 : given;  // 0 would leave the time as it is.
}

}  // namespace

const fuse_lowlevel_ops& Dispatcher::Handlers() {
  static const fuse_lowlevel_ops kHandlers = {
      .lookup = Handler<&Dispatcher::Lookup, Request::kInspects>,
      .forget = Handler<&Dispatcher::Forget, Request::kInspects>,
      .getattr = Handler<&Dispatcher::GetAttr, Request::kInspects>,
      .setattr = Handler<&Dispatcher::SetAttr, Request::kChanges>,
      .mknod = Handler<&Dispatcher::MakeNode, Request::kChanges>,
      .mkdir = Handler<&Dispatcher::MakeDir, Request::kChanges>,
      .unlink = Handler<&Dispatcher::Unlink, Request::kChanges>,
      .rmdir = Handler<&Dispatcher::RemoveDir, Request::kChanges>,
      .symlink = Handler<&Dispatcher::MakeSymlink, Request::kChanges>,
      .rename = Handler<&Dispatcher::Rename, Request::kChanges>,
      .open = Handler<&Dispatcher::Open, Request::kOpens>,
      .read = Handler<&Dispatcher::Read, Request::kInspects>,
      .write = Handler<&Dispatcher::Write, Request::kWrites>,
      .flush = Handler<&Dispatcher::Flush, Request::kCloses>,
      .release = Handler<&Dispatcher::Release, Request::kInspects>,
      .fsync = Handler<&Dispatcher::Sync, Request::kInspects>,
      .opendir = Handler<&Dispatcher::OpenDir, Request::kInspects>,
      .readdir = Handler<&Dispatcher::ReadDir, Request::kInspects>,
      .releasedir = Handler<&Dispatcher::ReleaseDir, Request::kInspects>,
      .statfs = Handler<&Dispatcher::StatFs, Request::kInspects>,
      .create = Handler<&Dispatcher::Create, Request::kChanges>,
  };
  return kHandlers;
}

void Dispatcher::Invalidate(const std::string& path, Stale what) {
  const Request* request = Request::Current();
  if (what != Stale::kContent && request && request->KernelKnowsTheChange()) return;
  notices_.Send(inodes_.Invalidate(path, what));
}

std::vector<std::string> Dispatcher::OpenPaths() const {
  std::vector<std::string> paths;
  for (const InodeId inode : inodes_.OpenFiles()) paths.push_back(inodes_.Locate(inode).path);
  std::erase(paths, "");
  return paths;
}

Target Dispatcher::Locate(InodeId inode, const char* name) const {
  Target target = inodes_.Locate(inode);
  if (name && !target.path.empty()) {
    if (inode != kRootInode) target.path += '/';
    target.path += name;
  }
  target.path = Normalize(target.path, NormalForm::kComposed);
  return target;
}

bool Dispatcher::WillMeanAnother(InodeId inode, const char* name) {
  return changes_.AnyRunning() && inodes_.IsBeingTaken(inode, name ? name : "");
}

int Dispatcher::ChangeName(Request& request, const InodeTable::NameChange& change, const char* name,
                           const std::function<int(const std::string&)>& call,
                           const std::function<void(int)>& after_abandoned) {
  if (WillMeanAnother(change.folder, name)) return -EBUSY;
  if (!inodes_.BeginChange(change)) return -EINTR;
  const auto change_path = [&] {
    const std::string path = Locate(change.folder, name).path;
    return path.empty() ? -ENOENT : call(path);
  };
  // Of a folder that goes, the kernel locks also what is in it.
  const AbandonedChanges::Folders concerned = {change.folder, change.new_folder,
                                               inodes_.Child(change.folder, name),
                                               inodes_.Child(change.new_folder, change.new_name)};
  const int result =
      changes_.Run(request, concerned, /*keeps_folder=*/true, change_path, after_abandoned);
  inodes_.EndChange(change);
  return result;
}

// By the number `cp Foo foo` sees that it would empty its own source. But mv would refuse to change
// a name's case for the same reason, so to that one program the spellings are different files.
void Dispatcher::Number(InodeId inode, struct stat* attributes) {
  attributes->st_ino = inodes_.FirstAlias(inode);
  if (attributes->st_ino == inode) return;
  if (IsMover(fuse_req_ctx(Request::Current()->handle())->pid))
    attributes->st_ino = inode | kOtherSpelling;
}

fuse_entry_param Dispatcher::RememberEntry(InodeId folder, const char* name,
                                           const struct stat& attributes, bool is_new) {
  if (is_new) shown_names_.NoteTaken(folder, name);
  fuse_entry_param entry = {};
  entry.ino = inodes_.Remember(folder, name, attributes, is_new);
  entry.attr = attributes;
  Number(entry.ino, &entry.attr);
  entry.entry_timeout = kKernelCacheSeconds;
  entry.attr_timeout = AttributeCacheSeconds(entry.ino, entry.attr);
  return entry;
}

void Dispatcher::ReplyWithEntry(Request& request, InodeId folder, const char* name, bool is_new) {
  struct stat attributes = {};
  const int result = WithTarget(
      folder, name, [&](const Target& file) { return operations_.GetAttr(file, &attributes); });
  const pid_t thread = fuse_req_ctx(request.handle())->pid;
  if (result == -ENOENT) shown_names_.NoteLookup(thread, folder, name, nullptr);
  if (result < 0) return request.Finish(result);
  fuse_entry_param entry = RememberEntry(folder, name, attributes, is_new);
  if (shown_names_.NoteLookup(thread, folder, name, &attributes)) entry.entry_timeout = 0;
  if (fuse_reply_entry(request.handle(), &entry) != 0) inodes_.Forget(entry.ino, 1);
}

void Dispatcher::Lookup(Request& request, fuse_ino_t folder, const char* name) {
  ReplyWithEntry(request, folder, name, /*is_new=*/false);
}

void Dispatcher::Forget(Request& request, fuse_ino_t inode, unsigned long count) {
  inodes_.Forget(inode, count);
  fuse_reply_none(request.handle());
}

void Dispatcher::GetAttr(Request& request, fuse_ino_t inode, fuse_file_info* info) {
  struct stat attributes = {};
  const int result = WithTarget(inode, nullptr, [&](const Target& file) {
    const int found = operations_.GetAttr({file.path, info ? info->fh : file.handle}, &attributes);
    if (file.path.empty()) attributes.st_nlink = 0;
    return found;
  });
  if (result < 0)
    return request.Finish(inodes_.IsFolder(inode) ? result : LookAgainIfMissing(result));
  inodes_.NoteAttributes(inode, &attributes);
  Number(inode, &attributes);
  fuse_reply_attr(request.handle(), &attributes, AttributeCacheSeconds(inode, attributes));
}

int Dispatcher::ApplyAttributes(const Target& file, const struct stat& values, int which,
                                Handle handle) {
  int result = 0;
  if (which & FUSE_SET_ATTR_MODE) result = operations_.ChangeMode(file, values.st_mode);
  if (result == 0 && which & (FUSE_SET_ATTR_UID | FUSE_SET_ATTR_GID)) {
    result = operations_.ChangeOwner(file, which & FUSE_SET_ATTR_UID ? values.st_uid : -1,
                                     which & FUSE_SET_ATTR_GID ? values.st_gid : -1);
  }
  if (result == 0 && which & FUSE_SET_ATTR_SIZE) {
    // Another program's handle, which may be for reading, serves only where there is no path.
    if (handle == 0 && file.path.empty()) handle = file.handle;
    result = operations_.Truncate({file.path, handle}, values.st_size);
  }
  if (result == 0 && which & (FUSE_SET_ATTR_ATIME | FUSE_SET_ATTR_MTIME)) {
    result = operations_.SetTimes(
        file, TimeToSet(which, FUSE_SET_ATTR_ATIME, FUSE_SET_ATTR_ATIME_NOW, values.st_atime),
        TimeToSet(which, FUSE_SET_ATTR_MTIME, FUSE_SET_ATTR_MTIME_NOW, values.st_mtime));
  }
  return result;
}

void Dispatcher::SetAttr(Request& request, fuse_ino_t inode, struct stat* values, int which,
                         fuse_file_info* info) {
  const bool truncates_by_name = which & FUSE_SET_ATTR_SIZE && !info;
  if (truncates_by_name && WillMeanAnother(inode, nullptr)) return request.Finish(-EBUSY);
  const std::string path = truncates_by_name ? Locate(inode, nullptr).path : "";
  if (!path.empty() &&
      shown_names_.MeansNewFile(fuse_req_ctx(request.handle())->pid, inodes_.FolderOf(inode),
                                std::string_view(path).substr(path.rfind('/') + 1)))
    return request.Finish(operations_.RefuseUnseen(path, /*is_rename=*/true));
  const int result = Change(request, inode, nullptr, [&](const Target& file) {
    return ApplyAttributes(file, *values, which, info ? info->fh : 0);
  });
  if (result < 0) return request.Finish(LookAgainIfMissing(result));
  notices_.Send(inodes_.Written(inode));
  GetAttr(request, inode, info);
}

void Dispatcher::MakeNode(Request& request, fuse_ino_t folder, const char* name, mode_t mode,
                          dev_t device) {
  const int result = Change(request, folder, name, [&](const Target& file) {
    return operations_.MakeNode(file.path, mode, device);
  });
  if (result < 0) return request.Finish(result);
  ReplyWithEntry(request, folder, name, /*is_new=*/true);
}

void Dispatcher::MakeDir(Request& request, fuse_ino_t folder, const char* name, mode_t mode) {
  const int result = ChangeName(request, {folder}, name, [&](const std::string& path) {
    return operations_.MakeDir(path, mode);
  });
  if (result < 0) return request.Finish(result);
  ReplyWithEntry(request, folder, name, /*is_new=*/true);
}

// What Linux answers on a disk that has no links.
void Dispatcher::MakeSymlink(Request& request, const char*, fuse_ino_t, const char*) {
  request.Finish(-EPERM);
}

void Dispatcher::Unlink(Request& request, fuse_ino_t folder, const char* name) {
  Remove(request, folder, name, &Operations::Unlink);
}

void Dispatcher::RemoveDir(Request& request, fuse_ino_t folder, const char* name) {
  Remove(request, folder, name, &Operations::RemoveDir);
}

void Dispatcher::Remove(Request& request, InodeId folder, const char* name,
                        int (Operations::*remove)(const std::string&)) {
  const pid_t thread = fuse_req_ctx(request.handle())->pid;
  if (shown_names_.IsUnseen(thread, folder, name))
    return request.Finish(operations_.RefuseUnseen(Locate(folder, name).path, false));
  request.Finish(ChangeName(request, {folder}, name, [&](const std::string& path) {
    const int result = (operations_.*remove)(path);
    if (result != 0) return result;
    shown_names_.NoteLookup(thread, folder, name, nullptr);
    notices_.Send(inodes_.Removed(folder, name));
    return result;
  }));
}

void Dispatcher::Rename(Request& request, fuse_ino_t folder, const char* name,
                        fuse_ino_t new_folder, const char* new_name) {
  if (WillMeanAnother(new_folder, new_name)) return request.Finish(-EBUSY);
  const pid_t thread = fuse_req_ctx(request.handle())->pid;
  if (shown_names_.IsUnseen(thread, new_folder, new_name))
    return request.Finish(operations_.RefuseUnseen(Locate(new_folder, new_name).path, true));
  moved_folders_.ForgetRead(thread, inodes_.Locate(new_folder).path);
  const InodeTable::NameChange change = {folder, new_folder, inodes_.Child(folder, name), new_name};
  const auto rename = [&](const std::string& from) {
    const Target to = Locate(new_folder, new_name);
    if (to.path.empty()) return -ENOENT;
    const int result = operations_.Rename(from, to.path);
    if (result != 0) return result;
    shown_names_.NoteLookup(thread, folder, name, nullptr);
    shown_names_.NoteTaken(new_folder, new_name);
    if (inodes_.IsFolder(change.renamed)) shown_names_.Clear();  // All below may be known anew.
    notices_.Send(inodes_.Renamed(folder, name, new_folder, new_name));
    return result;
  };
  // The kernel doesn't know that an abandoned rename has succeeded, and may have looked the old
  // name up meanwhile. What it opens by that must not be the renamed item, so that gets a new
  // inode.
  const auto part_with_old_name = [&](int result) {
    if (result != 0) return;
    notices_.Send(inodes_.Removed(new_folder, new_name));
    notices_.Send({{Stale::kName, change.renamed, folder, name},
                   {Stale::kName, change.renamed, new_folder, new_name}});
  };
  request.Finish(ChangeName(request, change, name, rename, part_with_old_name));
}

void Dispatcher::StatFs(Request& request, fuse_ino_t) {
  struct statvfs space = {};
  const int result = operations_.StatFs(&space);
  if (result < 0) return request.Finish(result);
  fuse_reply_statfs(request.handle(), &space);
}

}  // namespace platform::tsfuse
