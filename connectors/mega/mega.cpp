// Forms, options, the sign-in and the account.
#include "connectors/mega/mega.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>

#include "common/log.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace MEGANZ {
namespace {

constexpr int kSdkNoProxy = 0;
constexpr int kSdkCustomProxy = 2;

std::string ProxyUrl(const ProxySettings& proxy) {
  std::string url = proxy.host;
  if (url.ends_with('/')) url.pop_back();
  if (url.find("://") == url.npos && proxy.kind != ProxyKind::kSocks4) {
    url.insert(0, proxy.kind == ProxyKind::kSocks5 ? "socks5://" : "http://");
  }
  return url + ':' + std::to_string(proxy.port);
}

}  // namespace

std::string MEGA::AuthForm() { return forms::Form().Add(forms::Account()).Text(); }

std::string MEGA::OptionForm() {
  return forms::Form()
      .Add(forms::Group("options", "Options", {forms::UseServerTime()}))
      .Add(forms::Bandwidth())
      .Text();
}

MEGA::MEGA(IProtocolManager* manager)
    : Connector(manager, kInfo),
      quota_([this](Account& account, bool /*first*/) { return FetchQuota(account); }) {}

void MEGA::OnOption(const std::string& key, const std::string& value) {
  if (key == "user_agent") user_agent_ = value;
  const std::lock_guard lock(credentials_mutex_);
  if (key == "user") user_ = value;
  if (key != "password") return;
  password_ = value;
  has_new_password_ = true;
}

void MEGA::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "use_server_time") SetFeature(kFeatureLocalTimes, BoolValue(entry));
}

AERROR MEGA::Connect(IProtocolAuth* /*auth*/, const char* sign_in_json) {
  set_sign_in_text(OrEmpty(sign_in_json));
  std::string code;
  const auto take = [&](const std::string& name, JsonObject& entry) {
    if (name == "user") user_ = TextValue(entry);
    if (name == "password") password_ = TextValue(entry);
    if (name == "passphrase") code = TextValue(entry);
  };
  std::unique_lock lock(credentials_mutex_);
  const bool is_readable = ForEachFormValue(OrEmpty(sign_in_json), take);
  lock.unlock();
  if (!is_readable) {
    TS_LOG(ERROR, kLogProtocol, "Invalid Parameter.");
    return AERROR::INVALID_PARAMETER;
  }

  DropClient();
  if (const AERROR result = MakeClient(); result != AERROR::SUCCESS) return result;
  SetUpClient();
  const int error = SignIn(code);
  if (error == kSdkOk) return AERROR::SUCCESS;
  // A client without the account's tree would call every item missing.
  DropClient();
  return error == kSdkSecondFactorRequired ? AERROR::MULTI_FACTOR_REQUIRED : AERROR::FAILED;
}

AERROR MEGA::MakeClient() {
  // Its database tells of all the account's items. Left to itself it would lie wherever the process
  // runs, where it can't be written or others can read it.
  std::string folder = std::filesystem::temp_directory_path() / "mega-XXXXXX";
  if (!mkdtemp(folder.data())) {
    TS_LOG(ERROR, kLogProtocol, "No folder for the database: %s", strerror(errno));
    return AERROR::FAILED;
  }
  database_folder_ = folder + "/";
  client_ = NewClient(user_agent_, database_folder_);
  if (client_) return AERROR::SUCCESS;
  DropClient();
  TS_LOG(ERROR, kLogProtocol,
         "MEGA drives are not supported: this build was made without the MEGA SDK (see the "
         "build option TESSARA_MEGA_SDK).");
  return AERROR::NOT_SUPPORTED;
}

void MEGA::SetUpClient() {
  if (ILog* const log = ModuleLogger()) {
    client_->setLogLevel(TSMegaLogger::toMegaLogLevel(log->GetLevel()));
  }
  client_->addLoggerObject(&log_bridge_);

  const bool direct = !proxy_.NamesProxy();
  client_proxy_.setProxyType(direct ? kSdkNoProxy : kSdkCustomProxy);
  if (!direct) {
    client_proxy_.setCredentials(proxy_.user.c_str(), proxy_.password.c_str());
    client_proxy_.setProxyURL(ProxyUrl(proxy_).c_str());
  }
  client_->setProxySettings(&client_proxy_);
}

