#include <filesystem>

#include "connectors/swift/tests/swift_fixture.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class SwiftItems : public SwiftFixture {
 protected:
  // The folder "tree" with all that other programs leave in one, and neighbours of its name.
  void StoreTree() {
    for (const char* name : {"tree/sub", "tree/sub/empty", "tree/", "tree/theirs/"}) {
      StorePlaceholder(name);
    }
    for (const char* name : {"tree", "tree.txt", "victim", "tree/a b", "tree/a%20b", "tree/bare/f",
                             "tree/sub/f", "tree/z\\"}) {
      Store(name, name);
    }
    for (const char* name : kHidden) Store(name, name);
  }

  // No path of a drive leads to these.
  static constexpr const char* kHidden[] = {"tree/../victim", "tree/sub//f"};
};

TEST_F(SwiftItems, PagesEndAnywhereAndEveryFolderShowsOnce) {
  // "a-1" and "a.txt" sort between the placeholder "a" and the prefix "a/".
  for (const char* name : {"0", "1", "a-1", "a.txt", "a/in", "b/in", "c/in", "d/in", "e/in", "z"}) {
    Store(name, "x");
  }
  StorePlaceholder("a");
  EXPECT_THAT(c_.Names(top_), ElementsAre("0", "1", "a", "a-1", "a.txt", "b", "c", "d", "e", "z"));
  EXPECT_EQ(c_.Child(top_, "b").id, top_.id + "b/");

  // One page then shows nothing, and is not the last.
  c_->SetOpt("option_fields", FormValues(R"({"process_subdir":false})").c_str());
  EXPECT_THAT(c_.Names(top_), ElementsAre("0", "1", "a", "a-1", "a.txt", "z"));
}

TEST_F(SwiftItems, AFolderWithHiddenFoldersIsNotDeleted) {
  c_->SetOpt("option_fields", FormValues(R"({"process_subdir":false})").c_str());
  for (const char* name : {"a", "a/shown", "b"}) StorePlaceholder(name);
  for (const char* name : {"a/shown/f", "b/hidden/f"}) Store(name, "x");
  EXPECT_EQ(c_.Delete(top_, WithContent(c_.Child(top_, "a"))), AERROR::SUCCESS);
  EXPECT_EQ(c_.Delete(top_, WithContent(c_.Child(top_, "b"))), AERROR::DIR_NOT_EMPTY);
  EXPECT_THAT(c_.Names(At("b/hidden/")), ElementsAre("f"));
}

TEST_F(SwiftItems, NamesThatNoPathLeadsToAreLeftOut) {
  for (const char* name : {"/x", "a//b", "a/../c", "a/d"}) Store(name, "x");
  StorePlaceholder("a/");
  EXPECT_THAT(c_.Names(top_), ElementsAre("a"));
  EXPECT_THAT(c_.Names(At("a/")), ElementsAre("d"));
}

TEST_F(SwiftItems, AListingThatBreaksOffIsAFailure) {
  for (const char* name : {"1", "2", "3", "4"}) Store(name, "x");
  for (const char* fault : {"status 500", "status 404", "status 200", "status 302", "cut 300"}) {
    FailAfter(1, fault);
    std::vector<Item> items;
    EXPECT_THAT(c_.List(top_, &items), testing::AnyOf(AERROR::FAILED, AERROR::TIMEDOUT)) << fault;
  }
}

TEST(SwiftListing, TenThousandNamesAndMoreAllArrive) {
  constexpr int kFiles = 10'500;
  SwiftStorage storage;
  Connection c(storage.Drive());
  ASSERT_EQ(c.Connect(), AERROR::SUCCESS);
  const auto top = c.Child(c.Root(), "files");
  // The placeholder ends the first page, and its prefix is on the second.
  c.Put(c.MakeFolder(top, "09998x"), "inner", "x");

  // Uploads would take minutes: the names go straight to the container's own server.
  JsonObject rows;
  for (int n = 0; n < kFiles; ++n) {
    rows.InsertArrayItem(JsonOf({{"name", string_format("%05d", n)},
                                 {"created_at", "1700000000.00000"},
                                 {"size", 1},
                                 {"content_type", "text/plain"},
                                 {"etag", "0"},
                                 {"deleted", 0},
                                 {"storage_policy_index", 0}}));
  }
  const std::filesystem::directory_iterator partitions(storage.OnDisk("/disk/containers"));
  CURLImpl curl;
  curl.SetURL(string_format("http://127.0.0.1:%d/disk/%s/AUTH_peer/files",
                            storage.server().port() + 2, partitions->path().filename().c_str()));
  curl.SetRequest("UPDATE");
  curl.AddHeader("X-Timestamp", "1700000000.00000");
  ASSERT_TRUE(curl.PerformPost(rows.ToText()).Succeeded());

  const std::vector<std::string> names = c.Names(top);
  EXPECT_EQ(names.size(), kFiles + 1u);
  EXPECT_EQ(std::ranges::count(names, "09998x"), 1);
  EXPECT_EQ(c.Child(top, "00000").mtime, "2023-11-14T22:13:20.000Z") << "a whole second stays";
}

