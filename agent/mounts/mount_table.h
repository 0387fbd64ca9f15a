#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "agent/base/mount_service.h"
#include "common/deadline.h"

namespace agent {

// A drive that is mounted, or on its way.
struct Mount {
  enum class Phase {
    kMounting,
    kMounted,
    kUnmounting,
    kLost,  // It was mounted when the service went away or fell silent.
  };

  // As the interfaces count: 1 mounting, 2 mounted, 3 unmounting, as one that was ejected is until
  // its uploads have ended.
  int State() const;
  bool IsUnderWay() const { return phase == Phase::kMounting || phase == Phase::kUnmounting; }

  std::string guid;   // The drive's.
  std::string owner;  // The tag of its account.
  std::string name;
  std::string path;
  bool needed_one_time_values = false;  // They are not kept, so it can't be restored.

  Phase phase = Phase::kMounting;
  bool missed_once = false;
  // Of a lost one:
  std::string service;  // The run of the service that had it.
  int restore_tries = 0;
  Deadline next_try = Deadline(std::chrono::seconds(0));
};

// The service's word of that mount; null when it has none.
const mount_service::LiveMount* FindLive(const std::vector<mount_service::LiveMount>& live,
                                         const Mount& mount);

// The life of each mount, as far as the agent knows it: the states, and all steps between them.
//
//              request        its outcome         service lost   in its list   not in its list
//   none       -> mounting                                       -> mounted
//   mounting   refused        -> mounted, none
//   mounted    -> unmounting                      -> lost                      the 2nd time: none
//   lost       -> unmounting                                     -> mounted    -> mounting, none
//   unmounting refused        -> none, mounted
//
// It calls nobody. Whoever has begun a mount or an unmount ends it; until then nothing else changes
// that mount. Results are agent codes. Any thread.
class MountTable {
 public:
  // What a comparison with the service's list has changed. Those to restore are mounting now.
  struct Findings {
    std::vector<Mount> adopted, vanished, to_restore;
  };

  // An owner can mount from the first comparison after this.
  void AddOwner(const std::string& owner);
  void RemoveOwner(const std::string& owner);
  bool IsAdopted(const std::string& owner) const;
  void AwaitAdoption(const std::string& owner) const;  // Or the owner's removal.
  // Whether he wants the drives that he has chosen to be mounted at his start.
  void WantStart(const std::string& owner, bool wanted);
  bool WantsStart(const std::string& owner) const;

  std::optional<Mount> Find(const std::string& owner, const std::string& guid) const;
  std::vector<Mount> All() const;
  // Returns when no step of it is under way. False when there is no such mount.
  bool AwaitSettled(const std::string& owner, const std::string& guid) const;

  // ---- Requests ----

  // One that is only for the start is refused once that is no longer wanted.
  int BeginMount(const Mount& mount, bool for_start = false);
  // The mount as it was before. Nothing, and no change, for one that is under way or missing.
  std::optional<Mount> BeginUnmount(const std::string& owner, const std::string& guid);
  void End(const std::string& guid, bool mounted);  // Either of them.
  // In place of End: it waits for the service, or until it is restored in a later try.
  void EndAsLost(const std::string& guid, Deadline next_try);

  // ---- News of the service ----

  void Disconnected(const std::string& path);
  void ServiceLost(const std::string& service);
  // Removes and gives those of a run that has ended in good order; `ending` is its name's.
  std::vector<Mount> RemoveEnded(const std::string& ending);
  // A mount from before the agent's start.
  void Add(const Mount& mount);

  // Whether a comparison is needed to settle something.
  bool WantsComparison() const;
  // Take this before asking for the list.
  long long Version() const;
  // Nothing when the table has changed since `version`: the list may be older than that change.
  // `drives` are all drives of `owners`, each as a mount without a path.
  std::optional<Findings> Compare(long long version, const std::string& service,
                                  const std::vector<mount_service::LiveMount>& live,
                                  const std::vector<std::string>& owners,
                                  const std::vector<Mount>& drives);

 private:
  struct Owner {
    bool adopted = false;
    bool wants_start = true;
  };

  // False when the mount is over.
  static bool Judge(Mount& mount, bool is_live, const std::string& service, Findings& findings);
  void Changed();

  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  std::map<std::string, Owner> owners_;
  std::map<std::string, Mount> mounts_;  // By guid: the service mounts a drive once, for anybody.
  long long version_ = 0;
};

}  // namespace agent
