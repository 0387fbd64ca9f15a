// What the cloud services publish about signing in to them: where a browser and the server go, what
// to ask for, and how the keeper of this server registers the client that he needs there.
#pragma once

#include <string_view>

namespace server {

// Which proof a service takes from a client that has a secret.
enum class Proof {
  kSecret,         // PKCE is for clients without one; some refuse both together.
  kSecretAndPkce,  // Documented together.
};

struct KnownService {
  std::string_view type;      // As the connectors call it, and so the section in server.ini.
  const char* authorize_url;  // Empty where the keeper has to name such a service.
  const char* token_url;
  Proof proof;
  const char* scopes;       // Empty where the registration alone tells them.
  const char* register_at;  // A sentence each, for the keeper. Their "https://" become links.
  const char* permissions;
  const char* finally = "";
};

// Null for another type.
const KnownService* FindKnownService(std::string_view type);

}  // namespace server
