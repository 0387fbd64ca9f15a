#include "connectors/ftpcore/listing_line.h"

#include <gtest/gtest.h>

#include "common/text.h"
#include "connectors/ftpcore/month_names.h"
#include "connectors/ftpcore/tests/listed_text.h"

namespace _FTP {
namespace {

constexpr std::pair<const char*, const char*> kLines[] = {
    {"-rw-r--r--  1 own grp  1024 Jan  5 12:30 notes.txt",
     "notes.txt|file|1024|2026-01-05T12:30:00"},
    {"-rw-r--r-- 1 own 5000000000 Jan 5 2040 no group",
     "no group|file|5000000000|2040-01-05T23:59:00"},
    {"-rw-r--r-- 1 jan mar 7 Feb 31 2019  a;b -> c ", " a;b -> c |file|7|2019-03-03T23:59:00"},
    {"-rw-r--r-- 1 own grp 1 Mar 10 2026 new", "new|file|1|2026-03-10T23:59:00"},
    {"drwxr-xr-x 2 own domain users 0 Mär 20 9:05 soon", "soon|folder|0|2026-03-20T09:05:00"},
    {"drwxr-xr-x 2 own grp 0 Apr 20 09:05 last year", "last year|folder|0|2025-04-20T09:05:00"},
    {"lrwxrwxrwx 1 own grp 7 Jan 25 00:17 bin -> usr/bin", "bin|link|7|2026-01-25T00:17:00"},
    {"d [R----F--] super 512 Jan 16 18:53    login", "login|folder|512|2026-01-16T18:53:00"},
    {"drwxrwxr-x folder 2 May 10 1996 network", "network|folder|2|1996-05-10T23:59:00"},
    {"-rw-r--r-- 1 o g 99 Tue, 15 Dec 2026 10:01:02 GMT a b", "a b|file|99|2026-12-15T10:01:02"},
    {"-rw-r--r-- 1 o g 99 Dec 15 2020 GMT zones", "GMT zones|file|99|2020-12-15T23:59:00"},
    {"-rw-r--r--   1 0        0               5 20 Apr 09:05 a b",
     "a b|file|5|2025-04-20T09:05:00"},
    {"-rw-r--r-- 1 own grp 99  5 févr. 12:30 a b", "a b|file|99|2026-02-05T12:30:00"},
    {"drwxr-xr-x   1 0        0            4096 05 Jan 2020   a",
     " a|folder|4096|2020-01-05T23:59:00"},
    {"+/,m1000000000,\tdocs", "docs|folder|0|2001-09-09T01:46:40"},
    {"+i1.2,m60,r,s280,s9\tindex", "index|file|280|1970-01-01T00:01:00"},
    {"CORE.DIR;1   1  8-SEP-1996 16:09 [SYSTEM]", "CORE|folder|0|1996-09-08T16:09:00"},
    {"00README.TXT;1 2 30-DEC-1996 17:44:10 [SYSTEM]", "00README.TXT|file|0|1996-12-30T17:44:00"},
    {"04-27-00  09:09PM   <DIR>   pub", "pub|folder|0|2000-04-27T21:09:00"},
    {"04-27-99  12:05AM   589 a;b c", "a;b c|file|589|1999-04-27T00:05:00"},
    {"04-27-2049  12:05PM  1 x", "x|file|1|2049-04-27T12:05:00"},
    {"04-27-00  21:09  589 An old file", "-"},
    {"total 12", "-"},
    {"-rw-r--r-- 1 own grp 1024 Jan 5 12:30", "-"},
    {"-rw-r--r-- 1 own grp 1024 Jan 5 123 x", "-"},
    {"-rw-r--r-- 1 own grp 1024 janvier 5 12:30 x", "-"},
    {"+/,m1000000000,", "-"},
    {"A.TXT;1 2 30-XXX-1996 17:44 [SYSTEM]", "-"},
};

TEST(ListingLine, ReadsEveryFormat) {
  const time_t now = RFC3339ToLocalTM("2026-03-10T15:04:05Z");
  for (const auto& [line, expected] : kLines) {
    EXPECT_EQ(AsText(ParseListingLine(line, now)), expected) << line;
  }
}

TEST(ListingLine, ADayAloneEndsNoLaterThanNow) {
  const time_t now = RFC3339ToLocalTM("2026-03-10T15:04:05Z");
  const std::tuple<const char*, int, const char*> cases[] = {
      {"Mar 10 2026", 0, "2026-03-10T15:04:00"}, {"Mar 10 2026", -8, "2026-03-10T15:04:00"},
      {"Mar 11 2026", 9, "2026-03-10T15:04:00"}, {"Mar  9 2026", -8, "2026-03-10T07:59:00"},
      {"Mar  9 2026", 0, "2026-03-09T23:59:00"}, {"Mar 12 2026", 0, "2026-03-12T23:59:00"},
  };
  for (const auto& [day, hours, expected] : cases) {
    const auto item = ParseListingLine(string_format("-rw-r--r-- 1 o g 1 %s new", day), now);
    ASSERT_TRUE(item);
    EXPECT_EQ(TimeToRFC3339(TrueTime(*item, hours * 3600, now)).substr(0, 19), expected)
        << day << " " << hours;
  }
}

TEST(ListingLine, TakesItsNameFromInsideALineThatIsCutShort) {
  for (const auto& [text, expected] : kLines) {
    for (std::string line = text; !line.empty(); line.pop_back()) {
      if (const auto item = ParseListingLine(line, 0)) {
        EXPECT_NE(line.find(item->name), std::string::npos) << line;
      }
    }
  }
}

TEST(MonthNames, KnowsLanguagesAndGluedNumbers) {
  const std::pair<const char*, std::optional<int>> cases[] = {
      {"JAN", 1},   {"Jän", 1},         {"févr", 2},  {"szept", 9}, {"paź", 10},
      {"márc", 3},  {"pa\xc2\x9f", 10}, {"mar03", 3}, {"jan0", 1},  {"dec1", 12},
      {"jan2", {}}, {"j\xe4n", {}},     {"", {}}};
  for (const auto& [word, month] : cases) EXPECT_EQ(MonthByName(word), month) << word;
}

}  // namespace
}  // namespace _FTP
