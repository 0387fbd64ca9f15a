#include "agent/mounts/mount_table.h"

#include <algorithm>
#include <utility>

#include "common/control/agent_codes.h"
#include "common/control/result_codes.h"
#include "platform/mounts.h"

namespace agent {

using enum Mount::Phase;
using mount_service::LiveMount;

int Mount::State() const {
  if (phase == kMounting || phase == kLost) return 1;
  return phase == kMounted && platform::IsMounted(path) ? 2 : 3;
}

const LiveMount* FindLive(const std::vector<LiveMount>& live, const Mount& mount) {
  const auto found = std::ranges::find_if(live, [&](const LiveMount& other) {
    return other.guid == mount.guid && other.owner_tag == mount.owner;
  });
  return found == live.end() ? nullptr : &*found;
}

void MountTable::AddOwner(const std::string& owner) {
  const std::lock_guard lock(mutex_);
  owners_[owner] = {};
  Changed();
}

void MountTable::RemoveOwner(const std::string& owner) {
  const std::lock_guard lock(mutex_);
  owners_.erase(owner);
  Changed();
}

bool MountTable::IsAdopted(const std::string& owner) const {
  const std::lock_guard lock(mutex_);
  return owners_.contains(owner) && owners_.at(owner).adopted;
}

void MountTable::AwaitAdoption(const std::string& owner) const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return !owners_.contains(owner) || owners_.at(owner).adopted; });
}

void MountTable::WantStart(const std::string& owner, bool wanted) {
  const std::lock_guard lock(mutex_);
  if (owners_.contains(owner)) owners_.at(owner).wants_start = wanted;
}

bool MountTable::WantsStart(const std::string& owner) const {
  const std::lock_guard lock(mutex_);
  return owners_.contains(owner) && owners_.at(owner).wants_start;
}

std::optional<Mount> MountTable::Find(const std::string& owner, const std::string& guid) const {
  const std::lock_guard lock(mutex_);
  const auto found = mounts_.find(guid);
  if (found == mounts_.end() || found->second.owner != owner) return std::nullopt;
  return found->second;
}

std::vector<Mount> MountTable::All() const {
  const std::lock_guard lock(mutex_);
  std::vector<Mount> mounts;
  for (const auto& [guid, mount] : mounts_) mounts.push_back(mount);
  return mounts;
}

bool MountTable::AwaitSettled(const std::string& owner, const std::string& guid) const {
  std::unique_lock lock(mutex_);
  const auto is_there = [&] { return mounts_.contains(guid) && mounts_.at(guid).owner == owner; };
  changed_.wait(lock, [&] { return !is_there() || !mounts_.at(guid).IsUnderWay(); });
  return is_there();
}

int MountTable::BeginMount(const Mount& mount, bool for_start) {
  const std::lock_guard lock(mutex_);
  const auto owner = owners_.find(mount.owner);
  if (owner == owners_.end() || !owner->second.adopted) return agent_code::kInTransition;
  if (for_start && !owner->second.wants_start) return agent_code::kFailed;
  if (const auto known = mounts_.find(mount.guid); known != mounts_.end()) {
    return known->second.phase == kMounted ? agent_code::kAlreadyMounted
                                           : agent_code::kInTransition;
  }
  // Also that of a lost mount, which is to come back there.
  const bool path_is_taken = std::ranges::any_of(
      mounts_, [&](const auto& entry) { return entry.second.path == mount.path; });
  if (path_is_taken) return ret_code::kAlreadyMounted;
  mounts_.emplace(mount.guid, mount);
  Changed();
  return agent_code::kSuccess;
}

std::optional<Mount> MountTable::BeginUnmount(const std::string& owner, const std::string& guid) {
  const std::lock_guard lock(mutex_);
  const auto found = mounts_.find(guid);
  if (found == mounts_.end() || found->second.owner != owner || found->second.IsUnderWay()) {
    return std::nullopt;
  }
  const Mount before = found->second;
  found->second.phase = kUnmounting;
  Changed();
  return before;
}

