#include <fcntl.h>
#include <unistd.h>

#include <memory>

#include "platform/linux/tsfuse/channel.h"
#include "platform/linux/tsfuse/directory_reply.h"
#include "platform/linux/tsfuse/dispatcher.h"
#include "platform/open_flags.h"

namespace platform::tsfuse {

void Dispatcher::Create(Request& request, fuse_ino_t folder, const char* name, mode_t mode,
                        fuse_file_info* info) {
  if (WillMeanAnother(folder, name)) return request.Finish(-EBUSY);
  moved_folders_.ForgetRead(fuse_req_ctx(request.handle())->pid, inodes_.Locate(folder).path);
  OpenedFile file;
  const int result = Change(request, folder, name, [&](const Target& target) {
    return operations_.Create(target.path, mode, TranslateOpenFlags(info->flags), &file);
  });
  // The name has appeared since the kernel looked: only O_EXCL makes that a failure.
  if (result == -EEXIST && !(info->flags & O_EXCL)) return request.Finish(-ESTALE);
  if (result < 0 && file.handle != 0) operations_.Release(file.handle);  // Its program has gone.
  if (result < 0) return request.Finish(result);

  fuse_entry_param entry = RememberEntry(folder, name, file.attributes, /*is_new=*/true);
  // A program that has made a file chooses the size of its writes by this. Readers must not see it:
  // they would buffer as much after every seek.
  entry.attr.st_blksize = Channel::kMaxTransfer;
  inodes_.Opened(entry.ino, file);
  info->fh = file.handle;
  // This fails only when the volume has gone; the handle is then closed with all that are left.
  fuse_reply_create(request.handle(), &entry, info);
}

void Dispatcher::Open(Request& request, fuse_ino_t inode, fuse_file_info* info) {
  const bool only_reads = (info->flags & O_ACCMODE) == O_RDONLY;
  if (!only_reads && WillMeanAnother(inode, nullptr)) return request.Finish(-EBUSY);
  // Afterwards the name may have gone from this file. The kernel looks a file up again only once
  // for each open, so that it is told so only then.
  if (const int error = only_reads ? 0 : changes_.WaitForTurn(request, {inodes_.FolderOf(inode)}))
    return request.Finish(error);
  OpenedFile file;
  std::string name;
  const int result = WithTarget(inode, nullptr, [&](const Target& target) {
    if (target.path.empty()) return -ENOENT;
    name = target.path.substr(target.path.rfind('/') + 1);
    return operations_.Open(target.path, TranslateOpenFlags(info->flags), &file);
  });
  // A rename onto the name that hasn't met this handle would leave it nothing to read.
  inodes_.WaitWhileBeingTaken(inode);
  if (result < 0) return request.Finish(LookAgainIfMissing(result));

  const std::optional<InodeTable::KernelCopy> copy = inodes_.Opened(inode, file);
  if (!copy) {
    operations_.Release(file.handle);
    return request.Finish(-ESTALE);
  }
  if (!copy->attributes_valid) InvalidateAttributes(channel_, inode);
  if (only_reads)
    shown_names_.NoteOpened(fuse_req_ctx(request.handle())->pid, inodes_.FolderOf(inode), name);

  fuse_open_out reply = {.fh = file.handle};
  if (copy->pages_valid) reply.open_flags |= FOPEN_KEEP_CACHE;
  if (only_reads) reply.open_flags |= FOPEN_NOFLUSH;
  fuse_reply_buf(request.handle(), reinterpret_cast<const char*>(&reply), sizeof reply);
}

void Dispatcher::Read(Request& request, fuse_ino_t inode, size_t size, off_t offset,
                      fuse_file_info* info) {
  thread_local const auto buffer = std::make_unique_for_overwrite<char[]>(Channel::kMaxTransfer);
  if (size > Channel::kMaxTransfer) return request.Finish(-EINVAL);
  inodes_.Used(inode, info->fh);
  const int length = operations_.Read(info->fh, buffer.get(), size, offset);
  if (length < 0) return request.Finish(length);

  // When a notice reaches the kernel during this read, it doesn't heed a short answer, and shows
  // zeros up to the end that it knows. So the readahead fails: no program sees that, as the kernel
  // asks again page by page (while it keeps files in single pages).
  const size_t page = getpagesize(), missing = size - length;
  const bool is_readahead = size > page && !(info->flags & O_DIRECT);
  if (is_readahead && missing > 0 &&
      (missing >= page || inodes_.ToldSize(inode) > offset + length)) {
    return request.Finish(-EIO);
  }
  fuse_reply_buf(request.handle(), buffer.get(), length);
}

void Dispatcher::Write(Request& request, fuse_ino_t inode, const char* data, size_t size,
                       off_t offset, fuse_file_info* info) {
  const bool appends = !info->writepage && info->flags & O_APPEND;
  const int length = operations_.Write(info->fh, data, size, offset, appends);
  if (length < 0) return request.Finish(length);
  inodes_.Wrote(inode, offset + length);
  fuse_reply_write(request.handle(), length);
}

void Dispatcher::Flush(Request& request, fuse_ino_t inode, fuse_file_info* info) {
  notices_.Send(inodes_.Written(inode));
  request.Finish(operations_.Flush(info->fh));
}

void Dispatcher::Sync(Request& request, fuse_ino_t inode, int, fuse_file_info* info) {
  notices_.Send(inodes_.Written(inode));
  request.Finish(operations_.Sync(info->fh));
}

void Dispatcher::Release(Request& request, fuse_ino_t inode, fuse_file_info* info) {
  inodes_.Closed(inode, info->fh);
  request.Finish(operations_.Release(info->fh));
}

void Dispatcher::OpenDir(Request& request, fuse_ino_t inode, fuse_file_info* info) {
  const int result = WithTarget(
      inode, nullptr, [&](const Target& folder) { return operations_.OpenDir(folder.path); });
  if (result < 0) return request.Finish(result);
  info->fh = ++last_open_folder_;
  fuse_reply_open(request.handle(), info);
}

// The kernel reads an open folder on one thread at a time, and not while it releases it.
std::vector<std::string>& Dispatcher::NamesOf(uint64_t open_folder) {
  std::lock_guard lock(folders_mutex_);
  return open_folders_[open_folder];
}

void Dispatcher::ReadDir(Request& request, fuse_ino_t inode, size_t size, off_t offset,
                         fuse_file_info* info) {
  std::vector<std::string>& names = NamesOf(info->fh);
  std::vector<DirEntry> entries;  // Only this request has a use for their attributes.
  const bool fresh = offset == 0 || names.empty();
  if (fresh) {
    const int result = WithTarget(inode, nullptr, [&](const Target& folder) {
      entries.clear();
      return operations_.ReadDir(folder.path, &entries);
    });
    names.clear();
    if (result < 0) return request.Finish(result);
    const pid_t thread = fuse_req_ctx(request.handle())->pid;
    moved_folders_.KeepToFirstRead(thread, inodes_.Locate(inode).path, entries);
    shown_names_.NoteRead(thread, inode);
    names.reserve(entries.size());
    for (const DirEntry& entry : entries) names.push_back(entry.name);
  }

  DirectoryReply reply(size);
  for (size_t index = offset; index < names.size(); ++index) {
    DirEntry entry = fresh ? std::move(entries[index]) : DirEntry{names[index], {}};
    if (!DirectoryReply::IsAcceptable(entry.name)) continue;
    if (!reply.HasRoomFor(entry.name)) break;
    if (entry.name == "." || entry.name == "..") {
      entry.attributes.st_ino = inode;
      entry.attributes.st_mode |= S_IFDIR;
      reply.Add(entry.name, inode, entry.attributes, index + 1);
      continue;
    }
    // The kernel believes these attributes, and the file may have changed since an earlier request.
    if (!fresh) {
      const int result = WithTarget(inode, entry.name.c_str(), [&](const Target& file) {
        return operations_.GetAttr(file, &entry.attributes);
      });
      if (result == -ENOENT) continue;
      if (result < 0 && reply.bytes().empty()) return request.Finish(result);
      if (result < 0) break;
    }
    const InodeId child = inodes_.Remember(inode, entry.name, entry.attributes);
    Number(child, &entry.attributes);
    reply.Add(entry.name, child, entry.attributes, index + 1);
  }
  fuse_reply_buf(request.handle(), reply.bytes().data(), reply.bytes().size());
}

void Dispatcher::ReleaseDir(Request& request, fuse_ino_t inode, fuse_file_info* info) {
  {
    std::lock_guard lock(folders_mutex_);
    open_folders_.erase(info->fh);
  }
  request.Finish(operations_.ReleaseDir(inodes_.Locate(inode).path));
}

}  // namespace platform::tsfuse
