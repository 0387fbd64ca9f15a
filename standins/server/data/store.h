#pragma once

#include "standins/server/data/accounts.h"
#include "standins/server/data/drives.h"
#include "standins/server/data/locks.h"
#include "standins/server/data/subscriptions.h"

namespace server {

// All that server.dat holds. For one thread; every failure is thrown as DatabaseError.
struct Store {
  // Makes the file and its tables the first time.
  explicit Store(const std::string& path);
  Store(const Store&) = delete;
  Store& operator=(const Store&) = delete;

  // Changes when another process has written, and only then.
  long long ForeignVersion();

  KeyedDatabase database;
  Accounts accounts{database};
  Drives drives{database};
  Locks locks{database};
  Subscriptions subscriptions{database};
};

}  // namespace server
