#include "connectors/yandex/yandex.h"

#include <chrono>
#include <limits>

#include "common/deadline.h"
#include "common/text.h"

namespace YANDEX {
namespace {

constexpr std::chrono::seconds kPollPause{1};

constexpr char kLastRenewal[] = "last_renewal";
constexpr std::chrono::hours kDay{24};
constexpr std::time_t kRenewalPeriod = std::chrono::seconds(90 * kDay).count();
constexpr std::time_t kNever = std::numeric_limits<std::time_t>::max();

}  // namespace

void Yandex::ReadAccount(const JsonObject& answer, Account& account) const {
  // Not every sign-in may see all of these.
  account.id = answer.TextAt("user/uid");
  account.user = answer.TextAt("user/display_name", answer.TextAt("user/login"));
  account.total = answer.GetObject("total_space");
  account.used = answer.GetObject("used_space");
}

// The first who asks waits for the answer, and a host that is away may take long to renew anything.
AERROR Yandex::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (has_told_space_.exchange(true)) RenewTokensInTime();
  return PathService::GetQuota(total, used);
}

// Elsewhere a refresh token outlives the access token. Here both end together, months after they
// were given, and then only the user could sign in again. What fails is tried again the next day.
void Yandex::RenewTokensInTime() {
  const std::time_t now = std::time(nullptr);
  std::time_t due = next_renewal_;
  if (now < due || !signed_in() || !next_renewal_.compare_exchange_strong(due, kNever)) return;
  std::time_t last = ParseInteger(GetFromConfiguration(kLastRenewal)).value_or(0);
  if (now - last >= kRenewalPeriod) {
    const AERROR result = RefreshAuthAcessRefreshToken();
    if (result != AERROR::RETRY) {
      // Two refusals in a row pass for one of the sign-in, which is still good. Given again, it
      // begins without any.
      if (result != AERROR::AUTH_FAILED) set_sign_in_text(sign_in_text());
      next_renewal_ = now + std::chrono::floor<std::chrono::seconds>(RetryPause(kDay)).count();
      return;
    }
    last = now;
    WriteConfiguration(kLastRenewal, std::to_string(now).c_str());
  }
  next_renewal_ = last + kRenewalPeriod;
}

RequestBuilder Yandex::Resources(const char* method, const char* action,
                                 Arguments arguments) const {
  // Without "disk:" the service takes what stands before another colon for it.
  for (auto& [name, value] : arguments) {
    if (value.starts_with('/')) value.insert(0, "disk:");
  }
  return [this, method, action, arguments = std::move(arguments)](CURLImpl& curl) {
    return Call(curl, method, disk_ + "resources" + action, arguments);
  };
}

AERROR Yandex::Poll(std::chrono::seconds longest, const std::function<AERROR()>& check) const {
  const Deadline deadline(longest);
  for (std::chrono::seconds paused{0};; paused += kPollPause) {
    const AERROR result = check();
    if (result != AERROR::PENDING || paused >= longest || deadline.HasPassed()) return result;
    if (!WaitBeforeRetry(kPollPause, [this] { return releasing(); })) return AERROR::CANCEL;
  }
}

}  // namespace YANDEX
