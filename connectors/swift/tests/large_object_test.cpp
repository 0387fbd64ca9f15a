#include "connectors/swift/tests/swift_fixture.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::SizeIs;

class SwiftLargeObject : public SwiftFixture {
 protected:
  Texts Segments() { return Objects("_segments"); }

  // Three segments.
  const std::string content_ = RandomBytes(2 * kSegment + 1);
};

TEST_F(SwiftLargeObject, IsStoredInSegmentsFromTheSegmentSizeOn) {
  c_.Put(top_, "plain", RandomBytes(kSegment - 1));
  EXPECT_THAT(Segments(), IsEmpty());
  c_.Put(top_, "one", RandomBytes(kSegment));
  const Item file = c_.Put(top_, "three", content_);
  EXPECT_THAT(Segments(),
              ElementsAre(testing::StartsWith("one/slo/"), EndsWith("/1048576/00000000"),
                          EndsWith("/00000001"), EndsWith("/00000002")));
  EXPECT_TRUE(c_.Content(c_.Child(top_, "three")) == content_);
  std::string across;
  EXPECT_EQ(c_.Read(file, kSegment - 5, 10, &across), AERROR::SUCCESS);
  EXPECT_EQ(across, content_.substr(kSegment - 5, 10));
}

TEST_F(SwiftLargeObject, MovesWithoutBeingJoinedAndTakesItsSegmentsWhenItGoes) {
  Item folder = c_.MakeFolder(top_, "folder"), file = c_.Put(top_, "f", content_);
  const Texts segments = Segments();
  ASSERT_EQ(c_.Move(&file, top_, folder, "g"), AERROR::SUCCESS);
  EXPECT_EQ(file.size, std::ssize(content_));
  ASSERT_EQ(c_.Move(&folder, top_, top_, "renamed"), AERROR::SUCCESS);
  EXPECT_TRUE(c_.Content(c_.Child(folder, "g")) == content_);
  EXPECT_EQ(Segments(), segments);

  ASSERT_EQ(c_.Delete(top_, WithContent(folder)), AERROR::SUCCESS);
  EXPECT_THAT(Objects(), IsEmpty());
  EXPECT_THAT(Segments(), IsEmpty());
}

TEST_F(SwiftLargeObject, OverwritingRemovesTheOldSegmentsAndNoOthers) {
  // One name and size, and most likely one second.
  const Item namesake = c_.Put(c_.MakeFolder(top_, "folder"), "f", content_);
  Item file = c_.Put(top_, "f", RandomBytes(content_.size(), 2));
  const std::string newer = RandomBytes(content_.size(), 3);
  ASSERT_EQ(c_.Upload(top_, &file, newer), AERROR::SUCCESS);
  EXPECT_TRUE(c_.Content(file) == newer);
  EXPECT_TRUE(c_.Content(namesake) == content_);
  EXPECT_THAT(Segments(), SizeIs(6));
}

