#pragma once

#include <gmock/gmock.h>

#include "common/json_of.h"
#include "standins/server/tests/account_server.h"
#include "standins/server/tests/channel_client.h"
#include "tests/support/sanitizer_reports.h"

namespace test {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

inline constexpr char kAnn[] = "ann@example.org", kBob[] = "bob@example.org";

class ServerTest : public testing::Test {
 protected:
  ChannelClient WebSocket(const std::string& channel) const {
    return {server_.port(), channel, ChannelClient::Wire::kWebSocket};
  }
  ChannelClient Lines(const std::string& channel) const {
    return {server_.port(), channel, ChannelClient::Wire::kLines};
  }
  HttpReply Get(const std::string& path, const std::string& token = {}) const {
    return server_.Call("GET", path, token);
  }
  void Restart() {
    server_.Stop();
    server_.Start();
  }

  static JsonObject Named(const std::string& name) {
    return JsonOf({{"mount_info", JsonOf({{"name", name}})}});
  }
  static std::string PathOf(int drive) { return "/api/v1/drives/" + std::to_string(drive) + "/"; }

  const SanitizerReports reports_;
  AccountServer server_;
};

}  // namespace test
