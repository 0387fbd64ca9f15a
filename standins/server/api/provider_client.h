// The side of the OAuth 2 code flow that faces a provider.
#pragma once

#include <optional>
#include <string>

#include "standins/server/http/message.h"
#include "standins/server/settings.h"

namespace server {

// One visit of a browser to a provider.
struct Authorization {
  Authorization(Provider chosen, std::string callback);

  // Where to send the browser.
  std::string Url(const std::string& state) const;
  // What makes tokens of the code that the browser has brought back.
  Fields Grant(const std::string& code) const;

  Provider provider;
  std::string callback_url;
  std::string verifier;  // For PKCE; empty without.
};

// Why there are no tokens. `reason` is for people, and has the provider's own words.
struct NoTokens {
  enum class Kind {
    kRefused,        // The code or the refresh token is not good, or not any more.
    kMisconfigured,  // The client is refused, whoever signs in.
    kNoAnswer,
  };
  // To a client, which takes any 4xx for the end of its sign-in.
  Response ToClient() const;

  Kind kind;
  std::string error;  // The provider's code.
  std::string reason;
};

// The provider's answer, which holds an access token. Blocks; any thread. Throws NoTokens.
JsonObject RequestTokens(const Provider& provider, Fields grant);

// The address that the answer's "id_token" vouches for, if any.
std::optional<std::string> VerifiedEmail(const Provider& provider, const JsonObject& tokens);

}  // namespace server
