// The node's place for the buffer of an upload that runs while the file is written.
#include <utility>

#include "filesystem/dormant/realtime/realtime_buffer.h"
#include "filesystem/uploads/file_upload.h"

bool FileUpload::AttachEvCache(std::shared_ptr<IRealtimeBuffer> buffer,
                               std::shared_ptr<_FS_HANDLE_EXT> handle) {
  const bool tee = GetConfig().realtime_tee_cache != 0;
  std::lock_guard lock(job_lock_);
  if (!buffer || !handle || sync_upload_ || !jobs_.empty()) return false;
  realtime_buffer_ = std::move(buffer);
  realtime_tee_intact_ = tee;
  sync_upload_ = std::move(handle);
  upload_has_place_ = true;  // Or an unlink would wait for one.
  SetUploadState(UPLOAD_STATE::UPLOADING);
  return true;
}

std::shared_ptr<IRealtimeBuffer> FileUpload::GetEvCache() {
  std::lock_guard lock(job_lock_);
  return realtime_buffer_;
}

void FileUpload::ClearEvCache() {
  std::lock_guard lock(job_lock_);
  if (realtime_buffer_) DetachEvCacheLocked();
}

bool FileUpload::SetBufferedIfRealtimeLive(const std::shared_ptr<IRealtimeBuffer>& buffer) {
  std::lock_guard lock(job_lock_);
  if (!buffer || buffer != realtime_buffer_ || GetUploadState() != UPLOAD_STATE::UPLOADING) {
    return false;
  }
  SetUploadState(UPLOAD_STATE::BUFFERED);
  return true;
}

bool FileUpload::DemoteRealtimeUpload() {
  std::lock_guard lock(job_lock_);
  if (!realtime_buffer_ || !realtime_tee_intact_) return false;
  SetUploadState(UPLOAD_STATE::WAITING);
  DetachEvCacheLocked();
  return true;
}

void FileUpload::DetachEvCacheLocked() {
  realtime_buffer_.reset();
  sync_upload_.reset();
  upload_has_place_ = false;
  jobs_changed_.notify_all();
}
