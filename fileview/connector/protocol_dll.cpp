#include "fileview/connector/protocol_dll.h"

#include <QApplication>
#include <map>
#include <mutex>

#include "agent/tscore/tscore.h"
#include "common/crypto.h"
#include "common/json_of.h"
#include "common/servers.h"
#include "fileview/connector/find_module.h"
#include "fileview/logger.h"
#include "push/socket_setup.h"
#include "signin/signin.h"

namespace {

// All windows share one image of a library, and so its logger.
std::mutex users_mutex;
std::map<std::string, int> users_by_path;

}  // namespace

void GetAccountPwdKeyLabel(JsonObject form, std::string& account, QString& account_label,
                           std::string& password, QString& password_label) {
  const auto controls = form.Find("account/controls");
  if (!controls || !controls->IsObject()) return;
  for (const std::string& name : controls->GetKeys()) {
    const JsonObject control = (*controls)[name];
    const std::string property = control.TextAt("property");
    if (property != "account" && property != "password") continue;
    (property == "account" ? account : password) = name;
    (property == "account" ? account_label : password_label) =
        QApplication::tr(control.TextAt("label").c_str());
  }
}

JsonObject OAuthAddresses() {
  const auto address = [](const char* key, const char* path) {
    return vivovoz::AccessSetting(key, QString::fromStdString(GetServerUrl() + path)).toStdString();
  };
  return JsonOf({{"auth", address("oauth", "/oauth/")}, {"token", address("Token", "/token/")}});
}

ProtocolDll::ProtocolDll(std::string type, std::string name, QString help)
    : type_(std::move(type)), name_(std::move(name)), help_(help) {}

ProtocolDll::~ProtocolDll() { Free(); }

QString ProtocolDll::GetHelpMsg() const {
  return help_.isEmpty() ? help_ : QApplication::tr(help_.toUtf8());
}

bool ProtocolDll::Load() {
  Free();
  FollowHostLogger();
  ModuleLoadDiag diag;
  library_ = FindModule(type_, diag);
  if (!library_) {
    TS_LOG(ERROR, kLogQt, "No connector for %s: %s %s", type_.c_str(), diag.step.c_str(),
           diag.detail.c_str());
    return false;
  }
  const std::lock_guard lock(users_mutex);
  ++users_by_path[library_->path()];
  library_->BindLogger(logger);
  return library_->Exports("GetAuthFields") && library_->Exports("GetAuthType") &&
         library_->Exports("GetOptFields") && library_->Exports("GetProtocol");
}

void ProtocolDll::Free() {
  if (!library_) return;
  const std::lock_guard lock(users_mutex);
  if (--users_by_path[library_->path()] == 0) library_->UnbindLogger();
  library_.reset();
}

PT_AUTH ProtocolDll::GetAuthType() const {
  const std::optional<int> type = library_ ? library_->AuthType() : std::nullopt;
  return static_cast<PT_AUTH>(type.value_or(kAuthNone));
}

std::string ProtocolDll::GetAuthFields() const {
  return library_ ? library_->AuthForm(type_).value_or("") : "";
}

std::string ProtocolDll::GetOptFields() const {
  return library_ ? library_->OptionForm().value_or("") : "";
}

void ProtocolDll::GetAccountPwdKeyLabel(std::string& account, QString& account_label,
                                        std::string& password, QString& password_label) const {
  if (const auto form = JsonObject::Parse(GetAuthFields()))
    ::GetAccountPwdKeyLabel(*form, account, account_label, password, password_label);
}

IProtocol_V2* ProtocolDll::GetProtocol(IProtocolManager* manager) const {
  return library_ ? library_->NewConnector(manager) : nullptr;
}

std::shared_ptr<IOAuth2_V3> ProtocolDll::MakeOAuth() const {
  const PT_AUTH kind = GetAuthType();
  void* auth = nullptr;
  const bool made = (kind == kAuthOAuth1 && GetOAuth1("", &auth)) ||
                    (kind == kAuthOAuth2 && GetOAuth2("", &auth));
  return made ? ShareRefObject(static_cast<IOAuth2_V3*>(auth)) : nullptr;
}

bool ProtocolDll::DoOAuth(TSCore* core, std::shared_ptr<IAuth> auth, IAuthCallback_V2* callback,
                          bool show) const {
  if (!core || !auth || !callback || GetAuthType() == kAuthForm) return false;
  const std::string email = core->GetUserInfo().email;
  JsonObject args = JsonOf({{"type", type_},
                            {"app", QApplication::applicationName().toStdString()},
                            {"guid", TSCore::QueryDeviceID()},
                            {"version", QApplication::applicationVersion().toStdString()},
                            {"name", TSCore::GetHostName()},
                            {"os", TSCore::GetOS()},
                            {"osver", TSCore::GetOSVersion()},
                            {"sso", core->GetSSOToken("")},
                            {"email", email}});
  if (email.empty()) args.Insert("session", core->GetSession());
  // It comes with the code's exchange again, so that no code counts that somebody has got himself.
  args.Insert("nonce", NewUUID());
  const JsonObject params =
      JsonOf({{"width", 400},
              {"height", 400},
              {"title", QApplication::tr("Wait for authentication...").toStdString()}});
  const JsonObject setup = JsonOf({{"urls", OAuthAddresses()}, {"args", args}, {"params", params}});
  return auth->FromJson(setup.ToText().c_str()) && auth->DoAuth(callback, show);
}
