// Signing in, and what every request shares.
#include "connectors/dropbox/dropbox.h"

#include <utility>

#include "common/http/host_call.h"
#include "common/log.h"
#include "common/text.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace DROPBOX_BIZ {
namespace {

constexpr long long kDefaultWaitSeconds = 5;
constexpr long long kLongestWaitSeconds = 3600;
constexpr int kWaitsPerCall = 10;

constexpr int kUnprocessable = 422;

// The handler of 429 for one call: waits as long as Dropbox says, unless `hurried`.
StatusHandler WaitAsTold(std::function<bool()> hurried) {
  return [waits = 0, hurried = std::move(hurried)](_CURLRTN& answer) mutable {
    if (++waits > kWaitsPerCall) return AERROR::FAILED;
    const long long told = ParseInteger(answer.Header("Retry-After")).value_or(0);
    const std::chrono::seconds time(told == 0 ? kDefaultWaitSeconds
                                              : std::clamp(told, 0LL, kLongestWaitSeconds));
    answer.handle->progress().line->NoteBusy(RetryPause(time));
    if (HostCall::Current().is_in_haste()) return AERROR::RETRY;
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
    const auto post = [&](CURLImpl& curl) {
      curl.OnlyAsk();
      return Perform(curl, "POST", api_ + call, JsonObject());
    };
    return Query<Backoff>("Process", post, handlers, {{http::kTooManyRequests, AERROR::FAILED}});
  };
  const auto read_user = [&](const JsonObject& user) {
    account.id = user.TextAt("account_id");
    account.user = user.TextAt("name/display_name") + " (" + user.TextAt("email") + ")";
    const std::string root = user.GetObject("root_info/root_namespace_id");
    const std::lock_guard lock(state_mutex_);
    root_ = root;
  };
  const auto read_space = [&](const JsonObject& space) {
    account.total = space.GetObject("allocation/allocated");
    account.used = space.GetObject("used");
    if (space.TextAt("allocation/.tag") != "team") return;
    // What the team has left, or less where it limits the user.
    const unsigned long long by_user = account.used, by_team = space.GetObject("allocation/used");
    const unsigned long long limit = space.NumberAt("allocation/user_within_team_space_allocated");
    const std::string kind = space.TextAt("allocation/user_within_team_space_limit_type/.tag");
    const auto free = [](unsigned long long total, unsigned long long used) {
      return total - std::min(total, used);
    };
    const bool is_limited =
        limit > 0 && kind == "stop_sync" && free(limit, by_user) < free(account.total, by_team);
    if (is_limited) account.total = limit;
    account.used = is_limited ? by_user : by_team;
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
  exact_handlers.emplace(kUnprocessable, FollowRoot());
}

StatusHandler DropboxBiz::FollowRoot() {
  return [this, has_followed = false](_CURLRTN& answer) mutable {
    const std::string root = ErrorTextAt(answer, "error/invalid_root/root_namespace_id");
    if (root.empty() || std::exchange(has_followed, true)) return AERROR::FAILED;
    TS_LOG(MESSAGE, kLogProtocol, "The user's root is now %s", root.c_str());
    const std::lock_guard lock(state_mutex_);
    if (root_ != root) cursor_.clear();  // The changes that it leads to are the old root's.
    root_ = root;
    return AERROR::RETRY;
  };
}

std::string DropboxBiz::root() const {
  const std::lock_guard lock(state_mutex_);
  return root_;
}

void DropboxBiz::SelectRoot(CURLImpl& curl) const {
  if (edition_ == Edition::kPersonal) return;
  curl.AddHeader("Dropbox-API-Path-Root", JsonOf({{".tag", "root"}, {"root", root()}}).ToText());
}

_CURLRTN DropboxBiz::PerformCall(CURLImpl& curl, const char* call,
                                 const JsonObject& arguments) const {
  const std::string_view function = call;
  if (function.starts_with("get_") || function.starts_with("list_")) curl.OnlyAsk();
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
