#include <future>

#include "common/folder_content.h"
#include "connectors/dropbox/tests/fake_dropbox.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using namespace std::chrono_literals;
using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Clock = std::chrono::steady_clock;

constexpr size_t kMiB = 1 << 20;
constexpr char kTeamId[] = R"({"path_display":"/Team","shared_folder_id":"84528"})";

struct PersonalStorage : fake::FakeStorage<fake::Dropbox> {
  PersonalStorage() : FakeStorage("dropbox", "dropbox") {}
};

struct BusinessStorage : fake::FakeStorage<fake::Dropbox> {
  BusinessStorage() : FakeStorage("dropboxbiz", "dropboxbiz", fake::Dropbox::Space::kTeam) {}
  std::vector<std::string> WritableFolder() override { return {"Team"}; }
};

using DropboxTest = fake::CloudTest<PersonalStorage>;
using DropboxBizTest = fake::CloudTest<BusinessStorage>;

TEST(FakeDropbox, ServesAnIndependentClient) {
  fake::Running<fake::Dropbox> dropbox;
  fake::Rclone(dropbox, "type = dropbox\nbatch_mode = off\nchunk_size = 128Ki")
      .ExpectEverydayWork();
  EXPECT_GT(dropbox.Count("POST", "append_v2"), 0u);
}

TEST_F(DropboxTest, EachPieceHasItsExactLengthAndIsRepeatedFromItsOffset) {
  const std::pair<size_t, std::vector<size_t>> cases[] = {
      {0, {0, 0}},
      {10 * kMiB, {10 * kMiB, 0}},
      {24 * kMiB, {10 * kMiB, 10 * kMiB, 10 * kMiB, 4 * kMiB, 0}},
  };
  service().Script({.path = "append_v2"}, Fault::Status(503));
  for (const auto& [size, bodies] : cases) {
    const std::string content = test::RandomBytes(size), name = std::to_string(size);
    service().ForgetRequests();
    drive().Put(root_, name, content);
    EXPECT_TRUE(tree().ContentOf(name) == content);
    std::vector<size_t> sent;
    for (const auto& request : service().Requests()) sent.push_back(request.body_size);
    EXPECT_THAT(sent, ElementsAreArray(bodies));
  }
}

TEST_F(DropboxTest, ProgressCountsOnOverAllPieces) {
  std::vector<std::pair<long long, long long>> reports;
  test::Transfer transfer;
  transfer.handle->progress_context = &reports;
  transfer.handle->progress = [](long long total, long long done, double, void* context) {
    static_cast<decltype(reports)*>(context)->emplace_back(total, done);
  };
  Item file = Named("f");
  ASSERT_EQ(drive().Upload(root_, &file, std::string(24 * kMiB, 'x'), transfer), AERROR::SUCCESS);
  ASSERT_FALSE(reports.empty());
  EXPECT_TRUE(std::ranges::is_sorted(reports));
  EXPECT_EQ(reports.front().first, 24 << 20);
  EXPECT_EQ(reports.back().second, 24 << 20);
}

TEST_F(DropboxTest, ALargeFileGoesUpOverALineThatKeepsBreaking) {
  const std::string data = test::RandomBytes(75 * kMiB);
  for (int piece = 0; piece < 6; ++piece) {
    service().Script({.path = "append", .skip = piece, .times = 1},
                     piece % 2 ? Fault::LostAnswer() : Fault::Drop());
  }
  drive().Put(root_, "f", data);
  EXPECT_TRUE(tree().ContentOf("f") == data);
  EXPECT_EQ(service().Count("POST", "/start"), 1u);
}

