#include "connectors/azure/refusals.h"

#include <algorithm>
#include <string>

namespace AZUREBLOB {
namespace {

using Row = RefusalTable::Row;

// In the answers of both services.
constexpr Row kRows[] = {
    {http::kRequestTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kInternalServerError, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kBadGateway, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kServiceUnavailable, RefusalTable::kAnyCode, Refused::kPassesSoon},
    {http::kGatewayTimeout, RefusalTable::kAnyCode, Refused::kPassesSoon},

    {http::kForbidden, "AccountIsDisabled", Refused::kNoRight},
    {http::kForbidden, "AuthorizationFailure", Refused::kNoRight},
    {http::kForbidden, "AuthorizationPermissionMismatch", Refused::kNoRight},
    {http::kForbidden, "AuthorizationProtocolMismatch", Refused::kNoRight},
    {http::kForbidden, "AuthorizationResourceTypeMismatch", Refused::kNoRight},
    {http::kForbidden, "AuthorizationServiceMismatch", Refused::kNoRight},
    {http::kForbidden, "AuthorizationSourceIPMismatch", Refused::kNoRight},
    {http::kForbidden, "InsufficientAccountPermissions", Refused::kNoRight},
    {http::kAnyStatus, "ReadOnlyAttribute", Refused::kNoRight},

    {http::kAnyStatus, "BlobArchived", Refused::kInTheWay},
    {http::kAnyStatus, "BlobBeingRehydrated", Refused::kInTheWay},
    {http::kAnyStatus, "BlobImmutableDueToPolicy", Refused::kInTheWay},
    {http::kAnyStatus, "LeaseIdMissing", Refused::kInTheWay},
    {http::kAnyStatus, "PendingCopyOperation", Refused::kInTheWay},
    {http::kAnyStatus, "SnapshotsPresent", Refused::kInTheWay},

    {http::kAnyStatus, "CannotDeleteFileOrDirectory", Refused::kInTheWay},
    {http::kAnyStatus, "ClientCacheFlushDelay", Refused::kInTheWay},
    {http::kAnyStatus, "DeletePending", Refused::kInTheWay},
    {http::kAnyStatus, "FileLockConflict", Refused::kInTheWay},
    {http::kAnyStatus, "ShareHasSnapshots", Refused::kInTheWay},
    {http::kAnyStatus, "SharingViolation", Refused::kInTheWay},
};

// Of the message only its first line is for people.
RefusalTable::Reason Read(const _CURLRTN& refusal) {
  constexpr std::string_view kStart = "<Message>";
  std::string_view words = refusal.Body();
  words.remove_prefix(std::min(words.size(), words.find(kStart)));
  words = words.substr(std::min(words.size(), kStart.size()));
  return {.code = refusal.Header("x-ms-error-code"),
          .words = std::string(words.substr(0, words.find_first_of("\r\n<")))};
}

}  // namespace

const RefusalTable kRefusals = {Read, kRows};

}  // namespace AZUREBLOB
