#include "connectors/microsoft365/graph_refusals.h"

#include "common/json_object.h"

namespace {

using Row = RefusalTable::Row;

constexpr int kBandwidthExceeded = 509;

constexpr Row kRows[] = {
    // "accessDenied" here: somebody has the file open in an Office program.
    {http::kLocked, RefusalTable::kAnyCode, Refused::kInTheWay},

    {http::kAnyStatus, "activityLimitReached", Refused::kPassesSoon},
    {http::kAnyStatus, "serviceNotAvailable", Refused::kPassesSoon},
    {http::kRequestTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kTooManyRequests, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {kBandwidthExceeded, RefusalTable::kAnyCode, Refused::kPassesSoon},

    {http::kForbidden, "accessDenied", Refused::kNoRight},
    {http::kConflict, "nameAlreadyExists", Refused::kTaken},
    {http::kConflict, "upload_name_conflict", Refused::kTaken},  // since the upload has begun
    {http::kNotFound, "itemNotFound", Refused::kGone},
};

}  // namespace

const RefusalTable kGraphRefusals = {[](const _CURLRTN& refusal) -> RefusalTable::Reason {
                                       const JsonObject body =
                                           JsonObject::Parse(refusal.Body()).value_or(JsonObject());
                                       return {.code = body.TextAt("error/code")};
                                     },
                                     kRows};
