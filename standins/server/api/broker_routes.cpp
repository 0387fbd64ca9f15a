// Signing in at a provider: to a storage service, or with its help to an account here. The client's
// secret never leaves this server, and no provider's token stays in it.
#include <memory>

#include "common/json_of.h"
#include "common/text.h"
#include "standins/server/api/api.h"
#include "standins/server/api/provider_client.h"

namespace server {
namespace {

constexpr std::chrono::seconds kCodeTime{60};

// The client that has begun a sign-in to a storage. A code that a web page plants in another
// client's listener fits neither its device nor its port.
struct StorageClient {
  bool operator==(const StorageClient&) const = default;

  std::string type;
  std::string guid;
  std::string redirect_uri;
};

struct SocialClient {
  std::string channel;
  std::string guid;
  std::string device_name;
};

struct Visit {
  Authorization authorization;
  std::variant<StorageClient, SocialClient> client;
};

struct Code {
  StorageClient client;
  Provider provider;
  Fields grant;
};

struct Broker {
  Tickets<Visit> visits{Channels::kSignInTime};  // By their "state".
  Tickets<Code> codes{kCodeTime};
};

std::string CallbackUrl(const Api& api) { return api.settings.PublicUrl() + "/oauth/callback/"; }

bool IsLocalListener(std::string_view uri) {
  constexpr std::string_view kStart = "http://localhost:";
  if (!uri.starts_with(kStart)) return false;
  uri.remove_prefix(kStart.size());
  const long long port = ParseInteger(uri).value_or(0);
  return port > 0 && port <= 65535 && uri == std::to_string(port);
}

Response HowToSetUp(const Api& api, const std::string& section) {
  return Response::Page(string_format(
      "This server is not set up for that service yet.\n\n"
      "Register a client at the provider, with the redirect address\n\n    %s\n\n"
      "and write into server.ini (~/Library/Application Support/Tessara3 on the server):\n\n"
      "    [%s]\n    AUTHORIZE_URL=\n    TOKEN_URL=\n    CLIENT_ID=\n    CLIENT_SECRET=\n"
      "    SCOPES=\n\nThen try again; no restart is needed.\n",
      CallbackUrl(api).c_str(), section.c_str()));
}

Response SendToProvider(Broker& broker, const Visit& visit) {
  return Response::Redirect(visit.authorization.Url(broker.visits.Issue(visit)));
}

// Its members are texts, as which the clients compare them.
void TellFailure(Api& api, const std::string& channel) {
  api.channels.Tell(channel, JsonOf({{"code", "1"}}));
}

Response FailSocialSignIn(Api& api, const SocialClient& client, const std::string& reason) {
  TellFailure(api, client.channel);
  return Response::Page("You are not signed in. " + reason + "\n", 403);
}

Answer BeginStorageSignIn(Broker& broker, Api& api, const Request& request) {
  const Fields& query = request.query;
  const StorageClient client{query.Get("type"), query.Get("guid"), query.Get("redirect_uri")};
  const std::string first_type = client.type.substr(0, client.type.find(';'));
  if (!IsPlainWord(first_type) || client.guid.empty() || !IsLocalListener(client.redirect_uri)) {
    return Response::Page("This is not a sign-in that Tessara has begun.\n", 400);
  }
  const auto provider = api.settings.StorageProvider(client.type);
  if (!provider) return HowToSetUp(api, first_type);
  return SendToProvider(broker, {{*provider, CallbackUrl(api)}, client});
}

Answer BeginSocialSignIn(Broker& broker, Api& api, const Request& request) {
  constexpr std::string_view kStart = "/auth_completed/";
  const std::string next = request.query.Get("next");
  const size_t mark = next.find('?');
  const auto channel =
      next.starts_with(kStart) && mark != next.npos
          ? api.channels.SignInChannelOf(next.substr(kStart.size(), mark - kStart.size()))
          : std::nullopt;
  if (!channel || !IsPlainWord(request.argument)) {
    return Response::Page("This sign-in has run out. Begin it again in Tessara.\n", 400);
  }
  const Fields form = ParseForm(next.substr(mark + 1));
  const SocialClient client{*channel, form.Get("guid"), form.Get("name")};
  if (client.guid.empty()) return FailSocialSignIn(api, client, "The device is not named.");
  const auto provider = api.settings.LoginProvider(request.argument);
  if (provider) return SendToProvider(broker, {{*provider, CallbackUrl(api)}, client});
  TellFailure(api, *channel);
  return HowToSetUp(api, "login." + request.argument);
}

Response FinishSocialSignIn(Api& api, const SocialClient& client,
                            const std::optional<std::string>& email) {
  if (!email) return FailSocialSignIn(api, client, "The provider has confirmed no address.");
  const auto account = api.store.accounts.Find(*email);
  if (!account) return FailSocialSignIn(api, client, "There is no account for " + *email + ".");
  const Device device = api.store.accounts.SignIn(*account, client.guid, client.device_name);
  if (!device.approved) {
    return FailSocialSignIn(api, client,
                            "Have this device approved, then sign in again: " +
                                CommandLine("approve " + account->email));
  }
  api.channels.Tell(client.channel, JsonOf({{"code", "0"}, {"token", device.token}}));
  return Response::Redirect("/auth_completed/");
}

Answer Callback(Broker& broker, Api& api, const Request& request) {
  const std::optional<Visit> visit = broker.visits.Take(request.query.Get("state"));
  if (!visit) return Response::Page("This sign-in has run out. Begin it again in Tessara.\n", 400);
  const std::string code = request.query.Get("code"), error = request.query.Get("error");
  const bool refused = code.empty() || !error.empty();
  const Provider& provider = visit->authorization.provider;
  const Fields grant = visit->authorization.Grant(code);

  if (const auto* client = std::get_if<StorageClient>(&visit->client)) {
    const std::string query = refused
                                  ? EncodeForm({{"error", error.empty() ? "access_denied" : error}})
                                  : "code=" + broker.codes.Issue({*client, provider, grant}) + "&" +
                                        EncodeForm({{"client_id", provider.client_id}});
    return Response::Redirect(client->redirect_uri + "/?" + query);
  }
  const SocialClient client = std::get<SocialClient>(visit->client);
  if (refused) return FailSocialSignIn(api, client, "The provider has refused.");
  const auto ask = [&api, client, provider, grant]() -> SlowAnswer::Finish {
    std::optional<std::string> email;
    try {
      email = VerifiedEmail(provider, RequestTokens(provider, grant));
    } catch (const Response&) {  // The waiting client must hear of this too.
    }
    return [&api, client, email] { return FinishSocialSignIn(api, client, email); };
  };
  return SlowAnswer{SlowAnswer::Kind::kProviderCall, ask};
}

SlowAnswer PassOnTokens(const Provider& provider, const Fields& grant) {
  const auto ask = [provider, grant]() -> SlowAnswer::Finish {
    const JsonObject given = RequestTokens(provider, grant);
    const std::string type = given.TextAt("token_type");
    JsonObject tokens =
        JsonOf({{"token_type", type.empty() ? "Bearer" : type}, {"client_id", provider.client_id}});
    for (const char* name : {"access_token", "refresh_token", "expires_in", "locationid"}) {
      if (const auto value = given.Find(name)) tokens.Insert(name, *value);
    }
    return [response = Response::Json(tokens)] { return response; };
  };
  return {SlowAnswer::Kind::kProviderCall, ask};
}

Answer Tokens(Broker& broker, Api& api, const Request& request) {
  const JsonObject body = request.Json();
  const std::string grant_type = body.TextAt("grant_type"), type = body.TextAt("type");
  if (grant_type == "authorization_code") {
    const std::optional<Code> code = broker.codes.Take(body.TextAt("code"));
    const StorageClient client{type, body.TextAt("guid"), body.TextAt("redirect_uri")};
    if (!code || code->client != client) return Response::Error(400, "invalid_grant");
    return PassOnTokens(code->provider, code->grant);
  }
  if (grant_type != "refresh_token") return Response::Error(400, "unsupported_grant_type");
  const auto provider = api.settings.StorageProvider(type);
  if (!provider) return Response::Error(400, "This server is not set up for that service.");
  Fields grant = {{"grant_type", grant_type}, {"refresh_token", body.TextAt("refresh_token")}};
  if (grant["refresh_token"].empty()) return Response::Error(400, "invalid_request");
  if (const std::string resource = body.TextAt("resource"); !resource.empty()) {
    grant["resource"] = resource;
  }
  return PassOnTokens(*provider, grant);
}

}  // namespace

void AddBrokerRoutes(Api& api) {
  const auto with_broker = [broker = std::make_shared<Broker>()](auto handler) {
    return [=](Api& api, const Request& request) { return handler(*broker, api, request); };
  };
  api.Open("GET", "/oauth/", with_broker(BeginStorageSignIn));
  api.Open("GET", "/accounts/{}/login/", with_broker(BeginSocialSignIn));
  api.Open("GET", "/oauth/callback/", with_broker(Callback));
  api.Open("POST", "/token/", with_broker(Tokens));
}

}  // namespace server
