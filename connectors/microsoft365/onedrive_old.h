// OneDrive through the API that came before Graph. Only drives stored long ago have these types.
// They show no shared items and report no changes.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "common/stop_signal.h"
#include "connectors/common/endpoints.h"
#include "connectors/microsoft365/onedrive_base.h"
#include "platform/clock.h"

namespace microsoft365 {

// What the two kinds of account share. They have the host renew their tokens at every Connect, and
// store only the refresh token; the sign-in text stays as it was given.
class OlderOneDrive : public OneDriveBase {
 public:
  static constexpr unsigned long long kFeatures = kFeatureTrueTimes | kFeatureServerTimes;
  static std::string OptionForm();

  OlderOneDrive(IProtocolManager* manager, const ConnectorInfo& info)
      : OneDriveBase(manager, info, StoredTokens::kNone) {}

  AERROR SetOpt(const char* key, const char* value) override;
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;
  AERROR GetChanges(IFileChanges*, char**) override { return AERROR::SUCCESS; }
  AERROR SetLocalConfiguration(ILocalConfiguration*) override { return AERROR::SUCCESS; }

 protected:
  // The access token for files, given that of the sign-in; empty after a failure.
  virtual std::string GetAuthForService(const std::string& token) { return token; }

  // A fresh access token from the host, for `resource` if there is one; empty when there is none.
  std::string Validate(const std::optional<std::string>& resource = std::nullopt);
  // Renews the tokens, at most once in 31 minutes. RETRY when a request is worth repeating. The
  // second refusal in a row is one of the sign-in.
  AERROR RefreshAuth();

 private:
  UploadSession SessionFor(const std::string& name) const override;
  AERROR BeforeConfirmation() override;
  AERROR OnUnauthorized(const _CURLRTN& answer) override;

  std::string FetchAccessToken();
  bool HadOlderToken(const CURLImpl& request);

  std::mutex mutex_;  // guards all below
  std::string given_sign_in_;
  std::string refresh_token_;
  std::string access_token_;  // empty until there is one of the newest sign-in
  std::condition_variable refresh_ended_;
  bool refreshing_ = false;
  bool is_refused_ = false;                         // by the host's last answer
  int refusals_ = 0;                                // of renewals in a row
  std::chrono::steady_clock::time_point next_try_;  // after a failed one
  std::optional<platform::TimePoint> last_refresh_;
};

}  // namespace microsoft365

// A personal account, at one fixed address.
class OneDrive : public microsoft365::OlderOneDrive {
 public:
  static constexpr ConnectorInfo kInfo = {.types = "skydrive;onedrive",
                                          .module = "onedrivebiz",
                                          .auth_type = kAuthOAuth2,
                                          .features = kFeatures,
                                          .root_id = kRoot};

  explicit OneDrive(IProtocolManager* manager) : OlderOneDrive(manager, kInfo) {}

  // ACCESS_VIOLATION when the tokens are renewed but the account cannot be read.
  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;

 private:
  std::string OwnDriveUrl() const override { return api_ + "/drive"; }
  std::string DrivesUrl() const override { return api_ + "/drives"; }
  AERROR FetchAccount(Account& account, bool first) override;

  const std::string api_ = Endpoint("onedrive_old", "https://api.onedrive.com") + "/v1.0";
  bool account_asked_ = false;  // during Connect
};

// A business account. A discovery service tells where its files are, and that server wants a token
// of its own, which is renewed every hour.
class OneDriveBiz : public microsoft365::OlderOneDrive {
 public:
  static constexpr ConnectorInfo kInfo = {.types = "onedrive4b",
                                          .module = "onedrivebiz",
                                          .auth_type = kAuthOAuth2,
                                          .features = kFeatures,
                                          .root_id = kRoot};

  explicit OneDriveBiz(IProtocolManager* manager) : OlderOneDrive(manager, kInfo) {}

  AERROR Connect(IProtocolAuth* auth, const char* sign_in_json) override;

 private:
  std::string OwnDriveUrl() const override { return service_url_ + "/drive"; }
  std::string DrivesUrl() const override { return resource_ + "_api/v2.0/drives"; }
  std::string GetAuthForService(const std::string& token) override;
  void JoinThreads() override;

  AERROR GetServiceEndpoint(const std::string& token);

  // Written once, by Connect.
  std::string resource_;
  std::string service_url_;

  StopSignal stop_;
  std::thread refresher_;
};
