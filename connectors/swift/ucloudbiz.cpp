#include "connectors/swift/ucloudbiz.h"

#include "connectors/common/endpoints.h"

namespace UCLOUDBIZ {
namespace {

std::string AuthUrl() {
  return Endpoint("ucloudbiz", "https://" TESSARA_UCLOUDBIZ_HOST ":443") + "/auth/v1.0";
}

}  // namespace

std::string ucloudbiz::AuthForm() {
  forms::Form form;
  return AddAccount(form).Text();
}

ucloudbiz::ucloudbiz(IProtocolManager* manager) : Swift(manager, kInfo, AuthUrl()) {}

}  // namespace UCLOUDBIZ
