// Signing in and out.
#include "agent/tscore/tscore.h"

#include <utility>

#include "agent/tscore/request.h"
#include "common/device_secret.h"
#include "common/json_of.h"
#include "common/path.h"
#include "common/servers.h"
#include "common/ts_crypto.h"

UserInfo UserInfo::FromJson(const JsonObject& json) {
  return {json.TextAt("email"), json.BoolAt("license/multi_user"),
          json.BoolAt("is_team_maintainer")};
}

JsonObject UserInfo::ToJson() const {
  return JsonOf({{"email", email},
                 {"license", JsonOf({{"multi_user", multi_user}})},
                 {"is_team_maintainer", is_team_maintainer}});
}

TSCore::TSCore() : TSCore(Host()) {}

TSCore::TSCore(Host host) : host_(std::move(host)) {
  host_.api_server =
      host_.api_server.empty() ? GetServerUrl() : remove_tail_slashes(host_.api_server);
}

AERROR TSCore::Login(const std::string& email, const std::string& password) {
  std::unique_lock lock(mutex_);
  temp_token_.clear();
  lock.unlock();
  const auto fail = [this](AERROR code, const std::string& message) {
    if (host_.show_error) host_.show_error(message);
    return code;
  };

  Request request(host_, "login", host_.api_server + "/api/v1/rest-auth/login/", "");
  request.AddCommonForm();
  request.curl().AddQuery("email", email);
  request.curl().AddQuery("password", password);
  request.curl().AddHeader("Orvel-Device-Secret", GetDeviceSecret(host_.api_server));
  if (request.PostForm() == AERROR::SERVER_NOT_FOUND || !request.json().IsObject()) {
    return fail(AERROR::SERVER_NOT_FOUND, "The account service could not be reached.");
  }
  const JsonObject& reply = request.json();
  const std::string token = reply.TextAt("token");
  const bool accepted = reply.NumberAt("code", -1) == 0;
  if (token.empty() || !(accepted || reply.BoolAt("wait_for_tfa"))) {
    return fail(AERROR::AUTH_FAILED,
                reply.TextAt("msg", "The e-mail address or the password is wrong."));
  }
  lock.lock();
  (accepted ? token_ : temp_token_) = token;
  return accepted ? AERROR::SUCCESS : AERROR::AUTH_WAIT_FOR_APPROVAL;
}

bool TSCore::IsActivatedDevice() const {
  std::unique_lock lock(mutex_);
  const std::string token = temp_token_;
  lock.unlock();
  Request request(host_, "devices", host_.api_server + "/api/devices/", token);
  request.curl().AddQuery("guid", QueryDeviceID());
  if (request.Get() != AERROR::SUCCESS) return false;
  const auto devices = request.json().ItemsAt("results");
  return request.json().NumberAt("count") == 1 && devices.size() == 1 &&
         devices[0].BoolAt("is_active");
}

void TSCore::MoveTempTokenToToken() {
  const std::lock_guard lock(mutex_);
  token_ = std::exchange(temp_token_, {});
}

std::string TSCore::GetToken() const {
  const std::lock_guard lock(mutex_);
  return token_;
}

void TSCore::SetToken(const std::string& token) {
  const std::lock_guard lock(mutex_);
  token_ = token;
}

std::string TSCore::GetSession() const {
  const std::lock_guard lock(mutex_);
  return session_;
}

void TSCore::SetSession(const std::string& session) {
  const std::lock_guard lock(mutex_);
  session_ = session;
}

UserInfo TSCore::GetUserInfo() const {
  const std::lock_guard lock(mutex_);
  return user_;
}

void TSCore::SetUserInfo(const UserInfo& user) {
  const std::lock_guard lock(mutex_);
  user_ = user;
}

AERROR TSCore::Refresh() {
  Request request(host_, "me/products", host_.api_server + "/api/v1/me/products/", GetToken());
  request.AddCommonForm();
  if (const AERROR result = request.Get()) return result;
  const UserInfo user = UserInfo::FromJson(request.json());
  if (user.email.empty()) return AERROR::SERVER_NOT_FOUND;  // Such as a hotel's welcome page.
  const std::string session = request.answer().Header("X-Orvel-Session-Key");
  const std::lock_guard lock(mutex_);
  user_ = user;
  if (!session.empty()) session_ = session;
  return AERROR::SUCCESS;
}

AERROR TSCore::Logout() const {
  return Request(host_, "logout", host_.api_server + "/api/v1/rest-auth/logout/", GetToken())
      .Send("POST", JsonOf({}));
}

std::string TSCore::GetSSOToken(std::string address) const {
  address = address.empty() ? host_.api_server : remove_tail_slashes(address);
  Request request(host_, "sso_guard", address + "/api/v1/sso_guard/", "");
  if (request.Get() != AERROR::SUCCESS) return {};
  const std::string guard = request.json().TextAt("guard");
  return guard.empty() ? "" : tsSha3Hex(GetToken() + "-" + guard);
}

bool TSCore::IsReachable(std::function<bool()> abort) const {
  Request request(host_, "network check",
                  host_.api_server + "/api/v1/help_topics/" + kProductWord + "/", "");
  request.curl().SetAbort(std::move(abort));
  return request.Get() != AERROR::SERVER_NOT_FOUND;
}

std::string TSCore::Crypt(const std::string& text, const std::string& key_text) {
  return tsEncode(text, key_text);
}

std::string TSCore::Decrypt(const std::string& text, const std::string& key_text) try {
  return tsDecode(text, key_text).c_str();
} catch (const TsCryptoException&) {
  return {};
}

std::string TSCore::EncodeToken() const { return Crypt(GetToken(), QueryDeviceID()); }
