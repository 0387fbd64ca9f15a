// What pCloud means by its refusals, which come as answers of 200 with a number in them.
#include "connectors/pcloud/pcloud.h"

namespace PCLOUD {
namespace {

using Row = RefusalTable::Row;

// No other answer with a refusal's length has a "result" above 0.
constexpr size_t kLongestRefusal = 1024;

// What is in none of these, such as a full account or a name that pCloud doesn't take, ends the
// request at once.
constexpr Row kRows[] = {
    {http::kAnyStatus, "4000", Refused::kPassesSoon},  // too many requests from this address
    {http::kAnyStatus, "5000", Refused::kPassesSoon},  // an internal error, as the next ones
    {http::kAnyStatus, "5001", Refused::kPassesSoon},
    {http::kAnyStatus, "5002", Refused::kPassesSoon},
    {http::kTooManyRequests, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},

    {http::kAnyStatus, "2003", Refused::kNoRight},
    {http::kAnyStatus, "2004", Refused::kTaken},
    {http::kAnyStatus, "2028", Refused::kInTheWay},  // the folder is shared
};

RefusalTable::Reason Read(const _CURLRTN& refusal) {
  return {.code = std::to_string(PCloud::RefusalIn(refusal)),
          .words = ErrorTextAt(refusal, "error")};
}

constexpr RefusalTable kRefusals = {Read, kRows};

_CURLRTN WithItsStatus(_CURLRTN answer) {
  if (answer.status != http::kOk) return answer;
  switch (PCloud::RefusalIn(answer)) {
    case 0:
      return answer;
    case 1000:  // it wants a log-in
    case 2000:  // that failed
    case 2094:  // by an unknown token
      answer.status = http::kUnauthorized;
      return answer;
    default:
      answer.status = http::kBadRequest;
      return answer;
  }
}

}  // namespace

const RefusalTable* PCloud::refusals() const { return &kRefusals; }

long long PCloud::RefusalIn(const _CURLRTN& answer) {
  if (answer.Body().size() > kLongestRefusal) return 0;
  const std::optional<JsonObject> json = JsonObject::Parse(answer.Body());
  return json ? json->NumberAt("result") : 0;
}

_CURLRTN PCloud::Call(CURLImpl& curl, const char* method, std::string url,
                      const Arguments& arguments) const {
  return WithItsStatus(PathService::Call(curl, method, std::move(url), arguments));
}

_CURLRTN PCloud::SendFile(CURLImpl& curl, _UPLOADCTX& file) const {
  return WithItsStatus(PathService::SendFile(curl, file));
}

}  // namespace PCLOUD
