#include "common/folder_content.h"
#include "common/rfc3339.h"
#include "connectors/azure/tests/files_storage.h"
#include "connectors/azure/tests/sign_in.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using testing::ElementsAre;
using FilesStorage = test::AzureFilesStorage;

class AzureFilesTest : public fake::CloudTest<FilesStorage> {
 protected:
  void SetUp() override {
    CloudTest::SetUp();
    share_ = drive().Child(root_, "share");
  }

  Item share_;
};

TEST(FakeAzureFiles, ServesTheMakersClient) {
  const fake::Running<fake::AzureFiles> service;
  const platform::ToolResult result = test::Shell(
      "NODE_PATH=/var/cache/tessara-tests/azure-client/node_modules node " TESSARA_MAKERS_CLIENT
      " " +
      std::to_string(service.port()) + " " + fake::AzureFiles::kKey + " 2>&1");
  EXPECT_EQ(result.output, R"(share share
5 ell
success hello
directory Acme Inc. true
file a b+ä. true, file copy true
DirectoryNotEmpty
false
)");
}

TEST_F(AzureFilesTest, AKeyInTheUrlSafeAlphabetWorksToo) {
  test::DriveSpec spec = storage_.Drive();
  spec.sign_in = test::AzureSignIn("tess", "----a2V5IG9mIHRlc3Mh____");
  Connect(spec);
}

TEST_F(AzureFilesTest, TheClockIsTheServices) {
  for (const time_t offset : {3600, -7200}) {
    service().SetClock(offset);
    service().ForgetRequests();
    EXPECT_THAT(drive().Names(share_), testing::IsEmpty());
    EXPECT_THAT(drive().Names(share_), testing::IsEmpty());
    EXPECT_EQ(service().Count(), 2u + 1) << "only the first finds it out";
  }
}

TEST_F(AzureFilesTest, AKeyThatNoLongerHoldsIsNotTriedAgain) {
  service().SetKey("bmV3");
  std::vector<Item> items;
  for (const size_t requests : {2, 0}) {  // That one, and a plain one, as it may be to blame.
    service().ForgetRequests();
    EXPECT_EQ(drive().List(share_, &items), AERROR::AUTH_FAILED);
    EXPECT_EQ(service().Count(), requests);
  }
  drive()->SetOpt("password", "bmV3");
  EXPECT_THAT(drive().Names(share_), testing::IsEmpty());

  service().Script(
      {}, Fault::Answer(fake::Response{403, {{"x-ms-error-code", "AuthenticationFailed"}}}));
  EXPECT_EQ(drive().List(share_, &items), AERROR::FAILED);
  EXPECT_EQ(drive().List(share_, &items), AERROR::SUCCESS);
}

TEST_F(AzureFilesTest, ARefusalCountsByItsReason) {
  const struct {
    int status;
    const char* code;
    AERROR result;
  } cases[] = {{500, "OperationTimedOut", AERROR::SUCCESS},
               {502, "", AERROR::SUCCESS},
               {504, "", AERROR::SUCCESS},
               {403, "AuthorizationFailure", AERROR::ACCESS_DENIED},
               {409, "ReadOnlyAttribute", AERROR::ACCESS_DENIED},
               {409, "SharingViolation", AERROR::SHARING_VIOLATION}};
  for (const auto& [status, code, result] : cases) {
    service().Script({"PUT"}, Fault::Answer(fake::Response{status, {{"x-ms-error-code", code}}}));
    Item folder = fake::Named("d" + std::to_string(status) + code);
    EXPECT_EQ(drive().CreateFolder(share_, &folder), result) << status << code;
  }

  std::vector<Item> items;
  service().Script({"GET"}, Fault::Answer(fake::Response::Xml("<Error><Message>Not from there."
                                                              "\nRequestId:1</Message></Error>",
                                                              403)
                                              .With("x-ms-error-code", "AuthorizationFailure")));
  EXPECT_EQ(drive().List(share_, &items), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().message(), "Not from there.");
}

TEST_F(AzureFilesTest, TheSourceOfAMoveGoesOnlyAfterASuccessfulCopy) {
  const struct {
    int pending_look_ups;
    const char* outcome;
    AERROR result;
    const char* left;
  } cases[] = {
      {3, "success", AERROR::SUCCESS, "/share/new"},
      {3, "failed", AERROR::FAILED, "/share/old"},
      {fake::kAlways, "success", AERROR::FAILED, "/share/old"},
  };
  for (const auto& each : cases) {
    Item file = drive().Put(share_, "old", "data");
    service().SetCopies(each.pending_look_ups, each.outcome);
    service().Script({.method = "HEAD", .skip = 1}, Fault::Status(500));  // not the first look
    EXPECT_EQ(drive().Move(&file, share_, share_, "new"), each.result);
    ASSERT_THAT(tree().Paths(), ElementsAre("/share/", each.left));
    EXPECT_EQ(tree().ContentOf(each.left), "data");
    tree().RemovePath(each.left);
  }
}

