#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "agent/base/log.h"
#include "agent/tscore/tscore.h"
#include "common/work_queue.h"

namespace agent {

// The interface processes that use an account. Any thread.
class ClientProcesses {
 public:
  void Add(long long process_id);  // One below 1 is nobody's.
  // Forgets that one, and those that have ended without a word. True when none is left.
  bool Remove(long long process_id);

 private:
  std::mutex mutex_;
  std::set<int> ids_;
};

// A signed-in account. Always held by AccountPtr; any thread.
struct Account {
  Account(const std::string& account_token, TSCore::Host host);

  // Whose drives it has. Empty for a remembered token whose user has yet to be asked for.
  std::string Email() const { return core.GetUserInfo().email; }

  const std::string token;
  const std::string owner_tag;  // By which the mount service knows it.
  TSCore core;
  ClientProcesses processes;
  std::atomic<bool> remember = false;
  // No command finds it any more; its drives may still be unmounting.
  std::atomic<bool> leaving = false;
  // An exchange with the server is in the queue below; one will be, because the last has failed.
  std::atomic<bool> exchange_is_queued = false, retry_is_due = false;
  // It has just signed in, and the server's list has yet to come.
  std::atomic<bool> is_new = false;
  // Its push messages and refreshes, one after another.
  WorkQueue messages{kLogAgent, "account's message"};
  // Whatever reads or writes its drives at the server and then stores the outcome. Taking turns
  // keeps an older list from undoing a newer change.
  WorkQueue server_turns{kLogAgent, "account's request"};
};

using AccountPtr = std::shared_ptr<Account>;

}  // namespace agent
