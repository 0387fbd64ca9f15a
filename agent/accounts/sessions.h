#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "agent/drives/drive_sync.h"
#include "agent/store/account.h"
#include "common/deadline.h"

namespace agent {

class AccountList;
class Mounts;
class Proxy;
class PushLink;

// An account's life: its sign-in, its refreshes and push messages, its sign-out. Any thread; calls
// block while the server is asked and drives are unmounted, unless they say otherwise.
class Sessions {
 public:
  struct SignInRequest {
    std::string token, session;
    bool remember;
    bool force;  // Another personal account is signed out for it.
  };
  struct SignInResult {
    int code;  // An agent code, AUTH_FAILED or SERVER_NOT_FOUND.
    // The signed-in one; with kOtherAccountSignedIn the one that is in its way.
    AccountPtr account;
  };

  // `service_events` is the queue on which TakeWriteBack is called.
  Sessions(AccountList& accounts, DriveStore& store, const Proxy& proxy, Mounts& mounts,
           WorkQueue& service_events);

  // Connects the remembered accounts to the push service, and refreshes them unless `deadline` has
  // passed. It waits for that no longer.
  void Resume(Deadline deadline);

  SignInResult SignIn(const SignInRequest& request);
  // That interface has ended; after the last one the drives are unmounted.
  void Quit(const AccountPtr& account, long long process_id);
  // Unmounts the drives; signs out when `process_id` is 0 or was the account's last interface.
  void Logout(const AccountPtr& account, long long process_id);

  // These three don't wait.
  // The server no longer takes the token: no command finds the account from now on.
  void TokenRefused(const AccountPtr& account);
  // Somebody looks at the account's drives, and is to see the server's newest: what differs is
  // published.
  void AskServer(const AccountPtr& account);
  // A mount has written its "protocol_info".
  void TakeWriteBack(const JsonObject& protocol_info);

 private:
  enum class CachedDrives { kDelete, kKeep };

  SignInResult Admit(const AccountPtr& account, bool force);
  void StartPush(const AccountPtr& account);
  void StopPush(const Account& account);
  bool RefreshUser(const AccountPtr& account);
  void Refresh(const AccountPtr& account, DriveSync::Told told,
               const DriveSync::Holder& holder = {});
  void SyncDrives(const AccountPtr& account, DriveSync::Told told,
                  const DriveSync::Holder& holder = {});
  void AskServerLater(const AccountPtr& account);
  void HandleMessage(const AccountPtr& account, JsonObject message);
  void UnmountAll(const Account& account);
  void SignOut(const AccountPtr& account, CachedDrives cached);

  AccountList& accounts_;
  DriveStore& store_;
  const Proxy& proxy_;
  Mounts& mounts_;
  WorkQueue& service_events_;
  DriveSync sync_;

  std::mutex links_mutex_;
  std::map<const Account*, std::shared_ptr<PushLink>> links_;
};

}  // namespace agent
