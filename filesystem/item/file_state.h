// Where a node stands against the server. Each field is an atomic of its own: any thread may read
// and write it, and two fields read one after the other may belong to different moments.
#pragma once

#include <atomic>

#include "platform/clock.h"

enum class FILE_STATE : char {
  NEW = 1,             // Not yet confirmed against the server.
  NORMAL = 2,          // A folder that is listed; an item that was renamed or moved.
  DELETE_PENDING = 3,  // Out of the tree, or about to be.
};

enum class UPLOAD_STATE : char {
  NONE = 1,
  WAITING = 2,    // Local changes wait for an upload.
  UPLOADING = 3,  // Queued by the last close, or running on the closing thread.
  BUFFERED = 4,   // A realtime upload holds all of the data.
  UPLOADED = 5,
  FAILED = 6,
};

// Whether a folder takes new files, as the first one created in it has shown.
enum class WRITABLE_STATE : char { NOT_PROBED = 1, WRITABLE = 2, REFUSED = 3 };

class FileState {
 public:
  FILE_STATE GetState() const { return state_; }
  void SetState(FILE_STATE state) { state_ = state; }
  UPLOAD_STATE GetUploadState() const { return upload_state_; }
  void SetUploadState(UPLOAD_STATE state) { upload_state_ = state; }
  WRITABLE_STATE GetWritableState() const { return writable_state_; }
  void SetWritableState(WRITABLE_STATE state) { writable_state_ = state; }

  // The content differs from what was last uploaded.
  bool IsModified() const { return modified_; }
  void SetModified() { modified_ = true; }
  void SetUnmodified() { modified_ = false; }

  // The times were changed here and the server has not been told.
  bool IsTimeChanged() const { return TimeChangedAt() != platform::TimePoint::min(); }
  platform::TimePoint TimeChangedAt() const { return time_changed_at_; }
  void SetTimeChanged() { time_changed_at_ = platform::Now(); }
  void SetTimeUnchanged() { time_changed_at_ = platform::TimePoint::min(); }

  const char* GetUploadStateStr() const;  // For the log.

 private:
  std::atomic<FILE_STATE> state_ = FILE_STATE::NEW;
  std::atomic<UPLOAD_STATE> upload_state_ = UPLOAD_STATE::NONE;
  std::atomic<WRITABLE_STATE> writable_state_ = WRITABLE_STATE::NOT_PROBED;
  std::atomic<bool> modified_ = false;
  std::atomic<platform::TimePoint> time_changed_at_ = platform::TimePoint::min();
};
