// Signing in at a provider: to a storage service, or with its help to an account here. The client's
// secret never leaves this server, and a provider's tokens stay in it only until the program that
// has begun the sign-in fetches them, a minute at most.
#include <algorithm>
#include <memory>

#include "common/json_of.h"
#include "common/text.h"
#include "common/trust.h"
#include "common/url.h"
#include "platform/loopback.h"
#include "standins/server/api/api.h"
#include "standins/server/api/provider_client.h"
#include "standins/server/known_services.h"

namespace server {
namespace {

constexpr std::chrono::seconds kCodeTime{60};
constexpr size_t kLongestShownName = 100;

// The client that has begun a sign-in to a storage. Only its own code fits it: others may know its
// device and its port, but not what it has made up for this one sign-in.
struct StorageClient {
  bool operator==(const StorageClient&) const = default;

  std::string type;
  std::string guid;
  std::string redirect_uri;
  std::string nonce;  // Older clients have none.
};

struct SocialClient {
  std::string channel;
  std::string guid;
  std::string device_name;
  std::string device_secret;
};

struct Visit {
  Authorization authorization;
  std::optional<uid_t> user;  // Whose browser it is.
  std::variant<StorageClient, SocialClient> client;
};

// A browser that has shown whose account it is, and has yet to ask its user.
struct Question {
  std::string email;
  SocialClient client;
};

struct Code {
  StorageClient client;
  Response tokens;
};

struct Broker {
  Tickets<Visit> visits{Channels::kSignInTime};  // By their "state".
  Tickets<Code> codes{kCodeTime};
  Tickets<Question> questions{Channels::kSignInTime};
};

std::string CallbackUrl(const Api& api) { return api.settings.PublicUrl() + "/oauth/callback/"; }

// The port of "http://localhost:PORT", the only address that a client may have; else 0.
int ListenerPort(std::string_view uri) {
  constexpr std::string_view kStart = "http://localhost:";
  if (!uri.starts_with(kStart)) return 0;
  uri.remove_prefix(kStart.size());
  const long long port = ParseInteger(uri).value_or(0);
  return port > 0 && port <= 65535 && uri == std::to_string(port) ? static_cast<int>(port) : 0;
}

// Whether the client and the browser may be at the two ends of one sign-in. The users of one
// machine see each other's addresses, can listen on any port, and can send each other links; so
// both ends must be one user's. Who asks from other machines, or through a proxy, can't be told.
bool MayBeOneUsers(const Api& api, std::optional<uid_t> one, std::optional<uid_t> other) {
  return one == other || !IsLoopbackUrl(api.settings.PublicUrl());
}

bool IsListenerOf(const Api& api, std::optional<uid_t> user, const StorageClient& client) {
  return (user && platform::IsOnlyListener(*user, ListenerPort(client.redirect_uri))) ||
         !IsLoopbackUrl(api.settings.PublicUrl());
}

Response HowToSetUp(const Api& api, const std::string& section) {
  const KnownService* const known = FindKnownService(section);
  const bool has_addresses = known && *known->authorize_url;
  std::string advice = "This server is not set up for that service yet.\n\n";
  if (known) {
    for (const char* const sentence : {known->register_at, known->permissions, known->finally}) {
      if (*sentence) advice += std::string(sentence) + "\n";
    }
  } else {
    advice += "Register a client at the provider.\n";
  }
  return Response::Guide(
      advice,
      string_format("\nThe redirect address is\n\n    %s\n\n"
                    "Then write into server.ini (~/Library/Application Support/Tessara3 on the "
                    "server):\n\n"
                    "    [%s]\n%s    CLIENT_ID=\n    CLIENT_SECRET=\n%s\n"
                    "and try again; no restart is needed.\n",
                    CallbackUrl(api).c_str(), section.c_str(),
                    has_addresses ? "" : "    AUTHORIZE_URL=\n    TOKEN_URL=\n",
                    has_addresses ? "" : "    SCOPES=\n"));
}

Response SignInHasRunOut() {
  return Response::Page("This sign-in has run out. Begin it again in Tessara.\n", 400);
}

Response SendToProvider(Broker& broker, const Visit& visit) {
  return Response::Redirect(visit.authorization.Url(broker.visits.Issue(visit)));
}

// pCloud keeps each account in one of its regions, and tells with the code whom to ask for tokens.
// The client's secret goes there, so only a neighbour of the known host is asked.
void ChooseRegion(const Fields& query, Provider& provider) {
  const std::string known = SplitUrl(provider.token_url).host, told = query.Get("hostname");
  const size_t name = known.find('.');
  if (name == known.npos || known.find('.', name + 1) == known.npos) return;
  const std::string_view domain = std::string_view(known).substr(name);
  if (!told.ends_with(domain) || !IsPlainWord(told.substr(0, told.size() - domain.size()))) return;
  provider.token_url.replace(provider.token_url.find("://") + 3, known.size(), told);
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
  const StorageClient client{query.Get("type"), query.Get("guid"), query.Get("redirect_uri"),
                             query.Get("nonce")};
  const std::string first_type = client.type.substr(0, client.type.find(';'));
  if (!IsPlainWord(first_type) || client.guid.empty() || !ListenerPort(client.redirect_uri)) {
    return Response::Page("This is not a sign-in that Tessara has begun.\n", 400);
  }
  const auto provider = api.settings.StorageProvider(client.type);
  if (!provider) return HowToSetUp(api, first_type);
  return SendToProvider(broker, {{*provider, CallbackUrl(api)}, request.user, client});
}

Answer BeginSocialSignIn(Broker& broker, Api& api, const Request& request) {
  constexpr std::string_view kStart = "/auth_completed/";
  const std::string next = request.query.Get("next");
  const size_t mark = next.find('?');
  const auto sign_in =
      next.starts_with(kStart) && mark != next.npos
          ? api.channels.FindSignIn(next.substr(kStart.size(), mark - kStart.size()))
          : std::nullopt;
  if (!sign_in || !MayBeOneUsers(api, sign_in->user, request.user) ||
      !IsPlainWord(request.argument)) {
    return SignInHasRunOut();
  }
  const Fields form = ParseForm(next.substr(mark + 1));
  const SocialClient client{sign_in->channel, form.Get("guid"), form.Get("name"),
                            sign_in->device_secret};
  if (client.guid.empty()) return FailSocialSignIn(api, client, "The device is not named.");
  const auto provider = api.settings.LoginProvider(request.argument);
  if (provider) {
    return SendToProvider(broker, {{*provider, CallbackUrl(api)}, request.user, client});
  }
  TellFailure(api, client.channel);
  return HowToSetUp(api, "login." + request.argument);
}

// The provider lets a browser through that was there before, without a word to its user. So the
// link that has led here may be from somebody who waits for the token on a device of his own.
Response AskUser(Broker& broker, Api& api, const SocialClient& client, const std::string& email) {
  if (email.empty()) return FailSocialSignIn(api, client, "The provider has confirmed no address.");
  if (!api.store.accounts.Find(email)) {
    return FailSocialSignIn(api, client, "There is no account for " + email + ".");
  }
  // Whoever asks has chosen it.
  std::string device = client.device_name.empty() ? client.guid : client.device_name;
  device.resize(std::min(device.size(), kLongestShownName));
  for (char& c : device) c = static_cast<unsigned char>(c) < ' ' ? ' ' : c;
  return Response::Question(
      "Somebody wants to use your account " + email + " on the device\n\n    " + device +
          "\n\nand will reach all its drives there. Go on only if that is you, and you have just"
          "\npressed the button for this in Tessara on that device. Else close this page.\n",
      "Sign this device in", "/accounts/confirm/",
      {{"ticket", broker.questions.Issue({email, client})}});
}

Answer FinishSocialSignIn(Broker& broker, Api& api, const Request& request) {
  const auto question = broker.questions.Take(ParseForm(request.body).Get("ticket"));
  const auto account = question ? api.store.accounts.Find(question->email) : std::nullopt;
  if (!account) return SignInHasRunOut();
  const SocialClient& client = question->client;
  const Device device =
      api.store.accounts.SignIn(*account, client.guid, client.device_name, client.device_secret);
  if (!device.approved) {
    return FailSocialSignIn(api, client,
                            "Have this device approved, then sign in again: " +
                                api.settings.CommandLine("approve", account->email));
  }
  api.channels.Tell(client.channel, JsonOf({{"code", "0"}, {"token", device.token}}));
  return Response::Redirect("/auth_completed/");
}

Response ForClient(const Provider& provider, const JsonObject& given,
                   const std::string& region = {}) {
  const std::string type = given.TextAt("token_type");
  JsonObject tokens =
      JsonOf({{"token_type", type.empty() ? "Bearer" : type}, {"client_id", provider.client_id}});
  if (!region.empty()) tokens.Insert("locationid", region);
  for (const char* name : {"access_token", "refresh_token", "expires_in", "locationid"}) {
    if (const auto value = given.Find(name)) tokens.Insert(name, *value);
  }
  return Response::Json(tokens);
}

Response GoBack(const StorageClient& client, const Fields& answer) {
  return Response::Redirect(client.redirect_uri + "/?" + EncodeForm(answer));
}

Response ProgramIsGone() {
  return Response::Page("This sign-in was cancelled or has run out. Begin it again in Tessara.\n",
                        403);
}

// While the browser waits, so that its user reads there why it has failed.
SlowAnswer FetchTokens(Broker& broker, Api& api, std::optional<uid_t> user,
                       const StorageClient& client, const Provider& provider, const Fields& grant,
                       const std::string& region) {
  const auto ask = [=, &broker, &api]() -> SlowAnswer::Finish {
    try {
      const JsonObject given = RequestTokens(provider, grant);
      // A renewal may bring none: then the old one stays good.
      if (given.NumberAt("expires_in") > 0 && given.TextAt("refresh_token").empty()) {
        throw NoTokens{
            NoTokens::Kind::kRefused, "no_refresh_token",
            "The provider gave a sign-in that can't be renewed, and ends soon. Its client"
            " needs a permission for \"offline\" access."};
      }
      return [=, &broker, &api, tokens = ForClient(provider, given, region)] {
        if (!IsListenerOf(api, user, client)) return ProgramIsGone();
        return GoBack(client, {{"code", broker.codes.Issue({client, tokens})},
                               {"client_id", provider.client_id}});
      };
    } catch (const NoTokens& failure) {
      return [=] {
        return GoBack(client, {{"error", failure.error.empty() ? "server_error" : failure.error},
                               {"error_description", failure.reason}});
      };
    }
  };
  return {SlowAnswer::Kind::kProviderCall, ask};
}

SlowAnswer RenewTokens(const Provider& provider, const Fields& grant) {
  const auto ask = [provider, grant]() -> SlowAnswer::Finish {
    try {
      const Response tokens = ForClient(provider, RequestTokens(provider, grant));
      return [tokens] { return tokens; };
    } catch (const NoTokens& failure) {
      throw failure.ToClient();
    }
  };
  return {SlowAnswer::Kind::kProviderCall, ask};
}

Answer Callback(Broker& broker, Api& api, const Request& request) {
  const std::optional<Visit> visit = broker.visits.Take(request.query.Get("state"));
  if (!visit || !MayBeOneUsers(api, visit->user, request.user)) return SignInHasRunOut();
  const std::string code = request.query.Get("code"), error = request.query.Get("error");
  const bool refused = code.empty() || !error.empty();
  Provider provider = visit->authorization.provider;
  const Fields grant = visit->authorization.Grant(code);

  if (const auto* client = std::get_if<StorageClient>(&visit->client)) {
    if (!IsListenerOf(api, request.user, *client)) return ProgramIsGone();
    if (refused) {
      return GoBack(*client, {{"error", error.empty() ? "access_denied" : error},
                              {"error_description", request.query.Get("error_description")}});
    }
    std::string region;
    if (client->type == "pcloud") {
      region = request.query.Get("locationid");
      ChooseRegion(request.query, provider);
    }
    return FetchTokens(broker, api, request.user, *client, provider, grant, region);
  }
  const SocialClient client = std::get<SocialClient>(visit->client);
  const auto fail = [&api, client](const std::string& reason) {
    return FailSocialSignIn(api, client, reason.empty() ? "The provider has refused." : reason);
  };
  if (refused) return fail(request.query.Get("error_description"));
  const auto ask = [&broker, &api, client, provider, grant, fail]() -> SlowAnswer::Finish {
    try {
      const std::string email =
          VerifiedEmail(provider, RequestTokens(provider, grant)).value_or("");
      return [&broker, &api, client, email] { return AskUser(broker, api, client, email); };
    } catch (const NoTokens& failure) {  // The waiting client must hear of this too.
      return [fail, reason = failure.reason] { return fail(reason); };
    }
  };
  return SlowAnswer{SlowAnswer::Kind::kProviderCall, ask};
}

Answer Tokens(Broker& broker, Api& api, const Request& request) {
  const JsonObject body = request.Json();
  const std::string grant_type = body.TextAt("grant_type"), type = body.TextAt("type");
  if (grant_type == "authorization_code") {
    const std::optional<Code> code = broker.codes.Take(body.TextAt("code"));
    const StorageClient client{type, body.TextAt("guid"), body.TextAt("redirect_uri"),
                               body.TextAt("nonce")};
    if (!code || code->client != client) return Response::Error(400, "invalid_grant");
    return code->tokens;
  }
  if (grant_type != "refresh_token") return Response::Error(400, "unsupported_grant_type");
  const auto provider = api.settings.StorageProvider(type);
  if (!provider) return Response::Error(400, "This server is not set up for that service.");
  Fields grant = {{"grant_type", grant_type}, {"refresh_token", body.TextAt("refresh_token")}};
  if (grant["refresh_token"].empty()) return Response::Error(400, "invalid_request");
  if (const std::string resource = body.TextAt("resource"); !resource.empty()) {
    grant["resource"] = resource;
  }
  return RenewTokens(*provider, grant);
}

}  // namespace

void AddBrokerRoutes(Api& api) {
  const auto with_broker = [broker = std::make_shared<Broker>()](auto handler) {
    return [=](Api& api, const Request& request) { return handler(*broker, api, request); };
  };
  api.Open("GET", "/oauth/", with_broker(BeginStorageSignIn));
  api.Open("GET", "/accounts/{}/login/", with_broker(BeginSocialSignIn));
  api.Open("GET", "/oauth/callback/", with_broker(Callback));
  api.Open("POST", "/accounts/confirm/", with_broker(FinishSocialSignIn));
  api.Open("POST", "/token/", with_broker(Tokens));
}

}  // namespace server