TEST_F(DropboxTest, AnUploadReplacesOnlyWhatIsOurs) {
  Item edited = drive().Put(root_, "edited", "first");
  tree().Put("edited", "a newer revision");
  edited.mtime = "2021-05-06T07:08:09.123Z";
  ASSERT_EQ(drive().Upload(root_, &edited, "second"), AERROR::SUCCESS);
  EXPECT_EQ(edited.mtime, "2021-05-06T07:08:09Z");
  tree().RemovePath("edited");
  ASSERT_EQ(drive().Upload(root_, &edited, "third"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("edited"), "third");

  // Also a name that is stored under another.
  for (const char* stored : {"theirs", "~!$doc"}) {
    tree().Put(stored, "a colleague's work");
    Item mine = Named(stored == std::string("theirs") ? stored : "~$doc");
    EXPECT_EQ(drive().Upload(root_, &mine, "mine"), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(mine.id, std::string("/") + stored);
    EXPECT_EQ(tree().ContentOf(stored), "a colleague's work");
  }
}

TEST_F(DropboxTest, TooManyRequestsWaitAsToldButNotForEver) {
  Item file = drive().Put(root_, "f", "data");
  service().Script({}, Fault::Status(429, {{"retry-after", "30"}}));
  service().Script({}, Fault::Status(429));
  const Clock::time_point start = Clock::now();
  EXPECT_EQ(drive().Content(file), "data");
  EXPECT_GE(Clock::now() - start, (30 + 5) * 10ms);

  service().Script({.times = fake::kAlways}, Fault::Status(429, {{"Retry-After", "1"}}));
  EXPECT_EQ(drive().Info(&file), AERROR::FAILED);
}

TEST_F(DropboxTest, WhatAProgramWaitsForIsNotHeldUpAsToldUnlessItIsHalfDone) {
  Item file = drive().Put(root_, "f", "data");
  file.attr |= kAttrNoLongPause;
  const fake::Match second_step = {.path = "move_v2", .skip = 1};
  service().Script(second_step, Fault::Status(429, {{"Retry-After", "30"}}));
  EXPECT_EQ(drive().Move(&file, root_, root_, "F"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Names(root_), std::vector<std::string>{"F"});

  file.attr |= kAttrNoLongPause;
  service().ForgetRequests();
  service().Script({}, Fault::Status(429, {{"Retry-After", "3600"}}));
  EXPECT_EQ(drive().Move(&file, root_, root_, "g"), AERROR::RETRY);
  EXPECT_EQ(drive().Info(&file), AERROR::RETRY);
  EXPECT_EQ(service().Requests().size(), 1u);
}

TEST_F(DropboxTest, OnlyNotFoundMeansMissing) {
  Item file = drive().Put(root_, "f", "data");
  const std::pair<const char*, AERROR> answers[] = {{"restricted_content", AERROR::ACCESS_DENIED},
                                                    {"other", AERROR::FAILED},
                                                    {"malformed_path", AERROR::FILE_NOT_FOUND}};
  for (const auto& [reason, result] : answers) {
    const std::string path = R"("path":{".tag":")" + std::string(reason) + "\"}";
    service().Script({}, Fault::Answer({409, {}, R"({"error":{".tag":"path",)" + path + "}}"}));
    EXPECT_EQ(drive().Info(&file), result) << reason;
  }
  tree().RemovePath("f");
  EXPECT_EQ(drive().Move(&file, root_, root_, "g"), AERROR::FILE_NOT_FOUND);
  EXPECT_EQ(drive().Delete(root_, file), AERROR::FILE_NOT_FOUND);
}

TEST_F(DropboxTest, ATemporaryFileWhoseNameIsRefusedIsStoredUnderAnother) {
  Item doc = drive().Put(root_, "doc", "old");
  ASSERT_EQ(drive().Move(&doc, root_, root_, "~WRL0001.tmp"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("WRL0001.tmp"), "old");
  Connect(storage_.Drive());
  drive().Put(root_, "~WRD0002.tmp", "new");
  EXPECT_EQ(tree().ContentOf("WRD0002.tmp"), "new");
  EXPECT_THAT(drive().Names(root_), ElementsAre("WRL0001.tmp", "~WRD0002.tmp"));
}

TEST_F(DropboxTest, WhatMayOnlyBeReadTakesNeitherFilesNorChanges) {
  ExpectRecordsTellWhatMayOnlyBeRead();
}

TEST_F(DropboxTest, ADocumentThatOnlyTheWebShowsIsNoEmptyFile) {
  const char* page = R"({"has_more":false,"cursor":"c","entries":[{".tag":"file","id":"id:1",
    "name":"plan.paper","path_lower":"/plan.paper","path_display":"/plan.paper","rev":"1","size":0,
    "client_modified":"2026-01-02T03:04:05Z","server_modified":"2026-01-02T03:04:05Z",
    "is_downloadable":false,"export_info":{"export_as":"html"}}]})";
  service().Script({.path = "list_folder"}, Fault::Answer({200, {}, page}));
  Item document = drive().Child(root_, "plan.paper");
  EXPECT_GT(document.size, 0);
}

