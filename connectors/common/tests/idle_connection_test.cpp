#include <gtest/gtest.h>

#include <atomic>

#include "common/http/curl_impl.h"
#include "common/text.h"
#include "connectors/tests/fake/socket_server.h"
#include "tests/support/support.h"

namespace test {
namespace {

std::string Answer(const std::string& body) {
  return string_format("HTTP/1.1 200 OK\r\nContent-Length: %zu\r\n\r\n%s", body.size(),
                       body.c_str());
}

// A balancer's "408" to an idle client comes in the same way.
TEST(IdleConnections, WhatAServerSaysUnaskedAnswersNoRequest) {
  std::atomic<int> surplus = 0;
  fake::SocketServer server([&](int socket) {
    std::string line, path;
    while (fake::ReadLine(socket, line)) {
      if (line.starts_with("GET ")) path = line.substr(4, line.find(' ', 4) - 4);
      if (!Trimmed(line).empty()) continue;
      fake::WriteAll(socket, Answer(path));
      std::this_thread::sleep_for(std::chrono::milliseconds(20));  // or libcurl reads both at once
      fake::WriteAll(socket, Answer("another file's content"));
      ++surplus;
    }
  });
  CURLImpl curl;
  for (const int asked : {1, 2, 3}) {
    const std::string path = "/" + std::to_string(asked);
    curl.SetURL("http://127.0.0.1:" + std::to_string(server.port()) + path);
    EXPECT_EQ(curl.PerformGet().Body(), path);
    ASSERT_TRUE(Eventually([&] { return surplus == asked; }));
  }
}

}  // namespace
}  // namespace test
