// libtsagentdll: the way to the user's agent. Every function may be called from any thread and from
// the callback; requests overlap. The library follows the agent through restarts. A negative
// `timeout_ms` means no limit.
#pragma once

#include "platform/export.h"

namespace agent_result {
inline constexpr int kSuccess = 0;
inline constexpr int kFailed = -1;
inline constexpr int kReplyTooLong = -2;
}  // namespace agent_result

// Tries to reach the agent until the time is over or SHUTDOWN is called; one that has never written
// its port gets 20 s in any case. From then on its events go to `callback`, which replaces an
// earlier one, on the library's thread. Their texts are valid during the call.
TS_EXPORT int INIT(void (*callback)(const char* text), int timeout_ms);

// Copies the reply with its zero. When that doesn't fit into `*reply_size` bytes, this becomes the
// size that is needed, and the reply is lost: another call sends the request again.
TS_EXPORT int SEND_COMMAND(const char* request, char* reply, int* reply_size, int timeout_ms);

// No callback runs after it has returned.
TS_EXPORT void SHUTDOWN();

// Always 0.
TS_EXPORT int GET_STATUS();
