#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/store/account.h"
#include "agent/store/drive.h"

namespace agent {

class DriveStore;
class Mounts;
struct Mount;

// Puts the server's newest word of a drive into the list, but for what only this computer knows:
// one-time values, a "protocol_info" that has not been sent, and a name that was free here. Gives
// the drive, which is added when it is missing.
Drive& TakeServersRecord(Drives& drives, const ServerDrive& served);

// Deletes the server's copy of a drive that has moved here. SUCCESS also when there is none.
AERROR DeleteCopyAtServer(const TSCore& core, const std::string& guid);

// The changes to an account's drives that the user does not make: the server's, and the tokens that
// a mounted drive renews. Any thread.
class DriveSync {
 public:
  // Whether the interfaces hear of the changes by a push message.
  enum class Told { kByMessage, kNot };
  // Lets go of it when all is done.
  using Holder = std::shared_ptr<void>;

  DriveSync(DriveStore& store, Mounts& mounts) : store_(store), mounts_(mounts) {}

  // Takes the server's list and sends it what is unsent. After a failure, which is that of TSCore,
  // something has yet to be taken or sent. A drive that has left the list is unmounted in the
  // background, and only then removed. So is one that another computer has given another storage,
  // as a mount keeps the one that it began with; then it is mounted anew.
  AERROR Sync(const AccountPtr& account, Told told, const Holder& holder = {});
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
    std::vector<Drive> gone, moved;  // `moved`: to another storage, while they may be mounted.
  };

  AERROR Exchange(Account& account, Differences& differences);
  AERROR Send(Account& account, const ServerDrive& served);
  // Whether the record has to wait until the drive is off.
  bool MustWait(const Account& account, Drive& drive, const ServerDrive& served,
                Differences& differences) const;
  // Gives the mount that it has ended; nothing when the user was quicker, or it may stay after all.
  std::optional<Mount> TakeOff(const Account& account, const Drive& drive);
  void Withdraw(const Account& account, const Drive& drive, Told told);
  void MountAnew(const Account& account, const Drive& drive, Told told);

  DriveStore& store_;
  Mounts& mounts_;
};

}  // namespace agent
