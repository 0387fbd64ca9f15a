#pragma once

#include <optional>
#include <string>

#include "connectors/tests/conformance.h"
#include "connectors/tests/fake/service.h"

namespace fake {

// Makes `cloud` the sign-in broker of the mount service, which then gets its current tokens.
void ActAsBroker(Service& cloud);

// Mounts `storage`, whose far side is `cloud`, through the real mount service. Works on the drive
// as a user does, then changes the service's files as a colleague does, and expects each side to
// show the other's work. All this happens in the storage's writable folder, which must have the
// same path in the fake's tree, or else `tree_folder`. The test needs the target ts3svc.
void ExpectMountedDriveFollows(test::Storage& storage, Service& cloud,
                               const std::optional<std::string>& tree_folder = std::nullopt);

// Likewise, for a service whose items keep their ids: a move that was carried out, although its
// request (of that `method`) is answered by a gateway's error, succeeds, and a refused one fails.
void ExpectMovesAreJudgedByTheirEffect(
    test::Storage& storage, Service& cloud, const char* method,
    const std::optional<std::string>& tree_folder = std::nullopt);

// Likewise, for a service whose versions, shares and comments hang on an item: a save by rename
// gives the document a new version.
void ExpectSavesKeepTheItem(test::Storage& storage, Service& cloud,
                            const std::optional<std::string>& tree_folder = std::nullopt);

}  // namespace fake
