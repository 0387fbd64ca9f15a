#include "service/fskit/mount_failure.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;
using platform::ToolResult;
using testing::HasSubstr;

const std::string kDomain = "Error Domain=com.apple.extensionKit.errorDomain";
const std::string kError2 = kDomain + " Code=2 \"(null)\"";

TEST(MountFailure, TheFirstSignInTheOutputDecides) {
  const struct {
    std::string output;
    bool stale_record;
    int code;
    const char *reason, *message;
  } cases[] = {
      {"Code=516, module is disabled", false, -110, "", "Turn on \"Tessara File System\""},
      {"No FSModule", true, -110, "", "not enabled"},
      {kError2 + " Code=516", false, -5, "stale_mount_record", "error 516"},
      {kError2, false, -5, "extension_start_failed", "extensionKit error 2"},
      {kDomain + " エラー2）", false, -5, "extension_start_failed", "extensionKit error 2"},
      {kError2, true, -5, "stale_mount_record", "error 516"},
      {kDomain + " Code=20", false, -3, "", "mount failed: Error"},
      {kDomain + ") 2", false, -3, "", "mount failed: "},
      {kDomain + "） 2", false, -3, "", "mount failed: "},
      {kDomain + "\n2", false, -3, "", "mount failed: "},
      {"Loading resource: Need authenticator", true, -16, "two_factor_required", "two-factor"},
      {"Loading resource: Authentication error", false, -3, "sign_in_rejected", "rejected"},
      {"Loading resource: Protocol error", false, -18, "", "Ignore certificate errors"},
      {"Loading resource: Connection refused", false, -3, "server_unreachable", "reachable"},
      {"Connection refused", false, -3, "", "mount failed: Connection refused"},
      {"", true, -5, "stale_mount_record", "error 516"},
      {"", false, -3, "", "mount failed: exit 69"},
  };
  for (const auto& [output, stale_record, code, reason, message] : cases) {
    EXPECT_THAT(ClassifyMountFailure({.status = 69, .output = output}, stale_record),
                testing::FieldsAre(code, HasSubstr(message), reason))
        << output;
  }
  EXPECT_EQ(ClassifyMountFailure({.status = 0, .output = "not enabled"}, true).code, 0);
  EXPECT_THAT(ClassifyMountFailure({.timed_out = true, .output = "not enabled"}, true),
              testing::FieldsAre(-12, HasSubstr("60 seconds"), "mount_timeout"));
}

TEST(MountFailure, OnlyAnExtensionThatDidNotStartIsTriedAgain) {
  const struct {
    ToolResult run;
    int last_allowed, attempts;
  } cases[] = {{{1, false, kError2}, 9, 3},
               {{1, false, kError2}, 2, 2},
               {{1, true, kError2}, 9, 1},
               {{0, false, kError2}, 9, 1},
               {{1, false, kError2 + " Code=516"}, 9, 1},
               {{1, false, kError2 + " not enabled"}, 9, 1}};
  for (const auto& row : cases) {
    auto slept = 0ms;
    const MountOutcome outcome = RunFSKitMountWithRetry(
        [&] { return row.run; }, [&](int attempt) { return attempt <= row.last_allowed; },
        [&](std::chrono::milliseconds pause) { slept += pause; });
    EXPECT_EQ(outcome.attempts, row.attempts) << &row - cases;
    EXPECT_EQ(slept, (row.attempts - 1) * 3s) << &row - cases;
  }
}

TEST(MountFailure, TellsWhatIsInTheWayOfTheMountPoint) {
  const test::TempDir folder;
  test::WriteFile(folder / "full/.hidden", "");
  std::filesystem::create_directory(folder / "it's");
  std::filesystem::create_directory_symlink(folder / "it's", folder / "link");
  const auto describe = [&](const std::string& name, uid_t user, int error = EEXIST) {
    const std::string path = folder / name;
    return DescribeMountPointCreateFailure(error, path, user, ObserveMountPoint(path)).message;
  };
  const uid_t owner = getuid(), other = owner + 1;
  EXPECT_THAT(describe("link", owner), HasSubstr("Something that is not a folder is already at"));
  EXPECT_THAT(describe("full", other), HasSubstr("A folder that is not empty"));
  EXPECT_THAT(describe("it's", other),
              testing::AllOf(HasSubstr("another user (root)"),
                             HasSubstr("with sudo rmdir '" + folder / R"(it'\''s', or)")));
  EXPECT_THAT(describe("it's", owner), HasSubstr(": errno 17."));
  EXPECT_THAT(describe("missing", other), HasSubstr(": errno 17."));
  EXPECT_THAT(describe("full", other, EINVAL), HasSubstr(": errno 22."));
  EXPECT_THAT(DescribeMountPointCreateFailure(EEXIST, "/x", 1, {true, true, false, 7}).message,
              testing::AllOf(HasSubstr("(uid 7)"), HasSubstr("If it is empty")));
}

TEST(MountFailure, ARecordCountsOnlyForThisBootAndThisMountPoint) {
  const std::string settings =
      "<key>bootUUID</key>\n\t<string>AB-12</string><key>mountedOn</key><true/>"
      "<key>mountedOn</key> <string>/Volumes/Other</string>"
      "<key>mountedOn</key>\r\n<string>/Volumes/R&amp;D &amp;lt;/</string>";
  EXPECT_TRUE(LiveFSSettingsHasMountRecord(settings, "/Volumes/R&D &lt;", "ab-12"));
  EXPECT_TRUE(LiveFSSettingsHasMountRecord(settings, "/Volumes/Other//", ""));
  EXPECT_FALSE(LiveFSSettingsHasMountRecord(settings, "/Volumes/Other", "ab-13"));
  EXPECT_FALSE(LiveFSSettingsHasMountRecord(settings, "/Volumes/Oth", "ab-12"));
  EXPECT_FALSE(LiveFSSettingsHasMountRecord("<key>mountedOn</key><string>/x", "/x", ""));
}

}  // namespace