// Any difference would make the file system drop what it has cached.
TEST_F(SwiftItems, EveryAnswerTellsTheSameTime) {
  Item moved = c_.Put(top_, "old", "x");
  ASSERT_EQ(c_.Move(&moved, top_, top_, "moved"), AERROR::SUCCESS);
  Store("bare/f", "x");
  for (const Item& made : {c_.Put(top_, "small", "x"), c_.Put(top_, "large", RandomBytes(kSegment)),
                           c_.MakeFolder(top_, "folder"), moved, c_.Child(top_, "bare"), top_}) {
    SCOPED_TRACE(made.id);
    const Item listed = c_.Child(made.id == top_.id ? c_.Root() : top_, made.name);
    Item looked_up = {{.id = made.id}};
    ASSERT_EQ(c_.Info(&looked_up), AERROR::SUCCESS);
    EXPECT_THAT(made.mtime, testing::EndsWith(".000Z"));
    for (const Item& other : {listed, looked_up}) {
      EXPECT_EQ(std::tie(other.id, other.attr, other.size, other.ctime, other.mtime),
                std::tie(made.id, made.attr, made.size, made.ctime, made.mtime));
    }
  }
}

TEST_F(SwiftItems, OnlyWhatIsMissingIsReportedMissing) {
  for (const char* name : {"file", "both", "both/f", "bare/deep/f"}) Store(name, "x");
  const std::pair<Item, AERROR> cases[] = {
      {c_.Root(), AERROR::SUCCESS},           {At("bare/"), AERROR::SUCCESS},
      {At("both/"), AERROR::SUCCESS},         {At("both"), AERROR::SUCCESS},
      {At("bar/"), AERROR::FILE_NOT_FOUND},   {At("file/"), AERROR::FILE_NOT_FOUND},
      {At("file\\"), AERROR::FILE_NOT_FOUND}, {{{.id = "none/"}}, AERROR::FILE_NOT_FOUND}};
  for (const auto& [item, result] : cases) {
    Item found = item;
    EXPECT_EQ(c_.Info(&found), result) << item.id;
    EXPECT_EQ(found.attr, item.attr) << item.id;
  }

  Item bare = At("bare/");
  FailAfter(1, "status 500");
  EXPECT_EQ(c_.Info(&bare), AERROR::FAILED);
  FailAfter(0, "status 500");
  EXPECT_EQ(c_.Delete(top_, At("file")), AERROR::FAILED);
  EXPECT_EQ(c_.Delete(top_, At("none")), AERROR::FILE_NOT_FOUND);
  FailAfter(1, "cut 0");  // The answer to the DELETE.
  EXPECT_EQ(c_.Delete(top_, At("file")), AERROR::SUCCESS);
}

