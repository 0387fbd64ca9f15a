#include "ui/platform/launch_at_startup.h"

#include <gmock/gmock.h>

#include "common/places.h"
#include "tests/support/support.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/state/tests/loop.h"

namespace ui {
namespace {

using testing::HasSubstr;

class LaunchAtStartupTest : public testing::Test {
 protected:
  LaunchAtStartupTest() { test::Shell("rm -rf ~/Library/LaunchAgents ~/.config"); }

  static std::string agent(const std::string& name) {
    return GetHomePath() + "/Library/LaunchAgents/com.orvel." + name + ".launchatlogin.plist";
  }

  const test::FreshPrefs prefs_;
  const std::string entry_ =
      GetHomePath() + "/.config/autostart/com.orvel.Tessara3.launchatlogin.desktop";
  const LaunchAtStartup installed_{"/Applications/Tessara.app/Contents/MacOS/Tessara3"};
};

TEST_F(LaunchAtStartupTest, WritesAndRemovesBothFiles) {
  const LaunchAtStartup setting("/Applications/a <&lt;> $b 5%/Tessara3");
  ASSERT_TRUE(setting.setLaunchAtStartup(true));
  EXPECT_TRUE(setting.isLaunchAtStartupEnabled());
  EXPECT_FALSE(installed_.isLaunchAtStartupEnabled());
  const auto read =
      test::Shell("python3 -c 'import plistlib, sys; print(plistlib.load(sys.stdin.buffer))' < " +
                  agent("Tessara3"));
  EXPECT_EQ(read.output,
            "{'Label': 'com.orvel.Tessara3.launchatlogin', 'ProgramArguments': "
            "['/Applications/a <&lt;> $b 5%/Tessara3', '--tray'], 'RunAtLoad': True}\n");
  EXPECT_THAT(test::ReadFile(entry_),
              HasSubstr(R"(Exec="/Applications/a <&lt;> \\$b 5%%/Tessara3" --tray)"));

  ASSERT_TRUE(setting.setLaunchAtStartup(false));
  EXPECT_FALSE(test::Exists(entry_) || test::Exists(agent("Tessara3")));
}

TEST_F(LaunchAtStartupTest, IsOffOnceTheDesktopsOwnListHasRemovedIt) {
  for (const std::string change :
       {"rm", "tee -a <<< Hidden=true", "tee -a <<< X-GNOME-Autostart-enabled=false"}) {
    ASSERT_TRUE(installed_.setLaunchAtStartup(true));
    EXPECT_TRUE(installed_.isLaunchAtStartupEnabled());
    test::Shell(change + " '" + entry_ + "'");
    EXPECT_FALSE(installed_.isLaunchAtStartupEnabled()) << change;
  }
}

TEST_F(LaunchAtStartupTest, RemovesAnOlderAgentOnlyWhenItIsOurs) {
  test::WriteFile(agent("Old"), macLaunchAgentPlist("/a/Old.bin").toStdString());
  EXPECT_TRUE(LaunchAtStartup("/b/Old.bin").setLaunchAtStartup(false));
  const LaunchAtStartup ours("/a/Old.bin");
  EXPECT_TRUE(ours.isLaunchAtStartupEnabled());
  EXPECT_TRUE(ours.setLaunchAtStartup(false));
  EXPECT_FALSE(ours.isLaunchAtStartupEnabled());
}

TEST_F(LaunchAtStartupTest, TheInstalledCopySwitchesItOnOnceAndNoOtherAtAll) {
  const LaunchAtStartup checkout("/home/a/build/Tessara3");
  checkout.applyLaunchAtStartupDefaultOnce();
  EXPECT_FALSE(checkout.setLaunchAtStartup(true));
  EXPECT_FALSE(test::Exists(entry_) || checkout.isLaunchAtStartupEnabled());

  test::WriteFile(GetHomePath() + "/.config", "in the way");
  installed_.applyLaunchAtStartupDefaultOnce();
  EXPECT_FALSE(installed_.isLaunchAtStartupEnabled());

  test::Shell("rm ~/.config");
  installed_.applyLaunchAtStartupDefaultOnce();
  EXPECT_TRUE(installed_.isLaunchAtStartupEnabled());

  ASSERT_TRUE(installed_.setLaunchAtStartup(false));
  installed_.applyLaunchAtStartupDefaultOnce();
  EXPECT_FALSE(installed_.isLaunchAtStartupEnabled());
}

}  // namespace
}  // namespace ui
