#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agent/base/mount_service.h"
#include "common/deadline.h"

namespace agent {

// A drive that the agent holds mounted, or on its way.
struct Mount {
  enum class Phase {
    kMounting,
    kMounted,
    kUnmounting,
    kAwaitingService,  // It was mounted when the service went away.
    kAwaitingRestore,  // The service is back, without it.
  };

  // As the interfaces count: 1 mounting, 2 mounted, 3 unmounting.
  int State() const { return phase == Phase::kMounted ? 2 : phase == Phase::kUnmounting ? 3 : 1; }

  std::string id;     // By which the service knows it.
  std::string token;  // Its owner's.
  std::string name;
  std::string path;
  bool needed_one_time_values = false;  // They are not kept, so it can't be restored.

  Phase phase = Phase::kMounting;
  bool missed_once = false;
  int restore_tries = 0;
  Deadline patience = Deadline::Never();  // Of kAwaitingService.
};

// What the agent believes to be mounted: the states, and the steps between them. It calls nobody.
// Whoever has begun a mount or an unmount ends it; until then nothing else changes that mount.
// Results are agent codes. Any thread.
class MountTable {
 public:
  // What a comparison with the service's list has changed.
  struct Findings {
    std::vector<Mount> adopted, vanished, to_restore;
  };

  // An owner can mount from the first comparison after this.
  void AddOwner(const std::string& token);
  void RemoveOwner(const std::string& token);
  bool IsAdopted(const std::string& token) const;
  void AwaitAdoption(const std::string& token) const;  // Or the owner's removal.

  // A mount that is planned now begins only while this number is still the owner's.
  int Plan(const std::string& token) const;
  void CancelPlans(const std::string& token);

  std::optional<Mount> Find(const std::string& token, const std::string& id) const;
  std::vector<std::string> IdsOf(const std::string& token) const;
  // Returns when no request for it is under way.
  void AwaitSettled(const std::string& id) const;

  // ---- Commands ----

  // `earlier_id` is another id under which the drive may be mounted.
  int BeginMount(const Mount& mount, const std::string& earlier_id, std::optional<int> plan);
  // Gives the mount as it was. One that was kMounted is kUnmounting now; one that waited is gone.
  std::optional<Mount> BeginUnmount(const std::string& token, const std::string& id);
  void End(const std::string& id, bool mounted);  // Either of them.

  // Nothing when it no longer waits for that.
  std::optional<Mount> BeginRestore(const std::string& id);
  // In place of End: it waits again.
  void PostponeRestore(const std::string& id, bool service_is_gone);

  // ---- News of the service ----

  void Disconnected(const std::string& path);
  void ServiceLost();
  // Removes and gives those that have waited too long for the service.
  std::vector<Mount> GiveUpWaiting();

  // Whether a comparison is needed to settle something.
  bool WantsComparison() const;
  // Take this before asking for the list.
  long long Version() const;
  // Nothing when the table has changed since `version`: the list may be older than that change.
  // `drives` are all drives of `owners`, each as a mount without a path.
  std::optional<Findings> Compare(long long version,
                                  const std::vector<mount_service::LiveMount>& live,
                                  const std::vector<std::string>& owners,
                                  const std::vector<Mount>& drives);

 private:
  struct Owner {
    bool adopted = false;
    int plan = 0;
  };

  // False when the mount is over.
  static bool Judge(Mount& mount, const mount_service::LiveMount* live, Findings& findings);
  void Changed();

  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  std::map<std::string, Owner> owners_;
  std::map<std::string, Mount> mounts_;  // By id: the service mounts one id once, for anybody.
  long long version_ = 0;
  int last_plan_ = 0;
};

}  // namespace agent
