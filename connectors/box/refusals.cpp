// What Box means by its refusals.
#include "connectors/box/box.h"

namespace BOX {
namespace {

using Row = RefusalTable::Row;

// What is in none of these, such as a full account or a name that Box doesn't take, ends the
// request at once.
constexpr Row kRows[] = {
    // Another change of the folder, or of one above or below it, is under way.
    {http::kConflict, "operation_blocked_temporary", Refused::kPassesSoon},
    {http::kConflict, "name_temporarily_reserved", Refused::kPassesSoon},
    {http::kTooManyRequests, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},

    {http::kForbidden, "access_denied_insufficient_permissions", Refused::kNoRight},
    {http::kForbidden, "insufficient_scope", Refused::kNoRight},
    {http::kForbidden, "forbidden_by_policy", Refused::kNoRight},

    {http::kForbidden, "access_denied_item_locked", Refused::kInTheWay},
    {http::kConflict, "item_name_in_use", Refused::kTaken},
    {http::kPreconditionFailed, "precondition_failed", Refused::kTaken},  // by another version
};

RefusalTable::Reason Read(const _CURLRTN& refusal) {
  return {.code = ErrorTextAt(refusal, "code")};
}

constexpr RefusalTable kRefusals = {Read, kRows};

}  // namespace

const RefusalTable* Box::refusals() const { return &kRefusals; }

}  // namespace BOX
