#include "service/connector/connector_host.h"

#include <cstdlib>
#include <cstring>

#include "common/control/result_codes.h"
#include "common/drive_options.h"
#include "common/guarded.h"
#include "common/module_loader.h"
#include "common/places.h"
#include "common/protocol_call.h"
#include "common/protocol_table.h"
#include "common/text.h"
#include "common/text_result.h"
#include "service/settings.h"

namespace {

constexpr long long kSlowSearchMs = 3000;

int ResultOfSignIn(AERROR result) {
  switch (result) {
    case AERROR::SUCCESS:
      return ret_code::kSuccess;
    case AERROR::ACCESS_VIOLATION:
    case AERROR::ACCESS_DENIED:
      return ret_code::kFailed;
    case AERROR::PATH_NOT_FOUND:
      return ret_code::kPathNotFound;
    case AERROR::MULTI_FACTOR_REQUIRED:
      return ret_code::kSecondFactorRequired;
    case AERROR::CERT_INVALID:
    case AERROR::CERT_NEED_CONFIRM:
    case AERROR::CERT_ISSUER_NOT_FOUND:
      return ret_code::kCertificateError;
    default:
      return ret_code::kConnectFailed;
  }
}

JsonObject MemberOf(const JsonObject& record, const char* name) {
  return record.Find(name).value_or(JsonObject());
}

}  // namespace

ConnectorHost::ConnectorHost(const JsonObject& drive, EventSender send, Use use)
    : drive_(drive.Copy()),
      use_(use),
      manager_(MemberOf(drive, "protocol_info"), std::move(send)) {}

ConnectorHost::~ConnectorHost() {
  connector_.reset();
  // In the parent other connections may share the library, and the logger outlives them all.
  if (library_ && use_ == Use::kMount) library_->UnbindLogger();
}

int ConnectorHost::GetProtocol() {
  if (const int result = LoadModule(); result != ret_code::kSuccess) return result;
  if (const int result = CreateConnector(); result != ret_code::kSuccess) return result;
  const AERROR result = CallProtocol(*connector_, nullptr, [this](char**) { return Connect(); });
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogService, "%s sign-in failed: %s(%d)", __func__, GetAERRORA(result), result);
    connector_.reset();
  }
  return ResultOfSignIn(result);
}

int ConnectorHost::LoadModule() {
  const std::string type = drive_.TextAt("type");
  ModuleLoadDiag diag;
  library_ = FindModule(type, diag);
  if (!library_) {
    TS_LOG(ERROR, kLogService,
           "%s FindModule failed. type=%s step=%s os_error=%lu load_ms=%lld total_ms=%lld "
           "detail=[%s]",
           "GetProtocol", type.c_str(), diag.step.c_str(), diag.os_error, diag.load_ms,
           diag.total_ms, diag.detail.c_str());
    return ModuleOfProtocol(type).empty() ? ret_code::kUnknownType : ret_code::kConnectorMissing;
  }
  if (diag.total_ms >= kSlowSearchMs) {
    TS_LOG(ERROR, kLogService,
           "%s FindModule succeeded but was slow. type=%s load_ms=%lld total_ms=%lld",
           "GetProtocol", type.c_str(), diag.load_ms, diag.total_ms);
  }
  return ret_code::kSuccess;
}

int ConnectorHost::CreateConnector() {
  const std::optional<int> auth_type = library_->AuthType();
  if (!auth_type || !library_->Exports("GetProtocol")) {
    TS_LOG(ERROR, kLogService,
           "%s '%s' module is missing required exports (GetProtocol:%d GetAuthType:%d)",
           "GetProtocol", drive_.TextAt("type").c_str(), library_->Exports("GetProtocol"),
           auth_type.has_value());
    return ret_code::kConnectorMissing;
  }
  library_->BindLogger(ModuleLogger());
  auth_type_ = *auth_type;
  connector_ = ShareRefObject(library_->NewConnector(&manager_));
  return connector_ ? ret_code::kSuccess : ret_code::kConnectorMissing;
}

AERROR ConnectorHost::Connect() {
  SetDriveOptions(*connector_, drive_,
                  {.name_type = true, .background_listing = use_ == Use::kMount});
  return connector_->Connect(this, MemberOf(drive_, "connect_info").ToText().c_str());
}

AERROR ConnectorHost::SetOpt(const std::string& key, const std::string& value) {
  return CallProtocol(*connector_, nullptr,
                      [&](char**) { return connector_->SetOpt(key.c_str(), value.c_str()); });
}

std::optional<std::string> ConnectorHost::GetUserInfo() {
  return AskText(&IProtocol_V2::GetUserInfo);
}

std::optional<std::string> ConnectorHost::GetRootID() { return AskText(&IProtocol_V2::GetRootID); }

std::optional<std::string> ConnectorHost::AskText(AERROR (IProtocol_V2::*ask)(char*, int*)) {
  std::string text;
  const AERROR result = CallProtocol(*connector_, nullptr, [&](char**) {
    return ReceiveText([&](char* buf, int* len) { return (*connector_.*ask)(buf, len); }, &text);
  });
  return result == AERROR::SUCCESS ? std::optional(text) : std::nullopt;
}

char* ConnectorHost::ValidateCredential(IProtocol_V2* connector, const char* sign_in_json) {
  TS_LOG(DEBUG, kLogService, "%s", __func__);
  std::optional<std::string> renewed;
  if (auth_type_ == kAuthOAuth1 && sign_in_json) renewed = sign_in_json;
  if (auth_type_ == kAuthOAuth2 && connector) {
    RunGuarded(kLogService, __func__, [&] { renewed = RenewSignIn(*connector, sign_in_json); });
  }
  return renewed ? strdup(renewed->c_str()) : nullptr;
}

std::optional<std::string> ConnectorHost::RenewSignIn(IProtocol_V2& connector,
                                                      const char* sign_in_json) {
  char* type = nullptr;
  if (connector.GetType(&type) != AERROR::SUCCESS) return std::nullopt;
  return refresh_.RefreshAccessTokenOAuth2(
      {.url = GetSignInBroker(),
       .type = OrEmpty(type),
       .app = GetSDKName(),
       .session_key = drive_.TextAt("protocol_info/session_key")},
      OrEmpty(sign_in_json));
}

void ConnectorHost::FreeBuffer(char* text) { std::free(text); }
