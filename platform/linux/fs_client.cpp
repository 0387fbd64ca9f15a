#include "platform/fs_client.h"

namespace platform {

std::optional<bool> QueryFSClient(const std::string&, std::chrono::milliseconds) {
  return std::nullopt;
}

}  // namespace platform
