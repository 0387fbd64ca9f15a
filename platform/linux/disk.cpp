#include "platform/disk.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "platform/unique_fd.h"

namespace platform {
namespace {

constexpr long long kNotPretending = -1;
std::atomic<long long> g_pretended_free = kNotPretending;

// False when the pretended disk has no room for that change.
bool ChangePretendedFree(long long by) {
  long long free = g_pretended_free.load(std::memory_order_relaxed);
  while (free != kNotPretending) {
    if (free + by < 0) return false;
    if (g_pretended_free.compare_exchange_weak(free, free + by)) break;
  }
  return true;
}

}  // namespace

int WriteAt(int fd, const void* data, size_t length, long long offset) {
  if (!ChangePretendedFree(-static_cast<long long>(length))) return ENOSPC;
  // The kernel allocates memory in pieces as large as the write. A virtual machine has handed its
  // large free pieces back to the host, and pays for each: a write of 1 MiB takes five times
  // longer.
  constexpr size_t kLargestWrite = 128 << 10;
  for (size_t done = 0; done < length;) {
    const ssize_t count = pwrite(fd, static_cast<const char*>(data) + done,
                                 std::min(length - done, kLargestWrite), offset + done);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return count < 0 ? errno : EIO;
    done += count;
  }
  return 0;
}

long long ReadAt(int fd, void* buffer, size_t length, long long offset) {
  size_t done = 0;
  while (done < length) {
    const ssize_t count =
        pread(fd, static_cast<char*>(buffer) + done, length - done, offset + done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return -1;
    if (count == 0) break;
    done += count;
  }
  return done;
}

int PunchHole(int fd, long long offset, long long length) {
  if (fallocate(fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, length) != 0) return errno;
  ChangePretendedFree(length);
  return 0;
}

int FlushToDisk(int fd) { return fsync(fd) == 0 ? 0 : errno; }

void BeginFlush(int fd, long long offset, long long length) {
  sync_file_range(fd, offset, length, SYNC_FILE_RANGE_WRITE);
}

int FlushFile(const std::string& path) {
  const UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  return file ? FlushToDisk(file.get()) : errno;
}

int FlushFolder(const std::string& path) {
  const UniqueFd folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return folder ? FlushToDisk(folder.get()) : errno;
}

int CloneFile(const std::string& source, const std::string& target) {
  const UniqueFd from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
  if (!from) return errno;
  const UniqueFd to(open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!to) return errno;
  if (ioctl(to.get(), FICLONE, from.get()) == 0) return 0;
  const int error = errno;
  unlink(target.c_str());
  return error;
}

int RenameWithoutReplacing(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL) return errno;
  // The disk doesn't know the flag, as network disks don't. Looking first is all that is left.
  struct stat taken;
  if (lstat(to.c_str(), &taken) == 0) return EEXIST;
  return errno == ENOENT && rename(from.c_str(), to.c_str()) == 0 ? 0 : errno;
}

bool HasHardLinks(const std::string& folder) {
  std::string first = folder + "/.link-XXXXXX";
  if (!UniqueFd(mkostemp(first.data(), O_CLOEXEC))) return true;  // It may be full.
  const std::string second = first + ".2";
  const int error = link(first.c_str(), second.c_str()) == 0 ? 0 : errno;
  unlink(second.c_str());
  unlink(first.c_str());
  return error != EPERM && error != ENOTSUP && error != ENOSYS;
}

bool IsOpenSomewhere(const std::string& path) {
  const UniqueFd file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  // A write lease is refused while anybody else has the file open. Who opens it in the moment that
  // we hold one sends us a signal, which must be a harmless one.
  return file.get() >= 0 && fcntl(file.get(), F_SETSIG, SIGURG) == 0 &&
         fcntl(file.get(), F_SETLEASE, F_WRLCK) != 0 && errno == EAGAIN;
}

std::optional<DiskSpace> GetDiskSpace(const std::string& path) {
  struct statvfs disk;
  if (statvfs(path.c_str(), &disk) != 0) return std::nullopt;
  DiskSpace space{.total = disk.f_blocks * disk.f_frsize,
                  .available = disk.f_bavail * disk.f_frsize};
  if (const long long free = g_pretended_free; free != kNotPretending) space.available = free;
  return space;
}

void SetFreeSpaceForTest(std::optional<long long> bytes) {
  g_pretended_free = bytes.value_or(kNotPretending);
}

}  // namespace platform
