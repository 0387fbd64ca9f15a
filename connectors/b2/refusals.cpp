#include "connectors/b2/refusals.h"

#include "common/json_object.h"

namespace b2 {
namespace {

using Row = RefusalTable::Row;

// What is in none of these, such as a spending limit that is reached, ends the request at once. So
// does 408: it is about an upload's address.
constexpr Row kRows[] = {
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},

    {http::kUnauthorized, "unauthorized", Refused::kNoRight},
    {http::kForbidden, "access_denied", Refused::kNoRight},  // such as a file that is under a lock

    {http::kBadRequest, "duplicate_bucket_name", Refused::kTaken},
    {http::kBadRequest, "file_not_present", Refused::kGone},
};

RefusalTable::Reason Read(const _CURLRTN& refusal) {
  return {.code = JsonObject::Parse(refusal.Body()).value_or(JsonObject()).TextAt("code")};
}

}  // namespace

const RefusalTable kRefusals = {Read, kRows};

}  // namespace b2
