#pragma once

#include <atomic>
#include <latch>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/child_process.h"
#include "service/drives/child_link.h"
#include "service/drives/drive_record.h"

class TFLSession;

// The parent's session with one drive. As it stands it serves a FUSE drive through a child process;
// another kind of session replaces the virtual operations. Always held by std::shared_ptr; every
// operation may be called from any thread. Results are those of common/control/result_codes.h.
class CParentPipe : public DriveRecord, public std::enable_shared_from_this<CParentPipe> {
 public:
  enum class State { kMounting = 0, kMounted = 1, kUnmounting = 2, kUnmounted = 3 };

  // The session starts as "mounting".
  CParentPipe(const std::string& pipe_id, const JsonObject& request);
  virtual ~CParentPipe() = default;

  // ---- State ----

  const std::string& GetName() const { return name_; }
  State GetState() const { return state_; }
  void SetState(State state) { state_ = state; }
  bool IsMounted() const { return state_ == State::kMounted; }
  // The drive lock: held while the drive is taken off. Never take it under the drive list's lock.
  std::mutex& GetLock() { return drive_mutex_; }
  virtual std::string GetMountedPath() const { return TextAt("mount_info/osx_mount_path"); }
  virtual bool IsChildRunning() { return IsMounted(); }
  virtual bool IsConnected() { return link_.IsConnected(); }
  // Whether the drive is a child process's, and so goes off when the service ends.
  virtual bool IsFuseDrive() const { return true; }

  // ---- Mounting: the "connect" command calls these three, once and in this order ----

  // Starts the child and opens the pipes.
  virtual bool Init(const std::string& pipe_id, const std::string& label);
  // Sets the state; when it fails, nothing of the attempt is left.
  virtual int Mount();
  // Also when the others were left out: the outcome has been published.
  void EndMountAttempt() { mount_attempt_.count_down(); }
  void WaitForMountAttempt() const { mount_attempt_.wait(); }

  // ---- Ending ----

  // Publishes its progress. Afterwards the drive is off and out of the drive list, or mounted
  // still. `all`: it is part of an unmount of all drives.
  virtual int Unmount(bool force, bool all);
  // Gives up a session that is being replaced: a mount that is under way fails. Else no action.
  virtual void TerminateChild();
  virtual void ClosePipeSession() { link_.Close(); }
  // The child monitor's news. Cleans up, and reports a drive that was still mounted.
  void OnChildEnded();

  // ---- Requests to the drive's file system ----

  // The reply as it came; nothing when there was none.
  virtual std::optional<std::string> SendJsonReceiveResult(const JsonObject& request);
  // The reply's result, or kNoAnswer.
  virtual int SendJsonReceiveInt(const JsonObject& request);
  // The reply's text, or an empty one.
  virtual std::string SendJsonReceiveString(const JsonObject& request);

  // ---- File locks (parent_pipe_locks.cpp). A server path begins with the remote root. ----

  // INVALID_PARAMETER for a path outside the root.
  int ToLocalPath(const std::string& server_path, std::string& inside) const;
  std::string ToServerPath(const std::string& inside) const;
  // The storage's id of the file at that local path; empty when the drive gives none.
  std::string GetFileID(const std::string& path);
  // Tell the file system of a lock or unlock, announced or our own, and then the clients.
  int AddLockedUnlockedFile(const std::string& op, const std::string& server_path,
                            const std::string& operated_by, const std::string& device_guid,
                            bool notice);
  int Lock_Unlock_File(const std::string& op, const std::string& server_path,
                       const std::string& device_guid, bool force, bool notice);
  // Makes the file system's locks those of the lock service, and gives its list. Nothing, with the
  // locks as they were, when there is no list to be had.
  std::optional<std::string> FetchAndApplyLocks(TFLSession& session);
  // The same in the background: for a change of which only the list can tell whether it was made,
  // or whose it is.
  void FetchLocksInBackground(const std::shared_ptr<TFLSession>& session);
  // After a mount and after its end: takes and releases the drive's hold on its lock channel.
  void TFLS_Open();
  void TFLS_Close();
  // The channel's news. The first blocks while the list is fetched.
  void TFLS_Connected(TFLSession& session);
  void TFLS_Disconnected();

 protected:
  // Publishes that the drive has gone without a request, and sets the state.
  void NotifyDisconnected(const char* reason);
  void RemoveSelfFromChildList();
  // One event of the drive's file system: passes it on to the clients, or acts on it.
  void ProcessChildRequest(const std::string& text);

  // An entry of the lock service's list that lies inside the drive.
  struct ServiceLock {
    std::string server_path, inside, operated_by, device_guid;
    bool is_own = false;  // This user's, taken on this device.

    const char* op() const { return is_own ? "file_lock" : "file_locked"; }
  };
  // Tells the file system, and then the clients. 0, or 1.
  virtual int ApplyLocks(const std::vector<ServiceLock>& locks);
  // The file system has removed a locked file, whose path is one inside the drive. The lock server
  // may be slow, and the drive's other events must not wait for it.
  void UnlockInBackground(const std::string& path, const std::string& file_id);
  void TFLS_Publish(const std::string& op, const std::string& server_path,
                    const std::string& operated_by, const std::string& device_guid, bool notice);

 private:
  bool ExecuteChild(const std::string& pipe_id, const std::string& label);
  bool OpenPipes();
  std::shared_ptr<platform::ChildProcess> GetChild();
  void KillChild();
  // Waits a moment for a child that is ending, then closes the pipes and clears a dead volume.
  void FinishChild();
  // The volume was ejected, and the child has sent or kept all that was written to it. `event` is
  // its word of that, which the clients get when nothing of the drive is left.
  void EndEjected(const std::string& event);
  // Takes the drive lock that the caller holds.
  void GoOff(std::unique_lock<std::mutex> lock);
  // The child's verdict; its last tokens are published on the way.
  int RequestDisconnect(bool force);
  void PublishUnmountStep(const char* method, const char* state = nullptr) const;

  int ApplyLockedFileList(const std::string& service_list);  // 0, or 1.
  // Tells the file system. `notice`: it is no part of a list. Negative when that did not answer.
  int SendLockChange(const std::string& op, const JsonObject& data, bool notice);
  // For when the file system may lack a lock: a colleague's file would stay open to changes.
  void FetchLocksLater();
  void ReleaseLocksOtherThan(const std::vector<ServiceLock>& locks);
  void FS_File_Unlock(std::string path, const std::string& file_id);
  void ReleaseLocksOfThisDevice();
  void TFLS_Publish_ClearLockedList(bool clear_all);
  JsonObject ChannelEvent(const char* op) const;

  const std::string name_;
  std::atomic<State> state_ = State::kMounting;
  std::mutex drive_mutex_;
  std::latch mount_attempt_{1};
  std::atomic<bool> holds_lock_channel_ = false, locks_are_due_ = false;
  std::atomic<unsigned> lock_changes_ = 0;  // Counts those that were no part of a list.

  std::mutex child_mutex_;  // Guards the next two, and the step from "mounting" to "mounted".
  std::shared_ptr<platform::ChildProcess> child_;
  bool given_up_ = false;

  ChildLink link_;  // Last: its thread calls into the members above.
};
