#include "connectors/yandex/yandex.h"

#include "common/deadline.h"

namespace YANDEX {
namespace {

constexpr std::chrono::seconds kPollPause{1};
constexpr std::chrono::seconds kLongestWait{60};

}  // namespace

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

AERROR Yandex::Poll(const std::function<AERROR()>& check) const {
  const Deadline deadline(kLongestWait);
  for (std::chrono::seconds paused{0};; paused += kPollPause) {
    const AERROR result = check();
    if (result != AERROR::PENDING || paused >= kLongestWait || deadline.HasPassed()) return result;
    if (!WaitBeforeRetry(kPollPause, [this] { return releasing(); })) return AERROR::CANCEL;
  }
}

}  // namespace YANDEX
