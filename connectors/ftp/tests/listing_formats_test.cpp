#include "connectors/ftp/listing_formats.h"

#include <gtest/gtest.h>

#include "connectors/ftpcore/tests/listed_text.h"

namespace _FTP {
namespace {

TEST(ListingFormats, Mlsd) {
  const std::pair<const char*, const char*> cases[] = {
      {"type=file;size=12;modify=20400105123059;  a; b", " a; b|file|12|2040-01-05T12:30:59"},
      {"size=4096;Modify=20260105123059.5;Type=DIR; d", "d|folder|0|2026-01-05T12:30:59"},
      {"type=file;modify=2026;odd;sizd=3; short", "short|file|3|1970-01-01T00:00:00"},
      {"type=cdir;modify=20260105123059; docs", ".|folder|0|2026-01-05T12:30:59"},
      {"type=pdir;modify=20260105123059; home", "-"},
      {"type=file;size=12;", "-"}};
  for (const auto& [line, expected] : cases) EXPECT_EQ(AsText(ParseMlsdLine(line)), expected);
}

TEST(ListingFormats, VxWorks) {
  EXPECT_TRUE(IsVxWorksHeader("  size          date       time       name"));
  EXPECT_FALSE(IsVxWorksHeader("  size  date  time"));
  const std::pair<const char*, const char*> cases[] = {
      {"    2048    JAN-05-2026  12:30:59   a b  ", "a b|file|2048|2026-01-05T12:30:59"},
      {"     512    Dec-31-1999  00:00:01   logs   <DIR>", "logs|folder|512|1999-12-31T00:00:01"},
      {"--------       ------     ------    --------", "-"},
      {"    2048    JAN-05-2026  12:3", "-"}};
  for (const auto& [line, expected] : cases) EXPECT_EQ(AsText(ParseVxWorksLine(line)), expected);
}

TEST(ListingFormats, AnUnreadItemIsToldFromASummary) {
  const std::tuple<const char*, bool, bool> cases[] = {
      // Alone, and beside lines that could be read.
      {"-rw-r--r-- 1 own grp 5 3月 5 2025 spring", true, true},
      {"drwxrwsr-t+ 2 own grp 4096 2026-01-05 12:30 iso", true, true},
      {"2026-01-05  14:30  <DIR>  folder", true, false},
      {"       2 File(s)     1024 bytes", true, false},
      {"total 12", false, false},
      {"Total of 0 files.", false, false},
      {"cannot open 3 of them", false, false},
      {"", false, false}};
  for (const auto& [line, alone, beside] : cases) {
    EXPECT_EQ(IsUnreadItem(line, false), alone) << line;
    EXPECT_EQ(IsUnreadItem(line, true), beside) << line;
  }
}

}  // namespace
}  // namespace _FTP