TEST_F(SwiftItems, ANewFolderSparesAFileAndAcceptsAFolder) {
  Store("file", "content");
  StorePlaceholder("folder");
  Item folder = {{.name = "file"}};
  EXPECT_EQ(c_.CreateFolder(top_, &folder), AERROR::ALREADY_EXISTS);
  folder = c_.MakeFolder(top_, "folder");
  EXPECT_EQ(c_.Move(&folder, top_, top_, "file"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(Stored("file"), "content");
  EXPECT_THAT(Objects(), ElementsAre("file", "folder"));
}

TEST_F(SwiftItems, TheRootTakesNoFilesAndCannotBeDeleted) {
  Item file = c_.Put(top_, "f", "x"), loose = {{.name = "loose"}};
  const Item root = c_.Root();
  EXPECT_THAT(Sent([&] {
                EXPECT_EQ(c_.Upload(root, &loose, "x"), AERROR::ACCESS_DENIED);
                EXPECT_EQ(c_.Move(&file, top_, root, "f"), AERROR::ACCESS_DENIED);
                EXPECT_EQ(c_.Delete(root, root), AERROR::ACCESS_DENIED);
                EXPECT_EQ(c_.Move(&file, top_, top_, "f"), AERROR::SUCCESS);
              }),
              IsEmpty());
}

TEST_F(SwiftItems, AMovedFolderLeavesNothingBehindAndTakesNothingElse) {
  StoreTree();
  Item tree = At("tree/");
  ASSERT_EQ(c_.Move(&tree, top_, top_, "new"), AERROR::SUCCESS);
  EXPECT_EQ(tree.id, top_.id + "new/");
  EXPECT_THAT(Objects(), UnorderedElementsAre("new", "new/", "new/../victim", "new/a b",
                                              "new/a%20b", "new/bare/f", "new/sub", "new/sub//f",
                                              "new/sub/empty", "new/sub/f", "new/theirs/",
                                              "new/z\\", "tree", "tree.txt", "victim"));
  for (const std::string name : {"../victim", "a b", "a%20b", "sub//f", "sub/f", "z\\"}) {
    EXPECT_EQ(Stored("new/" + name), "tree/" + name);
  }
}

TEST_F(SwiftItems, ADeletedFolderLeavesNothingBehindAndTakesNothingElse) {
  StoreTree();
  const Texts before = Objects();
  const Item tree = WithContent(At("tree/"));
  EXPECT_EQ(c_.Delete(top_, tree), AERROR::DIR_NOT_EMPTY) << "nobody has seen all of it";
  EXPECT_EQ(Objects(), before);
  for (const char* name : kHidden) Remove(name);
  EXPECT_EQ(c_.Delete(top_, At("tree/")), AERROR::DIR_NOT_EMPTY);
  ASSERT_EQ(c_.Delete(top_, tree), AERROR::SUCCESS);
  EXPECT_THAT(Objects(), ElementsAre("tree", "tree.txt", "victim"));
}

TEST_F(SwiftItems, AFolderBecomesAContainerAndAContainerIsRenamedAndDeleted) {
  StoreTree();
  const Item root = c_.Root();
  Item tree = At("tree/");
  ASSERT_EQ(c_.Move(&tree, top_, root, container_ + "2"), AERROR::SUCCESS);
  ASSERT_EQ(c_.Move(&tree, root, root, container_ + "3"), AERROR::SUCCESS);
  EXPECT_THAT(c_.Names(tree), ElementsAre("a b", "a%20b", "bare", "sub", "theirs", "z\\"));
  EXPECT_EQ(c_.Delete(root, tree), AERROR::DIR_NOT_EMPTY);
  top_ = tree;
  for (const char* name : {"../victim", "sub//f"}) Remove(name);
  ASSERT_EQ(c_.Delete(root, WithContent(tree)), AERROR::SUCCESS);
  EXPECT_EQ(c_.Info(&tree), AERROR::FILE_NOT_FOUND);
  tree.id = container_ + "2/";
  EXPECT_EQ(c_.Info(&tree), AERROR::FILE_NOT_FOUND);
}

TEST_F(SwiftItems, AFolderStaysWholeWhenItsMoveOrDeleteCannotBegin) {
  StoreTree();
  const Texts before = Objects();
  Item tree = At("tree/");
  FailAfter(1, "status 500");
  EXPECT_EQ(c_.Move(&tree, top_, top_, "new"), AERROR::FAILED);
  FailAfter(1, "status 500");
  EXPECT_EQ(c_.Delete(top_, tree), AERROR::FAILED);
  EXPECT_EQ(c_.Move(&tree, top_, At("tree/sub/"), "inside"), AERROR::INVALID_PARAMETER);
  c_->SetOpt("option_fields", FormValues(R"({"enable_move_folder":false})").c_str());
  EXPECT_EQ(c_.Move(&tree, top_, top_, "new"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(Objects(), before);
}

// Somebody may save the file while the server is waited for.
TEST_F(SwiftItems, WhatABusyServerHoldsUpIsRepeatedByWhoCanLookFirst) {
  const Item small = c_.Put(top_, "small", "x"),
             large = c_.Put(top_, "large", RandomBytes(kSegment));
  for (const auto& [file, requests] : {std::pair(small, 2), std::pair(large, 3)}) {
    for (int n = 0; n < requests; ++n) {
      FailAfter(n, "status 503");
      EXPECT_EQ(c_.Delete(top_, file), AERROR::RETRY) << file.name << " " << n;
      EXPECT_FALSE(Stored(file.name).empty());
    }
    EXPECT_EQ(c_.Delete(top_, file), AERROR::SUCCESS);
  }
  EXPECT_THAT(Objects("_segments"), IsEmpty());
}

// Or take the name that it is moved to.
TEST_F(SwiftItems, ACopyThatABusyServerHoldsUpIsRepeatedByWhoCanLookFirst) {
  for (const auto& [size, requests] : {std::pair(1LL, 3), std::pair(kSegment, 6)}) {
    Item file = c_.Put(top_, "old", RandomBytes(size));
    file.attr |= kAttrNoLongPause;
    FailAfter(requests, "status 503");
    EXPECT_EQ(c_.Move(&file, top_, top_, "new"), AERROR::RETRY) << size;
    EXPECT_THAT(Objects(), ElementsAre("old"));
  }
}

TEST_F(SwiftItems, TheSourceOfAMoveGoesOnlyAfterItsCopy) {
  Item file = c_.Put(top_, "old", "content");
  for (const char* fault : {"status 500", "status 404", "status 301"}) {
    FailAfter(3, fault);  // After a look at either name, and for segments.
    EXPECT_NE(c_.Move(&file, top_, top_, "new"), AERROR::SUCCESS) << fault;
    EXPECT_THAT(Objects(), ElementsAre("old"));
  }
  FailAfter(5, "status 409");
  EXPECT_EQ(c_.Move(&file, top_, top_, "new"), AERROR::FAILED);
  EXPECT_THAT(Objects(), ElementsAre("new", "old"));
  Item in_haste = file;
  in_haste.attr |= kAttrNoLongPause;
  FailAfter(1, "status 503");  // Whose the copy is can't be seen now.
  EXPECT_EQ(c_.Move(&in_haste, top_, top_, "new"), AERROR::RETRY);
  FailAfter(5, "status 500");  // It compares the two before it copies anew.
  EXPECT_EQ(c_.Move(&file, top_, top_, "new"), AERROR::SUCCESS);
  EXPECT_EQ(file.id, top_.id + "new");
  EXPECT_THAT(Objects(), ElementsAre("new"));
}

TEST_F(SwiftItems, AMoveIsDoneAlsoWhenTheAnswerToItsDeleteIsLost) {
  Item file = c_.Put(top_, "old", "content");
  FailAfter(5, "cut 0");
  EXPECT_EQ(c_.Move(&file, top_, top_, "new"), AERROR::SUCCESS);
  EXPECT_THAT(Objects(), ElementsAre("new"));
}

TEST_F(SwiftItems, ALoginPageConfirmsNothing) {
  Item file = c_.Put(top_, "f", "old"), folder = {{.name = "folder"}}, found = file;
  for (const char* page : {"page", "status 404"}) {
    FailAfter(0, page);
    EXPECT_EQ(c_.Info(&found), AERROR::TIMEDOUT) << page;
  }
  FailAfter(0, "page");
  EXPECT_EQ(c_.Upload(top_, &file, "new"), AERROR::TIMEDOUT);
  FailAfter(3, "page");  // After a look at the file and two requests for the segments' container.
  EXPECT_EQ(c_.Upload(top_, &file, RandomBytes(kSegment)), AERROR::TIMEDOUT);
  FailAfter(3, "page");
  EXPECT_EQ(c_.Move(&file, top_, top_, "new"), AERROR::TIMEDOUT);
  FailAfter(1, "page");
  EXPECT_EQ(c_.Delete(top_, file), AERROR::TIMEDOUT);
  FailAfter(0, "page");
  EXPECT_EQ(c_.CreateFolder(top_, &folder), AERROR::TIMEDOUT);
  EXPECT_THAT(Objects(), ElementsAre("f"));
  EXPECT_EQ(Stored("f"), "old");
}

}  // namespace
}  // namespace test
