#include "filesystem/serverops/outages.h"

#include <map>
#include <mutex>

#include "common/protocol_call.h"

namespace {

constexpr std::chrono::seconds kShortestSleep{1};

struct Outage {
  bool is_over = false;
  platform::TimePoint end{};
};

std::mutex g_lock;                                // A leaf.
std::map<const IProtocol_V2*, Outage> g_outages;  // The last of each server that has had one.

}  // namespace

bool MayBeOutage(AERROR result) {
  switch (result) {
    case AERROR::FAILED:
    case AERROR::RETRY:
    case AERROR::TIMEDOUT:
    case AERROR::FILE_WRITE_FAILED:
    case AERROR::RETRY_UPLOAD:
    case AERROR::DEVICE_NOT_READY:
    case AERROR::NET_WRITE_FAILED:
      return true;
    default:
      return false;
  }
}

void NoteOutcome(const IProtocol_V2& server, AERROR result) {
  std::lock_guard lock(g_lock);
  if (MayBeOutage(result)) {
    g_outages[&server].is_over = false;
  } else if (result == AERROR::SUCCESS || IsNotFound(result)) {
    const auto outage = g_outages.find(&server);
    if (outage != g_outages.end() && !outage->second.is_over)
      outage->second = {.is_over = true, .end = platform::Now()};
  }
}

bool MayHaveMissedOthersWork(const IProtocol_V2& server, const Moment& since) {
  if (platform::TotalSleep() - since.slept_before >= kShortestSleep) return true;
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() && (!outage->second.is_over || outage->second.end >= since.time);
}

void ForgetOutages(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  g_outages.erase(&server);
}
