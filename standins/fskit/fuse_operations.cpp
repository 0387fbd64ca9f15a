#include "standins/fskit/fuse_operations.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/disk.h"
#include "platform/volume_attr.h"

// As libfuse wants it, a failure is a negative errno.

namespace tsfsext {
namespace {

using OwnLock = FolderDrive::OwnLock;
using Path = const char*;

Volume& TheVolume() { return *static_cast<Volume*>(fuse_get_context()->private_data); }
FolderDrive& Drive() { return TheVolume().drive; }

int Result(long long returned) { return returned < 0 ? -errno : static_cast<int>(returned); }
int Descriptor(const fuse_file_info* file) { return static_cast<int>(file->fh); }

// Runs the system call on the file that `path` stands for.
template <class Call>
int OnDisk(Path path, const Call& call) {
  const std::string on_disk = Drive().OnDisk(path);
  return Result(call(on_disk.c_str()));
}

template <class Call>
int Change(Path path, const Call& call, OwnLock own_lock = OwnLock::kAllows) {
  const int refusal = Drive().CheckChange(path, own_lock);
  return refusal != 0 ? -refusal : OnDisk(path, call);
}

// A file's lock is about its content and its name only.
template <class Call>
int ChangeAttributes(Path path, const Call& call) {
  return Drive().read_only() ? -EROFS : OnDisk(path, call);
}

// ---- Names ----

int GetAttr(Path path, struct stat* status) {
  return OnDisk(path, [=](Path file) { return lstat(file, status); });
}

int GetAttrOpen(Path, struct stat* status, fuse_file_info* file) {
  return Result(fstat(Descriptor(file), status));
}

int ReadLink(Path path, char* target, size_t size) {
  const int length = OnDisk(path, [=](Path link) { return readlink(link, target, size - 1); });
  if (length < 0) return length;
  target[length] = '\0';
  return 0;
}

int ReadDir(Path path, void* listing, fuse_fill_dir_t add, off_t, fuse_file_info*) {
  if (!path) return -ENOENT;
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(Drive().OnDisk(path).c_str()), closedir);
  if (!folder) return -errno;
  for (const dirent* entry; errno = 0, (entry = readdir(folder.get())) != nullptr;) {
    if (add(listing, entry->d_name, nullptr, 0) != 0) return -ENOMEM;
  }
  return -errno;
}

int MakeFolder(Path path, mode_t mode) {
  return Change(path, [=](Path folder) { return mkdir(folder, mode); });
}

int MakeLink(Path target, Path path) {
  return Change(path, [=](Path link) { return symlink(target, link); });
}

int Unlink(Path path) {
  const int result = Change(path, unlink);
  if (result == 0) Drive().OnFileRemoved(path);
  return result;
}

int RemoveFolder(Path path) { return Change(path, rmdir); }

int Rename(Path from, Path to) {
  if (const int refusal = Drive().CheckChange(from, OwnLock::kRefuses)) return -refusal;
  const std::string source = Drive().OnDisk(from);
  return Change(to, [&](Path target) { return rename(source.c_str(), target); });
}

int SetMode(Path path, mode_t mode) {
  return ChangeAttributes(path, [=](Path file) { return chmod(file, mode); });
}

int SetOwner(Path path, uid_t user, gid_t group) {
  return ChangeAttributes(path, [=](Path file) { return lchown(file, user, group); });
}

int SetTimes(Path path, const timespec times[2]) {
  return ChangeAttributes(
      path, [=](Path file) { return utimensat(AT_FDCWD, file, times, AT_SYMLINK_NOFOLLOW); });
}

int Truncate(Path path, off_t size) {
  return Change(path, [=](Path file) { return truncate(file, size); });
}

int StatFs(Path, struct statvfs* volume) {
  return OnDisk("/", [=](Path folder) { return statvfs(folder, volume); });
}

// ---- Open files ----

int Create(Path path, mode_t mode, fuse_file_info* file) {
  // The kernel gives every write its offset, and our buffers are not aligned.
  const int flags = (file->flags & ~(O_APPEND | O_DIRECT)) | O_CLOEXEC;
  const auto open_it = [=](Path on_disk) { return open(on_disk, flags, mode); };
  const int fd =
      (flags & (O_WRONLY | O_RDWR | O_CREAT)) == 0
          ? OnDisk(path, open_it)
          : Change(path, open_it, flags & O_CREAT ? OwnLock::kRefuses : OwnLock::kAllows);
  if (fd < 0) return fd;
  file->fh = fd;
  return 0;
}

int Open(Path path, fuse_file_info* file) { return Create(path, 0, file); }

int Read(Path, char* buffer, size_t size, off_t offset, fuse_file_info* file) {
  return Result(platform::ReadAt(Descriptor(file), buffer, size, offset));
}

int Write(Path, const char* bytes, size_t size, off_t offset, fuse_file_info* file) {
  const int error = platform::WriteAt(Descriptor(file), bytes, size, offset);
  return error != 0 ? -error : static_cast<int>(size);
}

int TruncateOpen(Path, off_t size, fuse_file_info* file) {
  return Result(ftruncate(Descriptor(file), size));
}

int Sync(Path, int, fuse_file_info* file) { return -platform::FlushToDisk(Descriptor(file)); }
int SyncFolder(Path path, int, fuse_file_info*) {
  return path ? -platform::FlushFolder(Drive().OnDisk(path)) : -ENOENT;
}
int Release(Path, fuse_file_info* file) { return Result(close(Descriptor(file))); }

// ---- The control channel ----

bool IsSlot(std::string_view path, const char* name) {
  return path == "/" && tsfsctl::IsControlName(name);
}

int SetAttribute(Path path, const char* name, const char* value, size_t size, int) {
  return IsSlot(path, name) ? -TheVolume().slots.Set(name, {value, size}) : -ENOTSUP;
}

int GetAttribute(Path path, const char* name, char* buffer, size_t size) {
  if (!IsSlot(path, name)) return -platform::kNoSuchAttr;
  // Reading uses a slot up, so it is done only for a buffer that is sure to be large enough.
  if (size == 0) return platform::kAttrPartSize;
  if (size < platform::kAttrPartSize) return -ERANGE;
  std::string part;
  if (const int error = TheVolume().slots.Get(name, part)) return -error;
  return static_cast<int>(part.copy(buffer, size));
}

int RemoveAttribute(Path path, const char* name) {
  return IsSlot(path, name) ? -TheVolume().slots.Remove(name) : -platform::kNoSuchAttr;
}

}  // namespace

fuse_operations FolderOperations() {
  return {.getattr = GetAttr,
          .readlink = ReadLink,
          .mkdir = MakeFolder,
          .unlink = Unlink,
          .rmdir = RemoveFolder,
          .symlink = MakeLink,
          .rename = Rename,
          .chmod = SetMode,
          .chown = SetOwner,
          .truncate = Truncate,
          .open = Open,
          .read = Read,
          .write = Write,
          .statfs = StatFs,
          .release = Release,
          .fsync = Sync,
          .setxattr = SetAttribute,
          .getxattr = GetAttribute,
          .removexattr = RemoveAttribute,
          .readdir = ReadDir,
          .fsyncdir = SyncFolder,
          .create = Create,
          .ftruncate = TruncateOpen,
          .fgetattr = GetAttrOpen,
          .utimens = SetTimes,
          .flag_nullpath_ok = 1,  // An open file or folder that has been removed has no path.
          .flag_utime_omit_ok = 1};
}

}  // namespace tsfsext
