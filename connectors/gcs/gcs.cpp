#include "connectors/gcs/gcs.h"

#include "common/scope_exit.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace GOOGLECLOUDSTORAGE {

std::string GoogleCloudStorage::OptionForm() {
  return forms::Form()
      .Add(forms::Group("options", "Options",
                        {forms::Edit("projectid", "Project ID"),
                         forms::Checkbox("allow_move", "Enable rename/move folder", true)}))
      .Add(forms::TotalSpace())
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Set("must", true)
      .Text();
}

AERROR GoogleCloudStorage::Connect(IProtocolAuth* auth, const char* sign_in_json) {
  if (!auth || !sign_in_json) return AERROR::AUTH_FAILED;
  char* const renewed = auth->ValidateCredential(this, sign_in_json);
  if (!renewed) return AERROR::AUTH_FAILED;
  const ScopeExit give_back([&] { auth->FreeBuffer(renewed); });
  return OAuthService::Connect(auth, renewed);
}

AERROR GoogleCloudStorage::FetchAccount(Account& account, bool /*first*/) {
  const auto ask = [&](CURLImpl& curl) {
    curl.AddQuery("alt", "json");
    return Get(curl, GoogleEndpoint() + "/oauth2/v1/userinfo");
  };
  return Ask("Process", ask, OnJson([&](const JsonObject& user) {
               account.id = user.TextAt("id");
               account.user =
                   user.TextAt("name", "Google Cloud Storage") + " (" + user.TextAt("email") + ")";
             }));
}

void GoogleCloudStorage::OnOption(const std::string& key, const std::string& value) {
  if (key != "connect_info") return;
  const std::string user = JsonObject::Parse(value).value_or(JsonObject()).TextAt("data/user");
  if (const size_t at = user.find('@'); at != std::string::npos) project_id_ = user.substr(0, at);
}

void GoogleCloudStorage::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "projectid") project_id_ = TextValue(entry);
  if (name == "allow_move") allow_move_ = BoolValue(entry);
}

// Objects may be stored compressed, and their size and ranges then count the stored bytes.
void GoogleCloudStorage::PrepareRequest(CURLImpl& curl) {
  OAuthService::PrepareRequest(curl);
  curl.SetDecoding(false);
}

std::string GoogleCloudStorage::PathOf(const Location& location) {
  return "/b/" + CURLImpl::Escape(location.bucket) +
         (location.name.empty() ? "" : "/o/" + CURLImpl::Escape(location.name));
}

}  // namespace GOOGLECLOUDSTORAGE
