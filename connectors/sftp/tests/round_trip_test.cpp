// libcurl waits for each answer before it asks again, except within a file's content. So on a
// distant server these requests are what the work costs.
#include <gmock/gmock.h>

#include <regex>

#include "common/text.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "tests/support/support.h"

namespace test {
namespace {

using Item = Connection::Item;

class SftpRoundTrips : public testing::Test {
 protected:
  void SetUp() override {
    WriteFile(storage_.OnDisk("/file"), content_);
    ASSERT_EQ(drive_.Connect(), AERROR::SUCCESS);
    root_ = drive_.Root();
    TakeRequests();
  }

  // Those since the last call; a read is followed by its length. The server logs each before it
  // answers.
  std::string TakeRequests() {
    static const std::regex kRequest(
        R"(request \d+: (opendir|open|stat|readdir|close|read)\b(?:.* len (\d+))?)");
    const std::string log = ReadFile(storage_.server().state() / "requests.log");
    std::string requests;
    for (const std::string& line : split(log.substr(std::exchange(seen_, log.size())), "\n")) {
      std::smatch found;
      if (std::regex_search(line, found, kRequest)) requests += found.str(1) + found.str(2) + " ";
    }
    return std::string(Trimmed(requests));
  }

  const std::string content_ = RandomBytes(1 << 20);
  SftpStorage storage_{{{"REQUESTS", "1"}, {"TZ", "IST-5:30"}}};
  Connection drive_{storage_.Drive()};
  Item root_;
  size_t seen_ = 0;
};

TEST_F(SftpRoundTrips, TheServersClockCostsTheFirstListingOne) {
  drive_.Names(root_);
  EXPECT_EQ(TakeRequests(), "opendir readdir readdir close stat");
  drive_.Names(root_);
  EXPECT_EQ(TakeRequests(), "opendir readdir readdir close");
}

TEST_F(SftpRoundTrips, AFileIsAskedWhenAFoldersTimeShowsNoTimeZone) {
  storage_.server().Restart({{"TZ", "ODD-0:07"}});
  drive_.Names(root_);
  EXPECT_EQ(TakeRequests(), "opendir readdir readdir close stat stat open stat close");
}

TEST_F(SftpRoundTrips, AShortRangeIsReadOnceAndNoFurther) {
  const Item file = drive_.Child(root_, "file");
  for (const int length : {16384, 29999}) {
    TakeRequests();
    std::string data;
    ASSERT_EQ(drive_.Read(file, 70000, length, &data), AERROR::SUCCESS);
    EXPECT_TRUE(data == content_.substr(70000, length));
    EXPECT_EQ(TakeRequests(), string_format("open stat read%d close", (length + 4) / 4 * 4));
  }
}

TEST_F(SftpRoundTrips, OnlyAFilesLookUpAsksForTheTime) {
  Item file = drive_.Child(root_, "file"), free_name;
  TakeRequests();
  EXPECT_EQ(drive_.Info(&file), AERROR::SUCCESS);
  EXPECT_EQ(TakeRequests(), "stat open stat close");

  free_name.id = "/target of a rename";
  free_name.attr = kAttrFolder;
  EXPECT_EQ(drive_.Info(&free_name), AERROR::FILE_NOT_FOUND);
  EXPECT_EQ(TakeRequests(), "open");
}

}  // namespace
}  // namespace test
