#include "agent/agent.h"

#include <thread>

#include "agent/base/log.h"
#include "common/json_of.h"

namespace agent {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeForNetworkCheck = 3s;
constexpr auto kPauseAfterCancelledCheck = 1s;
constexpr auto kPauseAfterForeignService = 3s;
// With the network check it stays below five seconds; a slower refresh goes on by itself.
constexpr auto kTimeForRefresh = 1500ms;

}  // namespace

void Agent::StartUp() {
  Reach(AGENT_INIT_SDK);
  while (!mount_service::Open(std::bind_front(&Agent::ReceiveServiceEvent, this))) {
    std::this_thread::sleep_for(kPauseAfterForeignService);
  }
  proxy.SendToService();

  Reach(AGENT_CHECK_NETWORK);
  const bool server_answers = CheckNetwork();

  Reach(AGENT_SIGN_IN);
  sessions.Resume(Deadline(server_answers ? kTimeForRefresh : 0ms));

  Reach(AGENT_MOUNT);
  mounts.CompareNow("startup");
  mounts.StartWatching();
  mount_service::Send(JsonOf({{"cmd", "mount_on_boot_finished"}}), mount_service::kShortLimitMs);

  Reach(AGENT_READY);
}

void Agent::Reach(AgentStatus step) {
  status = step;
  TS_LOG(MESSAGE, kLogAgent, "Status %d", step);
}

bool Agent::CheckNetwork() {
  TSCore::Host host = proxy.AccountService();
  host.time_limit = kTimeForNetworkCheck;
  const TSCore core(host);
  for (;;) {
    network_check_cancelled = false;
    if (core.IsReachable([this] { return network_check_cancelled.load(); })) return true;
    if (!network_check_cancelled) return false;
    std::this_thread::sleep_for(kPauseAfterCancelledCheck);
  }
}

void Agent::ReceiveServiceEvent(const JsonObject& event) {
  const std::string kind = event.TextAt("cmd"), method = event.TextAt("data/method");
  if (kind == "write_protocol_info") {
    service_events.Post([this, data = event["data"].Copy()] { sessions.TakeWriteBack(data); });
  } else if (kind == "fs_event" && (method == "connected" || method == "disconnected")) {
    // Not queued: behind a write to the disk it could meet the next mount at that path.
    if (method == "disconnected") mounts.table().Disconnected(event.TextAt("data/drive"));
    mounts.CompareSoon("service_event");
  }
}

}  // namespace agent
