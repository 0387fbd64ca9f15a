// One command and its reply through SEND_COMMAND's buffers. Blocks.
#pragma once

#include <functional>
#include <string>

namespace ui {

using SendCommand = std::function<int(const char* request, char* reply, int* size, int timeout_ms)>;

// A reply that doesn't fit is lost, and the agent then gets the command a second time. So only the
// cheap questions start with a small buffer.
int firstReplyBufferSize(std::string_view command);

// Throws AgentChannelException.
std::string sendCommandWithRetry(const SendCommand& send, const std::string& request,
                                 int first_size, int timeout_ms);

}  // namespace ui
