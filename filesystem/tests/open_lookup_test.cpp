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

// Of a file that was listed just now an open asks nothing, but `cp` empties its target behind it.
class OpenAfterListing : public DriveTest {
 protected:
  void SetUp() override {
    server->PutDated("a", "colleague's", 1'500'000'000);
    Mount();
    Sh("ls -l");
    WriteFile(target_, "precious");
  }
  // The errno of an open, and what a copy leaves of its target.
  std::pair<int, std::string> CopyOver() {
    const int error = ErrnoOf(open((drive / "a").c_str(), O_RDONLY));
    Shell("cp " + drive / "a" + " " + target_);
    return {error, ReadFile(target_)};
  }

 private:
  const TempDir folder_;
  const std::string target_ = folder_ / "target";
};
INSTANTIATE_FOR_KINDS(OpenAfterListing, kRealIds, kPathIds);

TEST_P(OpenAfterListing, FailsWhenTheFileHasGone) {
  const auto listing = server->Hold(Op::kList);  // The name stays until it has been answered.
  server->Remove("a");
  auto copy = std::async(std::launch::async, [&] { return CopyOver(); });
  EXPECT_TRUE(listing->WaitForArrival());
  listing->Open();
  EXPECT_EQ(copy.get(), std::pair(ENOENT, std::string("precious")));
}

TEST_P(OpenAfterListing, FailsWhenTheServerGivesNoneOfIt) {
  server->Fail(Op::kRead, AERROR::FILE_READ_FAILED, CallScript::kAlways);
  EXPECT_EQ(CopyOver(), std::pair(EIO, std::string("precious")));
  server->Heal();
  server->Fail(Op::kRead, AERROR::ACCESS_DENIED, CallScript::kAlways);
  EXPECT_EQ(CopyOver(), std::pair(EACCES, std::string("precious")));
}

TEST_P(OpenAfterListing, CostsNoRequest) {
  EXPECT_EQ(ReadFile(drive / "a"), "colleague's");
  EXPECT_EQ(server->Count(Op::kRead), 1);
  EXPECT_EQ(server->Count(Op::kInfo), 0);
}

}  // namespace
}  // namespace test
