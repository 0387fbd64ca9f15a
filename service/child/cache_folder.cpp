#include "service/child/cache_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>
#include <set>
#include <thread>

#include "common/deadline.h"
#include "common/files.h"
#include "common/log.h"
#include "common/path.h"
#include "common/text.h"
#include "platform/disk.h"
#include "platform/own_folder.h"

namespace {

namespace fs = std::filesystem;
using platform::IsOwnFile;
using platform::OpenOwnFolder;
using platform::PathOf;
using platform::UniqueFd;

constexpr char kMarkerFile[] = ".tessara-cache";
constexpr char kUnsentFolder[] = "unsent";
constexpr char kAlternativeEnding[] = ".tscache";
constexpr char kLockEnding[] = ".tscache-lock";
constexpr mode_t kPrivateFile = 0600, kPrivateFolder = 0700;
constexpr int kMostFoldersOfOneDrive = 100;
constexpr std::chrono::milliseconds kPauseBetweenLockAttempts{50};

// The lock of one folder: a file beside it, which names the holder's parent process.
class FolderLock {
 public:
  explicit FolderLock(const std::string& folder)
      : path_(JoinPath(ParentPath(folder), "." + get_file_name(folder) + kLockEnding)),
        file_(open(path_.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, kPrivateFile)) {}

  bool IsUsable() const { return file_ && IsOwnFile(path_); }

  bool Take() { return flock(file_.get(), LOCK_EX) == 0; }

  bool TryToTake() {
    if (flock(file_.get(), LOCK_EX | LOCK_NB) != 0) return false;
    const std::string parent = std::to_string(getppid());
    if (ftruncate(file_.get(), 0) != 0 ||
        platform::WriteAt(file_.get(), parent.data(), parent.size(), 0) != 0) {
      TS_LOG(WARNING, kLogService, "Failed to write %s", path_.c_str());
    }
    return true;
  }

  // A holder of our own parent is a drive that may live on for ever; any other is about to end.
  bool TakeFromPredecessor(Deadline deadline, const std::function<bool()>& give_up) {
    while (!TryToTake()) {
      if (errno != EWOULDBLOCK) return false;
      const bool is_sibling = ParseInteger(ReadWholeFile(path_).value_or("")) == getppid();
      if (is_sibling || deadline.HasPassed() || give_up()) return false;
      std::this_thread::sleep_for(kPauseBetweenLockAttempts);
    }
    return true;
  }

  UniqueFd Keep() { return std::move(file_); }

 private:
  const std::string path_;
  UniqueFd file_;
};

bool IsThere(const std::string& path) {
  std::error_code error;
  return fs::exists(fs::symlink_status(path, error));
}

// Empty for a folder that this user hasn't made, and for one out of which a link would lead.
UniqueFd OpenOurs(const std::string& path, bool needs_marker) {
  UniqueFd folder = OpenOwnFolder(path);
  if (!folder) return {};
  const std::string marker = JoinPath(PathOf(folder), kMarkerFile);
  const std::string unsent = JoinPath(PathOf(folder), kUnsentFolder);
  const bool is_ours = (IsOwnFile(marker) || (!needs_marker && !IsThere(marker))) &&
                       (OpenOwnFolder(unsent) || !IsThere(unsent));
  if (!is_ours) return {};
  // Somebody may have opened it to all, with everything around it. A disk that keeps no owners
  // keeps no rights either.
  if (fchmod(folder.get(), kPrivateFolder) != 0 && errno != EPERM) return {};
  return folder;
}

bool IsFreeOrOurs(const CacheFolder::Request& request, const std::string& folder) {
  return !IsThere(folder) || OpenOurs(folder, !request.is_default_root);
}

// The names by which the drive's folders go, in the order in which they are tried.
std::vector<std::string> CandidateFolders(const CacheFolder::Request& request) {
  const std::string first = JoinPath(request.root, request.drive_name);
  std::vector<std::string> folders{first, first + kAlternativeEnding};
  for (int number = 2; number <= kMostFoldersOfOneDrive; ++number) {
    folders.push_back(first + "." + std::to_string(number));
  }
  return folders;
}

// As the cache names them.
bool IsCacheFile(const fs::directory_entry& entry) {
  const std::string number = entry.path().stem();
  return entry.path().extension() == ".cache" && !number.empty() &&
         number.find_first_not_of("0123456789") == number.npos;
}

// Links inside are removed, not followed. In a place that the user has chosen, the folder looks
// like one of his own, and he may have put files there.
bool RescueAndEmpty(const CacheFolder::Request& request, const UniqueFd& folder, bool is_hidden,
                    const std::string& drive_name) {
  request.rescue(PathOf(folder), drive_name);
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator(PathOf(folder), error)) {
    const fs::path name = entry.path().filename();
    if (name == kUnsentFolder || name == kMarkerFile) continue;
    if (is_hidden || IsCacheFile(entry)) fs::remove_all(entry.path(), error);
    if (error) break;
  }
  return !error;
}

bool HoldsUnsentFiles(const UniqueFd& folder) {
  std::error_code error;
  return !fs::is_empty(JoinPath(PathOf(folder), kUnsentFolder), error) && !error;
}

