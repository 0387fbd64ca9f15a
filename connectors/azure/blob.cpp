// Forms, signing in, and the making of a request.
#include "connectors/azure/blob.h"

#include <cstdlib>
#include <optional>

#include "common/file_list.h"
#include "common/log.h"
#include "common/path.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace AZUREBLOB {

std::string AzureBlob::AuthForm() {
  return forms::Form()
      .AddUnlisted(forms::Group("account", "Account",
                                {forms::AccountEdit("access_id", "Storage account name"),
                                 forms::AccountPassword("access_key", "Storage access key"),
                                 forms::SaveAccountBox({"access_id", "access_key"})
                                     .With("text", "Save account name and access key")}))
      .Text();
}

std::string AzureBlob::OptionForm() {
  return forms::Form()
      .Add(forms::Group("options", "Options",
                        {forms::Checkbox("enable_move_folder", "Enable rename/move folder", true)}))
      .Add(forms::TotalSpace())
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Text();
}

AzureBlob::AzureBlob(IProtocolManager* manager, const ConnectorInfo& info, std::string endpoint)
    : HttpConnector(manager, info), type_(info.types), endpoint_(std::move(endpoint)) {}

AERROR AzureBlob::Connect(IProtocolAuth* /*auth*/, const char* sign_in_json) {
  set_sign_in_text(OrEmpty(sign_in_json));
  std::string account, key;
  const bool readable = ForEachFormValue(sign_in_json, [&](const auto& name, JsonObject& entry) {
    if (name == "access_id") account = Trimmed(TextValue(entry));
    if (name == "access_key") key = Trimmed(TextValue(entry));
  });
  if (!readable) TS_LOG(ERROR, kLogProtocol, "%s: the sign-in text is unreadable", __func__);
  if (account.empty()) return AERROR::SERVER_NOT_FOUND;  // it is part of the server's name
  {
    const std::lock_guard lock(key_mutex_);
    key_ = azure_sign::SharedKey(account, key);
  }
  base_url_ = endpoint_;
  replace_all(base_url_, "{account}", URLEncode(account, /*encode_slash=*/true));

  FileList containers;
  const AERROR result = GetContainerList(containers, NoConnectionToSignIn());
  if (result != AERROR::SUCCESS) {
    TS_LOG(ERROR, kLogProtocol, "%s Failed to GetContainerList", __func__);
  }
  return sign_in_refused() ? AERROR::ACCESS_DENIED : result;
}

// The account's new key, while the drive is mounted.
void AzureBlob::OnOption(const std::string& name, const std::string& value) {
  const std::string key = Trimmed(value);
  if (name != "password" || key.empty()) return;
  const std::lock_guard lock(key_mutex_);
  key_ = azure_sign::SharedKey(key_.account(), key);
}

azure_sign::SharedKey AzureBlob::key() const {
  const std::lock_guard lock(key_mutex_);
  return key_;
}

AERROR AzureBlob::GetUserInfo(char* buf, int* len) { return CopyText(type_, buf, len); }

std::string AzureBlob::PathOf(std::string_view id) {
  while (id.starts_with('/')) id.remove_prefix(1);
  if (id.ends_with('/')) id.remove_suffix(1);
  return std::string(id);
}

std::string AzureBlob::PathIn(std::string_view folder_id, const std::string& name) {
  const std::string folder = PathOf(folder_id);
  return folder.empty() ? name : folder + "/" + name;
}

// An item with the marker's name would never be shown. The service reads a backslash as "/" and may
// drop a dot at the end, so such a name is another file's, or that of the very file being moved.
bool AzureBlob::IsStorable(const std::string& name) const {
  return IsPlainName(name) && name != kMarkerName && name.find('\\') == std::string::npos &&
         (KeepsLastDots() || !name.ends_with('.'));
}

std::string AzureBlob::UrlOf(const std::string& path) const {
  return base_url_ + URLEncode(path, /*encode_slash=*/false);
}

CURLImpl::Headers AzureBlob::HeadersFor(const Request& /*request*/) const {
  return {{"x-ms-version", "2017-11-09"}};
}

void AzureBlob::Prepare(CURLImpl& curl, const Request& request, long long content_length) const {
  curl.SetURL(UrlOf(request.path));
  curl.SetRequest(request.method);
  for (const auto& [name, value] : request.query) curl.AddQuery(name, value);
  for (const auto& [name, value] : HeadersFor(request)) curl.AddHeader(name, value);
  curl.AddHeader("Content-Type", "");  // libcurl's own would go unsigned
  for (const auto& [name, value] : request.headers) curl.AddHeader(name, value);
  key().Sign(curl, URLEncode(request.path, /*encode_slash=*/false), content_length,
             std::time(nullptr) + clock_offset_);
}

bool AzureBlob::IsFromService(const _CURLRTN& answer) {
  return !answer.Header("x-ms-request-id").empty();
}

void AzureBlob::AddCommonHandlers(StatusHandlers& exact_handlers) {
  exact_handlers.emplace(http::kForbidden, [this](_CURLRTN& answer) {
    if (answer.Header("x-ms-error-code") != kBadSignature) return AERROR::FAILED;
    return FollowClock(answer) ? AERROR::RETRY : CheckSignIn();
  });
}

// A signature is good for a quarter of an hour by the service's clock. False when that is the one
// that we go by already.
bool AzureBlob::FollowClock(const _CURLRTN& answer) {
  constexpr std::time_t kTolerated = 300;
  const std::optional<std::time_t> there =
      ParseRFC3339(convert_last_modified_to_rfc3339(answer.Header("Date")));
  if (!there) return false;
  const std::time_t offset = *there - std::time(nullptr);
  if (std::abs(offset - clock_offset_) <= kTolerated) return false;
  TS_LOG(WARNING, kLogProtocol, "the service's clock differs by %lld s", (long long)offset);
  clock_offset_ = offset;
  return true;
}

// Whether it is the key that is refused, and not this one request.
AERROR AzureBlob::CheckSignIn() {
  const auto ask = [&](CURLImpl& curl) {
    Prepare(curl, {"GET", "", {{"comp", "list"}, {"maxresults", "1"}}});
    return curl.PerformGet();
  };
  const auto refused = [this](_CURLRTN& answer) {
    return answer.Header("x-ms-error-code") == kBadSignature ? RefuseSignIn() : AERROR::FAILED;
  };
  const AERROR result = Query<NoBackoff>(__func__, ask, {}, {{http::kForbidden, refused}});
  return result == AERROR::SUCCESS ? AERROR::FAILED : result;
}

AERROR AzureBlob::Ask(const char* name, const Request& request, _CURLRTN* answer) {
  const auto ask = [&](CURLImpl& curl) {
    Prepare(curl, request);
    if (curl.method() == "HEAD") return curl.PerformHead();
    return curl.method() == "PUT" ? curl.PerformPost({}) : curl.PerformGet();
  };
  return Query<BusyBackoff>(name, ask, {}, {{http::kNotFound, AERROR::FILE_NOT_FOUND}}, {}, answer);
}

}  // namespace AZUREBLOB