TEST_F(DropboxTest, ARefusalsReasonDecides) {
  const std::tuple<int, const char*, AERROR> cases[] = {
      {409, R"({".tag":"to","to":{".tag":"no_write_permission"}})", AERROR::ACCESS_DENIED},
      {409, R"({".tag":"from_lookup","from_lookup":{".tag":"locked"}})", AERROR::SHARING_VIOLATION},
      {409, R"({".tag":"to","to":{".tag":"conflict","conflict":{".tag":"file"}}})",
       AERROR::ALREADY_EXISTS},
      {409, R"({".tag":"to","to":{".tag":"insufficient_space"}})", AERROR::FAILED},
      {409, R"({".tag":"to","to":{".tag":"too_many_write_operations"}})", AERROR::SUCCESS},
      {500, "{}", AERROR::SUCCESS},
  };
  Item file = drive().Put(root_, "f", "data");
  for (const auto& [status, error, result] : cases) {
    const std::string body =
        R"({"user_message":{"text":"No."},"error":)" + std::string(error) + "}";
    service().Script({.path = "move"}, Fault::Answer({status, {}, body}));
    EXPECT_EQ(drive().Move(&file, root_, root_, "g" + std::to_string(status)), result) << error;
    if (result != AERROR::SUCCESS) {
      EXPECT_EQ(drive().message(), "No.");
    }
  }
}

TEST_F(DropboxTest, AFullAccountIsToldInWords) {
  service().Script({.path = "finish"},
                   Fault::Answer({409, {}, R"({"error_summary":"path/insufficient_space/..",
                       "error":{".tag":"path","path":{".tag":"insufficient_space"}}})"}));
  Item file = Named("f");
  EXPECT_NE(drive().Upload(root_, &file, "data"), AERROR::SUCCESS);
  EXPECT_EQ(drive().message(), "There is no space left in this Dropbox.");
}

TEST_F(DropboxTest, AMissingPermissionIsNoExpiredSignIn) {
  Item file = drive().Put(root_, "f", "data");
  const char* missing =
      R"({"error":{".tag":"missing_scope","required_scope":"files.content.write"}})";
  service().Script({}, Fault::Answer({401, {}, missing}));
  EXPECT_EQ(drive().Delete(root_, file), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().host().Stored("access_token"), "") << "nothing was renewed";
}

TEST_F(DropboxTest, AFolderGoesWithItsContentOnlyWhereThatIsMeant) {
  tree().Put("folder/f", "data");
  Item folder = drive().Child(root_, "folder");
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::DIR_NOT_EMPTY);
  // Only the end of the pages says that there is nothing.
  service().Script({.path = "list_folder"}, Fault::Rewrite([](fake::Response& response) {
                     fake::Value page = fake::Parse(response.body);
                     page["entries"] = fake::Array();
                     page["has_more"] = true;
                     response.body = fake::ToText(page);
                   }));
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::DIR_NOT_EMPTY);
  EXPECT_TRUE(tree().Find("folder/f"));
  folder.attr |= kAttrWithContent;
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::SUCCESS);
  EXPECT_EQ(drive().Delete(root_, folder), AERROR::FILE_NOT_FOUND);
  std::vector<Item> items;
  EXPECT_EQ(drive().List(folder, &items), AERROR::FILE_NOT_FOUND);
}

