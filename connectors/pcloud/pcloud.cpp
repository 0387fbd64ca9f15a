#include "connectors/pcloud/pcloud.h"

namespace PCLOUD {
namespace {
constexpr char kEuropeanLocation[] = "2";
}

void PCloud::OnSignIn(const JsonObject& sign_in) {
  if (sign_in.TextAt("results/locationid") == kEuropeanLocation) {
    api_base_ = Endpoint("pcloud_europe", "https://eapi.pcloud.com");
  }
}

void PCloud::ReadAccount(const JsonObject& answer, Account& account) const {
  account.id = answer.TextAt("userid");
  account.user = answer.GetObject("email");
  account.total = answer.GetObject("quota");
  account.used = answer.GetObject("usedquota");
}

RequestBuilder PCloud::Api(const char* method, const char* function, Arguments arguments) const {
  return [this, method, function, arguments = std::move(arguments)](CURLImpl& curl) {
    return Call(curl, method, api_base_ + function, arguments);
  };
}

StatusHandlers PCloud::OnResult() {
  return OnJson([](const JsonObject& answer) {
    return answer.NumberAt("result", /*fallback=*/-1) == 0 ? AERROR::SUCCESS : AERROR::FAILED;
  });
}

}  // namespace PCLOUD
