// What Yandex Disk means by its refusals.
#include "connectors/yandex/yandex.h"

namespace YANDEX {
namespace {

using Row = RefusalTable::Row;

// What is in none of these, such as a missing folder (409) or a full disk, ends the request at
// once.
constexpr Row kRows[] = {
    {http::kLocked, "DiskResourceLockedError", Refused::kPassesSoon},  // by another operation
    {http::kTooManyRequests, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},

    // Somebody else's folder that may only be read, or an account that holds more than it may.
    {http::kForbidden, RefusalTable::kAnyCode, Refused::kNoRight},

    {http::kConflict, "DiskResourceAlreadyExistsError", Refused::kTaken},
    {http::kConflict, "DiskPathPointsToExistentDirectoryError", Refused::kTaken},
};

RefusalTable::Reason Read(const _CURLRTN& refusal) {
  return {.code = ErrorTextAt(refusal, "error"), .words = ErrorTextAt(refusal, "description")};
}

constexpr RefusalTable kRefusals = {Read, kRows};

}  // namespace

const RefusalTable* Yandex::refusals() const { return &kRefusals; }

}  // namespace YANDEX
