#include "agent/mounts/reconciler.h"

#include <utility>

#include "agent/base/events.h"
#include "agent/base/log.h"
#include "agent/mounts/mount_table.h"
#include "agent/mounts/mounter.h"
#include "agent/settings/proxy.h"
#include "agent/store/account_list.h"
#include "agent/store/drive_store.h"
#include "common/guarded.h"
#include "common/process_waiter.h"

namespace agent {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeBetweenLooks = 2s;
constexpr auto kTimeBetweenPolls = 30s;
// A comparison starts over when a command has overtaken its list.
constexpr int kComparisonTries = 5;

void ReportVanished(const std::vector<Mount>& mounts, const char* reason) {
  for (const Mount& mount : mounts) {
    TS_LOG(WARNING, kLogAgent, "The mount of drive %s has vanished (%s)", mount.id.c_str(), reason);
    PublishVanished(mount.path, reason);
  }
}

}  // namespace

Reconciler::Reconciler(const AccountList& accounts, const DriveStore& store, const Proxy& proxy,
                       MountTable& table, Mounter& mounter)
    : accounts_(accounts), store_(store), proxy_(proxy), table_(table), mounter_(mounter) {}

void Reconciler::StartWatching() {
  RunDetached(kLogAgent, __func__, [this] {
    while (!ProcessWaiter::GetInstance().WaitFor(kTimeBetweenLooks)) {
      looks_.Submit([this] { Look(nullptr); }).wait();
    }
  });
}

void Reconciler::CompareNow(const char* reason) {
  looks_.Run([this, reason] { Look(reason); });
}

void Reconciler::CompareSoon(const char* reason) {
  if (comparison_queued_.exchange(true)) return;
  looks_.Post([this, reason] {
    comparison_queued_ = false;
    Look(reason);
  });
}

void Reconciler::Adopt(const std::string& token) {
  if (table_.WantsComparison()) CompareNow(table_.IsAdopted(token) ? "poll" : "startup");
}

void Reconciler::Look(const char* reason) {
  if (!due_reason_) due_reason_ = reason;
  const std::string identity = mount_service::Identity();
  const bool changed = identity != std::exchange(service_identity_, identity);
  if (changed || identity.empty()) table_.ServiceLost();
  if (identity.empty()) {
    if (changed) TS_LOG(ERROR, kLogAgent, "The mount service is gone");
    return ReportVanished(table_.GiveUpWaiting(), "restore");
  }
  if (changed && std::exchange(service_was_seen_, true)) {
    TS_LOG(MESSAGE, kLogAgent, "The mount service is back");
    proxy_.SendToService();
    due_reason_ = "restore";
  }
  if (!due_reason_ && (next_poll_.HasPassed() || table_.WantsComparison())) due_reason_ = "poll";
  if (due_reason_ && Compare(due_reason_)) {
    due_reason_ = nullptr;
    next_poll_ = Deadline(kTimeBetweenPolls);
  }
}

bool Reconciler::Compare(const char* reason) {
  for (int tries = 0; tries < kComparisonTries; ++tries) {
    const long long version = table_.Version();
    const auto live = mount_service::ListMounts();
    // In a new service's list every mount would seem to have vanished.
    if (!live || mount_service::Identity() != service_identity_) return false;

    std::vector<std::string> owners;
    std::vector<Mount> drives;
    for (const AccountPtr& account : accounts_.All()) {
      owners.push_back(account->token);
      for (const Drive& drive : store_.DrivesOf(account->Email())) {
        drives.push_back(
            {drive.MountId(), account->token, drive.Name(), "", NeedsTypedPassword(drive.record)});
      }
    }
    const auto findings = table_.Compare(version, *live, owners, drives);
    if (!findings) continue;
    for (const Mount& mount : findings->adopted) {
      TS_LOG(MESSAGE, kLogAgent, "Adopted the mount of drive %s (%s)", mount.id.c_str(), reason);
      PublishAdopted(mount.name, mount.path, reason);
    }
    ReportVanished(findings->vanished, reason);
    for (const Mount& mount : findings->to_restore) mounter_.Restore(mount.id);
    return true;
  }
  return false;
}

}  // namespace agent
