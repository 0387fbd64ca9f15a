#include "filesystem/dormant/spool/room.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <map>
#include <mutex>
#include <utility>

#include "common/log.h"
#include "filesystem/dormant/spool/folder.h"

namespace tsspool {
namespace {

std::mutex g_room_lock;  // Held across the scan of the folder.
long long g_unbound = 0;
std::map<std::string, long long> g_writing;  // By the path of the partial payload.
long long g_resume_credit = 0;
std::atomic<long long> g_refusals = 0;

long long SumOf(const std::map<std::string, long long>& sizes) {
  long long sum = 0;
  for (const auto& [path, size] : sizes) sum += size;
  return sum;
}

bool HasRoomLocked(const std::string& dir, long long need, long long cap) {
  std::map<std::string, long long> sizes = g_writing;
  for (const std::string& name : ListFiles(dir)) {
    if (name.ends_with(kIntentSuffix)) continue;
    const std::string path = dir + "/" + name;
    sizes[path] = std::max(sizes[path], StatSize(path));
  }
  return cap >= need + std::max(0LL, g_unbound + SumOf(sizes) - g_resume_credit);
}

void TakeUnboundLocked(long long bytes) {
  g_unbound -= bytes;
  if (g_unbound >= 0) return;
  TS_LOG(ERROR, kLogCache,
         "SPOOL-RESERVE-UNDERFLOW released=%lld overshoot=%lld -- Write() was handed a reservation "
         "ReserveRoom() never made; clamping to 0",
         bytes, -g_unbound);
  g_unbound = 0;
}

}  // namespace

bool HasRoom(const std::string& dir, long long need, long long cap) {
  std::lock_guard lock(g_room_lock);
  return HasRoomLocked(dir, need, cap);
}

bool ReserveRoom(const std::string& dir, long long need, long long cap) {
  std::lock_guard lock(g_room_lock);
  if (!HasRoomLocked(dir, need, cap)) return false;
  g_unbound += std::max(need, 0LL);
  return true;
}

long long ReservedBytes() {
  std::lock_guard lock(g_room_lock);
  return g_unbound + SumOf(g_writing);
}

void BeginResume(long long bytes) {
  std::lock_guard lock(g_room_lock);
  g_resume_credit += std::max(bytes, 0LL);
}

void EndResume(long long bytes) {
  std::lock_guard lock(g_room_lock);
  g_resume_credit -= std::max(bytes, 0LL);
  if (g_resume_credit >= 0) return;
  TS_LOG(ERROR, kLogCache,
         "SPOOL-RESUME-CREDIT-UNDERFLOW released=%lld overshoot=%lld -- unbalanced EndResume(); "
         "clamping the credit to 0",
         bytes, -g_resume_credit);
  g_resume_credit = 0;
}

long long ResumeCreditBytes() {
  std::lock_guard lock(g_room_lock);
  return g_resume_credit;
}

void NoteRefusal() { ++g_refusals; }
long long RefusalCount() { return g_refusals; }

RoomClaim::~RoomClaim() {
  std::lock_guard lock(g_room_lock);
  ReleaseLocked();
}

void RoomClaim::Bind(const std::string& partial) {
  if (bytes_ == 0) return;
  std::lock_guard lock(g_room_lock);
  TakeUnboundLocked(bytes_);
  path_ = partial;
  g_writing[path_] = bytes_;
}

bool RoomClaim::RenameAndRelease(const std::string& partial, const std::string& payload) {
  std::lock_guard lock(g_room_lock);
  ReleaseLocked();
  return rename(partial.c_str(), payload.c_str()) == 0;
}

void RoomClaim::ReleaseLocked() {
  const long long bytes = std::exchange(bytes_, 0);
  if (path_.empty()) {
    TakeUnboundLocked(bytes);
  } else {
    g_writing.erase(path_);
  }
}

}  // namespace tsspool