void MEGA::DropClient() {
  if (client_) client_->removeLoggerObject(&log_bridge_);
  client_.reset();
  abandoned_reads_.clear();
  if (database_folder_.empty()) return;
  std::error_code kept;
  std::filesystem::remove_all(std::exchange(database_folder_, {}), kept);
  if (kept) TS_LOG(WARNING, kLogProtocol, "The database stays: %s", kept.message().c_str());
}

int MEGA::SignIn(const std::string& code) {
  std::unique_lock lock(credentials_mutex_);
  const std::string user = user_, password = password_;
  has_new_password_ = false;
  lock.unlock();
  is_signed_in_ = false;
  Request login([&](auto* done) {
    if (code.empty()) {
      client_->login(user.c_str(), password.c_str(), done);
    } else {
      client_->multiFactorAuthLogin(user.c_str(), password.c_str(), code.c_str(), done);
    }
  });
  if (login.failed()) {
    TS_LOG(ERROR, kLogProtocol, "Login error.");
    return login.error();
  }
  Request fetch([&](auto* done) { client_->fetchNodes(done); });
  if (fetch.failed()) TS_LOG(ERROR, kLogProtocol, "Error fetching nodes.");
  is_signed_in_ = !fetch.failed();
  return fetch.error();
}

AERROR MEGA::ResultOf(int sdk_error) {
  switch (sdk_error) {
    case kSdkOk:
      return AERROR::SUCCESS;
    case kSdkTryAgain:
    case kSdkTooOften:
      return AERROR::TIMEDOUT;
    case kSdkNoRight:
    case kSdkMasterOnly:  // only the owner of a company's account deletes
      return AERROR::ACCESS_DENIED;
    case kSdkSessionEnded:  // also after the password was changed
      return has_new_password_ ? AERROR::TIMEDOUT : RefuseSignIn();
    case kSdkAccountBlocked:
      return RefuseSignIn();
    default:
      return AERROR::FAILED;
  }
}

AERROR MEGA::CheckSession() {
  if (sign_in_refused()) return AERROR::AUTH_FAILED;
  return HasSession() ? AERROR::SUCCESS : RenewSession();
}

// The SDK drops the account's tree with its session. That makes no item a missing one.
bool MEGA::HasSession() { return is_signed_in_ && Node(client_->getRootNode()); }

AERROR MEGA::RenewSession() {
  const std::lock_guard one_at_a_time(renewal_mutex_);
  if (sign_in_refused()) return AERROR::AUTH_FAILED;
  if (HasSession()) return AERROR::SUCCESS;
  if (!has_new_password_) return RefuseSignIn();
  switch (SignIn(/*code=*/{})) {
    case kSdkOk:
      return AERROR::SUCCESS;
    case kSdkNotFound:  // the user with this password
    case kSdkSecondFactorRequired:
    case kSdkAccountBlocked:
      return RefuseSignIn();
    default:
      has_new_password_ = true;  // It is still to be tried.
      return AERROR::TIMEDOUT;
  }
}

AERROR MEGA::GetUserInfo(char* buf, int* len) {
  if (!client_ || !len) return AERROR::INVALID_PARAMETER;
  Request request([&](auto* done) { client_->getUserData(done); });
  if (request.failed()) {
    TS_LOG(ERROR, kLogProtocol, "GetUserInfo error");
    return AERROR::FAILED;
  }
  const char* const name = request.answer().getName();
  return name ? CopyText(name, buf, len) : AERROR::FAILED;
}

AERROR MEGA::GetQuota(unsigned long long* total, unsigned long long* used) {
  if (!client_ || !total || !used) return AERROR::INVALID_PARAMETER;
  const bool known = quota_.Get() || quota_.Load() == AERROR::SUCCESS;
  return known && quota_.GetQuota(total, used) == AERROR::SUCCESS ? AERROR::SUCCESS
                                                                  : AERROR::FAILED;
}

AERROR MEGA::FetchQuota(Account& account) {
  Request request([&](auto* done) { client_->getAccountDetails(done); });
  if (request.failed()) {
    TS_LOG(ERROR, kLogProtocol, "GetQuota error");
    return AERROR::FAILED;
  }
  const std::unique_ptr<mega::MegaAccountDetails> details(request.answer().getMegaAccountDetails());
  if (!details) return AERROR::FAILED;
  account.total = details->getStorageMax();
  account.used = details->getStorageUsed();
  return AERROR::SUCCESS;
}

}  // namespace MEGANZ
