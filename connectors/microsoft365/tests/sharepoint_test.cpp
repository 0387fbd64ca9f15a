#include "common/closed_folder.h"
#include "common/learned_features.h"
#include "common/virtual_item.h"
#include "connectors/microsoft365/tests/graph_test.h"

namespace {

using fake::Fault;
using fake::Graph;
using fake::Named;
using testing::ElementsAre;
using testing::IsEmpty;

using SharePointTest = test::GraphTest<test::SharePointStorage>;

TEST_F(SharePointTest, TheQuotaComesFromAReportThatMayFail) {
  EXPECT_EQ(Account(), "Tess 1800/3000");
  for (const Fault& fault : {Fault::Status(403), Fault::Status(500), Fault::Drop()}) {
    service().ClearScript();
    service().Script({.path = "/reports/", .times = fake::kAlways}, fault);
    Connect(storage_.Drive());
    EXPECT_EQ(Account(), "Tess 1/2251799813685248");
  }
}

TEST_F(SharePointTest, OptionsDecideTheFeatures) {
  constexpr auto kAlways = kFeatureMoveDropsReplaced | kFeatureRootTakesNoFiles;
  EXPECT_EQ(drive()->GetFeature() & ~kFeatureLineMoves, kAlways | 0x340u);
  Reconnect(R"({"use_get_changes":false,"async_filelist":true})");
  EXPECT_EQ(drive()->GetFeature() & ~kFeatureLineMoves, kAlways | 0x4140u);
  drive()->SetOpt("disable_async_filelist", "on");
  drive()->SetOpt("async_filelist", "on");
  EXPECT_EQ(drive()->GetFeature() & ~kFeatureLineMoves, kAlways | 0x140u);
}

TEST_F(SharePointTest, EveryLevelListsOverSeveralPages) {
  for (const char* path : {"folder/a", "folder/b", "folder/c", "file"}) tree().Put(path, "data");
  service().SetPageSize(1);
  service().Script({.path = "/children", .skip = 1}, Fault::Status(503));
  EXPECT_THAT(drive().Names(root_), ElementsAre("Sites"));
  EXPECT_THAT(drive().Names(Open({"Sites"})), ElementsAre("team"));
  EXPECT_THAT(drive().Names(Open({"Sites", "team", "Drives"})),
              ElementsAre("Archive", "Documents"));
  EXPECT_THAT(drive().Names(Open({"Sites", "team", "Sites", "sub"})),
              ElementsAre("Drives", "Sites"));
  EXPECT_THAT(drive().Names(Top()), ElementsAre("file", "folder"));
  EXPECT_THAT(drive().Names(drive().Child(Top(), "folder")), ElementsAre("a", "b", "c"));

  EXPECT_EQ(Top().attr, kAttrFolder);
  for (const std::vector<std::string>& path : {std::vector<std::string>{"Sites"},
                                               {"Sites", "team", "Sites"},
                                               {"Sites", "team", "Drives"}}) {
    EXPECT_EQ(Open(path).attr, kAttrFolder | kAttrVirtual | kAttrUnreported | kAttrTakesNoFiles)
        << path.back();
  }
  EXPECT_EQ(Open({"Sites", "team", "Drives", "Archive"}).attr, kAttrFolder | kAttrUnreported);
  EXPECT_EQ(Top().id, R"({"id":"b!main|01ROOT","type":"drive"})");
  EXPECT_EQ(service().Count("GET", "/drives/b!main/root"), 1u);
  EXPECT_EQ(service().Count("GET", "team/drive/root/delta"), 1u);
}

TEST_F(SharePointTest, CustomSitesAreFoundByTheirPaths) {
  service().drive(Graph::kPeople).Put("list", "names");
  Reconnect(R"({"manual_server_url":""})");
  EXPECT_THAT(drive().Names(root_), ElementsAre("Sites"));
  Reconnect(R"({"manual_server_url":"sites/team , teams/hr"})");
  EXPECT_THAT(drive().Names(Open({"Custom Sites"})), ElementsAre("hr", "team"));
  EXPECT_EQ(drive().Content(Open({"Custom Sites", "hr", "Drives", "People", "list"})), "names");

  Reconnect(R"({"manual_server_url":"sites/none"})");
  std::vector<Item> items;
  EXPECT_EQ(drive().List(Open({"Custom Sites"}), &items), AERROR::FAILED);
}

TEST_F(SharePointTest, WhoMayNotOpenTheRootSiteSeesTheOthers) {
  service().Script({.path = "/sites/root", .times = fake::kAlways}, Fault::Status(403));
  Reconnect(R"({"manual_server_url":"teams/hr"})");
  EXPECT_THAT(drive().Names(Open({"Sites"})), ElementsAre("team"));
  EXPECT_THAT(drive().Names(Open({"Custom Sites"})), ElementsAre("hr"));
}

TEST_F(SharePointTest, ABackgroundListingGoesToTheChangeSinkAndEndsWithTheConnector) {
  tree().Put("file", "data");
  const Item library = Top();
  Reconnect(R"({"use_get_changes":false,"async_filelist":true})");
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  EXPECT_THAT(drive().Names(library), IsEmpty());
  EXPECT_TRUE(changes_.Await("Added " + library.id + " file"));

  service().Script({}, Fault::Hang());
  drive().Names(library);
  ASSERT_TRUE(test::Eventually([&] { return service().Count("GET", "/children") == 2; }));
  const auto start = std::chrono::steady_clock::now();
  connection_.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(SharePointTest, NothingAboveALibraryCanBeChanged) {
  const Item library = Top();
  Item file = drive().Put(library, "f", "data");
  const Item sites = Open({"Sites"}), site = Open({"Sites", "team"});
  const Item libraries = drive().Child(site, "Drives");
  service().ForgetRequests();
  for (Item folder : {root_, sites, site, libraries}) {
    SCOPED_TRACE(folder.id);
    Item other = Named("other");
    EXPECT_EQ(drive().Move(&file, library, folder, "g"), AERROR::FAILED);
    EXPECT_EQ(drive().Upload(folder, &other, "data"), AERROR::FAILED);
    EXPECT_EQ(drive().CreateFolder(folder, &other), AERROR::FAILED);
    EXPECT_EQ(drive().Move(&folder, root_, root_, "renamed"), AERROR::FAILED);
    EXPECT_EQ(drive().Delete(root_, folder), AERROR::FAILED);
    EXPECT_EQ(drive().Info(&folder), AERROR::SUCCESS);
  }
  EXPECT_EQ(service().Count(), 0u);
}

TEST_F(SharePointTest, AMoveArrivesInALibraryWhoseRootWasUnknown) {
  const auto asks_for_root = [](const fake::Request& request) {
    return request.path.ends_with("/root");
  };
  service().Script({.times = fake::kAlways, .where = asks_for_root}, Fault::Status(400));
  const Item library = Top();
  ASSERT_EQ(library.id, R"({"id":"b!main","type":"drive"})");

  const Item sub = drive().MakeFolder(library, "sub");
  Item file = drive().Put(sub, "f", "data");
  EXPECT_EQ(drive().Move(&file, sub, library, "f"), AERROR::FAILED);
  EXPECT_EQ(tree().ContentOf("sub/f"), "data");
  service().ClearScript();
  ASSERT_EQ(drive().Move(&file, sub, library, "f"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("f"), "data");
  EXPECT_EQ(drive().Content(file), "data");

  const Item archive = Open({"Sites", "team", "Drives", "Archive"});
  EXPECT_EQ(drive().Move(&file, library, archive, "f"), AERROR::NOT_SUPPORTED);
  EXPECT_THAT(tree().Paths(), ElementsAre("/f", "/sub/"));
}

TEST_F(SharePointTest, ALargeFileGoesUpInPiecesWithoutTheToken) {
  const std::string content = test::RandomBytes(25 << 20);
  const Item library = Top();
  service().ExpireToken();
  EXPECT_EQ(drive().Put(library, "f", content).size, 25 << 20);
  EXPECT_THAT(Pieces(), ElementsAre("bytes 0-10485759/26214400", "bytes 10485760-20971519/26214400",
                                    "bytes 20971520-26214399/26214400"));
  EXPECT_TRUE(tree().ContentOf("f") == content);
  EXPECT_EQ(drive().host().Stored("refresh_token"), "refresh-2");
}

TEST_F(SharePointTest, OnlyTheStoredItemAfterTheLastPieceIsASuccess) {
  const std::string content(11 << 20, 'x');
  const Item library = Top(), old = drive().Put(library, "f", "old");
  const fake::Match first = {"PUT", "/upload/"}, last = {"PUT", "/upload/", 1};
  const struct {
    fake::Match request;
    fake::Response answer;
    AERROR result;
  } cases[] = {
      {{"POST"}, {507}, AERROR::FILE_WRITE_FAILED},
      {{"POST"}, {200, {}, R"({"expirationDateTime":""})"}, AERROR::FILE_WRITE_FAILED},
      {first, {201, {}, R"({"id":"1","name":"f","file":{}})"}, AERROR::FILE_WRITE_FAILED},
      {first, {202, {}, "{}"}, AERROR::FAILED},
      {last, {202, {}, R"({"nextExpectedRanges":["0-"]})"}, AERROR::FILE_WRITE_FAILED},
      {last, {204}, AERROR::FILE_WRITE_FAILED},
      {last, {200, {}, "{}"}, AERROR::FAILED},
      {last, {400}, AERROR::FAILED},
  };
  for (const auto& [request, answer, result] : cases) {
    SCOPED_TRACE(std::to_string(answer.status) + answer.body);
    service().Script(request, Fault::Answer(answer));
    Item file = old;
    EXPECT_EQ(drive().Upload(library, &file, content), result);
    EXPECT_EQ(file.id, old.id);
  }
  EXPECT_EQ(tree().ContentOf("f"), "old");
}

TEST_F(SharePointTest, AReadOutlastsABusyServiceButNotABrokenOne) {
  const Item file = drive().Put(Top(), "f", "data");
  service().Script({.path = "/download/", .times = 2}, Fault::Status(503));
  EXPECT_EQ(drive().Content(file), "data");
  std::string data;
  service().Script({}, Fault::Status(400));
  EXPECT_EQ(drive().Read(file, 0, 4, &data), AERROR::FILE_READ_FAILED);
}

}  // namespace
