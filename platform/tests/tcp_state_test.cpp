#include "platform/tcp_state.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/socket.h>

#include <cstdlib>
#include <thread>

#include "platform/unique_fd.h"

namespace {

using namespace std::chrono_literals;

// Runs `test` with an open connection to 10.9.9.1 in a network of its own.
void InOwnNetwork(void (*test)(int connection)) {
  std::thread([test] {
    ASSERT_EQ(unshare(CLONE_NEWNET), 0);
    ASSERT_EQ(std::system("ip link set lo up && ip address add 10.9.9.1/32 dev lo"), 0);
    const platform::UniqueFd listener(socket(AF_INET, SOCK_STREAM, 0));
    const platform::UniqueFd connection(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(4000)};
    address.sin_addr.s_addr = inet_addr("10.9.9.1");
    const auto* const server = reinterpret_cast<const sockaddr*>(&address);
    ASSERT_EQ(bind(listener.get(), server, sizeof address), 0);
    ASSERT_EQ(listen(listener.get(), 1), 0);
    ASSERT_EQ(connect(connection.get(), server, sizeof address), 0);
    test(connection.get());
  }).join();
}

TEST(TcpState, ALineIsCutWhenNothingIsAcknowledged) {
  InOwnNetwork([](int connection) {
    ASSERT_EQ(send(connection, "abc", 3, 0), 3);
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(platform::UnacknowledgedBytes(connection), 0);
    EXPECT_FALSE(platform::IsLineCut(connection, 200ms)) << "the other end is only silent";

    ASSERT_EQ(std::system("ip link set lo down"), 0);
    ASSERT_EQ(send(connection, "abc", 3, 0), 3);
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(platform::UnacknowledgedBytes(connection), 3);
    EXPECT_TRUE(platform::IsLineCut(connection, 200ms));
    EXPECT_FALSE(platform::IsLineCut(connection, 1h));
  });
}

// As when a router forgets it after the request has got through.
TEST(TcpState, ALineIsCutWhenNobodyAnswersTheSystemsProbes) {
  InOwnNetwork([](int connection) {
    const int on = 1, seconds = 1;
    setsockopt(connection, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    for (const int interval : {TCP_KEEPIDLE, TCP_KEEPINTVL})
      setsockopt(connection, IPPROTO_TCP, interval, &seconds, sizeof seconds);
    std::this_thread::sleep_for(2500ms);
    EXPECT_FALSE(platform::IsLineCut(connection, 1h));
    ASSERT_EQ(std::system("ip link set lo down"), 0);
    std::this_thread::sleep_for(3500ms);
    EXPECT_TRUE(platform::IsLineCut(connection, 1h));
  });
}

TEST(TcpState, ALineIsCutWithTheAddressThatItStartsFrom) {
  InOwnNetwork([](int connection) {
    EXPECT_FALSE(platform::IsLineCut(connection, 1h));
    EXPECT_FALSE(platform::HasNewWay(connection));
    ASSERT_EQ(std::system("ip address delete 10.9.9.1/32 dev lo"), 0);
    EXPECT_TRUE(platform::IsLineCut(connection, 1h));
    EXPECT_FALSE(platform::HasNewWay(connection)) << "there is no network";
    ASSERT_EQ(std::system("ip route add 10.9.9.1 dev lo src 127.0.0.1"), 0);
    EXPECT_TRUE(platform::HasNewWay(connection));
  });
}

}  // namespace
