// The agent's side of the mount service's protocol. Any thread. The calls block; their codes are
// those of common/control/result_codes.h.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/json_object.h"

namespace agent::mount_service {

// For what the service answers at once, unless mounts that hang have taken all its workers.
inline constexpr int kShortLimitMs = 3000;
inline constexpr int kNoLimit = -1;

struct Reply {
  int code;
  std::string message;
};

struct LiveMount {
  std::string guid;  // The drive's.
  std::string path;
  std::string owner_tag;
  bool mounted;    // Not on its way up or down.
  bool is_agents;  // Else somebody has asked the service for it directly.
};

// Waits, without a limit, for the service; false when it is another product's. From then on its
// events go to `receiver`, which must not wait for anything. Not again after a success.
bool Open(std::function<void(const JsonObject& event)> receiver);

Reply Send(const JsonObject& request, int limit_ms);
int Unmount(const std::string& path, bool force);  // ret_code::IsOff reads its answer.

// Nothing when the service does not answer.
std::optional<std::vector<LiveMount>> ListMounts();

// A text that differs for each run of the service; empty while it is gone. It is answered even when
// all the service's workers are busy.
std::string Identity();
// How the identity ends of the run that was the last to end in good order, with all its mounts,
// rather than to die. Empty when there is none.
std::string LastEnded();

}  // namespace agent::mount_service
