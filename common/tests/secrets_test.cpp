#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>

#include "common/passphrase.h"
#include "common/places.h"
#include "common/text.h"
#include "common/ts_crypto.h"
#include "tests/support/support.h"

namespace {

constexpr char kPassphrase[] = "00000000-0000-0000-0000-000000000000";

TEST(TsCrypto, ReadsAndWritesWhatOtherToolsMade) {
  const std::string stored = "32566A456A345439667152415975484D6B50516534513D3D";
  EXPECT_EQ(tsEncode("token", kPassphrase), stored);
  EXPECT_EQ(tsDecode(AsciiLower(stored), kPassphrase), "token");
  EXPECT_EQ(tsEncode("", kPassphrase), "");
  EXPECT_EQ(tsEncode(std::string(16, 'x'), kPassphrase).size(), 48u);
  const std::string bytes = std::string("a\0b", 3) + std::string(14, 'x');
  EXPECT_EQ(tsDecode(tsEncode(bytes, kPassphrase), kPassphrase), bytes);
}

TEST(TsCrypto, MalformedTextsAreRefused) {
  for (const char* text : {"", "414", "4G", "-1", "FFFFFFFF", "21212121", "41414141"}) {
    EXPECT_THROW(tsDecode(text, kPassphrase), TsCryptoException) << text;
  }
}

TEST(Passphrase, FirstUsersAtOnceAgreeAndOneFromElsewhereHolds) {
  const std::string path = GetSettingsPath("keys.ini");
  test::WriteFile(path, "[KEYS]\nbrought=along\n");
  const auto name = [](int user) { return "name" + std::to_string(user % 4); };
  std::vector<std::future<std::optional<std::string>>> answers;
  for (int user = 0; user < 16; ++user) {
    answers.push_back(std::async(std::launch::async, GetPassphrase, name(user)));
  }
  for (int user = 0; user < 16; ++user) {
    const auto answer = answers[user].get();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->size(), 36u);
    EXPECT_EQ(answer, GetPassphrase(name(user)));
  }
  EXPECT_NE(GetPassphrase(name(0)), GetPassphrase(name(1)));
  EXPECT_EQ(GetPassphrase("brought"), "along");
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
}

}  // namespace
