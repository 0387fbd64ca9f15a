#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "agent/base/log.h"
#include "agent/base/mount_service.h"
#include "agent/mounts/mount_table.h"
#include "agent/store/account.h"
#include "agent/store/drive_store.h"
#include "common/work_queue.h"

namespace agent {

class AccountList;
class Proxy;
class Settings;

// Carries out the life of the mounts (mount_table.h) at the mount service. Codes are the agent's or
// the service's; a `reason` is the one that the events name. Any thread; calls block until the
// service has answered, unless they say otherwise.
class Mounts {
 public:
  // Takes up what was mounted when an earlier agent died.
  Mounts(const AccountList& accounts, DriveStore& store, const Settings& settings,
         const Proxy& proxy);

  MountTable& table() { return table_; }
  std::optional<Mount> Find(const Account& account, const Drive& drive) const {
    return table_.Find(account.owner_tag, drive.guid);
  }

  // Also while it isn't known yet what the service has mounted.
  bool MayBeMounted(const Account& account, const Drive& drive) const {
    return !table_.IsAdopted(account.owner_tag) || Find(account, drive);
  }

  // ---- mounts.cpp: what the user and the agent want ----

  // `typed` holds the sign-in values that the user has entered for this mount only.
  mount_service::Reply Connect(const Account& account, const Drive& drive, const std::string& path,
                               const JsonObject& typed, bool for_start = false);
  // `path` counts only when the agent holds no mount of the drive.
  int Disconnect(const Account& account, const Drive& drive, const std::string& path, bool force);
  // Mounts the drives that the user has chosen for it, all at once. Returns before.
  void MountAtStart(const AccountPtr& account);

  // An upload that is cut may leave the server without either version, and each ends by itself. So
  // only a sign-out has a limit: somebody else may use the computer next.
  static constexpr std::chrono::minutes kTimeAtSignOut{2};

  // `owner` is the account's tag. For when there is nobody to ask: running uploads get that time,
  // then the service saves what is still unsent. They return when the volumes are off. The second
  // also holds for mounts that have yet to begin; a later MountAtStart ends it, as the user is
  // back. The first tells whether it has ended the mount, and not somebody else.
  bool TakeOff(
      const std::string& owner, const std::string& guid, Deadline patience = Deadline::Never(),
      const std::function<bool()>& may_stay = [] { return false; });
  void TakeAllOff(const std::string& owner, Deadline patience = Deadline::Never());

  // Hands the drive's sign-in to its mount, if it has one and `before` has another. What can't be
  // done at once is tried until it is done.
  void PassNewSignIn(const Account& account, const JsonObject& before, const Drive& drive);

  // ---- mounts_watch.cpp: what has happened at the service ----

  // Looks after the service every two seconds from now on.
  void StartWatching();
  // Returns after one try; the watch goes on with what could not be done.
  void CompareNow(const char* reason);
  void CompareSoon(const char* reason);
  // Makes sure, if the service answers, that the table knows the account's live mounts.
  void Adopt(const std::string& owner);
  // The agent ends in good order. What is mounted stays so, but nothing is to be restored.
  void Forget();

 private:
  mount_service::Reply Send(const Account& account, const Drive& drive, const Mount& mount,
                            const JsonObject& typed);
  // Nothing when the table holds no such mount, or another request for it is under way.
  std::optional<int> Unmount(const std::string& owner, const std::string& guid, bool force);
  int EndVolume(const Mount& mount, bool force);
  bool HandOverSignIn(const std::string& owner, const std::string& guid);
  void Restore(const Mount& mount);

  void Look(const char* reason);
  void TellOfLosses();
  bool Compare(const char* reason);
  void TakeOffThoseOfNobody(const std::vector<mount_service::LiveMount>& live,
                            const std::vector<std::string>& owners);
  void Resume();
  // After each change: what an agent that dies now leaves to the next.
  void WriteDown();

  const AccountList& accounts_;
  DriveStore& store_;
  const Settings& settings_;
  const Proxy& proxy_;
  MountTable table_;
  std::atomic<bool> comparison_queued_ = false;

  std::mutex writing_;  // Guards the next two, and a change of `service_`.
  std::vector<KnownMount> written_;
  bool forgotten_ = false;

  WorkQueue looks_{kLogAgent, "look at the service"};  // The members below are its jobs'.
  std::string service_;                                // Its present run; empty while it is gone.
  std::string last_service_;                           // The last run that there was.
  std::set<std::string> told_losses_;                  // Drives, by guid.
  const char* due_reason_ = nullptr;
  Deadline next_poll_ = Deadline::Never();
};

}  // namespace agent