TEST_F(DropboxTest, ARenameMayChangeNothingButCapitals) {
  Item file = drive().Put(root_, "~$Photo.JPG", "data");
  ASSERT_EQ(drive().Move(&file, root_, root_, "~$photo.jpg"), AERROR::SUCCESS);
  EXPECT_EQ(file.name, "~$photo.jpg");
  ASSERT_EQ(drive().Move(&file, root_, root_, "photo.jpg"), AERROR::SUCCESS);

  service().Script({.path = "move", .skip = 1}, Fault::Status(400));
  EXPECT_EQ(drive().Move(&file, root_, root_, "PHOTO.jpg"), AERROR::FAILED);
  EXPECT_THAT(tree().Paths(), ElementsAre("/photo.jpg"));
  service().Script({.path = "move"}, Fault::LostAnswer());
  EXPECT_EQ(drive().Move(&file, root_, root_, "PHOTO.jpg"), AERROR::FAILED);
  EXPECT_THAT(tree().Paths(), ElementsAre("/photo.jpg"));
}

TEST_F(DropboxTest, ListsInPagesWithARenewedToken) {
  for (const char* name : {"a", "b", "c", "d", "e"}) tree().Put(name, "");
  service().SetPageSize(2);
  service().Script({.path = "continue"}, Fault::Before([&] { service().ExpireToken(); }));
  EXPECT_THAT(drive().Names(root_), ElementsAre("a", "b", "c", "d", "e"));
  EXPECT_EQ(drive().host().Stored("access_token"), "token-2");
}

TEST_F(DropboxTest, AnItemThatHasALinkGivesItAgain) {
  Item folder = drive().MakeFolder(root_, "folder"), file = drive().Put(folder, "a%20b", "data");
  std::string folder_link, first, second;
  EXPECT_EQ(drive()->GetShareableLink(&folder, folder_link), AERROR::SUCCESS);
  EXPECT_EQ(drive()->GetShareableLink(&file, first), AERROR::SUCCESS);
  EXPECT_EQ(drive()->GetShareableLink(&file, second), AERROR::SUCCESS);
  EXPECT_EQ(second, first);
  EXPECT_NE(second, folder_link);
}

TEST_F(DropboxTest, ChangesComeInTheOrderTheyWereMade) {
  tree().Put("a%20b/f", "old");
  ASSERT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
  tree().RemovePath("a%20b/f");
  tree().Put("a%20b/f", "new");
  tree().Put("~!$lock.docx", "");
  service().SetPageSize(2);
  ASSERT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
  EXPECT_THAT(changes_.Take(),
              ElementsAre("Removed /a%20b /a%20b/f f", "Added /a%20b f", "Added  ~$lock.docx"));
  EXPECT_NE(drive().host().Stored("lastchangeid"), "");
}

TEST_F(DropboxTest, ChangesNameTheirFolderAsItWasListed) {
  tree().PutFolder("Photos/Summer");
  const Item photos = drive().Child(root_, "Photos"), summer = drive().Child(photos, "Summer");
  ASSERT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
  changes_.Take();
  tree().Put("Photos/Summer/Beach", "");
  tree().RemovePath("Photos/Summer/Beach");
  ASSERT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
  EXPECT_EQ(summer.id, "/Photos/Summer");
  EXPECT_THAT(changes_.Take(), ElementsAre("Added /Photos/Summer Beach",
                                           "Removed /Photos/Summer /Photos/Summer/beach Beach"));
}

