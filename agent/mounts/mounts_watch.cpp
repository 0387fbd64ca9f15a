// How the agent keeps its table of mounts true to the service's list.
#include <algorithm>
#include <utility>

#include "agent/base/events.h"
#include "agent/mounts/mounts.h"
#include "agent/settings/proxy.h"
#include "agent/store/account_list.h"
#include "agent/store/drive_store.h"
#include "common/guarded.h"
#include "common/process_waiter.h"
#include "platform/mounts.h"
#include "platform/system.h"

namespace agent {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeBetweenLooks = 2s;
constexpr auto kTimeBetweenPolls = 30s;
// A comparison starts over when a command has overtaken its list.
constexpr int kComparisonTries = 5;

// Differs for each run of the service, also after a restart of the machine. Empty while it is gone.
std::string PresentService() {
  const std::string identity = mount_service::Identity();
  return identity.empty() ? "" : platform::BootId() + " " + identity;
}

void ReportVanished(const std::vector<Mount>& mounts, const char* reason) {
  for (const Mount& mount : mounts) {
    TS_LOG(WARNING, kLogAgent, "The mount of drive %s has vanished (%s)", mount.guid.c_str(),
           reason);
    PublishVanished(mount.path, reason);
  }
}

}  // namespace

void Mounts::Resume() {
  written_ = store_.GetMounts();
  for (const KnownMount& known : written_) {
    // After a restart of the machine the user begins anew.
    if (!known.service.starts_with(platform::BootId() + " ")) continue;
    const auto drive = store_.FindByGuid(known.email, known.guid);
    for (const AccountPtr& account : accounts_.All()) {
      if (!drive || account->Email() != known.email) continue;
      table_.Add({.guid = known.guid,
                  .owner = account->owner_tag,
                  .name = drive->Name(),
                  .path = known.path,
                  .needed_one_time_values = known.needed_one_time_values,
                  .phase = Mount::Phase::kLost,
                  .service = known.service});
    }
  }
}

void Mounts::StartWatching() {
  RunDetached(kLogAgent, __func__, [this] {
    while (!ProcessWaiter::GetInstance().WaitFor(kTimeBetweenLooks)) {
      looks_.Submit([this] { Look(nullptr); }).wait();
    }
  });
}

void Mounts::CompareNow(const char* reason) {
  looks_.Run([this, reason] { Look(reason); });
}

void Mounts::CompareSoon(const char* reason) {
  if (comparison_queued_.exchange(true)) return;
  looks_.Post([this, reason] {
    comparison_queued_ = false;
    Look(reason);
  });
}

void Mounts::Adopt(const std::string& owner) {
  if (table_.WantsComparison()) CompareNow(table_.IsAdopted(owner) ? "poll" : "startup");
}

void Mounts::Forget() {
  const std::lock_guard lock(writing_);
  forgotten_ = true;
  store_.SetMounts({});
}

void Mounts::Look(const char* reason) {
  if (!due_reason_) due_reason_ = reason;
  const std::string service = PresentService();
  const bool changed = service != service_;
  {
    const std::lock_guard lock(writing_);
    service_ = service;
  }
  if (changed || service.empty()) table_.ServiceLost(last_service_);
  ReportVanished(table_.RemoveEnded(mount_service::LastEnded()), "restore");
  TellOfLosses();
  if (changed && service.empty()) TS_LOG(ERROR, kLogAgent, "The mount service is gone");
  if (service.empty()) return;
  if (changed && !std::exchange(last_service_, service).empty()) {
    TS_LOG(MESSAGE, kLogAgent, "The mount service is back");
    proxy_.SendToService();
    due_reason_ = "restore";
  }
  if (!due_reason_ && (next_poll_.HasPassed() || table_.WantsComparison())) due_reason_ = "poll";
  if (due_reason_ && Compare(due_reason_)) {
    due_reason_ = nullptr;
    next_poll_ = Deadline(kTimeBetweenPolls);
  }
  WriteDown();
}

