#include "standins/server/api/channels.h"

#include <algorithm>

#include "common/json_of.h"
#include "common/text.h"

namespace server {
namespace {

constexpr std::string_view kOwnLocksTopic = "/filelock", kTeamLocksTopic = "/filelock/team/";
constexpr int kMostListenersOfAChannel = 16;

}  // namespace

bool Channels::Join(const std::string& name, Subscriber* subscriber) {
  const std::optional<Channel> channel = Identify(name);
  if (!channel) return false;
  if (std::ranges::count(listeners_, name, &Listener::name) == kMostListenersOfAChannel) {
    Dismiss(std::ranges::find(listeners_, name, &Listener::name)->subscriber);
  }
  listeners_.push_back({name, *channel, subscriber});
  return true;
}

void Channels::Leave(Subscriber* subscriber) {
  listeners_.remove_if([=](const Listener& listener) { return listener.subscriber == subscriber; });
}

void Channels::Review() {
  for (const Listener& listener : std::list(listeners_)) {
    const std::optional<Channel> now = Identify(listener.name);
    const bool of_account = listener.channel.kind == Kind::kAccount;
    if (!now && of_account) {
      listener.subscriber->Send(JsonOf({{"op", "logout"}, {"to_process", 0}}).ToText());
    }
    // An agent asks for the account and its drives each time it has connected.
    const Account& before = listener.channel.account;
    if (!now || (of_account && (now->account.team != before.team ||
                                now->account.maintainer != before.maintainer))) {
      Dismiss(listener.subscriber);
    }
  }
}

Channels::SignInChannel Channels::OpenSignInChannel(std::optional<uid_t> user,
                                                    const std::string& device_secret) {
  const std::string id = NewSecret();
  return {id, sign_ins_.Issue({id, user, device_secret})};
}

std::optional<Channels::SignIn> Channels::FindSignIn(const std::string& lookup_key) {
  return sign_ins_.Find(lookup_key);
}

bool Channels::IsSignInChannel(const std::string& name) {
  return sign_ins_.Any(
      [&](const std::string&, const SignIn& sign_in) { return SameSecret(sign_in.channel, name); });
}

void Channels::Tell(const std::string& name, const JsonObject& message) {
  Send([&](const Listener& listener) { return listener.name == name; }, message);
}

void Channels::TellAccounts(const std::function<bool(const Account&)>& concerned,
                            const JsonObject& message) {
  Send(
      [&](const Listener& listener) {
        return listener.channel.kind == Kind::kAccount && concerned(listener.channel.account);
      },
      message);
}

void Channels::TellLockListeners(const Drive& drive, const JsonObject& message) {
  Send(
      [&](const Listener& listener) {
        const Channel& channel = listener.channel;
        return drive.IsTeamDrive()
                   ? channel.kind == Kind::kTeamLocks && channel.drive == drive.id
                   : channel.kind == Kind::kOwnLocks && channel.account.id == drive.account;
      },
      message);
}

std::optional<Channels::Channel> Channels::Identify(const std::string& name) {
  if (IsSignInChannel(name)) return Channel();
  const size_t token_size = std::min(name.find('/'), name.size());
  if (const auto device = store_.accounts.DeviceOfToken(name.substr(0, token_size))) {
    if (!device->approved) return std::nullopt;
    return IdentifyTopic(device->account, std::string_view(name).substr(token_size));
  }
  const auto subscription = store_.subscriptions.OfChannel(name);
  const auto device =
      subscription ? store_.accounts.DeviceOfToken(subscription->token) : std::nullopt;
  if (device && store_.drives.FindSeenBy(device->account, subscription->drive)) return Channel();
  return std::nullopt;
}

std::optional<Channels::Channel> Channels::IdentifyTopic(const Account& account,
                                                         std::string_view topic) const {
  if (topic.empty()) return Channel{Kind::kAccount, account};
  if (topic == kOwnLocksTopic) return Channel{Kind::kOwnLocks, account};
  if (!topic.starts_with(kTeamLocksTopic)) return std::nullopt;
  const auto drive = store_.drives.FindSeenBy(
      account, ParseInteger(topic.substr(kTeamLocksTopic.size())).value_or(0));
  if (!drive || !drive->IsTeamDrive()) return std::nullopt;
  return Channel{Kind::kTeamLocks, account, drive->id};
}

void Channels::Send(const std::function<bool(const Listener&)>& concerned,
                    const JsonObject& message) {
  std::vector<Subscriber*> subscribers;  // One may leave while it is sent to.
  for (const Listener& listener : listeners_) {
    if (concerned(listener)) subscribers.push_back(listener.subscriber);
  }
  const std::string text = message.ToText();
  for (Subscriber* subscriber : subscribers) subscriber->Send(text);
}

void Channels::Dismiss(Subscriber* subscriber) {
  Leave(subscriber);
  subscriber->Close();
}

}  // namespace server
