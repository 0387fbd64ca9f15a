#include "filesystem/serverops/server_clock.h"

#include <map>
#include <mutex>
#include <optional>

#include "common/rfc3339.h"

namespace {

// A copy made in the second in which the file was saved has the same time.
constexpr time_t kOldEnough = 60;

struct Clock {
  time_t offset = 0;  // Seconds by which it is ahead of ours.
  std::optional<bool> copies_to_folders;
};

std::mutex g_lock;  // A leaf.
std::map<const IProtocol_V2*, Clock> g_clocks;

}  // namespace

void NoteServerTime(const IProtocol_V2& server, time_t given) {
  std::lock_guard lock(g_lock);
  g_clocks[&server].offset = given - time(nullptr);
}

time_t TimeOnServer(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  const auto clock = g_clocks.find(&server);
  return time(nullptr) + (clock == g_clocks.end() ? 0 : clock->second.offset);
}

void NoteMoveToFolder(const IProtocol_V2& server, const std::string& time_before,
                      const std::string& time_after) {
  const auto before = ParseRFC3339(time_before), after = ParseRFC3339(time_after);
  if (!before || !after) return;
  const bool is_old_enough = *before < TimeOnServer(server) - kOldEnough;
  std::lock_guard lock(g_lock);
  if (*before != *after) {
    g_clocks[&server].copies_to_folders = true;
  } else if (is_old_enough && !g_clocks[&server].copies_to_folders) {
    g_clocks[&server].copies_to_folders = false;
  }
}

bool KeepsTimesAcrossFolders(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  const auto clock = g_clocks.find(&server);
  return clock != g_clocks.end() && clock->second.copies_to_folders == false;
}

void ForgetServerTime(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  g_clocks.erase(&server);
}
