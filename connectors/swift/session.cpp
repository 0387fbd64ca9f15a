#include "connectors/swift/session.h"

namespace SWIFT {

Credentials Session::credentials() const {
  const std::lock_guard lock(mutex_);
  return credentials_;
}

void Session::set_credentials(Credentials credentials) {
  const std::lock_guard lock(mutex_);
  credentials_ = std::move(credentials);
}

Grant Session::grant() const {
  const std::lock_guard lock(mutex_);
  return grant_;
}

AERROR Session::Renew() {
  return RenewIf([](const Grant&) { return true; }, /*mounted=*/false);
}

AERROR Session::RenewIfDue() {
  return RenewIf([](const Grant& grant) { return grant.renew_at < platform::Now(); });
}

AERROR Session::Replace(const std::string& rejected) {
  return RenewIf([&](const Grant& grant) { return grant.token == rejected; });
}

AERROR Session::RenewIf(const std::function<bool(const Grant&)>& needed, bool mounted) {
  std::unique_lock lock(mutex_);
  if (!needed(grant_)) return AERROR::SUCCESS;
  if (const std::shared_future<AERROR> other = under_way_; other.valid()) {
    lock.unlock();
    return other.get();
  }
  std::promise<AERROR> outcome;
  under_way_ = outcome.get_future();
  const Credentials credentials = credentials_;
  Grant grant = grant_;
  lock.unlock();

  const AERROR result = sign_in_(credentials, mounted, grant);

  lock.lock();
  if (result == AERROR::SUCCESS) grant_ = std::move(grant);
  under_way_ = {};
  outcome.set_value(result);
  return result;
}

}  // namespace SWIFT
