// The question about a file that an open puts to a server which reports no changes.
#include <future>

#include "filesystem/tests/upload_fixture.h"

namespace test {
namespace {

class LookupAtOpen : public UploadTest {
 protected:
  void SetUp() override {
    server->Put("a", "first");
    Mount({.ini = "fetch_file_info=0"});
    EXPECT_EQ(ReadFile(drive / "a"), "first");
    ASSERT_TRUE(drive.Settle());
  }
};
INSTANTIATE_FOR_KINDS(LookupAtOpen, kRealIds, kPathIds);

TEST_P(LookupAtOpen, AReaderWaitsForTheAnswer) {
  server->Put("a", "second, and longer");
  const auto gate = server->Hold(Op::kInfo);
  auto content = std::async(std::launch::async, [&] { return ReadFile(drive / "a"); });
  EXPECT_TRUE(gate->WaitForArrival());
  EXPECT_EQ(content.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  gate->Open();
  EXPECT_EQ(content.get(), "second, and longer");
}

TEST_P(LookupAtOpen, OnlyAnAnswerOfTheServerMakesCachedContentInvalid) {
  server->Fail(Op::kInfo, AERROR::SERVER_NOT_FOUND);
  EXPECT_EQ(ReadFile(drive / "a"), "first");
  server->Hold(Op::kInfo, "a", 1);
  EXPECT_EQ(ReadFile(drive / "a"), "first");
}

// `cp` empties its target between the open and the first read.
TEST_P(LookupAtOpen, WhatTheServerRefusesIsNotOpened) {
  server->Fail(Op::kInfo, AERROR::ACCESS_DENIED);
  EXPECT_EQ(ErrnoOf(open((drive / "a").c_str(), O_RDONLY)), EACCES);
  EXPECT_EQ(ReadFile(drive / "a"), "first");
  server->Remove("a");
  EXPECT_EQ(ErrnoOf(open((drive / "a").c_str(), O_RDONLY)), ENOENT);
}

TEST_P(LookupAtOpen, AnAppendGoesBehindWhatAColleagueHasAdded) {
  server->Put("a", "first, colleague's");
  Sh("printf ', mine' >> a");
  ExpectEverywhere({{"a", "first, colleague's, mine"}});
}

}  // namespace
}  // namespace test
