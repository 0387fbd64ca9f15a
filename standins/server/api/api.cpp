#include "standins/server/api/api.h"

#include "common/text.h"
#include "common/url.h"

namespace server {
namespace {

// Where the address leads, as "host:port".
std::string PlaceOf(const std::string& url) {
  const UrlParts parts = SplitUrl(url);
  return parts.host + ":" + parts.port;
}

// Any other name may be a web page's, whose owner has made it lead here.
bool IsOwnName(const std::string& host, const std::string& public_url) {
  if (host.empty()) return false;  // It is malformed.
  const bool is_number = host[0] == '[' || host.find_first_not_of("0123456789.") == host.npos;
  return is_number || host == "localhost" || host == SplitUrl(public_url).host;
}

}  // namespace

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

bool Api::IsFromForeignPage(const Request& request) const {
  const std::string public_url = settings.PublicUrl(), origin = request.headers.Get("origin");
  const std::string asked =
      (request.encrypted ? "https://" : "http://") + request.headers.Get("host");
  // Through TLS the certificate has vouched for the name.
  if (!request.encrypted && request.headers.contains("host") &&
      !IsOwnName(SplitUrl(asked).host, public_url)) {
    return true;
  }
  return !origin.empty() && PlaceOf(origin) != PlaceOf(asked) &&
         PlaceOf(origin) != PlaceOf(public_url);
}

}  // namespace server
