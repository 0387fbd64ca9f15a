#pragma once

#include <atomic>

#include "agent/accounts/sessions.h"
#include "agent/drives/drive_editor.h"
#include "agent/mounts/mounts.h"
#include "agent/settings/proxy.h"
#include "agent/settings/settings.h"
#include "agent/store/account_list.h"
#include "agent/store/drive_store.h"
#include "common/control/agent_codes.h"

namespace agent {

// All that the agent is made of. Making it loads the settings and the remembered accounts with
// their drives: an interface that was told "not signed in" would erase its sign-in. It is never
// destroyed, since its threads may wait for a stuck drive until the process ends.
struct Agent {
  // Takes the steps from AGENT_LISTENING to AGENT_READY, on the calling thread.
  void StartUp();

  std::atomic<AgentStatus> status = AGENT_STARTING;
  std::atomic<bool> network_check_cancelled = false;

  Settings settings;
  Proxy proxy;
  DriveStore store;
  AccountList accounts{store, proxy.AccountService()};
  Mounts mounts{accounts, store, settings, proxy};
  DriveEditor editor{store, mounts};
  WorkQueue service_events{kLogAgent, "service's event"};
  Sessions sessions{accounts, store, proxy, mounts, service_events};

 private:
  void Reach(AgentStatus step);
  bool CheckNetwork();
  void ReceiveServiceEvent(const JsonObject& event);
};

}  // namespace agent
