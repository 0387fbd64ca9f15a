#include <chrono>
#include <thread>

#include "common/folder_content.h"
#include "common/text_result.h"
#include "connectors/gcs/tests/fake_storage.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct GcsStorage : fake::FakeStorage<fake::CloudStorage> {
  GcsStorage() : FakeStorage("gcs", "google_cloud_storage") {
    service().tree().PutFolder("bucket");
    fake::ActAsBroker(service());
  }

  test::DriveSpec Drive() override {
    test::DriveSpec drive = FakeStorage::Drive();
    drive.options = test::FormValues(R"({"projectid":"proj-1"})");
    drive.renew = [this](const std::string& sign_in) {
      return sign_in.find("refresh-") == sign_in.npos ? "" : service().SignInText();
    };
    return drive;
  }
  std::vector<std::string> WritableFolder() override { return {"bucket"}; }
};

class GcsTest : public fake::CloudTest<GcsStorage> {
 protected:
  void SetUp() override {
    CloudTest::SetUp();
    bucket_ = drive().Child(root_, "bucket");
  }

  // Each holds its name.
  void PutObjects(const std::vector<std::string>& names) {
    for (const std::string& name : names) service().PutObject("bucket", name, name);
  }
  std::vector<std::string> Objects() { return service().ObjectNames("bucket"); }

  Item bucket_;
};

TEST(FakeCloudStorage, ServesAnIndependentClient) {
  fake::Running<fake::CloudStorage> storage;
  fake::Rclone(storage, "type = google cloud storage\nproject_number = proj-1")
      .ExpectEverydayWork("bucket/");
}

TEST_F(GcsTest, SignsInWithARenewedTokenAndFindsItsProject) {
  test::DriveSpec spec = storage_.Drive();
  spec.options = "{}";
  service().ExpireToken();
  service().ForgetRequests();
  Connect(spec);
  EXPECT_EQ(service().Count(), 1u);
  std::string user;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(user, "Google Cloud Storage (tess@example.com)");

  drive()->SetOpt("connect_info", R"({"data":{"user":"proj-1@example.com"}})");
  EXPECT_THAT(drive().Names(root_), ElementsAre("bucket"));
}

TEST_F(GcsTest, ObjectsMarkersAndPrefixesListOnceEach) {
  PutObjects({"a/", "a//", "a//hidden", "a/file", "a/file/under", "a/marked/", "a/marked/x",
              "a/plain/x", "a/plain/y/z", "ab"});
  const Item folder = drive().Child(bucket_, "a");
  for (const size_t page_size : {1, 2, 1000}) {
    service().SetPageSize(page_size);
    EXPECT_THAT(drive().Names(folder), ElementsAre("file", "marked", "plain")) << page_size;
  }
  EXPECT_EQ(drive().Child(folder, "file").attr, kAttrFile);

  const Item plain = drive().Child(folder, "plain");
  EXPECT_EQ(plain.id, "bucket/a/plain/");
  const std::time_t listed = std::time(nullptr);
  ASSERT_TRUE(test::Eventually([&] { return std::time(nullptr) > listed; }));
  EXPECT_EQ(drive().Child(folder, "plain").mtime, plain.mtime);
  Item looked_up = plain;
  ASSERT_EQ(drive().Info(&looked_up), AERROR::SUCCESS);
  EXPECT_EQ(looked_up.mtime, plain.mtime);
}

TEST_F(GcsTest, AFolderWithoutAMarkerIsMissingOnlyWhenNothingLiesInIt) {
  PutObjects({"plain/x", "gone.txt"});
  const auto look_up = [&](const char* id) {
    Item folder;
    folder.id = id;
    folder.attr = kAttrFolder;
    return drive().Info(&folder);
  };
  EXPECT_EQ(look_up("/bucket/plain"), AERROR::SUCCESS);
  EXPECT_EQ(look_up("bucket/gone/"), AERROR::FILE_NOT_FOUND);
  EXPECT_EQ(look_up("other/plain/"), AERROR::FILE_NOT_FOUND);
  service().Script({.skip = 1}, Fault::Status(400));
  EXPECT_EQ(look_up("bucket/plain/"), AERROR::FAILED);
}

