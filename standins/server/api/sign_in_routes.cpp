// Signing in with a password and out again, and what a client asks about its account.
#include <memory>

#include "common/crypto.h"
#include "common/json_of.h"
#include "common/text.h"
#include "standins/server/api/api.h"
#include "standins/server/data/secrets.h"

namespace server {
namespace {

constexpr std::chrono::seconds kGuardTime{60};

constexpr char kDeviceSecret[] = "orvel-device-secret";

using Guards = Tickets<std::monostate>;

// The answer is always HTTP 200: clients read the outcome from its "code".
Response WrongPassword() { return Response::Json(JsonOf({{"code", 401}})); }

Response SignInDevice(Api& api, const Account& account, const Fields& form,
                      const std::string& secret) {
  const Device device =
      api.store.accounts.SignIn(account, form.Get("guid"), form.Get("name"), secret);
  if (device.approved) return Response::Json(JsonOf({{"code", 0}, {"token", device.token}}));
  return Response::Json(JsonOf(
      {{"code", 403}, {"wait_for_tfa", true}, {"token", device.token}, {"url", "/accounts/tfa/"}}));
}

Answer Login(Api& api, const Request& request) {
  const Fields form = ParseForm(request.body);
  if (form.Get("guid").empty() || !form.contains("email") || !form.contains("password")) {
    return Response::Error(400, "A sign-in needs guid, email and password.");
  }
  const std::optional<Account> account = api.store.accounts.Find(Trimmed(form.Get("email")));
  if (account && account->kind == Account::Kind::kSocial) {
    return Response::Json(JsonOf({{"code", 400},
                                  {"url", "/plans_products/Tessara3/cannot_login/"},
                                  {"msg", "This account signs in with Google or Apple."}}));
  }
  if (account && account->password_hash.empty()) {
    const std::string advice = "This account has no password yet. Set one with: " +
                               api.settings.CommandLine("password", account->email);
    return Response::Json(JsonOf({{"code", 400}, {"msg", advice}}));
  }
  const std::string secret = request.headers.Get(kDeviceSecret);
  const auto check = [&api, form, account, secret]() -> SlowAnswer::Finish {
    // An unknown address takes as long as a wrong password.
    if (!PasswordFits(form.Get("password"), account ? account->password_hash : "")) {
      return WrongPassword;
    }
    return [&api, form, account, secret] { return SignInDevice(api, *account, form, secret); };
  };
  return SlowAnswer{SlowAnswer::Kind::kHashing, check};
}

Answer Logout(Api& api, const Request&, const Device& caller) {
  api.store.accounts.SignOut(caller);
  api.channels.Review();
  return Response{204};
}

Answer UserInformation(Api& api, const Request& request, const Device& caller) {
  if (const std::string name = request.query.Get("name"); !name.empty() && name != caller.name) {
    api.store.accounts.Rename(caller, name);
  }
  const Account& account = caller.account;
  Response response =
      Response::Json(JsonOf({{"email", account.email},
                             {"license", JsonOf({{"multi_user", !account.team.empty()}})},
                             {"is_team_maintainer", account.maintainer}}));
  response.headers["X-Orvel-Session-Key"] = caller.session_key;
  return response;
}

Answer DeviceState(Api& api, const Request& request) {
  const Device caller = api.Caller(request);
  JsonObject results = JsonObject::GetEmptyArray();
  if (request.query.Get("guid") == caller.guid) {
    results.InsertArrayItem(JsonOf({{"is_active", caller.approved}}));
  }
  return Response::Json(JsonOf({{"count", results.GetArraySize()}, {"results", results}}));
}

Answer NewPushChannel(Api& api, const Request& request) {
  const auto [id, lookup_key] =
      api.channels.OpenSignInChannel(request.user, request.headers.Get(kDeviceSecret));
  return Response::Json(JsonOf({{"channel_id", id}, {"channel_lookup_key", lookup_key}}));
}

Answer NewGuard(const std::shared_ptr<Guards>& guards, Api&, const Request&) {
  return Response::Json(JsonOf({{"guard", guards->Issue({})}}));
}

// The browser shows that it comes from a signed-in device without learning the token.
Answer AccountPage(const std::shared_ptr<Guards>& guards, Api& api, const Request& request) {
  const std::string proof = AsciiLower(request.query.Get("sso"));
  const std::optional<Account> account = api.store.accounts.Find(request.query.Get("email"));
  for (const Device& device :
       account ? api.store.accounts.DevicesOf(*account) : std::vector<Device>()) {
    const auto proves = [&](const std::string& guard, std::monostate) {
      return SameSecret(HexEncode(Sha3_256(device.token + "-" + guard)), proof);
    };
    if (!device.approved || !guards->TakeIf(proves)) continue;
    const std::string role = account->maintainer ? " (maintainer)" : "";
    return Response::Page("Your Tessara account\n\nAddress: " + account->email + "\nTeam:    " +
                          (account->team.empty() ? "none" : account->team + role) + "\n");
  }
  return Response::Page("This link is not valid any more. Open your account from Tessara.\n", 403);
}

}  // namespace

void AddSignInRoutes(Api& api) {
  api.Open("POST", "/api/v1/rest-auth/login/", Login);
  api.WithToken("POST", "/api/v1/rest-auth/logout/", Logout);
  api.WithToken("GET", "/api/v1/me/products/", UserInformation);
  api.Open("GET", "/api/devices/", DeviceState);
  api.Open("GET", "/api/v1/push_channel/", NewPushChannel);
  const auto guards = std::make_shared<Guards>(kGuardTime);
  api.Open("GET", "/api/v1/sso_guard/", std::bind_front(NewGuard, guards));
  api.Open("GET", "/accounts/login/", std::bind_front(AccountPage, guards));
}

}  // namespace server