TEST_F(SwiftLargeObject, AFileThatMustBeNewSparesWhatHasItsName) {
  for (const std::string& data : {std::string("ours"), content_}) {
    Item file = {{.name = "f"}};
    ASSERT_EQ(c_.Upload(top_, &file, data, {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
    ASSERT_EQ(c_.Delete(top_, file), AERROR::SUCCESS);
    Store("f", "a colleague's");
    EXPECT_EQ(c_.Upload(top_, &file, data, {}, UPLOAD_FLAG::kNewName), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(Stored("f"), "a colleague's");
    EXPECT_THAT(Segments(), IsEmpty());
    EXPECT_EQ(c_.Upload(top_, &file, data), AERROR::SUCCESS);
    ASSERT_EQ(c_.Delete(top_, file), AERROR::SUCCESS);
  }
}

TEST_F(SwiftLargeObject, AFileThatMustBeNewSparesWhatHasItsNameAlsoWhereNoConditionIsHeeded) {
  Item first = {{.name = "first"}}, file = {{.name = "f"}};
  proxy_.Script({"ok", "ok", "status 201"});  // As if it had been replaced when it was sent again.
  ASSERT_EQ(c_.Upload(top_, &first, "ours", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  Store("f", "a colleague's");
  const auto create = [&] {
    EXPECT_EQ(c_.Upload(top_, &file, "ours", {}, UPLOAD_FLAG::kNewName), AERROR::ALREADY_EXISTS);
  };
  EXPECT_THAT(Sent(create), ElementsAre("HEAD"));
}

TEST_F(SwiftLargeObject, AnUploadSparesWhatSomebodySavesMeanwhile) {
  Transfer transfer;
  transfer.on_piece = [&](long long offset) {
    if (offset == 2 * kSegment) Store("f", "a colleague's");
    return AERROR::SUCCESS;
  };
  for (const std::string& old : {std::string("old"), content_}) {
    Item file = c_.Put(top_, "f", old);
    EXPECT_EQ(c_.Upload(top_, &file, RandomBytes(content_.size(), 2), transfer),
              AERROR::ALREADY_EXISTS);
    EXPECT_EQ(Stored("f"), "a colleague's");
    ASSERT_EQ(c_.Delete(top_, file), AERROR::SUCCESS);
  }
  EXPECT_THAT(Segments(), SizeIs(3)) << "only those that his program has left";
}

TEST_F(SwiftLargeObject, AFailedUploadLeavesTheOldVersion) {
  Item file = c_.Put(top_, "f", content_);
  // Before the segments the old version is looked up and the container asked for twice; after them
  // the old manifest is read, and that version looked up again.
  constexpr int kSecondSegment = 4, kManifest = 9;
  for (const int request : {kSecondSegment, kManifest}) {
    FailAfter(request, "status 507");
    EXPECT_EQ(c_.Upload(top_, &file, RandomBytes(content_.size(), 2)), AERROR::FAILED) << request;
    EXPECT_TRUE(c_.Content(file) == content_);
    // What the manifest's failure leaves may be in use.
    EXPECT_THAT(Segments(), SizeIs(request == kManifest ? 6 : 3));
  }
}

TEST_F(SwiftLargeObject, ASegmentIsSentAgainAfterARefusedTokenOrAPause) {
  proxy_.Script({"ok", "ok", "ok", "status 401", "ok", "status 429", "status 498", "status 503"});
  long long reported = 0;
  const Transfer transfer;
  transfer.handle->progress_context = &reported;
  transfer.handle->progress = [](long long total, long long done, double, void* last) {
    EXPECT_EQ(total, 2 * kSegment + 1);
    *static_cast<long long*>(last) = done;
  };
  Item file = {{.name = "f"}};
  ASSERT_EQ(c_.Upload(top_, &file, content_, transfer), AERROR::SUCCESS);
  EXPECT_EQ(reported, std::ssize(content_));
  EXPECT_TRUE(c_.Content(file) == content_);
}

TEST_F(SwiftLargeObject, AfterAMoveThatBrokeOffEitherFileOutlivesTheOther) {
  // Both names are looked up, the manifest probed and read, and the note read and written, before
  // the copy.
  const Texts copy_breaks = {"ok", "ok", "ok", "ok", "ok", "ok", "cut 40"};
  const Texts source_stays = {"ok", "ok", "ok", "ok", "ok", "ok", "ok", "ok", "status 409"};
  const struct {
    const Texts& faults;
    const char *deleted, *kept;
  } cases[] = {
      {copy_breaks, "new", "old"}, {copy_breaks, "old", "new"}, {source_stays, "old", "new"}};
  for (const auto& [faults, deleted, kept] : cases) {
    SCOPED_TRACE(string_format("%s, then %s is deleted", faults.back().c_str(), deleted));
    Item file = c_.Put(top_, "old", content_);
    proxy_.Script(faults);
    c_.Move(&file, top_, top_, "new");
    ASSERT_THAT(Objects(), ElementsAre("new", "old"));

    // A further move must not make the two forget each other.
    Item survivor = c_.Child(top_, kept);
    ASSERT_EQ(c_.Move(&survivor, top_, top_, "survivor"), AERROR::SUCCESS);
    ASSERT_EQ(c_.Delete(top_, At(deleted)), AERROR::SUCCESS);
    EXPECT_TRUE(c_.Content(survivor) == content_);
    ASSERT_EQ(c_.Delete(top_, survivor), AERROR::SUCCESS);
    EXPECT_THAT(Segments(), IsEmpty());
  }
}

TEST_F(SwiftLargeObject, AVersionThatIsMovedAwayDuringAnUploadKeepsItsSegments) {
  Item file = c_.Put(top_, "f", content_), backup = file;
  Transfer transfer;
  transfer.on_piece = [&](long long) {
    return backup.name == "f" ? c_.Move(&backup, top_, top_, "backup") : AERROR::SUCCESS;
  };
  ASSERT_EQ(c_.Upload(top_, &file, RandomBytes(kSegment, 2), transfer), AERROR::SUCCESS);
  EXPECT_TRUE(c_.Content(backup) == content_);
}

// As objects they are empty, too.
TEST_F(SwiftLargeObject, ARenamedEmptyFileSparesWhatOtherProgramsHaveJoinedOrLinked) {
  Store("parts/1", "theirs");
  Store("joined", "", {{"X-Object-Manifest", URLEncode(top_.id + "parts/", false)}});
  Store("link", "", {{"X-Symlink-Target", URLEncode(top_.id + "parts/1", false)}});
  Item mine = c_.Put(top_, "mine", "");
  for (const char* name : {"joined", "link"}) {
    EXPECT_EQ(c_.Move(&mine, top_, top_, name), AERROR::ALREADY_EXISTS) << name;
    EXPECT_EQ(Stored(name), "theirs");
  }
}

// Listings call all of these empty.
TEST_F(SwiftLargeObject, WhatOtherProgramsHaveJoinedOrLinkedShowsWithItsContent) {
  Store("parts/1", "first, ");
  Store("parts/2", "second");
  Store("joined", "", {{"X-Object-Manifest", URLEncode(top_.id + "parts/", false)}});
  Store("link", "", {{"X-Symlink-Target", URLEncode(top_.id + "parts/2", false)}});
  Store("astray", "", {{"X-Symlink-Target", URLEncode(top_.id + "none", false)}});
  Store("empty", "");
  const std::pair<std::string, std::string> contents[] = {
      {"joined", "first, second"}, {"link", "second"}, {"empty", ""}};
  for (const char* when : {"first", "after the look-ups"}) {
    SCOPED_TRACE(when);
    for (const auto& [name, content] : contents) {
      Item file = c_.Child(top_, name);
      EXPECT_EQ(file.size, std::ssize(content)) << name;
      EXPECT_EQ(content.empty() ? "" : c_.Content(file), content);
      const Item listed = file;
      ASSERT_EQ(c_.Info(&file), AERROR::SUCCESS);
      EXPECT_EQ(std::tie(file.size, file.mtime), std::tie(listed.size, listed.mtime)) << name;
    }
  }
  std::string data;
  EXPECT_NE(c_.Read(At("astray", 1), 0, 1, &data), AERROR::SUCCESS);
  EXPECT_EQ(c_.Child(top_, "astray").size, 1) << "an empty copy would pass for complete";
  const Texts sent = Sent([&] { c_.Names(top_); });
  EXPECT_EQ(std::ranges::count(sent, "HEAD"), 0) << "each is asked for once";

  Store("parts/3", ", third");
  Item joined = c_.Child(top_, "joined");
  ASSERT_EQ(c_.Info(&joined), AERROR::SUCCESS);
  EXPECT_EQ(joined.size, 20);
  EXPECT_EQ(c_.Child(top_, "joined").size, 20) << "a listing doesn't set the look-up back";
  ASSERT_EQ(c_.Move(&joined, top_, top_, "moved"), AERROR::SUCCESS);
  EXPECT_EQ(Stored("moved"), "first, second, third");
  EXPECT_EQ(c_.Content(c_.Child(top_, "moved")), "first, second, third");
}

TEST_F(SwiftLargeObject, ALinkToItIsMovedAndDeletedAsALink) {
  const Item file = c_.Put(top_, "f", content_);
  Store("link", "", {{"X-Symlink-Target", URLEncode(file.id, false)}});
  Item link = At("link");
  ASSERT_EQ(c_.Move(&link, top_, top_, "moved"), AERROR::SUCCESS);
  EXPECT_TRUE(Stored("moved") == content_);
  ASSERT_EQ(c_.Delete(top_, link), AERROR::SUCCESS);
  EXPECT_TRUE(c_.Content(file) == content_);
}

}  // namespace
}  // namespace test
