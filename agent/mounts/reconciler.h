#pragma once

#include <atomic>
#include <string>

#include "agent/base/log.h"
#include "common/deadline.h"
#include "common/work_queue.h"

namespace agent {

class AccountList;
class DriveStore;
class Mounter;
class MountTable;
class Proxy;

// Keeps the table of mounts true to the service's list, and notices when the service goes away and
// comes back. A `reason` is the one that its events name. Any thread.
class Reconciler {
 public:
  Reconciler(const AccountList& accounts, const DriveStore& store, const Proxy& proxy,
             MountTable& table, Mounter& mounter);

  // Looks after the service every two seconds from now on.
  void StartWatching();

  // Returns after one try; the watch goes on with what could not be done.
  void CompareNow(const char* reason);
  void CompareSoon(const char* reason);
  // Makes sure, if the service answers, that the table knows the account's live mounts.
  void Adopt(const std::string& token);

 private:
  void Look(const char* reason);
  bool Compare(const char* reason);

  const AccountList& accounts_;
  const DriveStore& store_;
  const Proxy& proxy_;
  MountTable& table_;
  Mounter& mounter_;
  std::atomic<bool> comparison_queued_ = false;

  WorkQueue looks_{kLogAgent, "reconcile"};  // The members below are its jobs'.
  std::string service_identity_;
  bool service_was_seen_ = false;
  const char* due_reason_ = nullptr;
  Deadline next_poll_ = Deadline::Never();
};

}  // namespace agent
