#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "agent/store/account.h"

namespace agent {

class DriveStore;

// The signed-in accounts, and the remembered ones on disk: their tokens in tscore.dat, the rest in
// the store. Any thread.
class AccountList {
 public:
  // Loads the remembered accounts. Throws std::system_error when there are some that can't be read.
  AccountList(DriveStore& store, const TSCore::Host& host);

  AccountPtr Find(const std::string& token) const;  // Null also for one that is leaving.
  std::vector<AccountPtr> All() const;

  // Adds the account and gives null, unless one of the others is in its way: then it gives that.
  AccountPtr Add(const AccountPtr& account, const std::function<bool(const Account&)>& in_the_way);
  void Remove(const Account& account);

  // Brings the files into line with the account's `remember` and what it knows of its user. A
  // failure is logged.
  void Save(const Account& account);

 private:
  void WriteTokens();

  DriveStore& store_;
  mutable std::mutex mutex_;
  std::vector<AccountPtr> accounts_;
  std::string written_tokens_;
};

}  // namespace agent
