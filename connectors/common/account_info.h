#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "common/aerror.h"
#include "platform/clock.h"

struct Account {
  std::string id;       // the service's own; empty where it has none
  std::string user;     // as GetUserInfo shows it
  std::string root_id;  // or whatever else names the account's top: a namespace, a site's address
  unsigned long long total = 0;
  unsigned long long used = 0;
};

// Who is signed in and how much space they have, asked of the service at most once a minute.
// Thread-safe.
class AccountInfo {
 public:
  // Updates `account`, which holds the last answer. `first` is true while signing in; later only
  // the space is of interest. What it wrote before a failure is dropped.
  using Fetch = std::function<AERROR(Account& account, bool first)>;

  explicit AccountInfo(Fetch fetch) : fetch_(std::move(fetch)) {}

  // Asks the service now. This is also the proof that a sign-in works.
  AERROR Load();

  // Asks whether whoever is signed in now is the one of the last Load, whom it keeps. ACCESS_DENIED
  // for anybody else; TIMEDOUT, AUTH_FAILED or FAILED when nobody has told.
  AERROR Confirm() const;

  // Nothing before the first successful Load.
  std::optional<Account> Get() const;

  // Either pointer may be null. FS_NEED_AUTHORIZE before Load; ACCESS_VIOLATION, with nothing
  // written, when fresh figures are due and cannot be had. While one caller waits for the service,
  // the others get the old figures.
  AERROR GetQuota(unsigned long long* total, unsigned long long* used);

 private:
  const Fetch fetch_;
  mutable std::mutex mutex_;
  std::optional<Account> account_;
  platform::TimePoint fetched_;
  bool fetching_ = false;
};
