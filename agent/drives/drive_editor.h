#pragma once

#include <optional>
#include <string>

#include "agent/store/account.h"
#include "agent/store/drive.h"

namespace agent {

class DriveStore;
class Mounts;

// The changes that the user makes to his drives. An account's drive changes at the server first and
// then here; a local one never waits for the server. Any thread.
class DriveEditor {
 public:
  struct Outcome {
    // An agent code or the server's AERROR; kNotSignedIn when the server has refused the token.
    int code;
    std::string id, guid;  // After a success.
  };

  DriveEditor(DriveStore& store, Mounts& mounts) : store_(store), mounts_(mounts) {}

  // `info` is an object with a name.
  Outcome Add(Account& account, const JsonObject& info, bool local);
  // With `local`, the drive may move from the server to this computer or back; its id changes then.
  // A mounted one gets no other storage.
  Outcome Edit(Account& account, const std::string& id, const JsonObject& info,
               std::optional<bool> local);
  int Delete(Account& account, const std::string& id);
  int SetPublished(Account& account, const std::string& id, bool published);

 private:
  // Each stores `drive` in the place of the one with its guid, else at the end, and makes it what
  // has been stored.
  int StoreHere(const Account& account, Drive& drive);
  int StoreAtServer(Account& account, Drive& drive);
  int MoveHere(Account& account, Drive& drive);
  int DeleteAtServer(Account& account, const Drive& drive);

  DriveStore& store_;
  Mounts& mounts_;
};

}  // namespace agent