TEST_F(AzureFilesTest, WhatSomebodySavesWhileAFileIsCopiedStays) {
  Item file = drive().Put(share_, "old", "ours");
  service().Script({"PUT", "/new"},
                   Fault::Rewrite([&](auto&) { tree().Put("share/old", "theirs"); }));
  EXPECT_EQ(drive().Move(&file, share_, share_, "new"), AERROR::TIMEDOUT);
  EXPECT_EQ(tree().ContentOf("share/old"), "theirs");
  EXPECT_EQ(tree().ContentOf("share/new"), "ours");
}

TEST_F(AzureFilesTest, ACopyIsUndoneWhenItsSourceMayNotBeDeleted) {
  Item file = drive().Put(share_, "old", "data");
  service().Script({"DELETE", "/old"}, Fault::Status(409));
  EXPECT_EQ(drive().Move(&file, share_, share_, "new"), AERROR::FAILED);
  EXPECT_THAT(tree().Paths(), ElementsAre("/share/", "/share/old"));
}

TEST_F(AzureFilesTest, AFileThatArrivesDuringAFolderMoveSurvives) {
  tree().Put("share/old/sub/f", "moved");
  Item folder = drive().Child(share_, "old");
  service().Script({"DELETE"}, Fault::Before([&] { tree().Put("share/old/late", "stays"); }));
  EXPECT_EQ(drive().Move(&folder, share_, share_, "new"), AERROR::FAILED);
  EXPECT_EQ(tree().ContentOf("share/new/sub/f"), "moved");
  EXPECT_EQ(tree().ContentOf("share/old/late"), "stays");
}

TEST_F(AzureFilesTest, ContentGoesUpInRangesOfFourMiB) {
  const std::pair<size_t, size_t> ranges_by_size[] = {{0, 0}, {4 << 20, 1}, {(4 << 20) + 1, 2}};
  for (const auto& [size, ranges] : ranges_by_size) {
    const std::string content = test::RandomBytes(size);
    service().ForgetRequests();
    drive().Put(share_, "f", content);
    EXPECT_EQ(service().Count("PUT"), 1 + ranges);
    EXPECT_TRUE(tree().ContentOf("share/f") == content);
  }
}

// A time that differs from the last listing's makes the drive drop the file's cached content.
TEST_F(AzureFilesTest, ListingsCarryTheServicesTimesOnEveryPage) {
  constexpr time_t kLongAgo = 1'000'000'000;
  for (const char* name : {"a", "b", "c"}) {
    tree().Edit(tree().Put(std::string("share/") + name, "").id,
                [](fake::Item& file) { file.modified = kLongAgo; });
  }
  service().SetPageSize(1);
  service().Script({"GET", "/share", 1}, Fault::Status(429));
  EXPECT_THAT(drive().Names(share_), ElementsAre("a", "b", "c"));
  EXPECT_EQ(drive().Child(share_, "c").mtime, TimeToRFC3339(kLongAgo));
}

TEST_F(AzureFilesTest, AnotherSpellingOfTheSameNameIsRefused) {
  const std::pair<const char*, const char*> spellings[] = {
      {"Ärger.txt", "Ärger.TXT"}, {"Ärger.txt", "ärger.txt"}, {"λόγος", "λόγοσ"}};
  for (const auto& [name, other] : spellings) {
    Item file = drive().Put(share_, name, "data");
    // With the checksum that other tools leave on a file it is easily taken for a copy of itself.
    service().Script({.method = "HEAD", .times = 4}, Fault::Rewrite([](fake::Response& response) {
                       response.headers["Content-MD5"] = "checksum";
                     }));
    EXPECT_EQ(drive().Move(&file, share_, share_, other), AERROR::ACCESS_DENIED) << other;
    service().ClearScript();
    EXPECT_EQ(tree().ContentOf("share/" + std::string(name)), "data");
  }
}

