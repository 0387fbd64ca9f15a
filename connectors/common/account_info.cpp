#include "connectors/common/account_info.h"

#include "common/text.h"

namespace {
constexpr std::chrono::seconds kQuotaLifetime{60};
}

AERROR AccountInfo::Load() {
  Account account;
  if (const AERROR result = fetch_(account, /*first=*/true); result != AERROR::SUCCESS) {
    return result;
  }
  const std::lock_guard lock(mutex_);
  account_ = std::move(account);
  fetched_ = platform::Now();
  return AERROR::SUCCESS;
}

AERROR AccountInfo::Confirm() const {
  const std::optional<Account> known = Get();
  if (!known || known->id.empty()) return AERROR::SUCCESS;
  Account present;
  const AERROR result = fetch_(present, /*first=*/true);
  if (result == AERROR::TIMEDOUT || result == AERROR::AUTH_FAILED) return result;
  // Any other refusal is one of this question, not of whatever request waits for its answer.
  if (result != AERROR::SUCCESS) return AERROR::FAILED;
  // OneDrive writes the same id in either case.
  return EqualsIgnoreCase(known->id, present.id) ? AERROR::SUCCESS : AERROR::ACCESS_DENIED;
}

std::optional<Account> AccountInfo::Get() const {
  const std::lock_guard lock(mutex_);
  return account_;
}

AERROR AccountInfo::GetQuota(unsigned long long* total, unsigned long long* used) {
  std::unique_lock lock(mutex_);
  if (!account_) return AERROR::FS_NEED_AUTHORIZE;
  if (!fetching_ && platform::Now() - fetched_ >= kQuotaLifetime) {
    Account account = *account_;
    fetching_ = true;
    lock.unlock();
    const AERROR result = fetch_(account, /*first=*/false);
    lock.lock();
    fetching_ = false;
    if (result != AERROR::SUCCESS) return AERROR::ACCESS_VIOLATION;
    account_ = std::move(account);
    fetched_ = platform::Now();
  }
  if (total) *total = account_->total;
  if (used) *used = account_->used;
  return AERROR::SUCCESS;
}