TEST_F(DropboxTest, ChangesArriveAfterADroppedPollAndAReset) {
  const auto polls = [&] { return test::Eventually([&] { return service().PendingLongPolls(); }); };
  tree().PutFolder("listed");
  drive().Names(drive().Child(root_, "listed"));
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  ASSERT_TRUE(polls());
  service().DropLongPolls();
  tree().Put("after the drop", "");
  ASSERT_TRUE(changes_.Await("Added  after the drop"));

  service().ResetCursors();
  tree().Put("listed/in the gap", "");
  ASSERT_TRUE(changes_.Await("Refresh /listed"));
  tree().Put("after the reset", "");
  ASSERT_TRUE(changes_.Await("Added  after the reset"));

  ASSERT_TRUE(polls());
  const Clock::time_point start = Clock::now();
  connection_.reset();
  EXPECT_LT(Clock::now() - start, 5s);
}

TEST_F(DropboxBizTest, AnItemHasOneIdInListingsLookUpsAndChanges) {
  Item team = drive().Child(root_, "Team");
  EXPECT_EQ(team.id, kTeamId);
  ASSERT_EQ(drive().Info(&team), AERROR::SUCCESS);
  EXPECT_EQ(team.id, kTeamId);
  const Item sub = drive().MakeFolder(team, "sub");
  EXPECT_EQ(sub.id, R"({"parent_shared_folder_id":"84528","path_display":"/Team/sub"})");
  tree().PutFolder("Private");
  tree().Edit(tree().PutFolder("Team/own").id, [](fake::Item& own) { own.extra["shared"] = "99"; });
  const Item own = drive().Child(team, "own");

  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  const std::pair<std::string, std::string> folders[] = {{"", ""},
                                                         {"/Team", team.id},
                                                         {"/Team/sub", sub.id},
                                                         {"/Team/own", own.id},
                                                         {"/Private", "/Private"}};
  for (const auto& [path, id] : folders) {
    tree().Put(path + "/f", "");
    tree().RemovePath(path + "/f");
    EXPECT_TRUE(changes_.Await("Removed " + id + " " + path + "/f f"));
    EXPECT_THAT(changes_.Take(), ElementsAre("Added " + id + " f", testing::_));
  }
}

TEST_F(DropboxBizTest, WhoChangesTeamsGoesOnInTheNewSpace) {
  const Item team = drive().Child(root_, "Team");
  ASSERT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
  service().ChangeRoot("67890");
  EXPECT_EQ(drive().Content(drive().Put(team, "f", "data")), "data");
  ASSERT_EQ(drive()->GetChanges(&changes_, nullptr), AERROR::SUCCESS);
  EXPECT_THAT(changes_.Take(), testing::Contains("Refresh "));
}

TEST_F(DropboxBizTest, TheFreeSpaceIsTheTeamsUnlessTheUserHasLess) {
  const auto space = [&](const char* limit_type, int limit) {
    service().Script({.path = "get_space_usage"}, Fault::Rewrite([=](fake::Response& response) {
                       fake::Value usage = fake::Parse(response.body);
                       fake::Value& team = usage["allocation"];
                       team["user_within_team_space_limit_type"][".tag"] = limit_type;
                       team["user_within_team_space_allocated"] = limit;
                       response.body = fake::ToText(usage);
                     }));
    EXPECT_EQ(drive().Connect(), AERROR::SUCCESS);
    unsigned long long total = 0, used = 0;
    EXPECT_EQ(drive()->GetQuota(&total, &used), AERROR::SUCCESS);
    return std::pair(total, used);
  };
  const std::pair team(1ull << 41, 1ull << 40);
  EXPECT_EQ(space("off", 0), team);
  EXPECT_EQ(space("alert_only", 5000), team);
  EXPECT_EQ(space("stop_sync", 5000), std::pair(5000ull, 1234ull));
}

