#include "agent/store/account.h"

#include <utility>

#include "common/control/serving.h"
#include "platform/process.h"

namespace agent {

void ClientProcesses::Add(long long process_id) {
  const std::lock_guard lock(mutex_);
  if (process_id >= 1 && std::in_range<int>(process_id)) ids_.insert(static_cast<int>(process_id));
}

bool ClientProcesses::Remove(long long process_id) {
  const std::lock_guard lock(mutex_);
  std::erase_if(ids_, [&](int id) { return id == process_id || !platform::IsProcessRunning(id); });
  return ids_.empty();
}

Account::Account(const std::string& account_token, TSCore::Host host)
    : token(account_token), owner_tag(OwnerTag(token)), core(std::move(host)) {
  core.SetToken(token);
}

}  // namespace agent
