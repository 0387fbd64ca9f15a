#include "service/backend/mount_backend.h"

#include <gtest/gtest.h>

#include "service/backend/fskit_installation.h"
#include "tests/support/support.h"

namespace {

using enum MountBackend;

constexpr FSKitProbeResult kEnabled{true, true, true}, kSwitchedOff{true, false, true},
    kUnregistered{false, false, true}, kIndeterminate{};

struct Machine {
  std::string setting;
  bool usable;
  FSKitProbeResult probe;
  int probes = 0;
  MountBackendChooser chooser{{[this] { return setting; }, [this] { return usable; },
                               [] { return true; }, [this] { return ++probes, probe; }}};
};

TEST(MountBackend, FollowsTheSettingAndElseTheProbe) {
  const struct {
    const char* setting;
    bool usable;
    FSKitProbeResult probe;
    MountBackend expected;
    int probes;
  } cases[] = {
      {"fuse", true, kEnabled, kFuse, 0},
      {" FSKit ", false, kSwitchedOff, kFSKit, 0},
      {"auto", false, kEnabled, kFuse, 0},
      {"auto", true, kEnabled, kFSKit, 1},
      {"fskt", true, kSwitchedOff, kUnavailable, 1},
      {"", true, kUnregistered, kUnavailable, 1},
      {"auto", true, kIndeterminate, kFSKit, 1},
  };
  for (const auto& row : cases) {
    Machine machine{row.setting, row.usable, row.probe};
    EXPECT_EQ(machine.chooser.CurrentMountBackend(), row.expected) << row.setting;
    EXPECT_EQ(machine.probes, row.probes) << row.setting;
  }
}

TEST(MountBackend, OnlyADecidedFSKitIsFinal) {
  Machine machine{"auto", true, kIndeterminate};
  for (const auto& [probe, expected] : {std::pair{kIndeterminate, kFSKit},
                                        {kSwitchedOff, kUnavailable},
                                        {kIndeterminate, kUnavailable},
                                        {kEnabled, kFSKit}}) {
    machine.probe = probe;
    EXPECT_EQ(machine.chooser.CurrentMountBackend(), expected);
  }
  machine.setting = "fuse";
  EXPECT_EQ(machine.chooser.CurrentMountBackend(), kFSKit);
}

TEST(MountBackend, TheStatusTellsWhatTheUserHasToDo) {
  Machine machine{" Auto", true, kSwitchedOff};
  EXPECT_EQ(machine.chooser.CollectFSKitStatusJson(),
            R"({"bundled":true,"configured":"auto","effective":"unavailable","enabled":false,)"
            R"("onboarding":"enable_extension","platform_supported":true,"probe_known":true,)"
            R"("registered":true})");
  EXPECT_EQ(machine.probes, 1);
}

TEST(FSKitInstallation, NeedsANewMacAndTheExtensionsFolder) {
  EXPECT_TRUE(FSKitPlatformSupported("26", true));
  EXPECT_FALSE(FSKitPlatformSupported("26.1", false) || FSKitPlatformSupported("15.4", true) ||
               FSKitPlatformSupported("", true));

  const test::TempDir app;
  test::WriteFile(app / "Contents/PlugIns/TessaraFSExtension.appex", "a file, not a folder");
  EXPECT_FALSE(FSKitExtensionBundledInApp(app.path()));
  test::WriteFile(app / "Contents/Helpers/AFSHost.app/Contents/PlugIns/AFSExtension.appex/x", "");
  EXPECT_TRUE(
      FSKitExtensionBundledInApp(FSKitAppRootFromExecutable(app / "Contents/Helpers/ts3svc")));
}

}  // namespace
