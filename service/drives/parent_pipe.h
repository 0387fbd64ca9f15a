#pragma once

#include "platform/child_process.h"
#include "service/drives/child_link.h"
#include "service/drives/drive_session.h"

// The session with a FUSE drive, which a child process serves.
class CParentPipe final : public DriveSession {
 public:
  CParentPipe(const std::string& pipe_id, const JsonObject& request);

  bool IsFuseDrive() const override { return true; }
  // Starts the child and opens the pipes.
  bool Init(const std::string& pipe_id, const std::string& label) override;
  int Mount() override;
  int Unmount(bool force, bool all) override;
  void TerminateChild() override;
  void Close() override { link_.Close(); }
  std::optional<std::string> SendJsonReceiveResult(const JsonObject& request) override;

  // The child monitor's news. Cleans up, and reports a drive that was still mounted.
  void OnChildEnded();

 private:
  bool ExecuteChild(const std::string& pipe_id, const std::string& label);
  bool OpenPipes();
  std::shared_ptr<CParentPipe> Self();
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
  // One event of the drive's file system: passes it on to the clients, or acts on it.
  void ProcessChildRequest(const std::string& text);

  const std::string name_;

  std::mutex child_mutex_;  // Guards the next two, and the step from "mounting" to "mounted".
  std::shared_ptr<platform::ChildProcess> child_;
  bool given_up_ = false;

  ChildLink link_;  // Last: its thread calls into the members above.
};
