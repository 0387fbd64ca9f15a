// A volume that this process serves to the kernel through FUSE (the library `tsfuse`).
//
// The kernel keeps names and attributes for a second, and a file's pages until it is told that
// they are stale; Volume::Invalidate is how it is told.
#pragma once

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "platform/unique_fd.h"

namespace platform::tsfuse {

// An open file, numbered by the Operations; never 0.
using Handle = unsigned long long;

// The file that an operation is about. `handle` is 0 unless it is open; an open file that was
// unlinked has no `path`.
struct Target {
  std::string path;
  Handle handle = 0;
};

struct OpenedFile {
  Handle handle = 0;
  struct stat attributes = {};
  // False while it is still being found out whether the file has changed. The kernel then keeps
  // nothing of it, so that the first read or GetAttr comes to the Operations.
  bool confirmed = true;
};

struct DirEntry {
  std::string name;
  struct stat attributes;
};

// What the volume does. Each operation answers 0, a byte count or a negative errno, must not throw
// and runs on any number of threads at once. Paths begin with a slash and are in composed Unicode
// form; case means nothing in them. `flags` are OpenFlag bits. st_ino must tell a file from every
// other that ever had its name; programs see other numbers. st_rdev, which they don't see either,
// is another, never 0, for each version that somebody else has saved.
class Operations {
 public:
  virtual int GetAttr(const Target& file, struct stat* out) = 0;
  virtual int ChangeMode(const Target& file, mode_t mode) = 0;
  virtual int ChangeOwner(const Target& file, uid_t user, gid_t group) = 0;  // -1 leaves one.
  virtual int Truncate(const Target& file, long long size) = 0;
  virtual int SetTimes(const Target& file, time_t access, time_t modification) = 0;  // 0 leaves.

  virtual int MakeNode(const std::string& path, mode_t mode, dev_t device) = 0;
  virtual int MakeDir(const std::string& path, mode_t mode) = 0;
  virtual int Unlink(const std::string& path) = 0;
  virtual int RemoveDir(const std::string& path) = 0;
  virtual int Rename(const std::string& from, const std::string& to) = 0;
  // Instead of deleting, emptying or renaming onto what is at `path`: that has turned up only since
  // the program has looked. Answers what that is told.
  virtual int RefuseUnseen(const std::string& path, bool is_rename) = 0;

  virtual int Create(const std::string& path, mode_t mode, int flags, OpenedFile* out) = 0;
  virtual int Open(const std::string& path, int flags, OpenedFile* out) = 0;
  // A short answer is taken for the end of the file.
  virtual int Read(Handle file, char* buffer, size_t size, long long offset) = 0;
  // `appends`: the descriptor is in append mode now, and the data isn't from a memory map.
  virtual int Write(Handle file, const char* data, size_t size, long long offset, bool appends) = 0;
  // At each close of a descriptor that may write; the program waits for it.
  virtual int Flush(Handle file) = 0;
  // At an fsync, of any descriptor.
  virtual int Sync(Handle file) = 0;
  // After the last close, without the program waiting. It may never come at an unmount.
  virtual int Release(Handle file) = 0;

  virtual int OpenDir(const std::string& path) = 0;
  virtual int ReadDir(const std::string& path, std::vector<DirEntry>* out) = 0;
  virtual int ReleaseDir(const std::string& path) = 0;  // The path is empty when it has gone.
  virtual int StatFs(struct statvfs* out) = 0;

  // Whether what the operations ask for is silent, and a change that has waited since then has
  // waited long enough.
  virtual bool IsSilent(AwakeClock::time_point) { return false; }

 protected:
  ~Operations() = default;
};

struct MountOptions {
  std::string source_name;  // These two show in the mount table.
  std::string subtype;
  bool allow_other_users = false;  // As far as the files' modes let them.
  bool read_only = false;
};

enum class Stale {
  kAttributes,  // Size or times.
  kContent,     // Those and the bytes.
  kName,        // The name has gone, or means another file.
};

class Volume {
 public:
  // Makes the folder `path` when it is missing, and mounts. Null, with the reason in `error` and
  // nothing left behind, when that fails, `path` is a mount point already, or the folder is another
  // user's: he would get what is saved there while the volume is off.
  static std::unique_ptr<Volume> Mount(const std::string& path, const MountOptions& options,
                                       Operations& operations, std::string* error);
  // Unmounts, if it is still mounted, and removes the folder. Serve must have returned.
  virtual ~Volume() = default;

  // The folder below a volume in /Volumes, where a program may have saved a file while this one was
  // being mounted. Empty elsewhere, where the folder is the user's own.
  virtual UniqueFd TakeBareFolder() = 0;

  // Serves requests until the volume has gone and every operation has returned.
  virtual void Serve() = 0;

  // Has the kernel write out what programs changed through memory maps; waits 2 s at most.
  virtual void WriteBackMappedPages() = 0;
  // Takes the volume off at once; programs that wait for it get an error. 0 or an errno.
  [[nodiscard]] virtual int ForceOff() = 0;
  // By which the system knows the volume's connection; negative when that was not found out.
  virtual int DeviceNumber() const = 0;

  // Tells the kernel, soon, what it must not keep of `path` (any case, leading slash optional).
  // Never waits, so any lock may be held.
  virtual void Invalidate(const std::string& path, Stale what) = 0;
};

std::string LibraryVersion();

// The lower-cased name of the program whose request this thread serves.
const std::string& RequestingProcess();
// Its process, which others of that name are not; 0 when none can be seen.
pid_t RequestingPid();

// Whether that program is being ended, or the volume has gone; false on other threads. Once this
// was true, a failure of the request reaches the program as EINTR.
bool RequestInterrupted();

}  // namespace platform::tsfuse
