#include "mounthelper/mount_point_fs.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <condition_variable>
#include <mutex>
#include <set>

#include "common/path.h"
#include "common/scope_exit.h"
#include "mounthelper/helper_log.h"
#include "platform/file_status.h"
#include "platform/mounts.h"
#include "platform/unicode.h"
#include "platform/unique_fd.h"

namespace MountPointFS {
namespace {

using platform::UniqueFd;

constexpr uid_t kRootUid = 0;
constexpr mode_t kFolderMode = 0755;
// The system gives this mode to the mount points that it makes for its own volumes.
constexpr mode_t kSystemMountPointMode = 0111;

enum class ExistingEntry { kNone, kOwnedByCaller, kReclaimable, kOccupiedByOther };

std::mutex g_busy_mutex;
std::condition_variable g_busy_changed;
std::set<std::string> g_busy_names;

UniqueFd OpenFolder(int parent, const std::string& name) {
  UniqueFd folder(openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder) {
    const int error = errno;
    HELPER_LOG(LOG_ERR, "open %s errno=%d", name.c_str(), error);
    errno = error;
  }
  return folder;
}

ExistingEntry Classify(int base, const struct stat& parent, const std::string& leaf, uid_t caller) {
  struct stat entry;
  if (fstatat(base, leaf.c_str(), &entry, AT_SYMLINK_NOFOLLOW) != 0) return ExistingEntry::kNone;
  if (!S_ISDIR(entry.st_mode)) return ExistingEntry::kOccupiedByOther;
  if (entry.st_uid == caller) return ExistingEntry::kOwnedByCaller;
  const bool is_leftover = entry.st_dev == parent.st_dev && entry.st_uid == kRootUid &&
                           (entry.st_mode & ALLPERMS) != kSystemMountPointMode;
  return is_leftover ? ExistingEntry::kReclaimable : ExistingEntry::kOccupiedByOther;
}

// Where others can write, they could swap the entry between our look and our removal.
bool IsRootOnly(int base, const struct stat& parent) {
  return parent.st_uid == kRootUid && (parent.st_mode & (S_IWGRP | S_IWOTH)) == 0 &&
         !platform::HasExtendedAcl(base);
}

bool Reclaim(int base, const struct stat& parent, const std::string& under, const std::string& leaf,
             uid_t caller) {
  if (!IsRootOnly(base, parent)) {
    HELPER_LOG(LOG_ERR, "not reclaiming %s: %s is not root-only (owner, mode or ACL)", leaf.c_str(),
               under.c_str());
    return false;
  }
  if (unlinkat(base, leaf.c_str(), AT_REMOVEDIR) != 0) {
    HELPER_LOG(LOG_INFO, "not reclaiming %s: rmdir errno=%d", leaf.c_str(), errno);
    return false;
  }
  HELPER_LOG(LOG_INFO, "reclaimed root-owned empty %s for uid %u", leaf.c_str(), caller);
  return true;
}

int MakeAndHandOver(int base, const struct stat& parent, const std::string& leaf, Owner owner) {
  if (mkdirat(base, leaf.c_str(), kFolderMode) != 0) {
    const int error = errno;
    HELPER_LOG(LOG_ERR, "mkdir %s errno=%d", leaf.c_str(), error);
    return error;
  }
  const auto undo = [&](int error) {
    unlinkat(base, leaf.c_str(), AT_REMOVEDIR);
    return error;
  };
  const UniqueFd folder = OpenFolder(base, leaf);
  if (!folder) return undo(errno);
  struct stat made;
  if (fstat(folder.get(), &made) != 0 || made.st_dev != parent.st_dev || made.st_uid != geteuid()) {
    HELPER_LOG(LOG_ERR, "%s is not the directory just created", leaf.c_str());
    return EEXIST;
  }
  if (fchown(folder.get(), owner.uid, owner.gid) != 0) return undo(errno);
  HELPER_LOG(LOG_INFO, "created %s for uid %u", leaf.c_str(), owner.uid);
  return 0;
}

}  // namespace

int Create(const std::string& leaf, const std::string& under, Owner owner) {
  if (!IsPlainName(leaf)) return EINVAL;
  const UniqueFd base = OpenFolder(AT_FDCWD, under);
  struct stat parent;
  if (!base || fstat(base.get(), &parent) != 0) return errno;
  switch (Classify(base.get(), parent, leaf, owner.uid)) {
    case ExistingEntry::kOwnedByCaller:
      return 0;
    case ExistingEntry::kOccupiedByOther:
      return EEXIST;
    case ExistingEntry::kReclaimable:
      if (!Reclaim(base.get(), parent, under, leaf, owner.uid)) return EEXIST;
      break;
    case ExistingEntry::kNone:
      break;
  }
  return MakeAndHandOver(base.get(), parent, leaf, owner);
}

int RemoveDirectory(const std::string& path, uid_t uid) {
  // First: not even root may look at a user's FUSE volume, which would pass for "nothing there".
  if (platform::IsMounted(path)) return EBUSY;
  struct stat entry;
  if (lstat(path.c_str(), &entry) != 0) return 0;
  if (!S_ISDIR(entry.st_mode) || entry.st_uid != uid) return EPERM;
  if (rmdir(path.c_str()) != 0) return errno;
  HELPER_LOG(LOG_INFO, "removed %s", path.c_str());
  return 0;
}

int Exclusively(const std::string& name, int busy_code, std::chrono::milliseconds wait,
                const std::function<int()>& work) {
  const std::string key = platform::FoldName(name);
  std::unique_lock lock(g_busy_mutex);
  const bool taken =
      g_busy_changed.wait_for(lock, wait, [&] { return g_busy_names.insert(key).second; });
  lock.unlock();
  if (!taken) {
    HELPER_LOG(LOG_ERR, "busy %s: another request for the same name is in progress", name.c_str());
    return busy_code;
  }
  const ScopeExit release([&] {
    const std::lock_guard relock(g_busy_mutex);
    g_busy_names.erase(key);
    g_busy_changed.notify_all();
  });
  return work();
}

}  // namespace MountPointFS
