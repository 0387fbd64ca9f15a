#include "filesystem/serverops/server_clock.h"

#include <map>
#include <mutex>

namespace {

std::mutex g_lock;                                // A leaf.
std::map<const IProtocol_V2*, time_t> g_offsets;  // Seconds by which each clock is ahead of ours.

}  // namespace

void NoteServerTime(const IProtocol_V2& server, time_t given) {
  std::lock_guard lock(g_lock);
  g_offsets[&server] = given - time(nullptr);
}

time_t TimeOnServer(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  const auto offset = g_offsets.find(&server);
  return time(nullptr) + (offset == g_offsets.end() ? 0 : offset->second);
}

void ForgetServerTime(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  g_offsets.erase(&server);
}
