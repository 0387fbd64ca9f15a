#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "platform/user_socket.h"
#include "ui/instance/instance_channel.h"
#include "ui/instance/tests/stranger.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using enum SingleInstanceResult;
using testing::ElementsAre;

class InstanceTest : public testing::Test {
 protected:
  void listen() {
    first_.listen([this](const InstanceOp& op) { ops_.push_back(encodeInstanceOp(op)); });
  }
  static SingleInstanceResult await(std::future<SingleInstanceResult>& result) {
    EXPECT_TRUE(test::RunUntil([&] { return result.wait_for(0s) == std::future_status::ready; }));
    return result.get();
  }
  void send(const std::string& bytes) {
    EXPECT_TRUE(platform::SendAll(platform::ConnectToOwnUser(path_, 1s).get(), bytes, 1s));
  }

  const std::string path_ =
      std::string("/tmp/") + testing::UnitTest::GetInstance()->current_test_info()->name();
  InstanceChannel first_{path_}, second_{path_};
  std::vector<std::string> ops_;
};

TEST_F(InstanceTest, RequestsWaitUntilTheLoopRuns) {
  ASSERT_EQ(first_.acquire(), primary);
  const platform::UniqueFd silent = platform::ConnectToOwnUser(path_, 1s);
  auto result = std::async(&InstanceChannel::acquire, &second_);
  second_.sendToPrimary(InstanceFileLockList("/Volumes/a \"b\"\n"));
  EXPECT_EQ(result.wait_for(100ms), std::future_status::timeout);
  listen();
  EXPECT_EQ(await(result), secondary);
  second_.sendToPrimary(InstanceQuit());
  ASSERT_TRUE(test::RunUntil([&] { return ops_.size() == 2; }));
  EXPECT_THAT(ops_, ElementsAre(R"({"op":"filelocklist","path":"/Volumes/a \"b\"\n"})", "quit"));

  std::string nothing;
  EXPECT_EQ(platform::Receive(silent.get(), nothing), platform::Received::kNothing);
  first_.close();
  EXPECT_EQ(platform::Receive(silent.get(), nothing, 30s), platform::Received::kEnd);
  EXPECT_EQ(second_.acquire(), primary);
}

TEST_F(InstanceTest, GarbageCostsAtMostItsConnection) {
  ASSERT_EQ(first_.acquire(), primary);
  listen();
  send("\xff\nquit\n");
  send(
      "SHOW\n\n[]\n{\"op\":\"filelocklist\",\"path\":\"\"}\n{\"op\":\"filelocklist\",\"path\":5}\n"
      "  show ");
  ASSERT_TRUE(test::RunUntil([&] { return !ops_.empty(); }));
  EXPECT_THAT(ops_, ElementsAre("show"));
}

TEST_F(InstanceTest, WhoAnswersNothingIsAskedToQuitAndReplaced) {
  const platform::UniqueFd hung = platform::ListenForOwnUser(path_);
  EXPECT_EQ(first_.acquire(), primary);
  std::string requests;
  platform::Receive(platform::AcceptOwnUser(hung.get()).get(), requests);
  EXPECT_EQ(requests, "ping\nquit\n");
}

TEST_F(InstanceTest, OneWhoseLoopStandsStillEndsWithoutIt) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto start_twice = [&] {
    first_.acquire();
    listen();
    second_.acquire();  // On the loop's own thread.
    std::_Exit(EXIT_FAILURE);
  };
  EXPECT_EXIT(start_twice(), testing::ExitedWithCode(0), "");
}

TEST_F(InstanceTest, OfManyStartsOverALeftOverFileOneWins) {
  for (int round = 0; round < 20; ++round) {
    std::vector<std::unique_ptr<InstanceChannel>> starts;
    std::vector<std::future<SingleInstanceResult>> results;
    for (int i = 0; i < 4; ++i) {
      starts.push_back(std::make_unique<InstanceChannel>(path_));
      starts.back()->listen([](const InstanceOp&) {});
      results.push_back(std::async(&InstanceChannel::acquire, starts.back().get()));
    }
    EXPECT_EQ(std::ranges::count_if(results, [](auto& got) { return await(got) == primary; }), 1);
  }
}

TEST_F(InstanceTest, AnotherUserIsNotHeard) {
  ASSERT_EQ(first_.acquire(), primary);
  listen();
  struct stat file;
  ASSERT_EQ(stat(path_.c_str(), &file), 0);
  EXPECT_EQ(file.st_mode & 0777, 0600u);
  EXPECT_EQ(test::sendAsStranger(path_, R"(b'quit\nping\n')"), "");
  send("show\n");
  ASSERT_TRUE(test::RunUntil([&] { return !ops_.empty(); }));
  EXPECT_THAT(ops_, ElementsAre("show"));
}

TEST_F(InstanceTest, AnotherUsersSocketIsDenied) {
  ASSERT_TRUE(test::listenAsStranger(path_));
  EXPECT_EQ(first_.acquire(), denied);
  EXPECT_TRUE(first_.status().contains("권한으로 막혔다"));
}

TEST_F(InstanceTest, AnotherUserWhoTakesTheUsualNameKeepsNoWindowShut) {
  const std::string usual = instanceSocketName();
  ASSERT_TRUE(test::listenAsStranger(usual));
  InstanceChannel window, later;
  EXPECT_EQ(window.acquire(), primary);
  window.listen([](const InstanceOp&) {});
  auto result = std::async(&InstanceChannel::acquire, &later);
  EXPECT_EQ(await(result), secondary);
  EXPECT_EQ(unlink(usual.c_str()), 0);
}

TEST(InstanceChannel, APathThatIsTooLongIsNotCut) {
  EXPECT_THROW(InstanceChannel("/tmp/" + std::string(99, 'a')).acquire(), std::system_error);
}

}  // namespace
}  // namespace ui
