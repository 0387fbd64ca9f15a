#include "agent/mounts/mount_table.h"

#include <algorithm>
#include <utility>

#include "common/control/agent_codes.h"
#include "common/control/serving.h"

namespace agent {
namespace {

using enum Mount::Phase;
using mount_service::LiveMount;

constexpr std::chrono::seconds kPatienceWithService{60};

const LiveMount* FindLive(const std::vector<LiveMount>& live, const Mount& mount) {
  const std::string owner_tag = OwnerTag(mount.token);
  const auto found = std::ranges::find_if(live, [&](const LiveMount& other) {
    return other.id == mount.id && other.owner_tag == owner_tag;
  });
  return found == live.end() ? nullptr : &*found;
}

bool IsUnderWay(const Mount& mount) {
  return mount.phase == kMounting || mount.phase == kUnmounting;
}

void AwaitService(Mount& mount) {
  mount.phase = kAwaitingService;
  mount.patience = Deadline(kPatienceWithService);
}

}  // namespace

void MountTable::AddOwner(const std::string& token) {
  const std::lock_guard lock(mutex_);
  owners_[token] = {.plan = ++last_plan_};
  Changed();
}

void MountTable::RemoveOwner(const std::string& token) {
  const std::lock_guard lock(mutex_);
  owners_.erase(token);
  Changed();
}

bool MountTable::IsAdopted(const std::string& token) const {
  const std::lock_guard lock(mutex_);
  return owners_.contains(token) && owners_.at(token).adopted;
}

void MountTable::AwaitAdoption(const std::string& token) const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return !owners_.contains(token) || owners_.at(token).adopted; });
}

int MountTable::Plan(const std::string& token) const {
  const std::lock_guard lock(mutex_);
  return owners_.contains(token) ? owners_.at(token).plan : 0;
}

void MountTable::CancelPlans(const std::string& token) {
  const std::lock_guard lock(mutex_);
  if (owners_.contains(token)) owners_.at(token).plan = ++last_plan_;
}

std::optional<Mount> MountTable::Find(const std::string& token, const std::string& id) const {
  const std::lock_guard lock(mutex_);
  const auto found = mounts_.find(id);
  if (found == mounts_.end() || found->second.token != token) return std::nullopt;
  return found->second;
}

std::vector<std::string> MountTable::IdsOf(const std::string& token) const {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> ids;
  for (const auto& [id, mount] : mounts_) {
    if (mount.token == token) ids.push_back(id);
  }
  return ids;
}

void MountTable::AwaitSettled(const std::string& id) const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return !mounts_.contains(id) || !IsUnderWay(mounts_.at(id)); });
}

int MountTable::BeginMount(const Mount& mount, const std::string& earlier_id,
                           std::optional<int> plan) {
  const std::lock_guard lock(mutex_);
  const auto owner = owners_.find(mount.token);
  if (owner == owners_.end() || !owner->second.adopted) return agent_code::kInTransition;
  if (plan && plan != owner->second.plan) return agent_code::kFailed;
  for (const std::string& id : {mount.id, earlier_id}) {
    if (!mounts_.contains(id)) continue;
    return mounts_.at(id).phase == kMounted ? agent_code::kAlreadyMounted
                                            : agent_code::kInTransition;
  }
  mounts_.emplace(mount.id, mount);
  Changed();
  return agent_code::kSuccess;
}

std::optional<Mount> MountTable::BeginUnmount(const std::string& token, const std::string& id) {
  const std::lock_guard lock(mutex_);
  const auto found = mounts_.find(id);
  if (found == mounts_.end() || found->second.token != token) return std::nullopt;
  const Mount before = found->second;
  if (IsUnderWay(before)) return before;
  found->second.phase = kUnmounting;
  if (before.phase != kMounted) mounts_.erase(found);
  Changed();
  return before;
}

