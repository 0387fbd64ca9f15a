#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>

#include "common/files.h"
#include "common/json_of.h"
#include "common/places.h"
#include "common/text.h"
#include "launcher/child_proc.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using test::Eventually;

class Launcher : public testing::Test {
 protected:
  // An entry that notes its process id at each start, once `setup` has run, and then does `work`.
  JsonObject Entry(const std::string& name, const std::string& work = "exec sleep 600",
                   const std::string& setup = ":") const {
    const std::string script = setup + "; echo $$ >> " + folder_ / name + "; " + work;
    return JsonOf({{"name", name},
                   {"program", "/bin/sh"},
                   {"argc", 2},
                   {"args", JsonOf({{"0", "-c"}, {"1", script}})}});
  }

  std::vector<pid_t> Starts(const std::string& name) const {
    std::vector<pid_t> pids;
    for (const std::string& line : tokenize(ReadWholeFile(folder_ / name).value_or(""), '\n')) {
      if (!line.empty()) pids.push_back(std::stoi(line));
    }
    return pids;
  }
  bool AwaitStarts(const std::string& name, size_t count) const {
    return Eventually([&] { return Starts(name).size() >= count; });
  }

  void Start(const std::string& description) {
    test::WriteFile(folder_ / "children.json", description);
    launcher_ = platform::ChildProcess::Start(test::BundlePath("Helpers/launcher"),
                                              {"Tessara3", folder_ / "children.json"});
  }
  int Stop() {
    launcher_->Signal(SIGTERM);
    return ExitStatus();
  }
  int ExitStatus() {
    const int status = launcher_->Reap();
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

  const test::TempDir folder_;
  std::shared_ptr<platform::ChildProcess> launcher_;
};

bool IsRunning(pid_t pid) { return kill(pid, 0) == 0; }

TEST(RespawnDelay, GrowsToTenSecondsAndStartsOverAfterALongRun) {
  EXPECT_EQ(RespawnDelay(0s, 0s), 1s);
  EXPECT_EQ(RespawnDelay(1s, 9999ms), 2s);
  EXPECT_EQ(RespawnDelay(10s, 1s), 10s);
  EXPECT_EQ(RespawnDelay(10s, 10s), 1s);
}

TEST_F(Launcher, AKilledProgramComesBackAfterASecondAndSigtermStopsAll) {
  Start(JsonOf({{"0", Entry("service")}, {"1", Entry("agent")}}).ToText());
  ASSERT_TRUE(AwaitStarts("service", 1) && AwaitStarts("agent", 1));

  const auto killed = Clock::now();
  kill(Starts("service")[0], SIGKILL);
  ASSERT_TRUE(AwaitStarts("service", 2));
  EXPECT_GE(Clock::now() - killed, 1s);
  EXPECT_EQ(Starts("agent").size(), 1u);

  const auto stopped = Clock::now();
  EXPECT_EQ(Stop(), 1);
  EXPECT_LT(Clock::now() - stopped, 8s) << "SIGTERM must reach the programs";
  EXPECT_FALSE(IsRunning(Starts("service")[1]) || IsRunning(Starts("agent")[0]));
}

TEST_F(Launcher, AProgramThatMemoryWasTooShortForIsTriedAgain) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a sanitizer needs memory itself, and ends the launcher";
#endif
  Start(JsonOf({{"0", Entry("service")}}).ToText());
  ASSERT_TRUE(AwaitStarts("service", 1));
  const rlimit none{1, RLIM_INFINITY};
  rlimit usual{};
  ASSERT_EQ(prlimit(launcher_->pid(), RLIMIT_AS, &none, &usual), 0);
  kill(Starts("service")[0], SIGKILL);
  EXPECT_TRUE(Eventually([] {
    return test::Shell("grep -r 'Failed to fork service' '" + GetLogPath() + "'").status == 0;
  }));
  ASSERT_EQ(prlimit(launcher_->pid(), RLIMIT_AS, &usual, nullptr), 0);
  EXPECT_TRUE(AwaitStarts("service", 2));
  EXPECT_EQ(Stop(), 1);
}

TEST_F(Launcher, DeafProgramsAreKilledAfterEightSecondsAllAtOnce) {
  const char* deaf = "trap '' TERM";
  Start(
      JsonOf({{"0", Entry("a", "exec sleep 600", deaf)}, {"1", Entry("b", "exec sleep 600", deaf)}})
          .ToText());
  ASSERT_TRUE(AwaitStarts("a", 1) && AwaitStarts("b", 1));
  const auto stopped = Clock::now();
  EXPECT_EQ(Stop(), 1);
  EXPECT_THAT(Clock::now() - stopped, testing::AllOf(testing::Ge(8s), testing::Lt(16s)));
  EXPECT_FALSE(IsRunning(Starts("a")[0]) || IsRunning(Starts("b")[0]));
}

TEST_F(Launcher, FollowsTheDescription) {
  JsonObject once = Entry("once", "exit 0"), late = Entry("late"), unnamed = Entry("unnamed");
  once.Insert("run_once", true);
  late.Insert("program", folder_ / "installed_later");
  unnamed.Remove("name");
  Start(JsonOf({{"0", unnamed},
                {"1", once},
                {"2", late},
                {"3", Entry("failing", "exit 1")},
                {"5", Entry("after_gap")}})
            .ToText());
  ASSERT_TRUE(AwaitStarts("failing", 2));
  ASSERT_EQ(symlink("/bin/sh", (folder_ / "installed_later").c_str()), 0);
  ASSERT_TRUE(AwaitStarts("failing", 3) && AwaitStarts("late", 1));
  EXPECT_EQ(Stop(), 1);
  EXPECT_EQ(Starts("once").size(), 1u);
  EXPECT_THAT(Starts("unnamed"), testing::IsEmpty());
  EXPECT_THAT(Starts("after_gap"), testing::IsEmpty());
}

TEST_F(Launcher, ABadDescriptionEndsItAndWhatItHadStarted) {
  const std::string half_good =
      JsonOf({{"0", Entry("first")}, {"1", JsonOf({{"name", "x"}, {"argc", "many"}})}}).ToText();
  for (const std::string& description :
       {std::string(), std::string("[1]"), std::string("{nonsense"), half_good}) {
    Start(description);
    EXPECT_EQ(ExitStatus(), 0) << description;
  }
  for (const pid_t pid : Starts("first")) EXPECT_FALSE(IsRunning(pid));
}

}  // namespace
