#include "agent/accounts/sessions.h"

#include <algorithm>

#include "agent/accounts/push_link.h"
#include "agent/base/events.h"
#include "agent/base/log.h"
#include "agent/mounts/mounts.h"
#include "agent/settings/proxy.h"
#include "agent/store/account_list.h"
#include "agent/store/drive_store.h"
#include "common/control/agent_codes.h"
#include "common/guarded.h"
#include "common/http/backoff.h"
#include "common/json_of.h"

namespace agent {
namespace {

using Told = DriveSync::Told;

constexpr std::string_view kDriveOps[] = {"item_created", "item_removed", "item_updated",
                                          "team_item_published", "team_item_unpublished"};
// A request's own limit, and some; only the unmount of a removed drive takes longer.
constexpr std::chrono::seconds kTimeForFirstList{12};
constexpr std::chrono::seconds kPauseBeforeNextExchange{10};

}  // namespace

Sessions::Sessions(AccountList& accounts, DriveStore& store, const Proxy& proxy, Mounts& mounts,
                   WorkQueue& service_events)
    : accounts_(accounts),
      store_(store),
      proxy_(proxy),
      mounts_(mounts),
      service_events_(service_events),
      sync_(store, mounts) {
  for (const AccountPtr& account : accounts_.All()) mounts_.table().AddOwner(account->owner_tag);
}

void Sessions::Resume(Deadline deadline) {
  std::vector<std::future<void>> refreshes;
  for (const AccountPtr& account : accounts_.All()) {
    StartPush(account);
    if (deadline.HasPassed()) continue;
    refreshes.push_back(account->messages.Submit([=, this] { Refresh(account, Told::kNot); }));
  }
  for (const auto& refresh : refreshes) refresh.wait_for(deadline.Left());
}

Sessions::SignInResult Sessions::SignIn(const SignInRequest& request) {
  AccountPtr account = accounts_.Find(request.token);
  if (!account) {
    account = std::make_shared<Account>(request.token, proxy_.AccountService());
    if (const AERROR result = account->core.Refresh()) {
      return {result == AERROR::AUTH_FAILED ? result : AERROR::SERVER_NOT_FOUND};
    }
    if (!request.session.empty()) account->core.SetSession(request.session);
    const SignInResult admitted = Admit(account, request.force);
    if (admitted.code != agent_code::kSuccess) return admitted;
    account = admitted.account;
  }
  account->remember = request.remember;
  accounts_.Save(*account);
  return {agent_code::kSuccess, account};
}

Sessions::SignInResult Sessions::Admit(const AccountPtr& account, bool force) {
  const UserInfo user = account->core.GetUserInfo();
  const auto in_the_way = [&](const Account& other) {
    const UserInfo other_user = other.core.GetUserInfo();
    return other.token == account->token || other_user.email == user.email ||
           (!other_user.multi_user && !user.multi_user);
  };
  while (const AccountPtr other = accounts_.Add(account, in_the_way)) {
    if (other->token == account->token) {
      // Another sign-in with it was quicker, or its sign-out is about to make it void.
      return other->leaving ? SignInResult{AERROR::AUTH_FAILED}
                            : SignInResult{agent_code::kSuccess, other};
    }
    // The same user's older token gives way unasked, and leaves him his drives.
    const bool is_same_user = other->Email() == user.email;
    if (!force && !is_same_user && !other->leaving) {
      return {agent_code::kOtherAccountSignedIn, other};
    }
    const bool was_leaving = other->leaving;
    SignOut(other, is_same_user ? CachedDrives::kKeep : CachedDrives::kDelete);
    if (was_leaving) continue;
    PublishPushMessage(other->token, JsonOf({{"op", "logout"}, {"to_process", 0}}));
  }
  TS_LOG(MESSAGE, kLogAgent, "An account has signed in");
  mounts_.table().AddOwner(account->owner_tag);
  account->is_new = true;
  account->messages.Submit([=, this] { SyncDrives(account, Told::kNot); })
      .wait_for(kTimeForFirstList);
  mounts_.CompareNow("startup");
  StartPush(account);
  return {agent_code::kSuccess, account};
}

void Sessions::Quit(const AccountPtr& account, long long process_id) {
  if (account->processes.Remove(process_id)) UnmountAll(*account);
}

void Sessions::Logout(const AccountPtr& account, long long process_id) {
  const bool was_last = account->processes.Remove(process_id);
  if (process_id == 0 || was_last) return SignOut(account, CachedDrives::kDelete);
  UnmountAll(*account);
}

void Sessions::TokenRefused(const AccountPtr& account) {
  if (account->leaving.exchange(true)) return;
  TS_LOG(WARNING, kLogAgent, "The server has refused an account's token");
  account->messages.Post([=, this] {
    // Nobody has asked for it: a server that has lost its data refuses everybody.
    SignOut(account, CachedDrives::kKeep);
    PublishPushMessage(account->token, JsonOf({{"op", "logout"}, {"to_process", 0}}));
  });
}

void Sessions::TakeWriteBack(const JsonObject& protocol_info) {
  for (const AccountPtr& account : accounts_.All()) {
    if (sync_.TakeWriteBack(*account, protocol_info)) AskServer(account);
  }
}

void Sessions::AskServer(const AccountPtr& account) {
  if (account->exchange_is_queued.exchange(true)) return;
  account->messages.Post([=, this] {
    account->exchange_is_queued = false;
    SyncDrives(account, Told::kNot);
  });
}

// What a failed request would have told is not told again.
void Sessions::AskServerLater(const AccountPtr& account) {
  if (account->leaving || account->retry_is_due.exchange(true)) return;
  RunDetached(kLogAgent, __func__, [=, this] {
    std::this_thread::sleep_for(RetryPause(kPauseBeforeNextExchange));
    account->retry_is_due = false;
    AskServer(account);
  });
}

void Sessions::StartPush(const AccountPtr& account) {
  const std::lock_guard lock(links_mutex_);
  if (account->leaving || links_.contains(account.get())) return;
  // A refused web socket does not say why, so the token is tried first.
  PushLink::Handlers handlers{
      .may_connect = [=, this] { return RefreshUser(account); },
      .connected = [=,
                    this] { account->messages.Post([=, this] { Refresh(account, Told::kNot); }); },
      .message =
          [=, this](const std::string& text) {
            const auto message = JsonObject::Parse(text);
            if (!message || !message->IsObject()) return;
            account->messages.Post([=, this] { HandleMessage(account, *message); });
          }};
  const auto link = std::make_shared<PushLink>(account->token, std::move(handlers));
  links_[account.get()] = link;
  link->Start();
}

void Sessions::StopPush(const Account& account) {
  const std::lock_guard lock(links_mutex_);
  if (auto link = links_.extract(&account)) link.mapped()->Stop();
}

bool Sessions::RefreshUser(const AccountPtr& account) {
  if (account->leaving) return false;
  const auto known = [&core = account->core] {
    return core.GetUserInfo().ToJson().ToText() + core.GetSession();
  };
  const std::string before = known();
  const AERROR result = account->core.Refresh();
  if (result == AERROR::AUTH_FAILED) TokenRefused(account);
  if (known() != before) accounts_.Save(*account);
  return result == AERROR::SUCCESS;
}

void Sessions::Refresh(const AccountPtr& account, Told told, const DriveSync::Holder& holder) {
  if (!RefreshUser(account)) return AskServerLater(account);
  SyncDrives(account, told, holder);
}

void Sessions::SyncDrives(const AccountPtr& account, Told told, const DriveSync::Holder& holder) {
  if (account->leaving) return;
  const AERROR result = sync_.Sync(account, told, holder);
  if (result == AERROR::AUTH_FAILED) TokenRefused(account);
  if (result == AERROR::SERVER_NOT_FOUND) AskServerLater(account);
}

void Sessions::HandleMessage(const AccountPtr& account, JsonObject message) {
  if (account->leaving) return;
  const std::string op = message.TextAt("op");
  TS_LOG(DEBUG, kLogAgent, "Push message [%.40s]", op.c_str());
  const long long process_id = message.NumberAt("to_process");
  // An interface heeds only a logout that names a process, or 0 for all.
  if (op == "logout") message.Insert("to_process", process_id);
  // Once all that it tells of is done. Where drives go off that takes as long as their uploads, and
  // other news doesn't wait for it.
  const DriveSync::Holder publish(
      nullptr, [account, message](void*) { PublishPushMessage(account->token, message); });
  if (op == "logout") {
    RunDetached(kLogAgent, "logout",
                [this, account, process_id, publish] { Logout(account, process_id); });
  }
  if (std::ranges::count(kDriveOps, op) > 0) Refresh(account, Told::kByMessage, publish);
}

void Sessions::UnmountAll(const Account& account) {
  mounts_.Adopt(account.owner_tag);
  mounts_.TakeAllOff(account.owner_tag);
}

// It may run twice at once for one account.
void Sessions::SignOut(const AccountPtr& account, CachedDrives cached) {
  account->leaving = true;
  StopPush(*account);
  mounts_.Adopt(account->owner_tag);
  mounts_.table().RemoveOwner(account->owner_tag);
  mounts_.TakeAllOff(account->owner_tag, Deadline(Mounts::kTimeAtSignOut));
  // A drive's last renewed token arrives with its unmount, and only the server will keep it.
  service_events_.Run([] {});
  sync_.SendUnsent(*account);

  const std::string email = account->Email();
  account->server_turns.Run([&] {
    if (std::ranges::count(accounts_.All(), account) == 0) return;
    if (const AERROR result = account->core.Logout(); result && result != AERROR::AUTH_FAILED) {
      TS_LOG(ERROR, kLogAgent, "The token could not be revoked: %d", result);
    }
    if (cached == CachedDrives::kDelete) {
      store_.Note(email,
                  [](Drives& drives) { std::erase_if(drives, std::not_fn(&Drive::IsLocal)); });
    }
    accounts_.Remove(*account);
    TS_LOG(MESSAGE, kLogAgent, "An account has signed out");
  });
}

}  // namespace agent
