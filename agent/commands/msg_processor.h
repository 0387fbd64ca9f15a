#pragma once

#include <string>

namespace agent {
struct Agent;
}

namespace MsgProcessor {

// The reply to one request of the agent's control protocol. Any thread; it never throws.
std::string Process(agent::Agent& agent, const std::string& text);

}  // namespace MsgProcessor
