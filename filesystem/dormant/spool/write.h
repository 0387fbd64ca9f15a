// Writing an entry so that a crash at any moment leaves nothing, the entry, or files that recovery
// can finish or set aside: intent, partial payload, payload, and last the intent becomes the
// sidecar.
#pragma once

#include <functional>
#include <string>

#include "filesystem/dormant/spool/entry.h"
#include "filesystem/dormant/spool/room.h"
#include "platform/unique_fd.h"

namespace tsspool {

// Creates the file at that path and writes the version's bytes into it, from front to back.
using PayloadWriter = std::function<AERROR(const std::string& partial)>;

// `dir` is the spool or its forgotten folder. It takes over `reservation` (see ReserveRoom).
// FOLDER_CREATION_FAILED, the failure of `save`, or SAVE_FAILED; then no file is left.
// `out_uuid` may be null.
AERROR Write(const std::string& dir, const Entry& entry, const PayloadWriter& save,
             std::string* out_uuid, long long reservation);

// Creates the intent and locks it for as long as the descriptor is open: by that lock recovery
// tells a live write from a dead one. No descriptor, and no file, after a failure.
platform::UniqueFd CreateIntent(const std::string& path, const Entry& entry, bool sync);

// Flushes the partial payload and gives it its final name.
[[nodiscard]] bool CommitPayload(const std::string& partial, const std::string& payload,
                                 RoomClaim& claim);

}  // namespace tsspool
