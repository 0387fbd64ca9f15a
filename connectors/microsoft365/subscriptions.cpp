#include "connectors/microsoft365/subscriptions.h"

#include "common/log.h"
#include "common/rfc3339.h"

namespace SHAREPOINT {
namespace {

constexpr std::time_t kLifetimeSeconds = std::chrono::seconds(std::chrono::days(20)).count();
constexpr std::chrono::hours kRenewalInterval{25};
constexpr std::chrono::hours kCheckInterval{1};
constexpr long kCloseTimeoutSeconds = 5;

// By this the web hook tells Graph's calls from those of strangers.
constexpr char kClientState[] = TESSARA_WEBHOOK_CLIENT_STATE;

}  // namespace

std::optional<std::chrono::seconds> Subscriptions::Keep(const std::vector<std::string>& drives,
                                                        const std::string& webhook_url) {
  bool all_watched = true;
  for (const std::string& drive : drives) {
    const auto known = by_drive_.find(drive);
    if (known != by_drive_.end() && StaysAlive(known->second)) continue;
    by_drive_.erase(drive);
    if (!StartWatch(drive, webhook_url)) all_watched = false;
  }
  if (!all_watched) return std::nullopt;
  return kCheckInterval;
}

bool Subscriptions::StartWatch(const std::string& drive, const std::string& webhook_url) {
  TS_LOG(DEBUG, kLogProtocol, "%s [%s]", __func__, drive.c_str());
  const JsonObject wish =
      JsonOf({{"changeType", "updated"},
              {"notificationUrl", webhook_url},
              {"resource", "/drives/" + drive + "/root"},
              {"expirationDateTime", TimeToRFC3339(std::time(nullptr) + kLifetimeSeconds)},
              {"clientState", kClientState}});
  Subscription made = {.id = "", .renewed = platform::Now()};
  const auto ask = [&](CURLImpl& curl) { return api_.Perform(curl, "POST", url_, wish); };
  if (api_.Query("StartWatch", ask, Fills(made)) != AERROR::SUCCESS) {
    return false;
  }
  by_drive_[drive] = made;
  return true;
}

// Graph refuses an end that lies too far ahead. That does no harm: a later renewal succeeds in
// time.
bool Subscriptions::StaysAlive(Subscription& subscription) {
  if (subscription.expires <= std::time(nullptr)) return false;
  if (platform::Now() - subscription.renewed < kRenewalInterval) return true;
  subscription.renewed = platform::Now();
  const auto ask = [&](CURLImpl& curl) {
    return api_.Perform(
        curl, "PATCH", url_ + "/" + subscription.id,
        JsonOf({{"expirationDateTime", TimeToRFC3339(subscription.expires + kLifetimeSeconds)}}));
  };
  return api_.Query("RenewWatch", ask, Fills(subscription),
                    {{http::kNotFound, AERROR::FILE_NOT_FOUND}}) != AERROR::FILE_NOT_FOUND;
}

StatusHandlers Subscriptions::Fills(Subscription& subscription) {
  return OnJson([&subscription](const JsonObject& granted) {
    const std::optional<time_t> expires = ParseRFC3339(granted.TextAt("expirationDateTime"));
    if (!expires) return AERROR::FAILED;
    subscription.id = granted.GetObject("id");
    subscription.expires = *expires;
    return AERROR::SUCCESS;
  });
}

void Subscriptions::CloseWatch() {
  for (const auto& [drive, subscription] : std::exchange(by_drive_, {})) {
    const auto ask = [&, url = url_ + "/" + subscription.id](CURLImpl& curl) {
      curl.SetAbort({});
      curl.SetOperationTimeout(kCloseTimeoutSeconds);
      return api_.Perform(curl, "DELETE", url);
    };
    if (api_.Query<NoBackoff>("CloseWatch", ask) == AERROR::TIMEDOUT) return;
  }
}

}  // namespace SHAREPOINT
