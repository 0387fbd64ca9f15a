#include "filesystem/serverops/outages.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "common/protocol_call.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/serverops/server_return.h"

namespace {

constexpr std::chrono::seconds kShortestSleep{1}, kShortestSilence{1};

struct Outage {
  bool is_over = true;
  platform::TimePoint end{};
  platform::TimePoint silent_at = platform::TimePoint::min();
  // Of a silence after which all that was out has been answered.
  platform::TimePoint silence_end = platform::TimePoint::min();
  platform::TimePoint quiet_since{};  // Only while calls are out.
  int calls = 0;

  bool IsQuiet() const { return calls > 0 && platform::Now() - quiet_since >= kShortestSilence; }
};

std::mutex g_lock;                                // A leaf.
std::map<const IProtocol_V2*, Outage> g_outages;  // The last of each server.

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

bool IsNoWord(AERROR result) {
  const bool is_for_user = result == AERROR::AUTH_FAILED || result == AERROR::AUTH_RETRY ||
                           result == AERROR::CERT_INVALID || result == AERROR::CERT_NEED_CONFIRM;
  return MayBeOutage(result) || is_for_user || result == AERROR::SERVER_CONNECT_FAILED;
}

CallOut::CallOut(const IProtocol_V2& server) : server_(server) {
  std::lock_guard lock(g_lock);
  Outage& outage = g_outages[&server_];
  if (outage.calls++ == 0) outage.quiet_since = platform::Now();
}

CallOut::~CallOut() {
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server_);
  if (outage != g_outages.end() && outage->second.calls > 0) --outage->second.calls;
}

void NoteOutcome(const IProtocol_V2& server, AERROR result) {
  const bool has_answered = result == AERROR::SUCCESS || IsNotFound(result);
  if (has_answered) ServerReturn::Instance().NoteAnswer(server);
  std::lock_guard lock(g_lock);
  Outage& outage = g_outages[&server];
  if (!IsNoWord(result)) {
    if (outage.IsQuiet()) outage.silence_end = platform::Now();
    outage.quiet_since = platform::Now();
  }
  if (MayBeOutage(result)) {
    outage.is_over = false;
  } else if (has_answered && !std::exchange(outage.is_over, true)) {
    outage.end = platform::Now();
  }
}

void NoteLook(const IProtocol_V2& server, AERROR result) {
  NoteOutcome(server, result);
  if (!IsNoWord(result)) return;
  std::lock_guard lock(g_lock);
  Outage& outage = g_outages[&server];  // Also while only the sign-in is refused.
  outage.is_over = false;
  outage.silent_at = platform::Now();
}

bool WasSilentSince(const IProtocol_V2& server, platform::TimePoint time) {
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() && outage->second.silent_at >= time;
}

bool MayHaveMissedOthersWork(const IProtocol_V2& server, const Moment& since) {
  if (platform::TotalSleep() - since.slept_before >= kShortestSleep) return true;
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() && (!outage->second.is_over || outage->second.end >= since.time);
}

bool MayBeOvertaken(const IProtocol_V2& server, const Moment& since) {
  if (MayHaveMissedOthersWork(server, since)) return true;
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() &&
         (outage->second.IsQuiet() || outage->second.silence_end >= since.time);
}

void ForgetOutages(const IProtocol_V2& server) {
  ServerReturn::Instance().Forget(server);
  std::lock_guard lock(g_lock);
  g_outages.erase(&server);
}
