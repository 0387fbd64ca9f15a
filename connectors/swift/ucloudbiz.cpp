#include "connectors/swift/ucloudbiz.h"

#include "connectors/common/endpoints.h"

namespace UCLOUDBIZ {
namespace {

std::string AuthUrl() {
  const std::string chosen = Endpoint("ucloudbiz");
  return (chosen.empty() ? "https://" TESSARA_UCLOUDBIZ_HOST ":443" : chosen) + "/auth/v1.0";
}

}  // namespace

std::string ucloudbiz::AuthForm() {
  forms::Form form;
  return AddAccount(form).Text();
}

ucloudbiz::ucloudbiz(IProtocolManager* manager) : Swift(manager, kInfo, AuthUrl()) {}

}  // namespace UCLOUDBIZ