// So a drive looks for what it has sent to a server that then went away. The folder itself would
// pass for somebody else's work.
TEST_F(DropboxBizTest, AFoldersIdAndANameLeadToTheItem) {
  const Item team = drive().Child(root_, "Team"), folder = drive().MakeFolder(team, "a}b{\"");
  const Item file = drive().Put(folder, "f}", "data");
  Item found;
  found.id = folder.id + "/f}";
  ASSERT_EQ(drive().Info(&found), AERROR::SUCCESS);
  EXPECT_EQ(found.id, file.id);
  found.id = folder.id + "/missing";
  EXPECT_EQ(drive().Info(&found), AERROR::FILE_NOT_FOUND);
}

TEST_F(DropboxBizTest, NamesThatDropboxRefusesAreStoredUnderOthers) {
  tree().Put("Team/~odd.tmp/WRL1.tmp", "somebody's");
  const Item team = drive().Child(root_, "Team"), odd = drive().Child(team, "~odd.tmp");
  Item file = drive().Put(team, "doc", "data");
  drive().Put(team, "~$doc", "lock");
  const Item lock = drive().Put(team, ".~lock.doc#", "me");
  ASSERT_EQ(drive().Move(&file, team, team, "~WRL1.tmp"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("Team/WRL1.tmp"), "data");
  EXPECT_EQ(tree().ContentOf("Team/~!$doc"), "lock");
  drive().Put(team, "~WRL2.tmp", "later");
  EXPECT_THAT(drive().Names(team),
              ElementsAre(".~lock.doc#", "~$doc", "~WRL1.tmp", "~WRL2.tmp", "~odd.tmp"));
  EXPECT_EQ(drive().Content(lock), "me");
  EXPECT_EQ(drive().Delete(team, lock), AERROR::SUCCESS);

  // The rule is for those files alone, and leaves folders on the way alone.
  Item namesake = drive().Child(odd, "WRL1.tmp");
  ASSERT_EQ(drive().Move(&namesake, odd, odd, "kept"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("Team/~odd.tmp/kept"), "somebody's");
}

TEST(MountedDropbox, FollowsWorkOnBothSides) {
  PersonalStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

TEST(MountedDropbox, SavesKeepTheItem) {
  PersonalStorage storage;
  fake::ExpectSavesKeepTheItem(storage, storage.service());
}

TEST(MountedDropbox, RequestsThatAreToldToWaitDoNotHoldTheUnmountUp) {
  PersonalStorage storage;
  storage.service().tree().Put("folder/f", "data");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  ASSERT_EQ(test::Shell("ls '" + drive / "" + "'").output, "folder\n");
  storage.service().Script({.times = fake::kAlways}, Fault::Status(429, {{"Retry-After", "3600"}}));
  // In this order: once the service has asked for a pause, no folder is asked for.
  const std::pair<std::string, const char*> requests[] = {
      {"mkdir " + drive / "new", "create_folder_v2"}, {"ls " + drive / "folder", "list_folder"}};
  std::vector<std::future<void>> programs;
  for (const auto& [command, request] : requests) {
    const size_t before = storage.service().Count("POST", request);
    programs.push_back(std::async(std::launch::async, [command] { test::Shell(command); }));
    EXPECT_TRUE(
        test::Eventually([&] { return storage.service().Count("POST", request) > before; }));
  }
  service.Unmount(drive);
}

TEST(MountedDropboxBiz, FollowsWorkOnBothSides) {
  BusinessStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "Dropbox",
                       .start = test::Starts<PersonalStorage>,
                       .lose_answer = fake::LosesAnswerTo<PersonalStorage>({.path = "finish"}),
                       .forbidden_in_names = "\\"},
                      {.name = "DropboxBiz",
                       .start = test::Starts<BusinessStorage>,
                       .lose_answer = fake::LosesAnswerTo<BusinessStorage>({.path = "finish"}),
                       .forbidden_in_names = "\\"});