TEST_F(GcsTest, MovesThatLeadNowhereKeepEverything) {
  const std::vector<std::string> names = {"d/", "d/sub/x", "f"};
  PutObjects(names);
  Item file = drive().Child(bucket_, "f"), folder = drive().Child(bucket_, "d");
  const Item sub = drive().Child(folder, "sub");
  service().ForgetRequests();
  for (Item* item : {&file, &folder}) {
    EXPECT_EQ(drive().Move(item, bucket_, bucket_, item->name), AERROR::SUCCESS);
    EXPECT_EQ(drive().Move(item, bucket_, bucket_, ""), AERROR::INVALID_NAME);
  }
  EXPECT_EQ(drive().Move(&folder, bucket_, sub, "d"), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(drive().Move(&file, bucket_, root_, "f"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Upload(root_, &file, "x"), AERROR::ACCESS_DENIED);
  drive()->SetOpt("option_fields", test::FormValues(R"({"allow_move":false})").c_str());
  EXPECT_EQ(drive().Move(&folder, bucket_, bucket_, "e"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(service().Count(), 0u);

  service().Script({"POST", "/rewriteTo/"}, Fault::Status(400));
  EXPECT_EQ(drive().Move(&file, bucket_, bucket_, "g"), AERROR::FAILED);
  EXPECT_EQ(Objects(), names);
}

TEST_F(GcsTest, AMoveKnowsItsOwnCopyWhenTheAnswerWasLost) {
  PutObjects({"f"});
  Item file = drive().Child(bucket_, "f");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // The copy gets its own time.
  service().Script({.path = "/rewriteTo/"}, Fault::LostAnswer());
  EXPECT_NE(drive().Move(&file, bucket_, bucket_, "g"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Move(&file, bucket_, bucket_, "g"), AERROR::SUCCESS);
  EXPECT_EQ(file.mtime, drive().Child(bucket_, "g").mtime) << "or it would pass for another's";
  EXPECT_THAT(Objects(), ElementsAre("g"));
}

TEST_F(GcsTest, WhatSomebodySavesWhileAFileIsCopiedStays) {
  PutObjects({"f"});
  Item file = drive().Child(bucket_, "f");
  service().Script({"DELETE"},
                   Fault::Before([&] { service().PutObject("bucket", "f", "theirs"); }));
  EXPECT_EQ(drive().Move(&file, bucket_, bucket_, "g"), AERROR::TIMEDOUT);
  EXPECT_EQ(tree().ContentOf("bucket/f"), "theirs");
  EXPECT_EQ(tree().ContentOf("bucket/g"), "f");
}

TEST_F(GcsTest, AMoveWhoseCopyWentOutTwiceLeavesNoneBehind) {
  PutObjects({"d/x", "f"});
  Item file = drive().Child(bucket_, "f"), folder = drive().Child(bucket_, "d");
  service().Script({.path = "/rewriteTo/"}, Fault::SentTwice());
  EXPECT_EQ(drive().Move(&file, bucket_, bucket_, "g"), AERROR::SUCCESS);
  service().Script({.path = "/rewriteTo/"}, Fault::SentTwice());
  EXPECT_EQ(drive().Move(&folder, bucket_, bucket_, "e"), AERROR::SUCCESS);
  EXPECT_THAT(Objects(), ElementsAre("e/", "e/x", "g"));
}

TEST_F(GcsTest, AFolderMovesWholeOrSaysThatItDidNot) {
  const std::vector<std::string> names = {"d/",      "d//x", "d/empty/", "d/sub/",
                                          "d/sub/y", "d/x",  "dd"};
  PutObjects(names);
  Item folder = drive().Child(bucket_, "d");
  service().SetPageSize(2);
  service().Script({"GET", "/o", 1}, Fault::Status(400));
  EXPECT_EQ(drive().Move(&folder, bucket_, bucket_, "e"), AERROR::FAILED);
  EXPECT_EQ(Objects(), names);

  service().Script({"POST", "/rewriteTo/", 3, 2}, Fault::Status(400));
  EXPECT_EQ(drive().Move(&folder, bucket_, bucket_, "e"), AERROR::FAILED);
  service().Script({"DELETE"}, Fault::Before([&] { PutObjects({"d/late"}); }));
  ASSERT_EQ(drive().Move(&folder, bucket_, bucket_, "e"), AERROR::SUCCESS);
  EXPECT_EQ(folder.id, "bucket/e/");
  EXPECT_THAT(Objects(),
              ElementsAre("d/late", "dd", "e/", "e//x", "e/empty/", "e/sub/", "e/sub/y", "e/x"));
  EXPECT_EQ(drive().Content(drive().Child(folder, "x")), "d/x");
}

TEST_F(GcsTest, DeletingAFolderDeletesWhatIsInItButAFullBucketStays) {
  PutObjects({"d", "d/", "d//x", "d/sub/y", "dd"});
  Item folder;
  folder.id = "bucket/d/";
  folder.attr = kAttrFolder | kAttrWithContent;
  service().Script({"GET"}, Fault::Status(400));
  EXPECT_EQ(drive().Delete(bucket_, folder), AERROR::FAILED);
  EXPECT_EQ(drive()->Delete(&folder, nullptr), AERROR::SUCCESS);
  EXPECT_THAT(Objects(), ElementsAre("d", "d//x", "d/sub/y", "dd"));
  // No listing shows the one in the folder without a name.
  EXPECT_EQ(drive().Delete(bucket_, folder), AERROR::DIR_NOT_EMPTY);
  EXPECT_THAT(Objects(), testing::Contains("d//x"));
  Item hidden;
  hidden.id = "bucket/d//x";
  EXPECT_EQ(drive().Delete(folder, hidden), AERROR::SUCCESS);
  EXPECT_EQ(drive().Delete(bucket_, folder), AERROR::SUCCESS);
  EXPECT_EQ(drive().Delete(root_, bucket_), AERROR::FAILED);
  EXPECT_THAT(Objects(), ElementsAre("d", "dd"));
}

TEST_F(GcsTest, AnUploadSparesWhatSomebodySavesMeanwhile) {
  Item file = fake::Named("f");
  ASSERT_EQ(drive().Upload(bucket_, &file, "ours", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  PutObjects({"f"});
  EXPECT_EQ(drive().Upload(bucket_, &file, "ours", {}, UPLOAD_FLAG::kNewName),
            AERROR::ALREADY_EXISTS);
  EXPECT_EQ(drive().Content(drive().Child(bucket_, "f")), "f");
  EXPECT_EQ(drive().Upload(bucket_, &file, "ours"), AERROR::SUCCESS);

  service().Script({"POST", "/upload/"}, Fault::Before([&] { PutObjects({"f"}); }));
  EXPECT_EQ(drive().Upload(bucket_, &file, "ours"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(drive().Content(drive().Child(bucket_, "f")), "f");
}

TEST_F(GcsTest, FoldersInTheRootAreBuckets) {
  Item made = drive().MakeFolder(root_, "made");
  EXPECT_EQ(made.id, "made");
  // A second change within a second is refused.
  service().Script({"POST", "/upload/"}, Fault::Status(429));
  Item file = fake::Named("f");
  ASSERT_EQ(drive().Upload(made, &file, "data", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  ASSERT_EQ(drive().Move(&made, root_, bucket_, "inner"), AERROR::SUCCESS);
  EXPECT_THAT(Objects(), ElementsAre("inner/", "inner/f"));
  ASSERT_EQ(drive().Move(&made, bucket_, root_, "again"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Content(drive().Child(made, "f")), "data");
  service().SetPageSize(1);
  EXPECT_THAT(drive().Names(root_), ElementsAre("again", "bucket"));
  EXPECT_EQ(drive().Delete(root_, bucket_), AERROR::SUCCESS);
}

TEST_F(GcsTest, ACompressedObjectReadsAsItIsStored) {
  const std::string packed = test::Shell("seq 1000 | gzip").output;
  tree().Edit(tree().Put("bucket/log", packed).id,
              [](fake::Item& item) { item.extra["unpacked"] = test::Shell("seq 1000").output; });
  const Item file = drive().Child(bucket_, "log");
  EXPECT_TRUE(drive().Content(file) == packed);
  std::string piece;
  EXPECT_EQ(drive().Read(file, 100, 50, &piece), AERROR::SUCCESS);
  EXPECT_EQ(piece, packed.substr(100, 50));
}

// Unpacked, it has a length that nobody tells.
void PutUnpackedOnTheWay(fake::Tree& tree, const std::string& path, const std::string& content) {
  tree.Edit(tree.Put(path, "packed").id, [&](fake::Item& item) {
    item.extra = {{"unpacked", content}, {"packed type", "true"}};
  });
}

TEST_F(GcsTest, WhatTheServiceUnpacksIsAsLongAsItReads) {
  const std::string content = test::RandomBytes(2 << 20);
  PutUnpackedOnTheWay(tree(), "bucket/log.gz", content);
  Item file = drive().Child(bucket_, "log.gz");
  file.size = 0;
  std::string data;
  EXPECT_EQ(drive().Read(file, 0, 6, &data), AERROR::SUCCESS);
  ASSERT_EQ(drive().Info(&file), AERROR::SUCCESS)
      << "as a drive asks when a read tells another size";
  EXPECT_EQ(file.size, std::ssize(content));
  EXPECT_EQ(drive().Read(file, 1 << 20, 1000, &data), AERROR::SUCCESS);
  EXPECT_EQ(data, content.substr(1 << 20, 1000));
  EXPECT_EQ(drive().Child(bucket_, "log.gz").size, file.size) << "a listing doesn't set it back";
}

TEST(MountedGcs, AFileThatIsLongerThanToldIsNeitherCutNorOverwritten) {
  GcsStorage storage;
  const std::string content = test::RandomBytes(100'000);
  for (const char* name : {"moved", "grown"}) {
    PutUnpackedOnTheWay(storage.service().tree(), std::string("bucket/") + name, content);
  }
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  const test::TempDir local;
  // At first the reader may learn that it has opened another version.
  const auto succeeds = [](const std::string& command) {
    return test::Eventually([&] { return test::Shell(command).status == 0; });
  };
  EXPECT_TRUE(succeeds("mv '" + drive / "bucket/moved" + "' " + local.path()));
  EXPECT_TRUE(test::ReadFile(local / "moved") == content);
  EXPECT_TRUE(succeeds("printf more >> '" + drive / "bucket/grown" + "'"));
  service.Unmount(drive);
  EXPECT_TRUE(storage.service().tree().ContentOf("bucket/grown") == content + "more");
}

TEST_F(GcsTest, NewLabelsMakeNoNewVersion) {
  PutObjects({"f"});
  const Item file = drive().Child(bucket_, "f");
  tree().Edit(tree().IdOf("bucket/f"),
              [](fake::Item& object) { object.extra["relabelled"] = "2030-01-01T00:00:00.000Z"; });
  EXPECT_EQ(drive().Child(bucket_, "f").mtime, file.mtime);
}

TEST_F(GcsTest, ARefusedListingGivesTheServicesOwnWordsWithoutSecrets) {
  const std::string body = R"({"error":{"message":"No bucket at /b?access_token=s3cr3tvalue"}})";
  service().Script({}, Fault::Status(503));
  service().Script({}, Fault::Answer({404, {}, body}));
  std::vector<Item> items;
  EXPECT_EQ(drive().List(bucket_, &items), AERROR::FAILED);
  EXPECT_THAT(drive().message(), HasSubstr("No bucket at"));
  EXPECT_THAT(drive().message(), Not(HasSubstr("s3cr3tvalue")));
}

TEST_F(GcsTest, ARefusalCountsByItsReason) {
  PutObjects({"f"});
  Item file = drive().Child(bucket_, "f");
  const auto refuse = [&](int status, const char* reason) {
    service().ForgetRequests();
    service().Script({"DELETE"}, Fault::Answer(fake::CloudStorage::Refusal(status, reason, "why")));
    return drive().Delete(bucket_, file);
  };
  for (const auto& [reason, result] : {std::pair("forbidden", AERROR::ACCESS_DENIED),
                                       {"retentionPolicyNotMet", AERROR::SHARING_VIOLATION},
                                       {"quotaExceeded", AERROR::FAILED}}) {
    EXPECT_EQ(refuse(403, reason), result) << reason;
    EXPECT_EQ(drive().message(), "why");
    EXPECT_EQ(service().Count(), 1u) << reason;
  }
  EXPECT_EQ(refuse(403, "rateLimitExceeded"), AERROR::RETRY);

  for (const int status : {408, 500, 502, 503, 504}) {
    service().Script({"GET"}, Fault::Status(status));
    EXPECT_EQ(drive().Content(file), "f") << status;
  }
  service().Script({"GET", "", 0, fake::kAlways}, Fault::Status(502));
  EXPECT_EQ(drive().Info(&file), AERROR::TIMEDOUT);
}

TEST(MountedGcs, FollowsWorkOnBothSides) {
  GcsStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "CloudStorage", .start = test::Starts<GcsStorage>});