// Of a volume that is gone while its drive isn't off: the service has died, or still uploads what
// was written before an eject. Its own events come later.
void Mounts::TellOfLosses() {
  std::set<std::string> losses;
  for (const AccountPtr& account : accounts_.All()) {
    for (const Mount& mount : table_.All()) {
      if (mount.owner != account->owner_tag || mount.IsUnderWay()) continue;
      if (platform::IsMounted(mount.path)) continue;
      losses.insert(mount.guid);
      const auto drive = store_.FindByGuid(account->Email(), mount.guid);
      if (!drive || told_losses_.contains(mount.guid)) continue;
      PublishDriveChanged(account->token, drive->id, drive->guid, drive->record);
    }
  }
  told_losses_ = std::move(losses);
}

bool Mounts::Compare(const char* reason) {
  for (int tries = 0; tries < kComparisonTries; ++tries) {
    const long long version = table_.Version();
    const auto live = mount_service::ListMounts();
    // In a new service's list every mount would seem to have vanished.
    if (!live || PresentService() != service_) return false;

    std::vector<std::string> owners;
    std::vector<Mount> drives;
    for (const AccountPtr& account : accounts_.All()) {
      owners.push_back(account->owner_tag);
      for (const Drive& drive : store_.DrivesOf(account->Email())) {
        drives.push_back({.guid = drive.guid,
                          .owner = account->owner_tag,
                          .name = drive.Name(),
                          .needed_one_time_values = NeedsTypedPassword(drive.record)});
      }
    }
    const auto findings = table_.Compare(version, service_, *live, owners, drives);
    if (!findings) continue;
    for (const Mount& mount : findings->adopted) {
      TS_LOG(MESSAGE, kLogAgent, "Adopted the mount of drive %s (%s)", mount.guid.c_str(), reason);
      PublishAdopted(mount.name, mount.path, reason);
    }
    ReportVanished(findings->vanished, reason);
    for (const Mount& mount : findings->to_restore) {
      RunDetached(kLogAgent, "restore", [this, mount] { Restore(mount); });
    }
    TakeOffThoseOfNobody(*live, owners);
    return true;
  }
  return false;
}

// An account that was not remembered is signed out by the agent's death. Nobody's list shows its
// volumes, and the next user of this computer could read them. One may have been mounting then.
void Mounts::TakeOffThoseOfNobody(const std::vector<mount_service::LiveMount>& live,
                                  const std::vector<std::string>& owners) {
  for (const mount_service::LiveMount& mount : live) {
    if (!mount.mounted || !mount.is_agents || std::ranges::count(owners, mount.owner_tag)) continue;
    if (table_.Find(mount.owner_tag, mount.guid)) continue;  // It is being taken off.
    TS_LOG(MESSAGE, kLogAgent, "Drive %s belongs to nobody who is signed in", mount.guid.c_str());
    table_.Add({.guid = mount.guid,
                .owner = mount.owner_tag,
                .path = mount.path,
                .phase = Mount::Phase::kMounted});
    RunDetached(kLogAgent, "take off",
                [this, mount] { TakeOff(mount.owner_tag, mount.guid, Deadline(kTimeAtSignOut)); });
  }
}

void Mounts::WriteDown() {
  const std::lock_guard lock(writing_);
  if (forgotten_) return;
  std::vector<KnownMount> mounts;
  for (const AccountPtr& account : accounts_.All()) {
    for (const Mount& mount : table_.All()) {
      if (mount.owner != account->owner_tag || mount.IsUnderWay()) continue;
      mounts.push_back({account->Email(), mount.guid, mount.path,
                        mount.phase == Mount::Phase::kLost ? mount.service : service_,
                        mount.needed_one_time_values});
    }
  }
  if (mounts != written_) store_.SetMounts(mounts);
  written_ = std::move(mounts);
}

}  // namespace agent
