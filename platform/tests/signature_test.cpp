#include "platform/signature.h"

#include <gmock/gmock.h>

#include "common/crypto.h"
#include "tests/support/support.h"

namespace {

TEST(Signature, HoldsOnlyForTheUnchangedFile) {
  test::TempDir dir;
  const std::string content = test::RandomBytes(200000);
  test::WriteFile(dir / "lib", content);
  EXPECT_FALSE(VerifyEmbeddedSignatures(dir / "lib"));
  test::WriteFile(dir / "lib.sig", HexEncode(Sha256(content)) + "\n");
  EXPECT_TRUE(VerifyEmbeddedSignatures(dir / "lib"));
  test::WriteFile(dir / "lib", content + "x");
  EXPECT_FALSE(VerifyEmbeddedSignatures(dir / "lib"));
}

}  // namespace
