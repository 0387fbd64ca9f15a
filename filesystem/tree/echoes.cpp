#include "filesystem/tree/echoes.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <unordered_set>

#include "filesystem/item/item_record.h"
#include "platform/unicode.h"

namespace {

constexpr std::chrono::seconds kReplacedMemory{120};
constexpr size_t kMaxReplaced = 256;
constexpr std::chrono::seconds kLongestNoticeDelay{10};

struct Replaced {
  std::string key;
  platform::TimePoint noted;
};

std::mutex g_self_rename_lock;
std::unordered_multiset<std::string> g_self_rename;
std::mutex g_self_replaced_lock;
std::deque<Replaced> g_self_replaced;  // Oldest first.

std::string ItemKey(const std::string& mount_point, const std::string& id) {
  return mount_point + '\n' + id;
}

std::string RenameKey(const std::string& mount_point, const std::string& id,
                      const std::string& name) {
  return ItemKey(mount_point, id) + '\n' + NameKey(unicodeNFC(name));
}

void ExpireReplacedLocked() {
  while (g_self_replaced.size() > kMaxReplaced ||
         (!g_self_replaced.empty() &&
          platform::Now() - g_self_replaced.front().noted > kReplacedMemory)) {
    g_self_replaced.pop_front();
  }
}

}  // namespace

SelfRenameInFlight::SelfRenameInFlight(const std::string& mount_point, const std::string& id,
                                       const std::string& name)
    : key_(RenameKey(mount_point, id, name)) {
  std::lock_guard lock(g_self_rename_lock);
  g_self_rename.insert(key_);
}

SelfRenameInFlight::~SelfRenameInFlight() {
  std::lock_guard lock(g_self_rename_lock);
  g_self_rename.erase(g_self_rename.find(key_));
}

bool IsSelfRenameEcho(const std::string& mount_point, const std::string& id,
                      const std::string& name) {
  const std::string key = RenameKey(mount_point, id, name);
  std::lock_guard lock(g_self_rename_lock);
  return !id.empty() && g_self_rename.contains(key);
}

void NoteSelfReplacedId(const std::string& mount_point, const std::string& id) {
  if (id.empty()) return;
  std::lock_guard lock(g_self_replaced_lock);
  g_self_replaced.push_back({ItemKey(mount_point, id), platform::Now()});
  ExpireReplacedLocked();
}

bool IsSelfReplacedId(const std::string& mount_point, const std::string& id) {
  std::lock_guard lock(g_self_replaced_lock);
  ExpireReplacedLocked();
  return std::ranges::count(g_self_replaced, ItemKey(mount_point, id), &Replaced::key) > 0;
}

void ForgetSelfReplacedId(const std::string& mount_point, const std::string& id) {
  std::lock_guard lock(g_self_replaced_lock);
  const auto newest = std::ranges::find(g_self_replaced.rbegin(), g_self_replaced.rend(),
                                        ItemKey(mount_point, id), &Replaced::key);
  if (newest != g_self_replaced.rend()) g_self_replaced.erase(std::next(newest).base());
}

bool IsRecentOwnChange(platform::TimePoint time) {
  return time > platform::Now() - kLongestNoticeDelay;
}

void VacatedNames::Note(const std::string& key) {
  if (!IsRecentOwnChange(swept_)) {
    std::erase_if(times_, [](const auto& entry) { return !IsRecentOwnChange(entry.second); });
    swept_ = platform::Now();
  }
  times_[key] = platform::Now();
}

bool VacatedNames::Contains(const std::string& key) const {
  const auto found = times_.find(key);
  return found != times_.end() && IsRecentOwnChange(found->second);
}
