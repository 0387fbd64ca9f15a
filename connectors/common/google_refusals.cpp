#include "connectors/common/google_refusals.h"

#include "common/json_object.h"

namespace {

using Row = RefusalTable::Row;

// What is in none of these, such as a full storage, ends the request at once.
constexpr Row kRows[] = {
    {http::kForbidden, "rateLimitExceeded", Refused::kPassesSoon},
    {http::kForbidden, "userRateLimitExceeded", Refused::kPassesSoon},
    {http::kForbidden, "sharingRateLimitExceeded", Refused::kPassesSoon},
    {http::kForbidden, "", Refused::kPassesSoon},  // from what stands before the service
    {http::kRequestTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},

    {http::kForbidden, "forbidden", Refused::kNoRight},
    {http::kForbidden, "insufficientFilePermissions", Refused::kNoRight},
    {http::kForbidden, "insufficientParentPermissions", Refused::kNoRight},
    {http::kForbidden, "insufficientPermissions", Refused::kNoRight},  // the sign-in lacks a scope
    {http::kForbidden, "appNotAuthorizedToFile", Refused::kNoRight},
    {http::kForbidden, "cannotDownloadFile", Refused::kNoRight},
    {http::kForbidden, "domainPolicy", Refused::kNoRight},
    {http::kForbidden, "fileOwnerNotMemberOfTeamDrive", Refused::kNoRight},
    {http::kForbidden, "fileWriterTeamDriveMoveInDisabled", Refused::kNoRight},
    {http::kForbidden, "teamDriveMembershipRequired", Refused::kNoRight},

    {http::kForbidden, "objectUnderActiveHold", Refused::kInTheWay},
    {http::kForbidden, "retentionPolicyNotMet", Refused::kInTheWay},
};

RefusalTable::Reason Read(const _CURLRTN& refusal) {
  const JsonObject body = JsonObject::Parse(refusal.Body()).value_or(JsonObject());
  const std::vector<JsonObject> errors = body.ItemsAt("error/errors");
  return {.code = errors.empty() ? "" : errors[0].TextAt("reason")};
}

}  // namespace

const RefusalTable kGoogleRefusals = {Read, kRows};
