#pragma once

#include <atomic>
#include <latch>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "service/drives/drive_record.h"

// The parent's session with one drive, whatever serves its volume. Always held by std::shared_ptr;
// every operation may be called from any thread. Results are those of
// common/control/result_codes.h.
class DriveSession : public DriveRecord, public std::enable_shared_from_this<DriveSession> {
 public:
  enum class State { kMounting = 0, kMounted = 1, kUnmounting = 2, kUnmounted = 3 };

  // What goes with a drive, as its file locks do.
  struct Companion {
    virtual ~Companion() = default;
    // The drive's file system has removed that file, which was locked. It must not wait.
    virtual void OnLockedFileRemoved(const std::string& path, const std::string& file_id) = 0;
    virtual void OnDriveIsOff() = 0;
  };

  // The session starts as "mounting".
  explicit DriveSession(const JsonObject& request) : DriveRecord(request) {}
  virtual ~DriveSession() = default;

  // Once, before the session is shared.
  void SetCompanion(std::unique_ptr<Companion> companion) { companion_ = std::move(companion); }
  Companion& companion() const { return *companion_; }

  // ---- State ----

  State GetState() const { return state_; }
  void SetState(State state) { state_ = state; }
  bool IsMounted() const { return state_ == State::kMounted; }
  // The drive lock: held while the drive is taken off. Never take it under the drive list's lock.
  std::mutex& GetLock() { return drive_mutex_; }
  std::string GetMountedPath() const { return TextAt("mount_info/osx_mount_path"); }
  // Whether the drive is a child process's, and so goes off when the service ends.
  virtual bool IsFuseDrive() const = 0;
  // Whether its file system takes all locks in one request.
  virtual bool TakesWholeLockLists() const { return false; }

  // ---- Mounting: the "connect" command calls these three, once and in this order ----

  virtual bool Init(const std::string& session_id, const std::string& label) = 0;
  // Sets the state; when it fails, nothing of the attempt is left.
  virtual int Mount() = 0;
  // Also when the others were left out: the outcome has been published.
  void EndMountAttempt() { mount_attempt_.count_down(); }
  void WaitForMountAttempt() const { mount_attempt_.wait(); }

  // ---- Ending ----

  // Publishes its progress. Afterwards the drive is off and out of the drive list, or mounted
  // still. `all`: it is part of an unmount of all drives.
  virtual int Unmount(bool force, bool all) = 0;
  // A mount that is under way fails. Else no action.
  virtual void TerminateChild() = 0;
  // After an attempt that has failed: ends all waits on what serves the drive.
  virtual void Close() {}

  // ---- Requests to the drive's file system ----

  // The reply as it came; nothing when there was none.
  virtual std::optional<std::string> SendJsonReceiveResult(const JsonObject& request) = 0;
  // The reply's result, or kNoAnswer.
  virtual int SendJsonReceiveInt(const JsonObject& request);
  // The reply's text, or an empty one.
  std::string SendJsonReceiveString(const JsonObject& request) {
    return SendJsonReceiveResult(request).value_or("");
  }

 protected:
  // Publishes that the drive has gone without a request, and sets the state.
  void NotifyDisconnected(const char* reason);
  void PublishUnmountStep(const char* method, const char* state = nullptr) const;
  void RemoveSelfFromChildList();

 private:
  std::atomic<State> state_ = State::kMounting;
  std::mutex drive_mutex_;
  std::latch mount_attempt_{1};
  std::unique_ptr<Companion> companion_;
};
