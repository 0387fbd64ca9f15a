// The running downloads and uploads, each on a thread of its own.
#pragma once

#include <cstdint>

namespace tsbr {

// Cancels the session's transfers and waits up to 30 s for them. The rest end by themselves.
void CloseTransfersForSession(int64_t handle);

}  // namespace tsbr