TEST_F(AzureFilesTest, ANameMayEndInDots) {
  for (const std::string path : {"notes", "notes.", "Acme Inc/f", "Acme Inc./f", ".../f"}) {
    tree().Put("share/" + path, path);
  }
  Item file = drive().Child(share_, "notes."), folder = drive().Child(share_, "Acme Inc.");
  Item dots = drive().Child(share_, "...");
  EXPECT_EQ(drive().Content(file), "notes.");
  EXPECT_THAT(drive().Names(dots), ElementsAre("f"));
  ASSERT_EQ(drive().Move(&file, share_, dots, "moved.."), AERROR::SUCCESS);
  ASSERT_EQ(drive().Move(&folder, share_, dots, "Acme."), AERROR::SUCCESS);
  drive().Put(dots, "f.", "new");
  EXPECT_THAT(tree().Paths(),
              ElementsAre("/share/", "/share/.../", "/share/.../Acme./", "/share/.../Acme./f",
                          "/share/.../f", "/share/.../f.", "/share/.../moved..", "/share/Acme Inc/",
                          "/share/Acme Inc/f", "/share/notes"));
  EXPECT_EQ(tree().ContentOf("share/.../moved.."), "notes.");
  ASSERT_EQ(drive().Delete(dots, file), AERROR::SUCCESS);
  dots.attr |= kAttrWithContent;
  ASSERT_EQ(drive().Delete(share_, dots), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(),
              ElementsAre("/share/", "/share/Acme Inc/", "/share/Acme Inc/f", "/share/notes"));
}

TEST_F(AzureFilesTest, SharesAreMadeAndDeletedAtTheRootButNeverMoved) {
  Item docs = drive().MakeFolder(root_, "docs");
  tree().Put("docs/sub/f", "data");
  EXPECT_EQ(drive().Move(&docs, root_, share_, "docs"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Delete(root_, docs), AERROR::DIR_NOT_EMPTY);
  docs.attr |= kAttrWithContent;
  EXPECT_EQ(drive().Delete(root_, docs), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(), ElementsAre("/share/"));
}

TEST_F(AzureFilesTest, AListingThatFailsSaysHow) {
  const std::pair<Fault, AERROR> cases[] = {
      {Fault::Status(400), AERROR::SERVER_NOT_FOUND},
      {Fault::Answer({200, {{"x-ms-request-id", "1"}}, "no XML"}), AERROR::FAILED},
  };
  for (const auto& [fault, result] : cases) {
    std::vector<Item> items;
    service().Script({}, fault);
    EXPECT_EQ(drive().List(share_, &items), result);
  }
}

// As a proxy's, which may be trusted with the service's certificate.
TEST_F(AzureFilesTest, ALoginPageConfirmsNothing) {
  Item file = drive().Put(share_, "f", "old"), found = file;
  for (const int status : {200, 404}) {
    service().Script({.times = fake::kAlways},
                     Fault::Answer({status, {}, "<html>Sign in to this network</html>"}));
    EXPECT_EQ(drive().Info(&found), AERROR::TIMEDOUT);
    EXPECT_EQ(drive().Upload(share_, &file, "new"), AERROR::TIMEDOUT);
    EXPECT_EQ(drive().Delete(share_, file), AERROR::TIMEDOUT);
    service().ClearScript();
  }
  EXPECT_EQ(tree().ContentOf("share/f"), "old");
}

TEST_F(AzureFilesTest, AddingADriveTellsThatThereIsNoSuchServer) {
  service().Stop();
  EXPECT_EQ(drive().Connect(), AERROR::SERVER_NOT_FOUND);
}

TEST(MountedAzureFiles, ADeleteTakesTheItemWhoseNameEndsInDotsAndNoOther) {
  FilesStorage storage;
  fake::Tree& tree = storage.service().tree();
  for (const std::string path : {"notes", "notes.", "Acme Inc/f", "Acme Inc./f", ".../f", "f"}) {
    tree.Put("share/" + path, path);
  }
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  EXPECT_EQ(test::Shell("cd '" + drive.path() +
                        "/share' && cat notes. .../f && rm notes. && "
                        "rm -r 'Acme Inc.' ... && echo new > new.")
                .output,
            "notes..../f");
  service.Unmount(drive);
  EXPECT_THAT(tree.Paths(), ElementsAre("/share/", "/share/Acme Inc/", "/share/Acme Inc/f",
                                        "/share/f", "/share/new.", "/share/notes"));
}

// A proxy may let look-ups pass, and put its own page in the place of what it doesn't like.
TEST(MountedAzureFiles, APageInTheFilesPlaceIsNeverRead) {
  FilesStorage storage;
  storage.service().tree().Put("share/note", "short");
  storage.service().Script({.method = "GET", .path = "/share/note", .times = fake::kAlways},
                           Fault::Answer({200, {}, "<html>This file is blocked</html>"}));
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  const std::string read = "cat '" + drive.path() + "/share/note'";
  EXPECT_EQ(test::Shell(read + " 2> /dev/null").output, "");
  storage.service().ClearScript();
  EXPECT_EQ(test::Shell(read).output, "short");
}

TEST(MountedAzureFiles, FollowsWorkOnBothSides) {
  FilesStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "AzureFiles",
                       .start = test::Starts<FilesStorage>,
                       .uploads_in_place = true,
                       .forbidden_in_names = "\"\\:|<>*?"});
