#pragma once

#include <functional>
#include <future>
#include <mutex>
#include <string>

#include "common/aerror.h"
#include "platform/clock.h"

namespace SWIFT {

struct Credentials {
  std::string auth_url;
  std::string user;
  std::string key;
};

// What a sign-in yields.
struct Grant {
  std::string storage_url;  // without a final "/"
  std::string token;
  std::string storage_token;
  platform::TimePoint renew_at = {};
};

// Who signs in, and the token in force. Thread-safe: callers that need a new token at the same time
// share one sign-in and its result.
class Session {
 public:
  // Updates `grant`, which holds the last one. What it wrote before a failure is dropped. It is
  // `mounted` when nobody has typed the credentials a moment ago.
  using SignIn = std::function<AERROR(const Credentials& credentials, bool mounted, Grant& grant)>;

  explicit Session(SignIn sign_in) : sign_in_(std::move(sign_in)) {}

  Credentials credentials() const;
  void set_credentials(Credentials credentials);
  Grant grant() const;

  AERROR Renew();  // For Connect; the others are a mounted drive's.
  AERROR RenewIfDue();
  // Does nothing when the `rejected` token has been replaced already.
  AERROR Replace(const std::string& rejected);

 private:
  AERROR RenewIf(const std::function<bool(const Grant&)>& needed, bool mounted = true);

  const SignIn sign_in_;
  mutable std::mutex mutex_;
  Credentials credentials_;
  Grant grant_;
  std::shared_future<AERROR> under_way_;
};

}  // namespace SWIFT
