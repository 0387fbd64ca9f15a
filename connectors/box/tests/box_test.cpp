#include "common/folder_content.h"
#include "common/learned_features.h"
#include "connectors/box/records.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using namespace std::chrono_literals;
using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::IsEmpty;

struct BoxStorage : fake::FakeStorage<fake::Box> {
  BoxStorage() : FakeStorage("box", "box") {}
};

class BoxTest : public fake::CloudTest<BoxStorage> {
 protected:
  // One pass, on this thread.
  std::vector<std::string> Changes() {
    EXPECT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
    return changes_.Take();
  }

  void AwaitLongPoll() {
    ASSERT_TRUE(test::Eventually([&] { return service().PendingLongPolls() == 1; }));
  }
};

TEST(FakeBox, ServesAnIndependentClient) {
  fake::Running<fake::Box> box;
  fake::Rclone(box, "type = box").ExpectEverydayWork();
}

TEST(BoxTimestamp, GivesUtcOrLeavesTheTextAlone) {
  const std::pair<std::string, const char*> cases[] = {
      {"2024-03-10T01:30:00-08:00", "2024-03-10T09:30:00+00:00"},
      {"2024-03-10T01:30:00+09:00", "2024-03-09T16:30:00+00:00"},
      {"2024-03-10T01:30:00+0530", "2024-03-09T20:00:00+00:00"},
      {"2024-03-10T01:30:00.999999Z", "2024-03-10T01:30:00+00:00"},
      {"2024-03-10T01:30:00", "2024-03-10T01:30:00+00:00"},
      {"1969-12-31T23:59:59Z", "1969-12-31T23:59:59+00:00"},
      {"2024-02-31T00:00:00Z", "2024-03-02T00:00:00+00:00"},
      {"2024-13-01T00:00:00Z", nullptr},
      {"2024-03-10T01:30:00Zx", nullptr},
      {"9999-12-31T23:30:00-01:00", nullptr},
      {"2024-03-10", nullptr},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(BOX::BoxTimestamp(text), expected ? expected : text);
  }
}

TEST_F(BoxTest, TheAccountIsAskedForOnceAMinute) {
  char user[64] = {};
  int length = sizeof user;
  unsigned long long total = 0, used = 0;
  EXPECT_EQ(drive()->GetUserInfo(user, &length), AERROR::SUCCESS);
  EXPECT_EQ(drive()->GetQuota(&total, &used), AERROR::SUCCESS);
  EXPECT_STREQ(user, "Tess (tess@example.com)");
  EXPECT_EQ(total, 1'000'000'000'000'000u);
  EXPECT_EQ(used, 1234u);
  ASSERT_EQ(service().Count("GET", "/users/me"), 1u);
  EXPECT_EQ(service().Requests()[0].Query("cid"), "client-1");
}

TEST_F(BoxTest, TellsWhoWaitsThatItIsBusy) {
  Item file = drive().Put(root_, "f", "data");
  file.attr |= kAttrNoLongPause;
  service().Script({.times = fake::kAlways}, Fault::Status(429));
  EXPECT_EQ(drive().Move(&file, root_, root_, "g"), AERROR::RETRY);
}

TEST_F(BoxTest, ListsInPagesWithoutWebLinks) {
  for (int n = 0; n < 2500; ++n) tree().Put(std::to_string(n), "");
  tree().Edit(tree().IdOf("7"), [](fake::Item& item) { item.extra["type"] = "web_link"; });
  service().Script({.path = "/items", .skip = 1}, Fault::Status(429));
  EXPECT_EQ(drive().Names(root_).size(), 2499u);
  EXPECT_EQ(service().Count("GET", "/items"), 3u + 1);

  // A listing that is cut short must not pass for a complete one.
  std::vector<Item> items;
  service().Script({.path = "/items", .skip = 1}, Fault::Answer({200, {}, "{}"}));
  EXPECT_EQ(drive().List(root_, &items), AERROR::FAILED);
}

TEST_F(BoxTest, AFolderOfWebLinksGoesOnlyWithItsContent) {
  tree().Put("folder/link", "");
  tree().Edit(tree().IdOf("folder/link"),
              [](fake::Item& item) { item.extra["type"] = "web_link"; });
  Item folder = drive().Child(root_, "folder");
  EXPECT_THAT(drive().Names(folder), IsEmpty());
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::DIR_NOT_EMPTY);
  EXPECT_TRUE(tree().Find("folder/link"));
  folder.attr |= kAttrWithContent;
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::SUCCESS);
  EXPECT_FALSE(tree().Find("folder"));
  std::vector<Item> items;
  EXPECT_EQ(drive().List(folder, &items), AERROR::FILE_NOT_FOUND);
}

