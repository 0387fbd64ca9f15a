#include "common/crypto.h"

#include <gmock/gmock.h>

#include "tests/support/support.h"

namespace {

TEST(Crypto, Base64GoesBothWays) {
  for (const std::string bytes : {"", "f", "fo", "foo", "\xff\xfe\xfd\xfc"}) {
    EXPECT_EQ(Base64Decode(Base64Encode(bytes)), bytes);
  }
  EXPECT_EQ(Base64Encode("fo"), "Zm8=");
  EXPECT_FALSE(Base64Decode("not base64!"));
}

TEST(Crypto, HmacMatchesThePublishedVector) {
  EXPECT_EQ(HexEncode(HmacSha256("Jefe", "what do ya want for nothing?")),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(Crypto, UuidsAreWellFormedAndDiffer) {
  EXPECT_THAT(
      NewUUID(),
      testing::MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
  EXPECT_NE(NewUUID(), NewUUID());
}

TEST(FileCrypt, DeciphersPieceByPieceAndSkipsADamagedOne) {
  test::TempDir dir;
  const std::string key(32, 'k');
  const auto piece = [&](std::string text) {
    text.resize(512);
    test::WriteFile(dir / "plain", text);
    return test::Shell("openssl enc -aes-256-ecb -nopad -a -A -K " + HexEncode(key) + " -in " +
                       dir / "plain")
        .output.substr(0, 684);
  };
  const std::string full(512, 'a');
  test::WriteFile(dir / "res", piece(full) + std::string(684, '!') + piece("end"));
  EXPECT_EQ(FileCrypt::Decrypt(dir / "res", key), full + "end");
  EXPECT_EQ(FileCrypt::Decrypt(dir / "missing", key), "");
}

}  // namespace
