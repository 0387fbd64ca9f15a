// An OAuth 2 provider whose user consents at once. It checks the client's secret, and a refresh
// token is good until it has issued another. PKCE it demands as the service for which it stands
// documents that beside a secret, and else refuses. Link test_oauth_provider.
//
//   fake::Running<fake::OAuthProvider> provider(&box);  // issues the tokens that this fake takes
//   provider.RegisterAt(server, "box");                 // or "login.google"
//   test::Browse(address);                              // what the user's browser would do
#pragma once

#include <map>
#include <string>

#include "connectors/tests/fake/service.h"
#include "standins/server/tests/account_server.h"

namespace fake {

class OAuthProvider : public Service {
 public:
  static constexpr char kClientId[] = "client-1", kClientSecret[] = "secret of the client";

  // Its tokens are the current ones of `storage`, which must outlive it: ExpireToken there ends the
  // access token. Without one they are "token-N" and "refresh-N", and each renewal counts N up.
  explicit OAuthProvider(const Service* storage = nullptr);

  // Writes that section of the server's settings.
  void RegisterAt(const test::AccountServer& server, const std::string& section) const;

  // The user whom its "id_token" vouches for.
  void SetUser(const std::string& email, bool verified = true);
  // What it tells with each code: where the account is kept, and the host that gives its tokens.
  void SetRegion(const std::string& location, const std::string& host);
  // While set, the user says no.
  void Deny(bool deny);

 private:
  struct Consent {
    std::string challenge;
    std::string redirect_uri;
  };

  Response Authorize(const Request& request);
  Response Token(const Request& request);
  bool Redeem(Fields& form);
  std::string IdToken() const;

  const Service* const storage_;
  std::map<std::string, Consent> consents_;  // By their codes.
  int last_code_ = 0, number_ = 1;
  std::string good_refresh_token_;
  std::string email_, region_;
  bool verified_ = true, deny_ = false;
};

}  // namespace fake
