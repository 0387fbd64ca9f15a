// What the cloud services publish about signing in to them: where a browser and the server go, what
// to ask for, and how the keeper of this server registers the client that he needs there.
#pragma once

#include <string_view>

namespace server {

struct KnownService {
  std::string_view type;  // As the connectors call it, and so the section in server.ini.
  const char* authorize_url;
  const char* token_url;
  const char* scopes;       // Empty where the registration alone tells them.
  const char* register_at;  // A sentence each, for the keeper.
  const char* permissions;
};

// Null for another type.
const KnownService* FindKnownService(std::string_view type);

}  // namespace server
