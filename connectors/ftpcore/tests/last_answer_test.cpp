#include "connectors/ftpcore/last_answer.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

namespace _FTP {
namespace {

TEST(FtpLastAnswer, IsHeardToItsEndHoweverItsLinesBegin) {
  const std::pair<std::vector<const char*>, const char*> cases[] = {
      {{"226-First line\r\n", "Second line\r\n", "  226 of these\r\n", "226 The last line\r\n"},
       "226 The last line"},
      {{"550-First line\r\n", "Second line\r\n", "  550 of these\r\n", "220 of those\r\n",
        "550 The last line\r\n"},
       "550 First line"},
      {{"550-First line\r\n", "Second line\r\n", "550 The last line\r\n", "221 Goodbye.\r\n"},
       "221 Goodbye."}};
  for (const auto& [lines, words] : cases) {
    LastAnswer answer;
    for (const char* const line : lines) answer.Hear(line);
    EXPECT_EQ(answer.words(), words);
  }
}

TEST(FtpLastAnswer, TellsTheSizeOfADownload) {
  const std::pair<const char*, std::optional<long long>> cases[] = {
      {"150 Opening BINARY mode data connection for a (4 bytes) (90000 bytes)", 90000},
      {"150 Opening BINARY mode data connection for a (90000 bytes).", 90000},
      {"150 87.9 kbytes to download", std::nullopt},
      {"226 Sent (90000 bytes)", std::nullopt}};
  for (const auto& [line, size] : cases) {
    LastAnswer answer;
    answer.Hear(line);
    EXPECT_EQ(answer.TransferSize(), size) << line;
  }
}

}  // namespace
}  // namespace _FTP
