#pragma once

#include <optional>
#include <string>

#include "common/json_object.h"
#include "service/pipe/pipe_session.h"

class CMounter;

// The child's end of the two pipe sessions to its parent. Events may be sent from any thread; the
// other operations are the main thread's, in the order in which they stand here.
class CChildPipe {
 public:
  explicit CChildPipe(const std::string& pipe_id);

  bool Open();
  // Nothing when the parent has gone.
  std::optional<JsonObject> RequestDriveInfo();
  void SendMountResponse(int result, const std::string& mount_point);

  // Answers the parent's requests and returns when the drive is off: because the parent asked for
  // it, or has gone. An unmount that takes more than 300 s ends the process instead.
  void ReceiveParentRequests(CMounter& mounter);

  // Waits while the parent is behind with reading. Without a parent the event is dropped.
  void SendFileEvent(const JsonObject& message) { events_.WriteToPipe(message.ToText()); }
  bool ParentIsLost() { return requests_.PeerIsGone(); }

 private:
  // A failure shows at the next read.
  void Reply(const JsonObject& message) { requests_.WriteToPipe(message.ToText()); }
  // Whether the drive is off now.
  bool Unmount(CMounter& mounter, const JsonObject& request);
  void ForceUnmountOnParentLoss(CMounter& mounter);

  const std::string name_;
  CPipeSession requests_, events_;
};