// The marker names the drive. Empty on failure.
UniqueFd OpenMarked(const std::string& path, const std::string& drive_name) {
  if (!CreateDirectoryRecursively(path, kPrivateFolder)) return {};
  UniqueFd folder = OpenOurs(path, /*needs_marker=*/false);
  if (!folder) return {};
  const UniqueFd marker(openat(folder.get(), kMarkerFile,
                               O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC,
                               kPrivateFile));
  if (!marker) return {};
  if (platform::WriteAt(marker.get(), drive_name.data(), drive_name.size(), 0) != 0) {
    TS_LOG(WARNING, kLogService, "Failed to write %s/%s", path.c_str(), kMarkerFile);
  }
  return folder;
}

// An earlier version didn't mark the folders in the default root.
std::string DriveNameOf(const UniqueFd& folder, const std::string& path,
                        const std::string& if_unmarked) {
  const std::optional<std::string> name = ReadWholeFile(JoinPath(PathOf(folder), kMarkerFile));
  if (!name) return if_unmarked;
  return IsPlainName(*name) ? *name : get_file_name(path);
}

}  // namespace

std::optional<CacheFolder> CacheFolder::Claim(const Request& request) {
  if (!IsPlainName(request.drive_name) || !CreateDirectoryRecursively(request.root)) return {};
  const std::vector<std::string> candidates = CandidateFolders(request);
  const bool needs_alternative = !IsFreeOrOurs(request, candidates.front());

  CacheFolder claimed;
  std::string path;
  const Deadline deadline(request.wait_for_predecessor);
  for (const std::string& folder : candidates) {
    if (folder == candidates[1] && !needs_alternative) continue;
    if (!IsFreeOrOurs(request, folder)) continue;
    if (request.give_up()) return {};
    FolderLock lock(folder);
    // In a root that users share, another's lock outlives his folder.
    if (!lock.IsUsable() || !lock.TakeFromPredecessor(deadline, request.give_up)) continue;
    if (!platform::HasHardLinks(request.root)) {  // By these unsent files outlive a crash.
      TS_LOG(ERROR, kLogService, "The disk of %s has no hard links: it can't hold the cache",
             request.root.c_str());
      return {};
    }
    path = folder;
    claimed.held_.push_back(lock.Keep());
    break;
  }
  if (path.empty()) {
    TS_LOG(ERROR, kLogService,
           "Neither %s nor any alternative to it can be the cache: each is another user's, a link, "
           "in use, or can't be made",
           candidates.front().c_str());
    return {};
  }
  UniqueFd own = OpenMarked(path, request.drive_name);
  if (!own) return {};

  for (const std::string& other : candidates) {
    UniqueFd folder = other == path ? UniqueFd() : OpenOurs(other, !request.is_default_root);
    if (folder) claimed.Rescue(request, other, std::move(folder));
  }
  claimed.RescueRoot(request, request.root);
  claimed.RescueEarlierRoots(request);
  if (!RescueAndEmpty(request, own, request.is_default_root, request.drive_name)) return {};
  TS_LOG(DEBUG, kLogService, "Cache path: %s", path.c_str());
  claimed.path_ = PathOf(own);
  claimed.held_.push_back(std::move(own));
  return claimed;
}

// True when nothing is left to save in the folder, and no child works there.
bool CacheFolder::Rescue(const Request& request, const std::string& path, UniqueFd folder) {
  FolderLock lock(path);
  if (!lock.TryToTake()) return false;
  const bool is_hidden = request.is_default_root && ParentPath(path) == request.root;
  RescueAndEmpty(request, folder, is_hidden, DriveNameOf(folder, path, request.drive_name));
  if (!HoldsUnsentFiles(folder)) return true;
  // Files for another disk are still being copied from there while the drive runs.
  held_.push_back(lock.Keep());
  held_.push_back(std::move(folder));
  return false;
}

// The same for all drives of a root.
bool CacheFolder::RescueRoot(const Request& request, const std::string& root) {
  std::error_code error;
  std::set<std::string> folders;
  for (const fs::directory_entry& entry : fs::directory_iterator(root, error)) {
    std::error_code gone;
    if (fs::is_directory(entry.symlink_status(gone))) folders.insert(entry.path());
  }
  bool found = false, done = !error;
  for (const std::string& path : folders) {
    UniqueFd folder = OpenOurs(path, /*needs_marker=*/true);
    found |= static_cast<bool>(folder);
    // A drive that is being mounted just now should find its lock free.
    if (!folder || (root == request.root && !HoldsUnsentFiles(folder))) continue;
    done &= Rescue(request, path, std::move(folder));
  }
  return found && done;  // A root without a folder of ours is on a disk that is away for now.
}

void CacheFolder::RescueEarlierRoots(const Request& request) {
  if (request.roots_file.empty()) return;
  FolderLock lock(request.roots_file);  // Children start side by side.
  if (!lock.Take()) return;
  const std::optional<std::string> read = ReadWholeFile(request.roots_file);
  if (!read && errno != ENOENT) {  // What a new one lacks is never looked for again.
    TS_LOG(WARNING, kLogService, "Failed to read %s", request.roots_file.c_str());
    return;
  }
  const std::string known = read.value_or("");
  std::string left = request.root + '\n';
  for (const std::string& root : tokenize(known, '\n')) {
    if (!root.empty() && root != request.root && !RescueRoot(request, root)) left += root + '\n';
  }
  if (left != known && !ReplaceFile(request.roots_file, left, kPrivateFile)) {
    TS_LOG(WARNING, kLogService, "Failed to write %s", request.roots_file.c_str());
  }
}
