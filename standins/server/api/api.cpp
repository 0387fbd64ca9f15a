#include "standins/server/api/api.h"

#include "common/text.h"

namespace server {

Api::Api(const Settings& chosen) : settings(chosen), store(chosen.DatabasePath()) {
  for (const auto add : {AddSignInRoutes, AddDriveRoutes, AddLockRoutes, AddBrokerRoutes,
                         AddChangeRoutes, AddVersionRoutes, AddPages}) {
    add(*this);
  }
}

void Api::Open(const char* method, const char* pattern, OpenHandler handler) {
  router_.Add(method, pattern, std::bind_front(std::move(handler), std::ref(*this)));
}

void Api::WithToken(const char* method, const char* pattern, TokenHandler handler) {
  router_.Add(method, pattern, [this, handler = std::move(handler)](const Request& request) {
    const Device caller = Caller(request);
    if (!caller.approved) throw Response::Error(401, "This device awaits its approval.");
    if (caller.account.awaits_first_use) store.accounts.NoteFirstUse(caller.account);
    return handler(*this, request, caller);
  });
}

Device Api::Caller(const Request& request) const {
  constexpr std::string_view kScheme = "token ";
  const std::string header = request.headers.Get("authorization");
  if (AsciiLower(header).starts_with(kScheme)) {
    const auto device = store.accounts.DeviceOfToken(Trimmed(header.substr(kScheme.size())));
    if (device) return *device;
  }
  throw Response::Error(401, "The token is missing or void.");
}

}  // namespace server
