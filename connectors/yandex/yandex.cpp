#include "connectors/yandex/yandex.h"

namespace YANDEX {

void Yandex::ReadAccount(const JsonObject& answer, Account& account) const {
  account.user = answer.GetObject("user/display_name");
  account.total = answer.GetObject("total_space");
  account.used = answer.GetObject("used_space");
}

RequestBuilder Yandex::Resources(const char* method, const char* action,
                                 Arguments arguments) const {
  return [this, method, action, arguments = std::move(arguments)](CURLImpl& curl) {
    return Call(curl, method, disk_ + "resources" + action, arguments);
  };
}

}  // namespace YANDEX
