// Forms, options, the sign-in and what all calls share.
#include "connectors/b2/b2.h"

#include "common/crypto.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace {
// The first version that knows keys for several buckets.
constexpr char kApiPath[] = "/b2api/v4/";
}  // namespace

std::string BackBlazeB2::AuthForm() {
  return forms::Form()
      .AddUnlisted(forms::Group("account", "Account",
                                {forms::AccountEdit("account_id", "keyID"),
                                 forms::AccountPassword("application_key", "applicationKey"),
                                 forms::SaveAccountBox({"account_id", "application_key"})
                                     .With("text", "Save keyID and applicationKey")}))
      .Text();
}

std::string BackBlazeB2::OptionForm() {
  return forms::Form()
      .Add(forms::Group("options", "Options",
                        {forms::Checkbox("enable_delete_folder", "Enable delete folder", false)}))
      .Add(forms::TotalSpace())
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Text();
}

// A new key while the drive is mounted: "ID:SECRET", as B2 gives each secret an id of its own. The
// token is renewed when that is refused.
void BackBlazeB2::OnOption(const std::string& name, const std::string& value) {
  if (name != "password" || value.empty()) return;
  const size_t colon = value.find(':');
  const std::lock_guard lock(mutex_);
  if (colon != value.npos) key_.id = value.substr(0, colon);
  key_.secret = value.substr(colon + 1);
}

void BackBlazeB2::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "enable_delete_folder") SetFeature(kFeatureKeepsFolders, !BoolValue(entry));
}

AERROR BackBlazeB2::GetUserInfo(char* buf, int* len) { return CopyText("Backblaze B2", buf, len); }

AERROR BackBlazeB2::GetCredential(char* buf, int* len) {
  const Key given = key();
  if (len && (given.id.empty() || given.secret.empty())) return AERROR::FS_NEED_AUTHORIZE;
  return HttpConnector::GetCredential(buf, len);
}

AERROR BackBlazeB2::Connect(IProtocolAuth* auth, const char* sign_in_json) {
  set_protocol_auth(auth);
  set_sign_in_text(OrEmpty(sign_in_json));
  Key given;
  const auto take = [&](const std::string& name, JsonObject& entry) {
    if (name == "account_id") given.id = TextValue(entry);
    if (name == "application_key") given.secret = TextValue(entry);
  };
  if (!ForEachFormValue(OrEmpty(sign_in_json), take)) return AERROR::AUTH_FAILED;
  {
    const std::lock_guard lock(mutex_);
    key_ = std::move(given);
  }
  const AERROR result = Authorize(/*mounted=*/false);
  return sign_in_refused() ? AERROR::ACCESS_DENIED : result;
}

AERROR BackBlazeB2::Authorize(bool mounted) {
  const Key given = key();
  const auto ask = [&](CURLImpl& curl) {
    curl.SetURL(authorization_url_ + kApiPath + "b2_authorize_account");
    curl.AddHeader("Authorization", "Basic " + Base64Encode(given.id + ':' + given.secret));
    return curl.PerformGet();
  };
  const auto read = [&](const JsonObject& answer) {
    const JsonObject storage = answer.GetObject("apiInfo/storageApi");
    Session fresh = {.account_id = answer.TextAt("accountId", given.id),
                     .token = answer.GetObject("authorizationToken"),
                     .api_url = storage.GetObject("apiUrl"),
                     .download_url = storage.GetObject("downloadUrl"),
                     .only_prefix = storage.TextAt("allowed/namePrefix"),
                     .part_size = storage["recommendedPartSize"]};
    for (const JsonObject& bucket : storage.ItemsAt("allowed/buckets")) {
      fresh.only_buckets.push_back(bucket["id"]);
    }
    const std::lock_guard lock(mutex_);
    // What waits to be sent was meant for the place where the drive began.
    const bool is_elsewhere = fresh.account_id != session_.account_id ||  //
                              fresh.only_prefix != session_.only_prefix;
    if (mounted && is_elsewhere) return RefuseSignIn();
    session_ = std::move(fresh);
    return AERROR::SUCCESS;
  };
  const auto refused = [this](_CURLRTN&) { return RefuseSignIn(); };
  // Elsewhere "unauthorized", a 401 too, tells of a missing right, and so counts as a 403.
  const auto no_right = [this](_CURLRTN& answer) {
    return answer.Json().TextAt("code") == "unauthorized" ? RefuseSignIn() : AERROR::FAILED;
  };
  return Query<BusyBackoff>("Connect", ask, OnJson(read),
                            {{http::kUnauthorized, refused}, {http::kForbidden, no_right}});
}

void BackBlazeB2::AddCommonHandlers(StatusHandlers& exact_handlers) {
  exact_handlers.emplace(http::kUnauthorized, [this, renewed = false](_CURLRTN& answer) mutable {
    const bool renewed_meanwhile = answer.handle->headers().at("Authorization") != session().token;
    if (renewed_meanwhile) return AERROR::RETRY;
    if (std::exchange(renewed, true)) return AERROR::FAILED;
    const AERROR result = Authorize(/*mounted=*/true);
    return result == AERROR::SUCCESS ? AERROR::RETRY : result;
  });
}

std::string BackBlazeB2::TopFolder() const {
  const std::string prefix = session().only_prefix;
  const size_t slash = prefix.rfind('/');
  return slash == prefix.npos ? "" : prefix.substr(0, slash);
}

BackBlazeB2::Key BackBlazeB2::key() const {
  const std::lock_guard lock(mutex_);
  return key_;
}

BackBlazeB2::Session BackBlazeB2::session() const {
  const std::lock_guard lock(mutex_);
  return session_;
}

void BackBlazeB2::Address(CURLImpl& curl, const char* function) const {
  const std::string_view name = function;
  if (name.starts_with("b2_get_") || name.starts_with("b2_list_")) curl.OnlyAsk();
  AddressAt(curl, session().api_url, function);
}

void BackBlazeB2::AddressAt(CURLImpl& curl, const std::string& origin, const char* function) const {
  curl.SetURL(origin + kApiPath + function);
  curl.AddHeader("Authorization", session().token);
}

AERROR BackBlazeB2::Call(const char* name, const char* function, const JsonObject& body,
                         const StatusHandlers& class_handlers, StatusHandlers exact_handlers) {
  const auto ask = [&](CURLImpl& curl) {
    Address(curl, function);
    return PerformJson(curl, "POST", body);
  };
  return Query<BusyBackoff>(name, ask, class_handlers, std::move(exact_handlers));
}