void MountTable::End(const std::string& guid, bool mounted) {
  const std::lock_guard lock(mutex_);
  Mount& mount = mounts_.at(guid);
  mount.phase = kMounted;
  mount.restore_tries = 0;
  mount.missed_once = false;
  if (!mounted) mounts_.erase(guid);
  Changed();
}

void MountTable::EndAsLost(const std::string& guid, Deadline next_try) {
  const std::lock_guard lock(mutex_);
  mounts_.at(guid).phase = kLost;
  mounts_.at(guid).next_try = next_try;
  Changed();
}

void MountTable::Disconnected(const std::string& path) {
  const std::lock_guard lock(mutex_);
  std::erase_if(mounts_, [&](const auto& entry) {
    return entry.second.path == path && !entry.second.IsUnderWay();
  });
  Changed();
}

void MountTable::ServiceLost(const std::string& service) {
  const std::lock_guard lock(mutex_);
  for (auto& [guid, mount] : mounts_) {
    if (mount.phase != kMounted) continue;
    mount.phase = kLost;
    mount.service = service;
    mount.next_try = Deadline({});
  }
  Changed();
}

std::vector<Mount> MountTable::RemoveEnded(const std::string& ending) {
  const std::lock_guard lock(mutex_);
  std::vector<Mount> ended;
  for (const auto& [guid, mount] : mounts_) {
    if (mount.phase == kLost && !ending.empty() && mount.service.ends_with(ending)) {
      ended.push_back(mount);
    }
  }
  for (const Mount& mount : ended) mounts_.erase(mount.guid);
  if (!ended.empty()) Changed();
  return ended;
}

void MountTable::Add(const Mount& mount) {
  const std::lock_guard lock(mutex_);
  mounts_.emplace(mount.guid, mount);
  Changed();
}

bool MountTable::WantsComparison() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(owners_, [](const auto& entry) { return !entry.second.adopted; }) ||
         std::ranges::any_of(mounts_, [](const auto& entry) {
           const Mount& mount = entry.second;
           return mount.missed_once || (mount.phase == kLost && mount.next_try.HasPassed());
         });
}

long long MountTable::Version() const {
  const std::lock_guard lock(mutex_);
  return version_;
}

std::optional<MountTable::Findings> MountTable::Compare(long long version,
                                                        const std::string& service,
                                                        const std::vector<LiveMount>& live,
                                                        const std::vector<std::string>& owners,
                                                        const std::vector<Mount>& drives) {
  const std::lock_guard lock(mutex_);
  if (version != version_) return std::nullopt;
  Findings findings;
  for (auto entry = mounts_.begin(); entry != mounts_.end();) {
    Mount& mount = entry->second;
    const bool stays = Judge(mount, FindLive(live, mount) != nullptr, service, findings);
    if (!stays) findings.vanished.push_back(mount);
    entry = stays ? std::next(entry) : mounts_.erase(entry);
  }
  for (Mount drive : drives) {
    const LiveMount* found = FindLive(live, drive);
    if (!found || !found->mounted || !owners_.contains(drive.owner)) continue;
    drive.path = found->path;
    drive.phase = kMounted;
    if (mounts_.emplace(drive.guid, drive).second) findings.adopted.push_back(drive);
  }
  for (const std::string& owner : owners) {
    if (owners_.contains(owner)) owners_.at(owner).adopted = true;
  }
  Changed();
  return findings;
}

bool MountTable::Judge(Mount& mount, bool is_live, const std::string& service, Findings& findings) {
  if (mount.phase == kMounted) {
    // The service takes a mount off its list a moment before it says why.
    const bool missed_before = std::exchange(mount.missed_once, !is_live);
    return is_live || !missed_before;
  }
  if (mount.phase != kLost) return true;
  if (is_live) {
    mount.phase = kMounted;
    findings.adopted.push_back(mount);
    return true;
  }
  // The run of the service that had it was only silent, and has ended it since.
  if (mount.needed_one_time_values || mount.service == service) return false;
  if (!mount.next_try.HasPassed()) return true;
  mount.phase = kMounting;
  ++mount.restore_tries;
  findings.to_restore.push_back(mount);
  return true;
}

void MountTable::Changed() {
  ++version_;
  changed_.notify_all();
}

}  // namespace agent
