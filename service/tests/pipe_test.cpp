#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <future>
#include <map>

#include "common/places.h"
#include "platform/child_process.h"
#include "platform/process.h"
#include "service/drives/child_link.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;

bool Never() { return false; }
Deadline Soon() { return Deadline(30s); }

class Pipes : public testing::Test {
 protected:
  Pipes() { std::signal(SIGPIPE, SIG_IGN); }

  static void Join(CPipeSession& creator, CPipeSession& connector) {
    auto connected = std::async([&] { return connector.ConnectPipe(Never); });
    ASSERT_TRUE(creator.CreatePipe(Never) && connected.get());
  }
  std::string Fifo(const char* ending) const { return name_ + "_" + GetUserName() + ending; }

  const test::TempDir folder_;
  const std::string name_ = folder_ / "pipe";
  CPipeSession creator_{name_}, connector_{name_};
};

TEST_F(Pipes, AFullPipeMakesWritersWaitAndTheirFramesStayWhole) {
  Join(creator_, connector_);
  const std::vector<std::string> texts = {"", "short", test::RandomBytes(300'000)};
  std::vector<std::future<void>> writers;
  for (const std::string& text : texts) {
    writers.push_back(std::async([&] {
      for (int i = 0; i < 20; ++i) EXPECT_TRUE(creator_.WriteToPipe(text));
    }));
  }
  EXPECT_EQ(writers.back().wait_for(100ms), std::future_status::timeout);
  std::map<std::optional<std::string>, int> counts;
  for (int i = 0; i < 60; ++i) ++counts[connector_.ReadFromPipe(Soon())];
  for (const std::string& text : texts) EXPECT_EQ(counts[text], 20) << text.size();
}

TEST_F(Pipes, WhatThePeerWroteBeforeItLeftIsStillRead) {
  Join(creator_, connector_);
  ASSERT_TRUE(connector_.WriteToPipe("last words"));
  connector_.ClosePipe();
  EXPECT_TRUE(creator_.PeerIsGone());
  EXPECT_EQ(creator_.ReadFromPipe(Deadline::Never()), "last words");
  EXPECT_EQ(creator_.ReadFromPipe(Deadline::Never()), std::nullopt);
  EXPECT_FALSE(creator_.WriteToPipe("anybody?"));
}

TEST_F(Pipes, ClosingEndsAWaitingReaderAndAWaitingWriter) {
  Join(creator_, connector_);
  auto reader = std::async([&] { return creator_.ReadFromPipe(Deadline::Never()); });
  auto writer = std::async([&] { return creator_.WriteToPipe(std::string(1'000'000, 'x')); });
  EXPECT_EQ(writer.wait_for(50ms), std::future_status::timeout);
  creator_.ClosePipe();
  EXPECT_EQ(reader.get(), std::nullopt);
  EXPECT_FALSE(writer.get());
}

TEST_F(Pipes, AFrameSurvivesATimeOutInItsMiddleButAnAbsurdLengthEndsTheSession) {
  Join(creator_, connector_);
  const platform::UniqueFd raw(open(Fifo("_svr_created").c_str(), O_WRONLY));
  ASSERT_EQ(write(raw.get(), "\4\0\0\0ab", 6), 6);
  EXPECT_EQ(creator_.ReadFromPipe(Deadline(10ms)), std::nullopt);
  ASSERT_EQ(write(raw.get(), "cd\xff\xff\xff\xff", 6), 6);
  EXPECT_EQ(creator_.ReadFromPipe(Soon()), "abcd");
  EXPECT_EQ(creator_.ReadFromPipe(Deadline::Never()), std::nullopt);
  EXPECT_FALSE(creator_.IsConnected());
}

TEST_F(Pipes, FilesThatAStrangerCouldHavePutThereAreNotUsed) {
  const std::pair<const char*, bool> cases[] = {
      {"mkfifo -m 600 $f", true},        {"mkfifo -m 600 $f; chown nobody $f", false},
      {"mkfifo -m 666 $f", false},       {"mkfifo -m 600 $f.real; ln -s $f.real $f", false},
      {"touch $f; chmod 600 $f", false},
  };
  for (const auto& [make, accepted] : cases) {
    test::Shell("rm -f " + name_ + "*; for f in " + Fifo("_{svr,cli}_created; do ") + make +
                "; done");
    const platform::UniqueFd reader(open(Fifo("_svr_created").c_str(), O_RDWR));
    EXPECT_EQ(CPipeSession(name_).ConnectPipe([] { return true; }), accepted) << make;
  }
}

TEST_F(Pipes, ALateEndLeavesTheFifosOfTheNextSessionAlone) {
  Join(creator_, connector_);
  CPipeSession next_creator(name_);
  const auto inode = [&] {
    struct stat status {};
    stat(Fifo("_cli_created").c_str(), &status);
    return status.st_ino;
  };
  const ino_t old = inode();
  auto created = std::async([&] { return next_creator.CreatePipe(Never); });
  ASSERT_TRUE(test::Eventually([&] { return inode() != old && inode() != 0; }));
  creator_.ClosePipe();
  connector_.ClosePipe();
  EXPECT_TRUE(CPipeSession(name_).ConnectPipe(Never));
  next_creator.ClosePipe();
}

// The parent's link, with this test in the child's place.
class Link : public Pipes {
 protected:
  void SetUp() override {
    auto child =
        std::async([&] { return requests_.ConnectPipe(Never) && events_.CreatePipe(Never); });
    ASSERT_TRUE(link_.CreatePipeSession(Never) && link_.ConnectPipeSession(Never) && child.get());
  }

  std::optional<int> Handshake(ChildLink::EventHandler on_event = {}) {
    requests_.WriteToPipe(R"({"cmd":"request_drive_info"})");
    requests_.WriteToPipe(R"({"cmd":"mount_result","data":{"result":0}})");
    const auto result = link_.Handshake("record", std::move(on_event));
    EXPECT_EQ(requests_.ReadFromPipe(Soon()), "record");
    return result;
  }

  CPipeSession requests_{name_ + kRequestSession}, events_{name_ + kEventSession};
  ChildLink link_{name_};
};

TEST_F(Link, ARequestWaitsForTheHandshakeAndNeverGetsAnEarlierOnesLateReply) {
  auto early = std::async([&] { return link_.Exchange("early", Soon()); });
  EXPECT_EQ(early.wait_for(50ms), std::future_status::timeout);
  ASSERT_EQ(Handshake(), 0);
  ASSERT_EQ(requests_.ReadFromPipe(Soon()), "early");
  requests_.WriteToPipe("first");
  EXPECT_EQ(early.get(), "first");

  EXPECT_EQ(link_.Exchange("slow", Deadline(10ms)), std::nullopt);
  requests_.WriteToPipe("late");
  requests_.WriteToPipe("own");
  EXPECT_EQ(link_.Exchange("next", Soon()), "own");
}

TEST_F(Link, EveryEventOfAChildThatHasEndedIsDeliveredEvenAfterABadOne) {
  int delivered = 0;
  Handshake([&](const std::string& event) {
    if (event == "bad") throw std::runtime_error(event);
    ++delivered;
  });
  events_.WriteToPipe("bad");
  for (int i = 0; i < 1000; ++i) events_.WriteToPipe(std::string(300, 'x'));
  events_.ClosePipe();
  requests_.ClosePipe();
  link_.DrainAndClose();
  EXPECT_EQ(delivered, 1000);
}

TEST_F(Link, AChildThatBeginsWithAnotherWordFailsTheMount) {
  requests_.WriteToPipe(R"({"cmd":"mount_result","data":{"result":0}})");
  EXPECT_EQ(link_.Handshake("record", {}), std::nullopt);
}

// The real child, with this test in the parent's place.
TEST_F(Pipes, AChildEndsWhenItsParentGoesBeforeSendingTheDriveRecord) {
  const auto child =
      platform::ChildProcess::Start(test::BundlePath("Helpers/ts3svc"), {"-c", "_9", "Work"});
  auto reaped = std::async([&] { return child->Reap(); });
  {
    CPipeSession requests(PipeBaseName("_9") + kRequestSession),
        events(PipeBaseName("_9") + kEventSession);
    EXPECT_TRUE(requests.CreatePipe(Never) && events.ConnectPipe(Never));
    EXPECT_EQ(requests.ReadFromPipe(Soon()), R"({"cmd":"request_drive_info"})");
  }
  EXPECT_TRUE(child->WaitUntilEnded(30s));
  child->Signal(SIGKILL);
}

TEST_F(Pipes, AChildWhoseParentDiesAsItStartsItEndsToo) {
  ASSERT_EQ(prctl(PR_SET_CHILD_SUBREAPER, 1), 0);  // Its orphan is ours.
  const std::string program = test::BundlePath("Helpers/ts3svc");
  const pid_t parent = fork();
  if (parent == 0) _exit(platform::Spawn(program, {"-c", "_9", "Work"}) < 0);
  int status = -1;
  ASSERT_EQ(waitpid(parent, &status, 0), parent);
  ASSERT_EQ(status, 0);
  EXPECT_TRUE(test::Eventually([] { return waitpid(-1, nullptr, WNOHANG) > 0; }));
}

}  // namespace
