// What a mounted drive and its cache report to the mount service.
#pragma once

#include "common/aerror.h"
#include "common/ref_object.h"

enum class UPLOAD_TYPE : int { kSync = 1, kAsync = 2, kRealtime = 3 };

// What has kept an upload from being sent, where its result alone would mislead the user.
enum class UPLOAD_CAUSE : int {
  kResult = 0,         // The result says it.
  kDownload = 1,       // It is that of a download: the server's copy could not be read.
  kSavedByOthers = 2,  // Somebody else has saved the file since it was opened here.
  kLockedByOthers = 3,
  kAwaitsServer = 4,  // It is sent once the server answers again.
};

struct UploadEnd {
  UploadEnd(AERROR end_result, UPLOAD_CAUSE end_cause = UPLOAD_CAUSE::kResult)
      : result(end_result), cause(end_cause) {}

  AERROR result;
  UPLOAD_CAUSE cause;
};

// The operation that failed. "Late" is one that its program was told had succeeded.
enum class FS_EVENT : int {
  kReadDir = 1,
  kCreateFile = 2,
  kRead = 3,
  kCreateDirectory = 4,
  kDelete = 5,
  kMove = 6,
  kRename = 7,
  kLateDelete = 8,
  kLateMove = 9,
  kLateRename = 10,
};

// Called from several threads at once. Any text may be null. `path` is the file's local path,
// `origin_path` the same below the volume label, `id` its path inside the volume, and `message` the
// connector's own word on a failure.
struct IFSEvent : IRefObject {
  virtual void BeginUpload(UPLOAD_TYPE type, const char* path, const char* origin_path,
                           const char* message, const char* mount_point, const char* id) = 0;
  virtual void Uploading(const char* path, const char* origin_path, long long total, long long sent,
                         double speed, const char* mount_point, const char* id) = 0;
  virtual void EndUpload(UPLOAD_TYPE type, UploadEnd end, const char* path, const char* origin_path,
                         const char* message, const char* mount_point, const char* id) = 0;
  virtual void Error(FS_EVENT operation, AERROR result, const char* path, const char* origin_path,
                     const char* message) = 0;
  virtual int UserAction(AERROR reason, const char* title, const char* text, char* answer,
                         int capacity) = 0;
  virtual void Unmounted(const char* mount_point) = 0;
  // A failed upload's content is being copied to `target_path`.
  virtual void BeginSave(const char* path, const char* origin_path, const char* target_path) = 0;
  virtual void EndSave(AERROR result, const char* path, const char* origin_path,
                       const char* target_path, const char* message) = 0;
  virtual void Unlock(const char* path, const char* file_id) = 0;
  virtual void InsufficientCacheDrive(const char* cache_path, int free_gib) = 0;
  virtual void InsufficientQuota(const char* volume_label, unsigned long long quota,
                                 unsigned long long used) = 0;
  virtual void ExceededCacheTotalSize(const char* volume_label) = 0;
  virtual void ExceededWriteCache(const char* path, long long size) = 0;

 protected:
  ~IFSEvent() = default;
};
