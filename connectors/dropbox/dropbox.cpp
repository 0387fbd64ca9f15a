// Signing in, and what every request shares.
#include "connectors/dropbox/dropbox.h"

#include "common/text.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace DROPBOX_BIZ {
namespace {

constexpr long long kDefaultWaitSeconds = 5;
constexpr long long kLongestWaitSeconds = 3600;
constexpr int kWaitsPerCall = 10;

// The handler of 429 for one call: waits as long as Dropbox says, unless `hurried`.
StatusHandler WaitAsTold(std::function<bool()> hurried) {
  return [waits = 0, hurried = std::move(hurried)](_CURLRTN& answer) mutable {
    if (++waits > kWaitsPerCall) return AERROR::FAILED;
    const long long told = ParseInteger(answer.Header("Retry-After")).value_or(0);
    const std::chrono::seconds time(told == 0 ? kDefaultWaitSeconds
                                              : std::clamp(told, 0LL, kLongestWaitSeconds));
    const auto cancelled = [&] { return hurried() || answer.handle->progress().Cancelled(); };
    return WaitBeforeRetry(time, cancelled) ? AERROR::RETRY : AERROR::FAILED;
  };
}

}  // namespace

std::string DropboxBiz::OptionForm() { return forms::ChangeFollowingForm(); }

DropboxBiz::DropboxBiz(IProtocolManager* manager, const ConnectorInfo& info, Edition edition)
    : OAuthService(manager, info, StoredTokens::kNone),
      edition_(edition),
      records_(edition),
      tracker_(std::bind_front(&DropboxBiz::ReadChanges, this)) {}

AERROR DropboxBiz::FetchAccount(Account& account, bool first) {
  const auto ask = [this](const char* call, const StatusHandlers& handlers) {
    return Query<Backoff>(
        "Process", [&](CURLImpl& curl) { return Perform(curl, "POST", api_ + call, JsonObject()); },
        handlers, {{http::kTooManyRequests, AERROR::FAILED}});
  };
  const auto read_user = [&](const JsonObject& user) {
    account.user = user.TextAt("name/display_name") + " (" + user.TextAt("email") + ")";
    account.root_id = user.GetObject("root_info/root_namespace_id");
  };
  const auto read_space = [&](const JsonObject& space) {
    account.total = space.GetObject("allocation/allocated");
    account.used = space.GetObject("used");
  };
  if (first) {
    const AERROR result = ask("/users/get_current_account", OnJson(read_user));
    if (result != AERROR::SUCCESS) return result;
  }
  return ask("/users/get_space_usage", OnJson(read_space));
}

void DropboxBiz::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "use_get_changes") SetFeature(kFeatureReportsChanges, BoolValue(entry));
}

void DropboxBiz::AddCommonHandlers(StatusHandlers& exact_handlers) {
  OAuthService::AddCommonHandlers(exact_handlers);
  exact_handlers.emplace(http::kTooManyRequests, WaitAsTold([this] { return unmounting(); }));
}

void DropboxBiz::SelectRoot(CURLImpl& curl) const {
  if (edition_ == Edition::kPersonal) return;
  curl.AddHeader("Dropbox-API-Path-Root",
                 JsonOf({{".tag", "root"}, {"root", account().root_id}}).ToText());
}

_CURLRTN DropboxBiz::PerformCall(CURLImpl& curl, const char* call,
                                 const JsonObject& arguments) const {
  SelectRoot(curl);
  return Perform(curl, "POST", api_ + "/files/" + call, arguments);
}

AERROR DropboxBiz::Call(const char* name, const char* call, const JsonObject& arguments,
                        const StatusHandlers& class_handlers, _CURLRTN* answer) {
  return Query<Backoff>(
      name, [&](CURLImpl& curl) { return PerformCall(curl, call, arguments); }, class_handlers, {},
      {}, answer);
}

}  // namespace DROPBOX_BIZ
