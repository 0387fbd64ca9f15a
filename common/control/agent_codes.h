#pragma once

// The values of "code" in the agent's replies. Mounts and unmounts also pass on those of the mount
// service (result_codes.h), and what concerns the account service an `AERROR`.
namespace agent_code {

inline constexpr int kSuccess = 0;
inline constexpr int kFailed = -1;
inline constexpr int kBadRequest = -1001;  // a member is missing or of the wrong kind
inline constexpr int kNotSignedIn = -1002;
inline constexpr int kNameTaken = -1003;
inline constexpr int kOtherAccountSignedIn = -1004;
inline constexpr int kAlreadyMounted = -1006;
inline constexpr int kInTransition = -1007;
inline constexpr int kOtherAccount = -1008;  // a mounted drive's files would go to somebody else

}  // namespace agent_code

// The code of "get_agent_status": the step that the start-up has reached.
enum AgentStatus : int {
  AGENT_STARTING = 0,
  AGENT_LISTENING = 1,
  AGENT_INIT_SDK = 2,
  AGENT_CHECK_NETWORK = 3,
  AGENT_SIGN_IN = 4,
  AGENT_MOUNT = 5,
  AGENT_READY = 6,
};