void MountTable::End(const std::string& id, bool mounted) {
  const std::lock_guard lock(mutex_);
  Mount& mount = mounts_.at(id);
  mount.phase = kMounted;
  mount.restore_tries = 0;
  mount.missed_once = false;
  if (!mounted) mounts_.erase(id);
  Changed();
}

std::optional<Mount> MountTable::BeginRestore(const std::string& id) {
  const std::lock_guard lock(mutex_);
  const auto found = mounts_.find(id);
  if (found == mounts_.end() || found->second.phase != kAwaitingRestore) return std::nullopt;
  found->second.phase = kMounting;
  ++found->second.restore_tries;
  Changed();
  return found->second;
}

void MountTable::PostponeRestore(const std::string& id, bool service_is_gone) {
  const std::lock_guard lock(mutex_);
  mounts_.at(id).phase = kAwaitingRestore;
  if (service_is_gone) AwaitService(mounts_.at(id));
  Changed();
}

void MountTable::Disconnected(const std::string& path) {
  const std::lock_guard lock(mutex_);
  std::erase_if(mounts_, [&](const auto& entry) {
    return entry.second.path == path && !IsUnderWay(entry.second);
  });
  Changed();
}

void MountTable::ServiceLost() {
  const std::lock_guard lock(mutex_);
  for (auto& [id, mount] : mounts_) {
    if (mount.phase == kMounted) AwaitService(mount);
  }
  Changed();
}

std::vector<Mount> MountTable::GiveUpWaiting() {
  const std::lock_guard lock(mutex_);
  std::vector<Mount> given_up;
  for (const auto& [id, mount] : mounts_) {
    if (mount.phase == kAwaitingService && mount.patience.HasPassed()) given_up.push_back(mount);
  }
  for (const Mount& mount : given_up) mounts_.erase(mount.id);
  return given_up;
}

bool MountTable::WantsComparison() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(owners_, [](const auto& entry) { return !entry.second.adopted; }) ||
         std::ranges::any_of(mounts_, [](const auto& entry) {
           return entry.second.missed_once || entry.second.phase == kAwaitingService;
         });
}

long long MountTable::Version() const {
  const std::lock_guard lock(mutex_);
  return version_;
}

std::optional<MountTable::Findings> MountTable::Compare(long long version,
                                                        const std::vector<LiveMount>& live,
                                                        const std::vector<std::string>& owners,
                                                        const std::vector<Mount>& drives) {
  const std::lock_guard lock(mutex_);
  if (version != version_) return std::nullopt;
  Findings findings;
  for (auto entry = mounts_.begin(); entry != mounts_.end();) {
    Mount& mount = entry->second;
    const bool stays = Judge(mount, FindLive(live, mount), findings);
    if (!stays) findings.vanished.push_back(mount);
    entry = stays ? std::next(entry) : mounts_.erase(entry);
  }
  for (Mount drive : drives) {
    const LiveMount* found = FindLive(live, drive);
    if (!found || !found->mounted || !owners_.contains(drive.token)) continue;
    drive.path = found->path;
    drive.phase = kMounted;
    if (mounts_.emplace(drive.id, drive).second) findings.adopted.push_back(drive);
  }
  for (const std::string& token : owners) {
    if (owners_.contains(token)) owners_.at(token).adopted = true;
  }
  Changed();
  return findings;
}

bool MountTable::Judge(Mount& mount, const LiveMount* live, Findings& findings) {
  if (mount.phase == kMounted) {
    // The service takes a mount off its list a moment before it says why.
    const bool missed_before = std::exchange(mount.missed_once, !live);
    return live || !missed_before;
  }
  if (mount.phase != kAwaitingService) return true;
  mount.missed_once = false;
  if (live) {
    mount.phase = kMounted;
    findings.adopted.push_back(mount);
    return true;
  }
  if (mount.needed_one_time_values) return false;
  mount.phase = kAwaitingRestore;
  findings.to_restore.push_back(mount);
  return true;
}

void MountTable::Changed() {
  ++version_;
  changed_.notify_all();
}

}  // namespace agent
