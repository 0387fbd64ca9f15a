#include "platform/process.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/wait.h>

#include <csignal>
#include <thread>

#include "platform/unique_fd.h"

namespace {

using namespace std::chrono_literals;

TEST(RunTool, TellsStatusAndOutput) {
  const auto result =
      platform::RunTool("sh", {"-c", "seq 50000; echo \"$0\" >&2; exit 3", "a b"}, 30s);
  EXPECT_EQ(result.status, 3);
  EXPECT_TRUE(result.output.ends_with("49999\n50000\na b\n"));
  EXPECT_EQ(platform::RunTool("/no/such/tool", {}, 1s).status, -1);
}

TEST(RunTool, KillsAToolThatTakesTooLong) {
  const auto result = platform::RunTool("sleep", {"100"}, 50ms);
  EXPECT_TRUE(result.timed_out);
  EXPECT_EQ(result.status, 128 + SIGKILL);
}

TEST(RunTool, DoesNotWaitForADaemonThatKeepsTheOutputOpen) {
  const auto result = platform::RunTool("sh", {"-c", "sleep 60 & echo started"}, 30s);
  EXPECT_FALSE(result.timed_out);
  EXPECT_EQ(result.output, "started\n");
}

TEST(RunTool, HandsNoDescriptorsDown) {
  const platform::UniqueFd leak(fcntl(STDOUT_FILENO, F_DUPFD, 77));
  EXPECT_NE(platform::RunTool("ls", {"/proc/self/fd/" + std::to_string(leak.get())}, 30s).status,
            0);
}

TEST(ProcessName, IsTheProgramOrElseTheNumber) {
  EXPECT_EQ(platform::ProcessName(getpid()), "platform_test");
  EXPECT_EQ(platform::ProcessName(0), "0");
}

TEST(ProcessStart, TellsProcessesApart) {
  const pid_t first = platform::Spawn("sleep", {"100"});
  std::this_thread::sleep_for(50ms);  // It is counted in hundredths.
  const pid_t second = platform::Spawn("sleep", {"100"});
  EXPECT_FALSE(platform::ProcessStart(first).empty());
  EXPECT_EQ(platform::ProcessStart(first), platform::ProcessStart(first));
  EXPECT_NE(platform::ProcessStart(first), platform::ProcessStart(second));
  EXPECT_EQ(platform::ProcessStart(0), "");
  for (const pid_t pid : {first, second}) {
    kill(pid, SIGKILL);
    waitpid(pid, nullptr, 0);
  }
}

}  // namespace
