#include "common/aerror.h"

#include <gmock/gmock.h>

#include "common/text_result.h"
#include "tests/support/support.h"

namespace {

TEST(Results, HaveTextsAndErrnos) {
  EXPECT_STREQ(GetAERRORA(AERROR{43}), "AERROR::TIMEDOUT");
  EXPECT_STREQ(GetAERRORA(AERROR{8014}), "AERROR::SOCK_SSL_HANDSHAKE_FAILED");
  EXPECT_STREQ(GetAERRORA(AERROR{9001}), "Unknown");
  EXPECT_EQ(ConvertAERROR(AERROR{36}), -ENOTEMPTY);
  EXPECT_EQ(ConvertAERROR(AERROR::PATH_NOT_FOUND), -EIO);
}

TEST(TextResult, CopiesExactlyTheBytesOrNothing) {
  char buffer[] = "....";
  int length = 2;
  EXPECT_EQ(CopyText("abc", buffer, nullptr), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(CopyText("abc", buffer, &length), AERROR::INSUFFICIENT_BUFFER);
  EXPECT_STREQ(buffer, "....");
  EXPECT_EQ(CopyText("abc", buffer, &length), AERROR::SUCCESS);
  EXPECT_STREQ(buffer, "abc.");
}

TEST(TextResult, ArrivesWholeAtEveryLength) {
  std::string received;
  for (const size_t size : {0, 1023, 1024, 1025, 70000}) {
    const std::string text(size, 't');
    EXPECT_EQ(ReceiveText([&](char* buf, int* len) { return CopyText(text, buf, len); }, &received),
              AERROR::SUCCESS);
    EXPECT_EQ(received, text);
  }
  EXPECT_EQ(ReceiveText([](char*, int*) { return AERROR::SUCCESS; }, &received), AERROR::SUCCESS);
  EXPECT_EQ(received, "");
  EXPECT_EQ(ReceiveText([](char*, int*) { return AERROR::INSUFFICIENT_BUFFER; }, &received),
            AERROR::INSUFFICIENT_BUFFER);
}

}  // namespace