TEST_F(BoxTest, WhatMayOnlyBeReadTakesNeitherFilesNorChanges) {
  ExpectRecordsTellWhatMayOnlyBeRead();
}

// Two people may have the same name, and the browser may have been signed in as the other one.
TEST_F(BoxTest, ARunningDriveTakesNoOtherAccount) {
  Item file = drive().Put(root_, "f", "first");
  const std::string old_token = service().access_token();
  const auto sign_in = [&](const char* user) {
    service().SetUser(user);
    drive()->SetOpt("access_token", old_token.c_str());
    drive()->SetOpt("refresh_token", service().refresh_token().c_str());
  };
  const auto expect_refusal = [&] {
    for (int tries = 0; tries < 2; ++tries) {
      EXPECT_EQ(drive().Upload(root_, &file, "second"), AERROR::AUTH_FAILED);
    }
    EXPECT_EQ(tree().ContentOf("f"), "first");
    EXPECT_TRUE(drive()->GetFeature() & kFeatureSignInRefused);
  };
  sign_in("8");
  expect_refusal();
  sign_in("7");
  Fault busy = Fault::Status(429);
  busy.before = [&](fake::Request&) { sign_in("8"); };  // while the upload waits
  service().Script({"POST", "/content"}, busy);
  EXPECT_EQ(drive().Upload(root_, &file, "second"), AERROR::RETRY);
  expect_refusal();

  service().ExpireToken();  // The host's word may be hours old.
  sign_in("7");
  EXPECT_EQ(drive().Upload(root_, &file, "second"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("f"), "second");
}

TEST_F(BoxTest, AnExpiredTokenIsRenewedAndTheWholeFileSentAgain) {
  const test::DriveSpec first_sign_in = storage_.Drive();
  Item file = drive().Put(root_, "f", "first");
  const std::string id = file.id, content = test::RandomBytes(3 << 20);
  service().ExpireToken();
  ASSERT_EQ(drive().Upload(root_, &file, content), AERROR::SUCCESS);
  EXPECT_EQ(file.id, id);
  EXPECT_TRUE(tree().ContentOf("f") == content);

  // The next mount has only the old sign-in, and what was stored.
  test::DriveSpec next = first_sign_in;
  for (const char* key : {"access_token", "refresh_token"}) {
    next.stored[key] = drive().host().Stored(key);
  }
  EXPECT_EQ(next.stored["refresh_token"], "refresh-2");
  EXPECT_EQ(test::Connection(next).Connect(), AERROR::SUCCESS);
}

// A drive that doesn't know it there could not delete it.
TEST_F(BoxTest, ANewFileWhoseAnswerIsLostIsFoundAtOnce) {
  const Fault losses[] = {Fault::LostAnswer(),
                          Fault::Rewrite([](fake::Response& answer) { answer = {504}; })};
  for (const Fault& loss : losses) {
    service().Script({"POST", "/content"}, loss);
    Item file = Named(std::to_string(&loss - losses));
    EXPECT_EQ(drive().Upload(root_, &file, "data"), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(file.id, tree().IdOf(file.name));
  }
}

TEST_F(BoxTest, UploadsKeepToTheSpeedLimit) {
  drive()->SetOpt("speedlimit", "100000");
  const auto begun = std::chrono::steady_clock::now();
  drive().Put(root_, "f", test::RandomBytes(200'000));
  EXPECT_GT(std::chrono::steady_clock::now() - begun, 1500ms);
}

// And over a line that keeps breaking.
TEST_F(BoxTest, ALargeFileGoesUpInParts) {
  Item file = Named("f");
  for (const size_t size : {8 * fake::Box::kPartSize, 8 * fake::Box::kPartSize + 1}) {
    for (int part = 1; part < 7; ++part) {
      service().Script({"PUT", "upload_sessions", part},
                       part % 2 ? Fault::LostAnswer() : Fault::Drop());
    }
    const std::string data = test::RandomBytes(size, size);
    ASSERT_EQ(drive().Upload(root_, &file, data), AERROR::SUCCESS);
    EXPECT_TRUE(tree().ContentOf("f") == data);
    EXPECT_EQ(file.size, std::ssize(data));
  }
  Item taken = Named("f");
  EXPECT_EQ(drive().Upload(root_, &taken, std::string(fake::Box::kLargestRequest + 1, 'x')),
            AERROR::ALREADY_EXISTS);
  EXPECT_EQ(taken.id, file.id);
}

// The second request finds no upload any more.
TEST_F(BoxTest, AnUploadWhoseEndIsAskedForTwiceIsNotSentTwice) {
  Item file = drive().Put(root_, "f", "first");
  const std::string data = test::RandomBytes(fake::Box::kLargestRequest + 1);
  service().Script({.path = "/commit", .skip = 1}, Fault::SentTwice());
  EXPECT_EQ(drive().Upload(root_, &file, data), AERROR::TIMEDOUT);
  EXPECT_EQ(service().Count("POST", "/commit"), 3u);
  EXPECT_EQ(service().Count("POST", "/upload_sessions"), 1u + 3);
  EXPECT_TRUE(tree().ContentOf("f") == data);
}

TEST_F(BoxTest, AnUploadThatBoxIsPuttingTogetherCanBeCancelled) {
  Item file = Named("f");
  const test::Transfer cancelled;
  Fault busy = Fault::Status(202, {{"Retry-After", "1"}});
  busy.before = [&](fake::Request&) { cancelled.handle->SetClose(); };
  service().Script({.path = "/commit", .times = fake::kAlways}, busy);
  EXPECT_NE(
      drive().Upload(root_, &file, std::string(fake::Box::kLargestRequest + 1, 'x'), cancelled),
      AERROR::SUCCESS);
  EXPECT_EQ(service().Count("POST", "/commit"), 1u);
}

TEST_F(BoxTest, AnUploadSparesWhatSomebodySavesMeanwhile) {
  Item file = drive().Put(root_, "f", "old");
  for (const auto& [size, end] :
       {std::pair{size_t{4}, "/content"}, {fake::Box::kLargestRequest + 1, "/commit"}}) {
    const std::string data = test::RandomBytes(size);
    service().Script({"POST", end}, Fault::Before([&] { tree().Put("f", "theirs"); }));
    EXPECT_EQ(drive().Upload(root_, &file, data), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(tree().ContentOf("f"), "theirs");
    EXPECT_EQ(drive().Upload(root_, &file, data), AERROR::SUCCESS);
    EXPECT_TRUE(tree().ContentOf("f") == data);
  }
}

TEST_F(BoxTest, AFileDeletedElsewhereIsUploadedAnew) {
  Item file = drive().Put(root_, "f", "first");
  tree().RemovePath("f");
  ASSERT_EQ(drive().Upload(root_, &file, "edited"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("f"), "edited");
  EXPECT_EQ(file.id, tree().IdOf("f"));
}

// Box names what has the name by itself, or in a list.
TEST_F(BoxTest, ATakenNameLeadsToTheFileThatHasIt) {
  tree().PutFolder("folder");
  const std::string theirs = tree().Put("file", "theirs").id;
  for (const bool in_list : {false, true}) {
    for (const auto& [name, id] : {std::pair{"file", theirs}, {"folder", std::string()}}) {
      service().Script({"POST", "/content"}, Fault::Rewrite([=](fake::Response& response) {
                         fake::Value error = fake::Parse(response.body);
                         fake::Value& conflicts = error["context_info"]["conflicts"];
                         if (in_list) conflicts = fake::Array({conflicts});
                         response.body = fake::ToText(error);
                       }));
      Item mine = Named(name);
      EXPECT_EQ(drive().Upload(root_, &mine, "mine"), AERROR::ALREADY_EXISTS);
      EXPECT_EQ(mine.id, id) << name;
    }
  }
}

TEST_F(BoxTest, AFolderThatBoxWontMoveAndRenameAtOnceIsMovedFirst) {
  tree().Put("folder/f", "data");
  const Item target = drive().MakeFolder(root_, "target");
  Item folder = drive().Child(root_, "folder");
  service().Script(
      {"PUT", "/folders/"},
      Fault::Answer(fake::Response::Json(
          fake::Object({{"type", "error"}, {"code", "operation_limit_exceeded"}}), 403)));
  ASSERT_EQ(drive().Move(&folder, root_, target, "renamed"), AERROR::SUCCESS);
  EXPECT_EQ(folder.name, "renamed");
  EXPECT_EQ(tree().ContentOf("target/renamed/f"), "data");
}

TEST_F(BoxTest, ARefusalsReasonDecides) {
  const auto refuse = [&](int status, const char* code, int times = 1) {
    const fake::Value error =
        fake::Object({{"type", "error"}, {"code", code}, {"message", "Box says no."}});
    service().Script({.method = "PUT", .times = times},
                     Fault::Answer(fake::Response::Json(error, status)));
  };
  const std::tuple<int, const char*, AERROR> cases[] = {
      {403, "access_denied_insufficient_permissions", AERROR::ACCESS_DENIED},
      {403, "access_denied_item_locked", AERROR::SHARING_VIOLATION},
      {403, "storage_limit_exceeded", AERROR::FAILED},
      {409, "item_name_in_use", AERROR::ALREADY_EXISTS},
      {503, "unavailable", AERROR::SUCCESS},
      {409, "operation_blocked_temporary", AERROR::SUCCESS},
  };
  Item file = drive().Put(root_, "f", "data");
  for (const auto& [status, code, result] : cases) {
    refuse(status, code);
    EXPECT_EQ(drive().Move(&file, root_, root_, code), result) << code;
    if (result != AERROR::SUCCESS) {
      EXPECT_EQ(drive().message(), "Box says no.");
    }
  }
  refuse(409, "operation_blocked_temporary", fake::kAlways);
  EXPECT_EQ(drive().Move(&file, root_, root_, "f"), AERROR::TIMEDOUT);
}

TEST_F(BoxTest, TimesAreSetInBoxsForm) {
  Item file = drive().Put(root_, "f", "data");
  ASSERT_EQ(
      drive()->SetFileTime(file.id.c_str(), "", "", "2024-03-10T09:30:00.000Z", &file, nullptr),
      AERROR::SUCCESS);
  EXPECT_EQ(file.mtime, "2024-03-10T01:30:00-08:00");
  EXPECT_EQ(file.ctime, file.mtime);
}

TEST_F(BoxTest, DownloadLinksStayOutOfTheLog) {
  drive()->SetOpt("verbose", "on");
  EXPECT_EQ(drive().Content(drive().Put(root_, "f", "data")), "data");
  EXPECT_THAT(drive().log(), testing::Not(testing::HasSubstr("/d/")));
}

TEST_F(BoxTest, AFileThatIsNotReadyIsWaitedFor) {
  const Item file = drive().Put(root_, "f", "data");
  service().Script({"GET", "/content", 0, 2}, Fault::Status(202, {{"Retry-After", "1"}}));
  EXPECT_EQ(drive().Content(file), "data");

  std::string data;
  service().Script({"GET", "/content", 0, 5}, Fault::Answer({202, {}, "soon"}));
  EXPECT_NE(drive().Read(file, 0, 4, &data), AERROR::SUCCESS);
  EXPECT_EQ(data, "");
}

TEST_F(BoxTest, WhatAProxyHasPackedIsNotTakenForTheFile) {
  const Item file = drive().Put(root_, "f", "data");
  bool tells_length = true;
  service().Script({"GET", "/d/", 0, fake::kAlways}, Fault::Rewrite([&](fake::Response& response) {
                     response.headers["Content-Encoding"] = "gzip";
                     response.body = "packed data";
                     if (tells_length) return;
                     response.headers["Transfer-Encoding"] = "chunked";
                     response.body = "b\r\npacked data\r\n0\r\n\r\n";
                   }));
  for (const bool tells : {true, false}) {
    tells_length = tells;
    std::string data;
    EXPECT_NE(drive().Read(file, 0, 4, &data), AERROR::SUCCESS);
    EXPECT_EQ(data, "");
  }
}

TEST_F(BoxTest, WhatIsRestoredOrSharedWithTheUserAppears) {
  for (const char* type : {"ITEM_UNDELETE_VIA_TRASH", "COLLAB_ADD_COLLABORATOR"}) {
    Changes();
    tree().Put(type, "data");
    service().Script({"GET", "/events"}, Fault::Rewrite([type](fake::Response& response) {
                       fake::Value page = fake::Parse(response.body);
                       page["entries"][0]["event_type"] = type;
                       response.body = fake::ToText(page);
                     }));
    EXPECT_THAT(Changes(), ElementsAre(std::string("Added 0 ") + type));
  }
}

TEST_F(BoxTest, ChangesArriveAlsoWhenTheLongPollFindsThePositionTooOld) {
  service().Script({"GET", "/subscribe", 0, fake::kAlways},
                   Fault::Answer(fake::Response::Json(fake::Object({{"message", "out_of_date"}}))));
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  tree().Put("new", "");
  EXPECT_TRUE(changes_.Await("Added 0 new"));
}

TEST_F(BoxTest, ManyEventsOfOneItemGiveOneReport) {
  const std::string folder = tree().PutFolder("folder").id;
  Changes();
  tree().Put("new", "data");
  for (int n = 0; n < 150; ++n) tree().Put("new", std::to_string(n));
  tree().MovePath("new", "renamed");
  tree().MovePath("renamed", "folder/renamed");
  EXPECT_THAT(Changes(), ElementsAre("Added " + folder + " renamed"));
  EXPECT_EQ(changes_.last_added().size, 3);
  EXPECT_THAT(Changes(), IsEmpty());
}

TEST_F(BoxTest, FoldersThatLostAnItemAreListedAnew) {
  const std::string old = tree().Put("doc", "old").id;
  const std::string sub = tree().PutFolder("sub").id;
  tree().Put("moved", "data");
  drive().Names(root_);
  Changes();

  // A colleague's safe save.
  tree().Put("doc.tmp", "new");
  tree().MovePath("doc", "doc.bak");
  tree().MovePath("doc.tmp", "doc");
  tree().RemovePath("doc.bak");
  EXPECT_THAT(Changes(), ElementsAre("Added 0 doc", "Removed 0 " + old, "Refresh 0"));

  tree().MovePath("moved", "sub/moved");
  EXPECT_THAT(Changes(), ElementsAre("Added " + sub + " moved", "Refresh 0"));

  // The echo of the drive's own work costs no listing.
  Item own = drive().Child(root_, "doc");
  ASSERT_EQ(drive().Move(&own, root_, root_, "mine"), AERROR::SUCCESS);
  EXPECT_THAT(Changes(), ElementsAre("Added 0 mine"));
}

TEST_F(BoxTest, ChangesArriveAfterEveryKindOfFailure) {
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  const std::function<void()> mishaps[] = {
      [] {},
      [&] { service().EndLongPolls(); },
      [&] { service().DropLongPolls(); },
      [&] {
        service().Script({"GET", "/events", 0, 3}, Fault::Status(500));
      },
      [&] { service().Stop(), service().Start(); },
      [&] { service().ExpireToken(); },
  };
  int count = 0;
  for (const auto& mishap : mishaps) {
    AwaitLongPoll();
    mishap();
    const std::string name = std::to_string(++count);
    tree().Put(name, "");
    ASSERT_TRUE(changes_.Await("Added 0 " + name));
  }

  AwaitLongPoll();
  const auto start = std::chrono::steady_clock::now();
  connection_.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST(MountedBox, FollowsWorkOnBothSides) {
  BoxStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

TEST(MountedBox, SavesKeepTheItem) {
  BoxStorage storage;
  fake::ExpectSavesKeepTheItem(storage, storage.service());
}

TEST(MountedBox, AFolderOfWebLinksIsNotEmpty) {
  BoxStorage storage;
  fake::Tree& tree = storage.service().tree();
  const auto make_link = [](fake::Item& item) { item.extra["type"] = "web_link"; };
  tree.Edit(tree.Put("folder/link", "").id, make_link);
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  const platform::ToolResult result = test::Shell("LC_ALL=C rm -r '" + drive / "folder" + "'");
  EXPECT_THAT(result.output, testing::HasSubstr("Directory not empty"));
  EXPECT_EQ(test::Shell("ls '" + drive / "" + "'").output, "folder\n");
  service.Unmount(drive);
  EXPECT_TRUE(tree.Find("folder/link"));
}

TEST(MountedBox, AMoveIsJudgedByItsEffect) {
  BoxStorage storage;
  fake::ExpectMovesAreJudgedByTheirEffect(storage, storage.service(), "PUT");
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "Box",
                       .start = test::Starts<BoxStorage>,
                       .lose_answer = fake::LosesAnswerTo<BoxStorage>(
                           {"POST", "/content"}, fake::Match{"OPTIONS", "/files"}),
                       .forbidden_in_names = "\\"});
