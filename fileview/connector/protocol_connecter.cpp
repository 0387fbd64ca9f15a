#include "fileview/connector/protocol_connecter.h"

#include <QCoreApplication>
#include <cstring>

#include "common/drive_options.h"
#include "common/protocol_call.h"
#include "common/text.h"
#include "fileview/logger.h"
#include "signin/signin.h"

namespace {

constexpr size_t kLongestCredential = 65535;

// Whether the switch is there and off, or can't be read.
bool IsOff(const JsonObject& drive, const char* path) try {
  return drive.HasObject(path) && !static_cast<bool>(drive.GetObject(path));
} catch (AERROR) {
  return true;
}

bool LacksUserPassword(const JsonObject& drive, const std::string& account,
                       const std::string& password) try {
  const auto lacks = [&](const std::string& control) {
    return !control.empty() &&
           !drive.HasObject(("connect_info/values/" + control + "/value").c_str());
  };
  if (drive.BoolAt("connect_info/values/anonymous/value")) return false;
  if (account.empty() && password.empty()) return !drive.HasObject("connect_info/values");
  return lacks(account) || lacks(password);
} catch (AERROR) {
  return true;
}

ProtocolConnecter::Result ResultOf(AERROR sign_in) {
  switch (sign_in) {
    case AERROR::SUCCESS:
      return ProtocolConnecter::kConnected;
    case AERROR::ACCESS_DENIED:
    case AERROR::ACCESS_VIOLATION:
      return ProtocolConnecter::kDenied;
    case AERROR::PATH_NOT_FOUND:
      return ProtocolConnecter::kPathNotFound;
    case AERROR::MULTI_FACTOR_REQUIRED:
      return ProtocolConnecter::kCodeRequired;
    default:
      return ProtocolConnecter::kFailed;
  }
}

}  // namespace

int NeedAuthInfo(PT_AUTH type, JsonObject drive, std::string account, std::string password) {
  if (type == kAuthOAuth1 || type == kAuthOAuth2) {
    const auto sign_in = drive.Find("connect_info");
    const bool stored = sign_in && sign_in->IsValid() && !IsOff(drive, "connect_info/save_auth");
    return stored ? 0 : NEED_OAUTH;
  }
  if (type != kAuthForm) return 0;
  int needs = 0;
  if (IsOff(drive, "connect_info/values/saveuserpassword/value") ||
      LacksUserPassword(drive, account, password))
    needs |= NEED_USER_PASSWORD;
  if (IsOff(drive, "connect_info/values/savepassphrase/value")) needs |= NEED_PASSPHRASE;
  return needs;
}

ProtocolConnecter::ProtocolConnecter(TSCore* core, std::string drive, IProtocolInfoSink* sink)
    : sink_(sink) {
  if (const auto record = JsonObject::Parse(drive); record && record->IsObject()) drive_ = *record;
  manager_.SetTSCore(core);
  manager_.SetWriteConfigurationCallback(
      [](const char* json, void* user) {
        auto* self = static_cast<ProtocolConnecter*>(user);
        self->WriteProtocolInfo(json);
        if (self->sink_) self->sink_->WriteProtocolInfo(json);
      },
      this);
}

bool ProtocolConnecter::Load() {
  const auto found = types_.table.find(GetProtocolInfo().TextAt("type"));
  current_ = found == types_.table.end() ? nullptr : found->second;
  return current_ && current_->Load();
}

JsonObject ProtocolConnecter::GetProtocolInfo() const {
  const std::lock_guard lock(drive_mutex_);
  return drive_.Copy();
}

void ProtocolConnecter::WriteProtocolInfo(const char* json) {
  const auto info = JsonObject::Parse(OrEmpty(json));
  const std::lock_guard lock(drive_mutex_);
  if (info) drive_.Insert("protocol_info", *info);
}

int ProtocolConnecter::ConnectProtocol(IProtocol_V2** out, JsonObject connect_info) {
  *out = current_ ? current_->GetProtocol(&manager_) : nullptr;
  if (!*out) return kDenied;
  const Result result = ResultOf(Connect(*out, connect_info));
  if (result != kConnected) {
    std::exchange(*out, nullptr)->Release();
    std::exchange(current_, nullptr)->Free();
  }
  return result;
}

AERROR ProtocolConnecter::Connect(IProtocol_V2* connector, JsonObject connect_info) {
  if (!connector) return AERROR::FAILED;
  FollowHostLogger();
  return CallProtocol(*connector, nullptr, [&](char**) {
    const JsonObject drive = GetProtocolInfo();
    manager_.FromJson(drive["protocol_info"]);
    SetDriveOptions(*connector, drive, {});
    return connector->Connect(this, connect_info.ToText().c_str());
  });
}

JsonObject ProtocolConnecter::RenewalSetup(const JsonObject& sign_in) const {
  JsonObject setup = JsonObject::Parse(current_->GetAuthFields()).value_or(JsonObject());
  for (const std::string& name : sign_in.GetKeys()) setup.Insert(name.c_str(), sign_in[name]);
  setup.Insert("urls", OAuthAddresses());
  setup["args"].Insert("type", current_->type());
  setup["args"].Insert("app", QCoreApplication::applicationName().toStdString());
  return setup;
}

char* ProtocolConnecter::ValidateCredential(IProtocol_V2*, const char* sign_in_json) try {
  const auto auth = current_ ? current_->MakeOAuth() : nullptr;
  if (!auth) return nullptr;
  auth->SetProxy(QNetworkProxy::applicationProxy());
  const JsonObject setup = RenewalSetup(JsonObject(sign_in_json));
  if (!auth->FromJson(setup.ToText().c_str()) || !auth->RefreshAuth()) return nullptr;
  const std::string renewed = auth->ToJson();
  return renewed.size() <= kLongestCredential ? strdup(renewed.c_str()) : nullptr;
} catch (AERROR) {
  return nullptr;
}

void ProtocolConnecter::FreeBuffer(char* text) { free(text); }
