// The push channels: who may listen on which, and who does. Nothing is kept for absent listeners.
//
//   <token>                      the account's drives have changed; the token has become void
//   <token>/filelock             locks on the account's personal drives
//   <token>/filelock/team/<id>   locks on that team drive
//   <a sign-in's channel>        the outcome of a social sign-in
//   <a subscription's channel>   something has changed at the storage service
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <list>
#include <optional>
#include <string>

#include "standins/server/data/store.h"
#include "standins/server/data/tickets.h"

namespace server {

// The far end of a channel. Neither call may destroy a subscriber before it returns.
class Subscriber {
 public:
  virtual void Send(const std::string& message) = 0;
  virtual void Close() = 0;  // After what was sent.

 protected:
  ~Subscriber() = default;
};

class Channels {
 public:
  static constexpr std::chrono::seconds kSignInTime{300};

  struct SignInChannel {
    std::string id;
    std::string lookup_key;  // Goes through the browser, which so never learns the channel.
  };

  struct SignIn {
    std::string channel;
    std::optional<uid_t> user;
    std::string device_secret;  // It must not pass through the browser either.
  };

  explicit Channels(Store& store) : store_(store) {}

  bool Exists(const std::string& name) { return Identify(name).has_value(); }
  // False when there is no such channel. A subscriber must leave before it is destroyed.
  bool Join(const std::string& name, Subscriber* subscriber);
  void Leave(Subscriber* subscriber);
  // Closes the channels that their listeners may no longer hear. Call it when a right has changed.
  void Review();

  // `user`: whose client asks, if that is known.
  SignInChannel OpenSignInChannel(std::optional<uid_t> user, const std::string& device_secret);
  std::optional<SignIn> FindSignIn(const std::string& lookup_key);
  bool IsSignInChannel(const std::string& name);

  void Tell(const std::string& name, const JsonObject& message);
  void TellAccounts(const std::function<bool(const Account&)>& concerned,
                    const JsonObject& message);
  void TellLockListeners(const Drive& drive, const JsonObject& message);

 private:
  enum class Kind { kAccount, kOwnLocks, kTeamLocks, kAnonymous };
  struct Channel {
    Kind kind = Kind::kAnonymous;
    Account account;
    long long drive = 0;
  };
  struct Listener {
    std::string name;
    Channel channel;
    Subscriber* subscriber;
  };

  std::optional<Channel> Identify(const std::string& name);
  std::optional<Channel> IdentifyTopic(const Account& account, std::string_view topic) const;
  void Send(const std::function<bool(const Listener&)>& concerned, const JsonObject& message);
  void Dismiss(Subscriber* subscriber);

  Store& store_;
  Tickets<SignIn> sign_ins_{kSignInTime};  // By their lookup keys.
  std::list<Listener> listeners_;          // Oldest first.
};

}  // namespace server
