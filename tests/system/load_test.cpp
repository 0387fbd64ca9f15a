// Many drives, many clients, many rounds.
#include "common/text.h"
#include "tests/system/service_test.h"

namespace test {
namespace {

class Load : public ServiceTest {
 protected:
  int DisconnectAll() { return service_.Ask(JsonOf({{"cmd", "disconnect_all"}})); }

  // The service's open descriptors, its threads, and its children that it has not collected.
  std::array<int, 3> Resources() const {
    const std::string process = "/proc/" + std::to_string(service_.pid());
    const auto count = [](const std::string& command) { return std::stoi(Shell(command).output); };
    return {count("ls " + process + "/fd | wc -l"), count("ls " + process + "/task | wc -l"),
            count("pgrep -P " + std::to_string(service_.pid()) + " | wc -l")};
  }

  void ExpectNoMoreResourcesThan(const std::array<int, 3>& before) {
    EXPECT_TRUE(Eventually([&] {
      return std::ranges::equal(Resources(), before, std::less_equal());
    })) << testing::PrintToString(before)
        << " became " << testing::PrintToString(Resources());
  }

  // Runs `work` with each number below `count`, on that many threads.
  static void SideBySide(int count, const std::function<void(int)>& work) {
    std::vector<std::future<void>> threads;
    for (int i = 0; i < count; ++i) threads.push_back(std::async(std::launch::async, work, i));
    for (auto& thread : threads) thread.get();
  }
};

TEST_F(Load, FiftyDrivesAreMountedListedAndUnmounted) {
  std::vector<Drive> drives;
  for (int i = 0; i < 50; ++i) drives.push_back(LocalDrive("Drive" + std::to_string(i)));
  SideBySide(drives.size(), [&](int i) { EXPECT_EQ(service_.Connect(drives[i]), 0); });
  EXPECT_EQ(
      service_.Request(JsonOf({{"cmd", "get_connected_drive_list"}}))["mounts"].GetArraySize(), 50);
  for (const Drive& drive : drives) ExpectServes(drive);
  EXPECT_EQ(DisconnectAll(), ret_code::kSuccess);
  ExpectNothingLeft();
}

TEST_F(Load, TenThousandRequestsOfTwentyClientsEachGetTheirOwnAnswer) {
  WriteFile(source_ / "Files/there", "");
  const Drive drive = service_.Mount(LocalDrive("Files"));
  const auto before = Resources();
  SideBySide(20, [&](int client) {
    for (int i = 0; i < 250 && !HasFailure(); ++i) {
      const std::string word = string_format("word_%d_%d", client, i);
      EXPECT_EQ(JsonObject(service_.Send(JsonOf({{"cmd", word}}).ToText())).TextAt("response_of"),
                word);
      const bool there = (client + i) % 2 == 0;
      EXPECT_EQ(AskAboutPath("exists_path", drive / (there ? "there" : word)),
                there ? AERROR::SUCCESS : AERROR::PATH_NOT_FOUND);
    }
  });
  ExpectNoMoreResourcesThan(before);
}

// An unmount takes half a second, so the 300 mounts come in rounds of 20.
TEST_F(Load, ADaysMountsFailuresAndCrashesLeaveNothingBehind) {
  std::vector<Drive> drives;
  for (int i = 0; i < 20; ++i) drives.push_back(LocalDrive("Drive" + std::to_string(i)));
  const auto before = Resources();
  for (int round = 0; round < 15 && !HasFailure(); ++round) {
    SideBySide(drives.size(), [&](int i) {
      EXPECT_EQ(service_.Connect(drives[i]), ret_code::kSuccess);
      EXPECT_EQ(Shell("ls " + drives[i].path()).status, 0);
    });
    EXPECT_EQ(service_.Connect(Drive("Bad", DriveSpec{.type = "floppy"})), ret_code::kUnknownType);
    kill(drives[round].Child(), SIGKILL);
    service_.AwaitFsEvent(JsonOf({{"drive", drives[round].path()}, {"state", "unexpected"}}));
    service_.Mount(drives[round]);
    EXPECT_EQ(DisconnectAll(), ret_code::kSuccess);
  }
  ExpectNothingLeft();
  ExpectNoMoreResourcesThan(before);
}

}  // namespace
}  // namespace test
