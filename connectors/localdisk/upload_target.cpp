#include "connectors/localdisk/upload_target.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cstdio>
#include <filesystem>

#include "common/crypto.h"
#include "common/path.h"
#include "connectors/localdisk/items.h"
#include "platform/disk.h"
#include "platform/file_status.h"
#include "platform/own_folder.h"

namespace LOCALDISK {
namespace {

constexpr std::string_view kDraftPrefix = ".tessara-upload-";
constexpr size_t kUuidLength = 36;

}  // namespace

UploadTarget::~UploadTarget() { DropDraft(); }

int UploadTarget::Open(const std::string& path, bool must_be_new) {
  must_be_new_ = must_be_new;
  path_ = path;
  if (const int error = must_be_new ? 0 : FollowLinks()) return error;
  // Opening the old file shows that we may write it: a rename would replace a read-only one too.
  platform::UniqueFd old(open(path_.c_str(), O_WRONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  if (!old && errno == ENOENT) return OpenDraft(0666);
  if (must_be_new && (old || errno == ELOOP)) return EEXIST;
  if (!old) return errno;
  struct stat status;
  if (fstat(old.get(), &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return EACCES;

  if (status.st_nlink == 1) {
    int error = OpenDraft(0600);
    if (!error) error = platform::CopyFileMetadata(old.get(), file_.get());
    // A full disk is no reason to put the old content at risk.
    if (error != EACCES && error != EPERM) return error;
    DropDraft();
  }
  file_ = std::move(old);
  return 0;
}

int UploadTarget::FollowLinks() {
  constexpr int kMostLinks = 40;
  std::error_code not_a_link;
  for (int links = 0; links < kMostLinks; ++links) {
    const std::filesystem::path link = path_, target = read_symlink(link, not_a_link);
    if (not_a_link) break;
    if (IsAnothers(link)) return EACCES;
    const std::filesystem::path from = target.is_absolute() ? "/" : link.parent_path();
    folder_ = platform::OpenBelow(from, target.parent_path());
    if (!folder_) return errno;
    path_ = JoinPath(platform::PathOf(folder_), target.filename().native());
  }
  return 0;  // A loop is left to open().
}

int UploadTarget::OpenDraft(mode_t mode) {
  const std::string draft =
      std::filesystem::path(path_).replace_filename(std::string(kDraftPrefix) + NewUUID());
  file_.reset(open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (!file_) return errno;
  draft_ = draft;
  flock(file_.get(), LOCK_EX);  // Tells it from an abandoned one, where the disk has locks.
  return 0;
}

void UploadTarget::DropDraft() {
  if (!draft_.empty()) unlink(draft_.c_str());
  draft_.clear();
}

int UploadTarget::Commit(long long size) {
  if (draft_.empty() && ftruncate(file_.get(), size) != 0) return errno;
  if (const int error = platform::FlushToDisk(file_.get())) return error;
  if (!draft_.empty() && must_be_new_) {
    if (const int error = platform::RenameWithoutReplacing(draft_, path_)) return error;
  } else if (!draft_.empty() && rename(draft_.c_str(), path_.c_str()) != 0) {
    return errno;
  }
  draft_.clear();
  return 0;
}

bool UploadTarget::IsDraftName(std::string_view name) {
  return name.starts_with(kDraftPrefix) && name.size() == kDraftPrefix.size() + kUuidLength;
}

bool UploadTarget::RemoveAbandonedDrafts(const std::string& folder) {
  bool removed = false;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (!IsDraftName(entry->path().filename().native())) continue;
    const platform::UniqueFd draft(open(entry->path().c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (draft && flock(draft.get(), LOCK_EX | LOCK_NB) == 0) {
      removed |= unlink(entry->path().c_str()) == 0;
    }
  }
  return removed;
}

}  // namespace LOCALDISK
