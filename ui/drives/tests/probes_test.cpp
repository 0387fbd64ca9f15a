#include <gtest/gtest.h>
#include <unistd.h>

#include "tests/support/support.h"
#include "ui/drives/mount_probes.h"
#include "ui/log/tests/log_capture.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using test::await;

TEST(MountPoints, TheCleanUpTakesOffVolumesButNoFile) {
  ASSERT_EQ(test::Shell("cd /Volumes; mkdir empty full idle used; echo mine > full/a; touch file\n"
                        "ln -s empty link; mount -t tmpfs none idle; mount -t tmpfs none used")
                .status,
            0);
  EXPECT_EQ(mountedVolumeNames({}), QSet<QString>({"idle", "used"}));
  EXPECT_TRUE(mountedVolumeNames({"tmpfs"}).isEmpty());
  FILE* open_file = fopen("/Volumes/used/open", "w");
  using enum CleanupResult;
  const std::pair<QString, CleanupResult> cases[] = {
      {"missing", notNeeded}, {"empty", notNeeded}, {"full", notNeeded}, {"file", occupied},
      {"link", occupied},     {"idle", cleaned},    {"used", failed}};
  for (const auto& [name, result] : cases) {
    EXPECT_EQ(needsMountPointCleanup("/Volumes/" + name), result != notNeeded) << qPrintable(name);
    EXPECT_EQ(cleanupMountPoint("/Volumes/" + name), result) << qPrintable(name);
  }
  fclose(open_file);
  EXPECT_EQ(test::ReadFile("/Volumes/full/a"), "mine\n");
  EXPECT_EQ(mountPointStatusOf("/Volumes/used"), MountPointStatus::mounted);
  EXPECT_EQ(mountPointStatusOf("/Volumes/empty"), MountPointStatus::notMounted);
}

TEST(MountPoints, AHungScanIsSharedAndClaimsNothing) {
  const LogCapture log;
  test::ManualClock clock;
  const Completer<QSet<QString>> hung;
  int scans = 0;
  const VolumeScan scan = guardedVolumeScan(
      clock, [&] { return ++scans, hung.wait(); }, 3s);
  auto first = scan(), second = scan();
  clock.advance(3s);
  EXPECT_TRUE(await(std::move(first)).isEmpty() && await(std::move(second)).isEmpty());
  EXPECT_TRUE(log.has("/Volumes 훑기가 0:00:03.000000 안에"));
  auto third = scan();
  hung.complete({"Work"});
  EXPECT_EQ(await(std::move(third)).size(), 1);
  EXPECT_EQ(scans, 1);
  await(scan());
  EXPECT_EQ(scans, 2);
}

TEST(FskitStatus, OnlyWhatCannotChangeIsAskedOnce) {
  const std::pair<FskitStatusAnswer, int> cases[] = {
      {{0, R"({"effective":"fskit"})"}, 1},
      {{0, R"({"effective":"fuse","platform_supported":false})"}, 1},
      {{0, R"({"effective":"fuse","platform_supported":true})"}, 2},
      {{0, R"({"effective":"fuse","platform_supported":0})"}, 2},
      {{0, "[]"}, 2},
      {{-100}, 2},
      {{FskitStatusAnswer::kNoFunction}, 2}};
  test::ManualClock clock;
  for (const auto& [answer, expected] : cases) {
    int asked = 0;
    const auto run = [&, &answer = answer] { return ++asked, readyTask(answer); };
    const auto source = cachingFskitStatusSource([&] { return queryFskitStatus(clock, run); });
    await(source());
    await(source());
    EXPECT_EQ(asked, expected) << answer.code << answer.text;
  }
}

TEST(FskitStatus, ASilentServiceLetsTheMountGoAhead) {
  test::ManualClock clock;
  const Completer<FskitStatusAnswer> silence;
  auto status = queryFskitStatus(clock, [&] { return silence.wait(); });
  clock.advance(10s);
  EXPECT_EQ(decideConnectGate(await(std::move(status))), FsExtensionStatus::unknown);
  silence.complete({});
}

TEST(FskitStatus, WithFuseTheKernelExtensionAndTheVersionDecide) {
  const test::TempDir folder;
  qputenv("TS_PLATFORM_INI", (folder / "platform.ini").c_str());
  using enum FsExtensionStatus;
  const std::pair<const char*, FsExtensionStatus> cases[] = {
      {"", ready},
      {"[fuse]\nloaded=0", notLoaded},
      {"[fuse]\nloaded=0\n[sysctl]\nkern.osproductversion=14.1", notLoaded},
      {"[fuse]\nloaded=0\n[sysctl]\nkern.osproductversion=13.6", unsupportedOs}};
  for (const auto& [settings, verdict] : cases) {
    test::WriteFile(folder / "platform.ini", settings);
    EXPECT_EQ(decideConnectGate(parseFskitStatus(R"({"effective":"fuse"})")), verdict) << settings;
  }
  qunsetenv("TS_PLATFORM_INI");
}

}  // namespace
}  // namespace ui
