#pragma once

#include <string>
#include <vector>

#include "agent/store/account.h"
#include "agent/store/drive.h"

namespace agent {

class DriveStore;
class Mounter;
class Reconciler;

// Makes the record what the server has, but for what only this computer knows: one-time values and
// a "protocol_info" that has not been sent.
void TakeServersRecord(Drive& drive, const ServerDrive& served);

// The changes to an account's drives that the user does not make: the server's, and the tokens that
// a mounted drive renews. Any thread.
class DriveSync {
 public:
  // Whether the interfaces hear of the changes by a push message.
  enum class Told { kByMessage, kNot };

  DriveSync(DriveStore& store, Mounter& mounter, Reconciler& reconciler);

  // Takes the server's list and sends it what is unsent. A drive that has left the list is
  // unmounted first. After a failure, which is that of TSCore, the drives stay as they are.
  AERROR Sync(Account& account, Told told);
  // Only the sending.
  void SendUnsent(Account& account);

  // Takes the "protocol_info" that a mount of the account has written; any other is ignored. True
  // when there is something to send now.
  bool TakeWriteBack(const Account& account, const JsonObject& protocol_info);

 private:
  struct Change {
    JsonObject before;  // Null for a new drive.
    Drive drive;
  };
  struct Differences {
    std::vector<Change> changed;
    std::vector<Drive> gone;
  };

  AERROR Exchange(Account& account, Differences& differences);
  void Send(Account& account, const ServerDrive& served);

  DriveStore& store_;
  Mounter& mounter_;
  Reconciler& reconciler_;
};

}  // namespace agent
