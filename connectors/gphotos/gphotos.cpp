#include "connectors/gphotos/gphotos.h"

#include "common/log.h"
#include "common/masking.h"
#include "common/text_result.h"
#include "connectors/common/forms.h"

namespace GOOGLEPHOTO {
namespace {

constexpr RefusalTable::Row kRefusals[] = {
    {http::kRequestTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kForbidden, "PERMISSION_DENIED", Refused::kNoRight},
};

RefusalTable::Reason ReasonOf(const _CURLRTN& refusal) {
  return {.code = ErrorTextAt(refusal, "error/status")};
}

}  // namespace

const RefusalTable* GooglePhoto::refusals() const {
  static constexpr RefusalTable kTable = {ReasonOf, kRefusals};
  return &kTable;
}

std::string GooglePhoto::OptionForm() {
  return forms::Form()
      .Add(forms::TotalSpace())
      .Add(forms::Bandwidth())
      .Add(forms::ConnectionTimeout())
      .Text();
}

AERROR GooglePhoto::GetRootID(char* buf, int* len) {
  return len && !signer() ? AERROR::FS_NEED_AUTHORIZE : CopyText(kInfo.root_id, buf, len);
}

AERROR GooglePhoto::SetChangesCallback(IFileChanges* sink) {
  background_.SetSink(sink);
  return AERROR::SUCCESS;
}

AERROR GooglePhoto::FetchAccount(Account& account, bool /*first*/) {
  return Ask(
      "Process",
      [&](CURLImpl& curl) { return GetJson(curl, GoogleEndpoint() + "/oauth2/v1/userinfo"); },
      OnJson([&](const JsonObject& user) {
        account.id = user.TextAt("id");
        account.user = user.TextAt("name", "Google Photo");
      }));
}

void GooglePhoto::OnOption(const std::string& key, const std::string& value) {
  background_.OnOption(key, value);
}

StatusHandler GooglePhoto::Refusal(const char* what, AERROR result) {
  return [what, result](_CURLRTN& answer) {
    TS_LOG(ERROR, kLogProtocol, "GooglePhoto %s (HTTP %d). response=[%s]", what, answer.status,
           MaskBody(answer.Body()).c_str());
    return result;
  };
}

_CURLRTN GooglePhoto::GetJson(CURLImpl& curl, std::string url) const {
  curl.AddHeader("Accept", "application/json");
  curl.AddHeader("Content-Type", "application/json");
  return Get(curl, std::move(url));
}

std::string GooglePhoto::UrlOf(const char* collection, const std::string& id) const {
  return api_ + collection + "/" + CURLImpl::Escape(id);
}

}  // namespace GOOGLEPHOTO
