#include "connectors/box/box.h"

#include "common/http/curl_auth.h"
#include "common/text_result.h"
#include "connectors/common/forms.h"
#include "connectors/common/options.h"

namespace BOX {

std::string Box::OptionForm() { return forms::ChangeFollowingForm(); }

Box::Box(IProtocolManager* manager)
    : OAuthService(manager, kInfo, StoredTokens::kBoth),
      tracker_(std::bind_front(&Box::ReadChanges, this)) {}

// Unlike other texts this one comes with its terminating zero, which the length does not count.
AERROR Box::GetRootID(char* buf, int* len) {
  const std::string id = kInfo.root_id;
  const AERROR result = CopyText(id + '\0', buf, len);
  if (len) *len = static_cast<int>(id.size());
  return result;
}

AERROR Box::FetchAccount(Account& account, bool /*first*/) {
  return Query(
      "Process", [&](CURLImpl& curl) { return Get(curl, api_ + "/users/me"); },
      OnJson([&](const JsonObject& user) {
        account.id = user.TextAt("id");
        account.user = user.TextAt("name") + " (" + user.TextAt("login") + ")";
        account.total = user.GetObject("space_amount");
        account.used = user.GetObject("space_used");
      }));
}

void Box::OnSignIn(const JsonObject& sign_in) {
  if (const std::string client = sign_in.TextAt("args/client_id"); !client.empty()) {
    signer()->AddArg("cid", client);
  }
}

void Box::OnOptionField(const std::string& name, JsonObject& entry) {
  if (name == "use_get_changes") SetFeature(kFeatureReportsChanges, BoolValue(entry));
}

std::string Box::ItemUrl(bool folder, const std::string& id) const {
  return api_ + (folder ? "/folders/" : "/files/") + CURLImpl::Escape(id);
}

}  // namespace BOX
