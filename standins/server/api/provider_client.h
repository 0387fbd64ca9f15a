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
  std::string verifier;  // PKCE
};

// The provider's answer, which holds an access token. Blocks; any thread. Throws a 400 when the
// provider refuses, and a 502 when it fails or can't be reached.
JsonObject RequestTokens(const Provider& provider, Fields grant);

// The address that the answer's "id_token" vouches for, if any.
std::optional<std::string> VerifiedEmail(const Provider& provider, const JsonObject& tokens);

}  // namespace server
