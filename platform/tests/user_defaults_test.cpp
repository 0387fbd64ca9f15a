#include "platform/user_defaults.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>

#include "platform/system.h"
#include "tests/support/support.h"

namespace platform {
namespace {

std::string FileOf(const std::string& domain) {
  return UserHome() + "/Library/Preferences/" + domain + ".ini";
}

TEST(UserDefaults, KeepAnyTextPrivatelyUntilItIsRemoved) {
  WriteUserDefault("texts", "other", "stays");
  for (const std::string value : {"", " a ", "x\n[General]\nother=1", "50%41", "%", "한글 \"=;"}) {
    WriteUserDefault("texts", "[a=b", value);
    EXPECT_EQ(ReadUserDefault("texts", "[a=b"), value);
  }
  WriteUserDefault("texts", "[a=b", std::nullopt);
  WriteUserDefault("texts", "never written", std::nullopt);
  EXPECT_EQ(test::ReadFile(FileOf("texts")), "[General]\nother=stays\n");
  struct stat status;
  ASSERT_EQ(stat(FileOf("texts").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(UserDefaults, WritersSideBySideLoseNothing) {
  {
    std::vector<std::jthread> writers;
    for (int i = 0; i < 16; ++i) {
      writers.emplace_back([i] { WriteUserDefault("many", std::to_string(i), "1"); });
    }
  }
  for (int i = 0; i < 16; ++i) EXPECT_EQ(ReadUserDefault("many", std::to_string(i)), "1");
}

}  // namespace
}  // namespace platform
