#include "filesystem/serverops/outages.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "common/learned_features.h"
#include "common/protocol_call.h"
#include "filesystem/base/bindings.h"
#include "filesystem/serverops/server_op.h"
#include "filesystem/serverops/server_return.h"

namespace {

constexpr std::chrono::seconds kShortestSleep{1};
// A broken line shows sooner, and may be whole again the next moment.
constexpr std::chrono::seconds kLongWait{10};
// Programs that change a folder wait so long, and little more. A server that says that it is busy
// is given 15 s by its connector.
constexpr std::chrono::seconds kLongestAnswer{18};
constexpr std::chrono::seconds kShortWait{1};

struct Outage {
  using Clock = std::chrono::steady_clock;  // A sleep of the machine is no long wait.

  bool is_over = true;
  platform::TimePoint end{};
  platform::TimePoint silent_at = platform::TimePoint::min();
  Clock::time_point heard_at, silent_until;
  Clock::time_point asked_at;  // By AskWhetherThere.
  bool is_asked = false;       // It has no answer yet.

  bool HasNoAnswerFor(std::chrono::seconds time) const {
    return is_asked && std::max(asked_at, heard_at) < Clock::now() - time;
  }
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

void NoteOutcome(const IProtocol_V2& server, AERROR result) {
  const bool has_answered = result == AERROR::SUCCESS || IsNotFound(result);
  if (has_answered) ServerReturn::Instance().NoteAnswer(server);
  std::lock_guard lock(g_lock);
  Outage& outage = g_outages[&server];
  // It is there, if only to refuse that or to say that it is busy.
  if (!IsNoWord(result) || result == AERROR::RETRY) {
    outage.heard_at = Outage::Clock::now();
    outage.silent_until = {};
  }
  if (MayBeOutage(result)) {
    outage.is_over = false;
  } else if (has_answered && !std::exchange(outage.is_over, true)) {
    outage.end = platform::Now();
  }
}

void NoteLook(const IProtocol_V2& server, AERROR result, std::chrono::nanoseconds lasted) {
  NoteOutcome(server, result);
  if (!IsNoWord(result)) return;
  const auto now = Outage::Clock::now();
  std::lock_guard lock(g_lock);
  Outage& outage = g_outages[&server];  // Also while only the sign-in is refused.
  outage.is_over = false;
  outage.silent_at = platform::Now();
  // It may be only this file that makes the server hang.
  if (lasted >= kLongWait && outage.heard_at < now - lasted) outage.silent_until = now + lasted;
}

void AskWhetherThere(const std::shared_ptr<IProtocol_V2>& server,
                     std::function<_FS_FILE_V2()> choose,
                     std::chrono::steady_clock::time_point waits_since) {
  const auto now = Outage::Clock::now();
  {
    std::lock_guard lock(g_lock);
    Outage& outage = g_outages[server.get()];
    const auto last = std::max({outage.heard_at, outage.asked_at, waits_since});
    if (outage.is_asked || now - last < kShortWait) return;
    outage.is_asked = true;
    outage.asked_at = now;
  }
  RunOnMetaQueue([server, choose = std::move(choose)](bool cancelled) {
    if (!cancelled) static_cast<void>(AskAbout(*server, choose()));
    std::lock_guard lock(g_lock);
    g_outages[server.get()].is_asked = false;
  });
}

bool WasSilentSince(const IProtocol_V2& server, platform::TimePoint time) {
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() && outage->second.silent_at >= time;
}

bool IsSilent(IProtocol_V2& server) {
  const bool is_busy = server.GetFeature() & kFeatureLineMoves;
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  // One that only ever answers "busy" keeps programs from a folder no less than a silent one.
  return outage != g_outages.end() && (Outage::Clock::now() < outage->second.silent_until ||
                                       (!is_busy && outage->second.HasNoAnswerFor(kLongestAnswer)));
}

bool MayBeSilent(const IProtocol_V2& server) {
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() && outage->second.HasNoAnswerFor(kShortWait);
}

bool MayHaveMissedOthersWork(const IProtocol_V2& server, const Moment& since) {
  if (platform::TotalSleep() - since.slept_before >= kShortestSleep) return true;
  std::lock_guard lock(g_lock);
  const auto outage = g_outages.find(&server);
  return outage != g_outages.end() && (!outage->second.is_over || outage->second.end >= since.time);
}

void ForgetOutages(const IProtocol_V2& server) {
  ServerReturn::Instance().Forget(server);
  std::lock_guard lock(g_lock);
  g_outages.erase(&server);
}
