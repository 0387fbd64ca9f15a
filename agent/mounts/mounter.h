#pragma once

#include <optional>
#include <string>

#include "agent/base/log.h"
#include "agent/base/mount_service.h"
#include "agent/store/account.h"
#include "agent/store/drive.h"
#include "common/work_queue.h"

namespace agent {

class AccountList;
class DriveStore;
class MountTable;
class Settings;
struct Mount;

// Has the service mount and unmount drives. Codes are the agent's or the service's. Any thread; a
// call blocks until the service has answered, unless it says otherwise.
class Mounter {
 public:
  Mounter(const AccountList& accounts, DriveStore& store, const Settings& settings,
          MountTable& table);

  // `typed` holds the sign-in values that the user has entered for this mount only.
  mount_service::Reply Connect(const Account& account, const Drive& drive, const std::string& path,
                               const JsonObject& typed, std::optional<int> plan = {});
  // `path` counts only when the agent holds no mount of the drive.
  int Disconnect(const Account& account, const Drive& drive, const std::string& path, bool force);

  // These two return at once.
  void MountAtStart(const AccountPtr& account);
  void Restore(const std::string& mount_id);

  // For when there is nobody to ask: running uploads get two minutes, then the service saves what
  // is still unsent. The second also drops the account's mounts that are only planned.
  void UnmountWithoutAsking(const std::string& token, const std::string& mount_id);
  void UnmountAll(const std::string& token);

  // Hands the drive's tokens to its mount, if it has one and they differ from those of `before`.
  void PassNewTokens(const Account& account, const JsonObject& before, const Drive& drive);

 private:
  mount_service::Reply Send(const Account& account, const Drive& drive, const Mount& mount,
                            const JsonObject& typed);
  // Nothing when the table holds no such mount.
  std::optional<int> Unmount(const std::string& token, const std::string& mount_id, bool force);
  void TryRestore(const std::string& mount_id);

  const AccountList& accounts_;
  DriveStore& store_;
  const Settings& settings_;
  MountTable& table_;
  // Mounts may hang, and must not take all the service's workers.
  WorkQueue own_mounts_{kLogAgent, "mount", 2};
};

}  // namespace agent
