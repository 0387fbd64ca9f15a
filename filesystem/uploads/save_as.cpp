// The job that copies a file's unsent content to the local disk, at the user's wish.
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "common/crypto.h"
#include "common/path.h"
#include "filesystem/uploads/file_upload.h"
#include "platform/disk.h"

void FileUpload::QueueSaveJob(const std::string& target, bool replaces_upload) {
  const auto job = std::make_shared<_ASYNCJOB>(_ASYNCJOB::kSave);
  job->handle = OpenJobHandle();
  job->target = target;
  job->replaces_upload = replaces_upload;
  Append(job, "UploadCacheSave");
}

void FileUpload::RunSaveJob(const _ASYNCJOB& job) {
  const std::string path = BuildPath('/');
  const std::string origin = BuildOriginPath();
  const std::shared_ptr<IFSEvent> sink = GetFSEvent();
  if (sink) sink->BeginSave(path.c_str(), origin.c_str(), job.target.c_str());
  const _FS_FILE_V2 item = SnapshotData();
  AERROR result = item.id.empty() ? AERROR::SUCCESS : FillEmptySectors(job.handle);
  if (result == AERROR::SUCCESS) result = SaveOver(job, item);
  if (sink) sink->EndSave(result, path.c_str(), origin.c_str(), job.target.c_str(), nullptr);
  const bool is_given_up = !job.handle->IsOpened() || IsUnlinked() || IsDriveGoingAway();
  if (result != AERROR::SUCCESS && job.replaces_upload && !is_given_up) {
    RequeuePendingUpload();
  }
}

// What has the target's name stays whole until the copy is.
AERROR FileUpload::SaveOver(const _ASYNCJOB& job, const _FS_FILE_V2& item) {
  struct stat old;
  const bool replaces = stat(job.target.c_str(), &old) == 0;
  if (replaces && (!S_ISREG(old.st_mode) || access(job.target.c_str(), W_OK) != 0)) {
    return AERROR::FAILED;
  }
  std::error_code error;
  const std::string target = std::filesystem::weakly_canonical(job.target, error);
  if (error) return AERROR::FAILED;
  const std::string partial = JoinPath(ParentPath(target), ".tessara-save-" + NewUUID());
  AERROR result = SaveCacheToFile(job.handle, &item, partial);
  if (result == AERROR::SUCCESS &&
      (platform::FlushFile(partial) != 0 ||
       (replaces && chmod(partial.c_str(), old.st_mode & ACCESSPERMS) != 0 && errno != EPERM) ||
       rename(partial.c_str(), target.c_str()) != 0)) {
    result = AERROR::CACHE_WRITE_FAILED;
  }
  if (result != AERROR::SUCCESS) ::unlink(partial.c_str());
  return result;
}
