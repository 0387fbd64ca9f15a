#include "filesystem/base/file_version.h"

#include <gtest/gtest.h>

namespace {

TEST(FileVersion, AListedWholeMinuteMatchesAnySecondOfIt) {
  const struct {
    const char *known, *listed;
    bool same;
  } cases[] = {
      {"2024-05-01T10:31:42Z", "2024-05-01T10:31:42Z", true},
      {"2024-05-01T10:31:42Z", "2024-05-01T10:31:00Z", true},
      {"2024-05-01T10:31:00Z", "2024-05-01T10:31:42Z", false},
      {"2024-05-01T10:31:42Z", "2024-05-01T10:32:00Z", false},
      {"2024-05-01T10:31:42.5Z", "2024-05-01T10:31:00Z", false},
      {"", "2024-05-01T10:31:00Z", false},
      {"2024-05-01T10:31:42Z", "2024", false},
  };
  for (const auto& [known, listed, same] : cases) {
    EXPECT_EQ(SameServerTime(known, listed), same) << known << " against " << listed;
  }
}

TEST(FileVersion, IsKnownByItsSizeAndTimeAsExactlyAsTheyAreTold) {
  const std::string time = "2024-05-01T10:31:42Z";
  const auto listed = [](const char* at) {
    return FileVersion{.size = 3, .mtime = at, .is_rounded = true};
  };
  const auto assumed = [](const char* at) {
    return FileVersion{.size = 3, .mtime = at, .is_assumed = true};
  };
  const struct {
    const char* what;
    FileVersion a, b;
    bool match;
  } cases[] = {
      {"equal", {3, time}, {3, time}, true},
      {"another size", {3, time}, {4, time}, false},
      {"another size, no time", {3, ""}, {4, time}, false},
      {"no time", {3, ""}, {3, time}, true},
      {"a second later", {3, time}, {3, "2024-05-01T10:31:43Z"}, false},
      {"saved on the full minute", {3, time}, {3, "2024-05-01T10:31:00Z"}, false},
      {"listed", {3, time}, listed("2024-05-01T10:31:00Z"), true},
      {"listed an hour off", {3, time}, listed("2024-05-01T11:31:00Z"), true},
      {"listed a minute later", {3, time}, listed("2024-05-01T10:32:00Z"), false},
      {"assumed", {3, time}, assumed("2024-05-01T10:31:43Z"), true},
      {"assumed, too far", {3, time}, assumed("2024-05-01T10:31:44Z"), false},
  };
  for (const auto& [what, a, b, match] : cases) {
    EXPECT_EQ(a.Matches(b), match) << what;
    EXPECT_EQ(b.Matches(a), match) << what;
  }
}

}  // namespace
