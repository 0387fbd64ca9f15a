#include "filesystem/dormant/spool/folder.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "common/files.h"
#include "common/log.h"
#include "filesystem/keep/keep_store.h"
#include "platform/disk.h"
#include "platform/unique_fd.h"

namespace tsspool {
namespace {

constexpr long long kCopyPiece = 1 << 20;

// 0 or an errno.
int CopyFront(const std::string& source, const std::string& target, long long size) {
  const platform::UniqueFd from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
  if (!from) return errno;
  const platform::UniqueFd to(
      open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kFileMode));
  if (!to) return errno;
  std::vector<char> piece(std::min(kCopyPiece, size));
  for (long long offset = 0; offset < size; offset += kCopyPiece) {
    const long long length = std::min(kCopyPiece, size - offset);
    const long long count = platform::ReadAt(from.get(), piece.data(), length, offset);
    if (count != length) return count < 0 ? errno : EIO;
    if (const int error = platform::WriteAt(to.get(), piece.data(), length, offset)) return error;
  }
  return 0;
}

// Null, or the step that failed.
const char* WriteRecordFile(const std::string& path, const std::string& text) {
  const platform::UniqueFd file(
      open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, kFileMode));
  if (!file) return "spool sidecar rewrite open failed";
  errno = platform::WriteAt(file.get(), text.data(), text.size(), 0);
  if (errno != 0) return "spool sidecar rewrite incomplete";
  return fchmod(file.get(), kFileMode) == 0 ? nullptr : "spool sidecar rewrite chmod 0600 failed";
}

}  // namespace

bool LogFailure(const char* text, const std::string& path) {
  const int error = errno;
  TS_LOG(ERROR, kLogCache, "%s: %s (errno %d)", text, path.c_str(), error);
  return false;
}

bool EnsureSpoolDir(const std::string& dir) {
  return dir.find_first_not_of('/') != std::string::npos &&
         EnsureSubfolder(dir, "spool mkdir failed");
}

bool EnsureSubfolder(const std::string& path, const char* failure) {
  if (!CreateDirectoryRecursively(path, kFolderMode)) return LogFailure(failure, path);
  chmod(path.c_str(), kFolderMode);  // Where the folder is not ours, the files' own mode must do.
  return true;
}

std::vector<std::string> ListFiles(const std::string& dir, std::string_view suffix) {
  std::vector<std::string> names;
  std::error_code error, vanished;
  for (std::filesystem::directory_iterator entry(dir, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (name.size() > suffix.size() && name.ends_with(suffix) && entry->is_regular_file(vanished)) {
      names.push_back(name.substr(0, name.size() - suffix.size()));
    }
  }
  return names;
}

long long StatSize(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_size : -1;
}

bool ReplaceSidecar(const std::string& path, const std::string& text, bool sync) {
  const std::string temporary = path + ".part";
  if (const char* failure = WriteRecordFile(temporary, text)) {
    LogFailure(failure, temporary);
  } else if (!sync || FsyncPath(temporary)) {
    if (rename(temporary.c_str(), path.c_str()) == 0) return true;
    LogFailure("spool sidecar rewrite rename failed", temporary);
  }
  RemoveQuietly(temporary);
  return false;
}

bool FsyncPath(const std::string& path) {
  const platform::UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return LogFailure("spool fsync open failed", path);
  return platform::FlushToDisk(file.get()) == 0 || LogFailure("spool fsync failed", path);
}

bool RemoveQuietly(const std::string& path, const char* failure) {
  return unlink(path.c_str()) == 0 || errno == ENOENT || LogFailure(failure, path);
}

bool CloneFitted(const std::string& source, const std::string& target, long long size) {
  if (const long long found = StatSize(source); found >= 0 && found < size) {
    TS_LOG(WARNING, kLogCache,
           "SPOOL-AHEAD-NO-CLONE %s has %lld bytes, the file %lld -- not the whole file, the "
           "record keeps no payload",
           source.c_str(), found, size);
    return false;
  }
  if (tskeep::CloneCompleteFile(source, target, size)) return true;
  const int error = CopyFront(source, target, size);
  if (error == 0) return true;
  TS_LOG(WARNING, kLogCache,
         "SPOOL-AHEAD-NO-CLONE %s -> %s (errno %d%s) -- the record keeps no payload",
         source.c_str(), target.c_str(), error, error == ENOSPC ? ", no space" : "");
  RemoveQuietly(target);
  return false;
}

}  // namespace tsspool
