#include "common/folder_content.h"
#include "common/text_result.h"
#include "connectors/pcloud/link_cache.h"
#include "connectors/pcloud/tests/fake_pcloud.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr int kOverQuota = 2008;

struct PCloudStorage : fake::FakeStorage<fake::PCloud> {
  PCloudStorage() : FakeStorage("pcloud", "pcloud") {}
};

class PCloudTest : public fake::CloudTest<PCloudStorage> {
 protected:
  void Refuse(const std::string& function, int result) {
    service().Script({.path = function}, Fault::Answer(fake::PCloud::Refusal(result)));
  }

  std::vector<std::string> TakeCalls() {
    std::vector<std::string> calls;
    for (const auto& request : service().Requests()) calls.push_back(request.path);
    service().ForgetRequests();
    return calls;
  }
};

TEST(FakePCloud, ServesAnIndependentClient) {
  fake::Running<fake::PCloud> pcloud;
  fake::Rclone(pcloud, "type = pcloud").ExpectEverydayWork();
}

TEST(LinkCache, KeepsTheLinksUsedLastAndNoneThatAChangeOvertook) {
  PCLOUD::LinkCache links;
  const std::time_t expiry = std::time(nullptr) + 3600;
  for (size_t n = 0; n <= links.kCapacity; ++n) {
    links.Put("/" + std::to_string(n), "url", expiry, links.epoch());
    ASSERT_TRUE(links.Find("/0"));
  }
  EXPECT_FALSE(links.Find("/1"));
  EXPECT_TRUE(links.Find("/2"));

  const auto asked = links.epoch();
  links.Drop("/2");
  links.Put("/2", "of the old content", expiry, asked);
  EXPECT_FALSE(links.Find("/2"));
  EXPECT_TRUE(links.Find("/20"));
}

TEST_F(PCloudTest, TheRegionChoosesTheHostAndStoredTokensWin) {
  fake::Running<fake::PCloud> europe("pcloud_europe");
  const std::pair<const char*, bool> cases[] = {
      {"2", true}, {"\"2\"", true}, {"1", false}, {"20", false}};
  for (const auto& [location, european] : cases) {
    test::DriveSpec spec = storage_.Drive();
    spec.sign_in =
        R"({"results":{"access_token":"old","locationid":)" + std::string(location) + "}}";
    spec.stored["access_token"] = service().access_token();
    europe.ForgetRequests();
    Connect(spec);
    EXPECT_EQ(europe.Count(), european ? 1u : 0u) << location;
  }

  std::string user;
  unsigned long long total = 0, used = 0;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(drive()->GetQuota(&total, &used), AERROR::SUCCESS);
  EXPECT_EQ(user, "tess@example.com");
  EXPECT_EQ(total, 10ull << 30);
  EXPECT_EQ(used, 4u);
}

TEST_F(PCloudTest, AnExpiredTokenIsRenewedOnceAndABusyServiceWaitedFor) {
  service().ExpireToken();
  service().Script({.path = "/uploadfile", .times = 2}, Fault::Status(503));
  Item file = Named("f");
  ASSERT_EQ(drive().Upload(root_, &file, "data", {}, UPLOAD_FLAG::kNewName), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("f"), "data");
  EXPECT_EQ(service().Count("PUT", "/uploadfile"), 2u + 1 + 1);
  EXPECT_EQ(drive().host().Stored("access_token"), "token-2");
}

TEST_F(PCloudTest, ALinkServesUntilItIsAboutToExpireAndShowsInNoLog) {
  drive()->SetOpt("verbose", "on");
  const Item lasting = drive().Put(root_, "lasting", "1"), brief = drive().Put(root_, "brief", "2");
  drive().Content(lasting);
  drive().Names(root_);
  drive().Content(lasting);
  EXPECT_EQ(service().Count("GET", "/getfilelink"), 1u);

  service().SetLinkLifetime(59);
  drive().Content(brief);
  drive().Content(brief);
  EXPECT_EQ(service().Count("GET", "/getfilelink"), 1u + 2);
  EXPECT_THAT(drive().log(), Not(HasSubstr("secret-link")));
}

TEST_F(PCloudTest, ALinkThatFailsIsReplacedByAnotherToTheSameServer) {
  const std::string best = "localhost:" + std::to_string(service().port());
  service().SetBestServer(best);
  const Item file = drive().Put(root_, "f", "data");
  drive().Content(file);
  service().Script({.path = "secret-link"}, Fault::Status(410));
  EXPECT_EQ(drive().Content(file), "data");
  const auto refuse = [](long long) { return AERROR::FILE_READ_FAILED; };  // As another version.
  std::string data;
  EXPECT_EQ(drive().Read(file, 0, 4, &data, {.on_piece = refuse}), AERROR::FILE_READ_FAILED);
  EXPECT_EQ(drive().Content(file), "data");
  const test::Transfer given_up;  // Before it has begun.
  given_up.handle->SetClose();
  EXPECT_EQ(drive().Read(file, 0, 4, &data, given_up), AERROR::READ_CANCELED);
  EXPECT_EQ(drive().Content(file), "data");
  for (const fake::Request& request : service().Requests()) {
    if (request.path.starts_with("/secret-link")) {
      EXPECT_EQ(request.Header("Host"), best);
    }
  }
}

// The host repeats what has timed out.
TEST_F(PCloudTest, AServerThatIsDownIsAskedOnceAndForNoOtherFile) {
  const Item file = drive().Put(root_, "f", "data"), other = drive().Put(root_, "g", "more");
  service().SetBestServer("127.0.0.1:1");  // Nobody listens there.
  std::string data;
  EXPECT_EQ(drive().Read(file, 0, 4, &data), AERROR::TIMEDOUT);
  EXPECT_EQ(drive().Content(file), "data");
  EXPECT_EQ(drive().Content(other), "more");

  service().SetBestServer("localhost:" + std::to_string(service().port()));
  service().Script({.path = "secret-link"}, Fault::Drop());
  EXPECT_EQ(drive().Read(other, 0, 4, &data), AERROR::TIMEDOUT);
  EXPECT_EQ(drive().Content(other), "more");
}

TEST_F(PCloudTest, NoLinkOutlivesItsContent) {
  const auto folder = [&](const char* name) { return drive().Child(root_, name); };
  const auto bring = [&](const Item& from, const char* name, const Item& to, const char* new_name) {
    // As a drive does: no move replaces anything.
    if (const auto old = tree().Find("a/f"); old && *new_name == 'f') tree().Remove(old->id);
    Item item = drive().Child(from, name);
    ASSERT_EQ(drive().Move(&item, from, to, new_name), AERROR::SUCCESS);
  };
  // Each puts "NEW" at /a/f. Ours keep the size, and mostly the second.
  const std::function<void()> replacements[] = {
      [&] { drive().Put(folder("a"), "f", "NEW"); },
      [&] { tree().Put("a/g", "NEW"), bring(folder("a"), "g", folder("a"), "f"); },
      [&] { tree().Put("g", "NEW"), bring(root_, "g", folder("a"), "f"); },
      [&] {
        tree().Put("b/f", "NEW"), bring(root_, "a", root_, "c"), bring(root_, "b", root_, "a");
      },
      [&] {
        Item full = folder("a");
        EXPECT_EQ(drive().Delete(root_, full), AERROR::DIR_NOT_EMPTY);
        full.attr |= kAttrWithContent;
        drive().Delete(root_, full), tree().Put("a/f", "NEW");
      },
      [&] { tree().Put("a/f", "NEW and longer"), drive().Names(folder("a")); },
  };
  for (const auto& replace : replacements) {
    SCOPED_TRACE(&replace - replacements);
    Item file =
        drive().Put(tree().Find("a") ? folder("a") : drive().MakeFolder(root_, "a"), "f", "old");
    ASSERT_EQ(drive().Content(file), "old");
    replace();
    file.size = 0;  // No longer known.
    std::string data;
    EXPECT_EQ(drive().Read(file, 0, 3, &data), AERROR::SUCCESS);
    EXPECT_EQ(data, "NEW");
  }
}

TEST_F(PCloudTest, ARefusalInsideA200IsAFailure) {
  Item file = drive().Put(root_, "f", "old");
  EXPECT_EQ(service().Requests("PUT", "/uploadfile")[0].Query("nopartial"), "1");
  Refuse("/uploadfile", kOverQuota);
  EXPECT_EQ(drive().Upload(root_, &file, "new"), AERROR::FAILED);
  const fake::Response none_stored = {200, {}, R"({"result":0,"fileids":[],"metadata":[]})"};
  service().Script({.path = "/uploadfile"}, fake::Fault::Answer(none_stored));
  EXPECT_EQ(drive().Upload(root_, &file, "new"), AERROR::FAILED);
  Refuse("/renamefile", kOverQuota);
  EXPECT_EQ(drive().Move(&file, root_, root_, "h"), AERROR::FAILED);
  Refuse("/stat", kOverQuota);
  EXPECT_EQ(drive().Info(&file), AERROR::FAILED);
  Refuse("/deletefile", kOverQuota);
  EXPECT_EQ(drive().Delete(root_, file), AERROR::FAILED);
  std::vector<Item> items;
  Refuse("/listfolder", kOverQuota);
  EXPECT_EQ(drive().List(root_, &items), AERROR::FAILED);
  Item folder = Named("folder");
  Refuse("/createfolder", kOverQuota);
  EXPECT_EQ(drive().CreateFolder(root_, &folder), AERROR::CAN_NOT_MAKE);
}

TEST_F(PCloudTest, ARefusalsReasonDecides) {
  const std::pair<int, AERROR> cases[] = {{2003, AERROR::ACCESS_DENIED},
                                          {2004, AERROR::ALREADY_EXISTS},
                                          {2028, AERROR::SHARING_VIOLATION},
                                          {2001, AERROR::FAILED},
                                          {5000, AERROR::SUCCESS},
                                          {4000, AERROR::SUCCESS},
                                          {2000, AERROR::SUCCESS}};
  Item folder = drive().MakeFolder(root_, "0");
  for (const auto& [reason, result] : cases) {
    Refuse("/renamefolder", reason);
    EXPECT_EQ(drive().Move(&folder, root_, root_, std::to_string(reason)), result) << reason;
    if (result != AERROR::SUCCESS) {
      EXPECT_EQ(drive().message(), "Refused.");
    }
  }
  EXPECT_NE(drive().host().Stored("access_token"), "") << "2000 asks for a new token";
}

TEST_F(PCloudTest, WhatMayOnlyBeReadTakesNeitherFilesNorChanges) {
  ExpectRecordsTellWhatMayOnlyBeRead();
}

TEST_F(PCloudTest, AMoveDeletesItsSourceOnlyAfterAGoodCopy) {
  const Item target = drive().MakeFolder(root_, "target");
  Item file = drive().Put(root_, "f", "data");
  Refuse("/copyfile", kOverQuota);
  EXPECT_EQ(drive().Move(&file, root_, target, "f"), AERROR::FAILED);
  service().Script({.path = "/copyfile"},
                   Fault::Answer({200, {}, R"json({"result":0,"metadata":{"name":"f (1)"}})json"}));
  EXPECT_EQ(drive().Move(&file, root_, target, "f"), AERROR::FAILED);
  EXPECT_EQ(drive()->Move("/f", "", &file, nullptr), AERROR::SUCCESS);
  ASSERT_EQ(tree().ContentOf("f"), "data");

  TakeCalls();
  EXPECT_EQ(drive().Move(&file, root_, target, "f"), AERROR::SUCCESS);
  EXPECT_THAT(TakeCalls(), ElementsAre("/stat", "/copyfile", "/stat", "/deletefile", "/stat"));
  EXPECT_EQ(file.id, "/target/f");
}

TEST_F(PCloudTest, WhatSomebodySavesWhileAFileIsCopiedStays) {
  const Item target = drive().MakeFolder(root_, "target");
  Item file = drive().Put(root_, "f", "ours");
  service().Script({.path = "/copyfile"},
                   Fault::Rewrite([&](auto&) { tree().Put("f", "theirs"); }));
  EXPECT_EQ(drive().Move(&file, root_, target, "f"), AERROR::TIMEDOUT);
  EXPECT_EQ(tree().ContentOf("f"), "theirs");
  EXPECT_EQ(tree().ContentOf("target/f"), "ours");
}

TEST_F(PCloudTest, AMoveKnowsItsOwnCopyWhoseAnswerWasLost) {
  const Item target = drive().MakeFolder(root_, "target");
  Item file = drive().Put(root_, "f", "data");
  service().Script({.path = "/copyfile"}, Fault::SentTwice());
  EXPECT_EQ(drive().Move(&file, root_, target, "f"), AERROR::SUCCESS);
  EXPECT_FALSE(tree().Find("f"));

  Item other = drive().Put(root_, "other", "mine");
  service().Script({.path = "/copyfile"}, Fault::LostAnswer());
  EXPECT_NE(drive().Move(&other, root_, target, "other"), AERROR::SUCCESS);
  tree().Put("target/other", "edit");
  EXPECT_EQ(drive().Move(&other, root_, target, "other"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(tree().ContentOf("other"), "mine");
  tree().Put("target/other", "mine");
  EXPECT_EQ(drive().Move(&other, root_, target, "other"), AERROR::SUCCESS);
  EXPECT_FALSE(tree().Find("other"));
}

TEST_F(PCloudTest, AFolderMovedUnderANewNameSparesItsNamesake) {
  tree().Put("docs/f", "moved");
  tree().Put("target/docs/f", "somebody else's");
  Item docs = drive().Child(root_, "docs");
  ASSERT_EQ(drive().Move(&docs, root_, drive().Child(root_, "target"), "new"), AERROR::SUCCESS);
  EXPECT_EQ(tree().ContentOf("target/new/f"), "moved");
  EXPECT_EQ(tree().ContentOf("target/docs/f"), "somebody else's");
  EXPECT_FALSE(tree().Find("docs"));
}

TEST_F(PCloudTest, GivesAPublicLink) {
  drive().Put(root_, "file", "data");
  drive().MakeFolder(root_, "folder");
  for (const char* name : {"file", "folder"}) {
    Item item = drive().Child(root_, name);
    std::string link;
    EXPECT_EQ(drive()->GetShareableLink(&item, link), AERROR::SUCCESS);
    EXPECT_EQ(link, "https://public.example/" + tree().IdOf(name));
  }
}

TEST_F(PCloudTest, AFileAndAFolderOfOneNameAreTwoItems) {
  const fake::Item file = tree().Put("doc", "text");
  const fake::Item folder = tree().AddFolder(tree().root_id(), "doc");
  for (const bool is_folder : {false, true}) {
    Item item;
    item.id = "/doc";
    item.attr = is_folder ? kAttrFolder : kAttrFile;
    EXPECT_EQ(drive().Info(&item), AERROR::SUCCESS);
    EXPECT_EQ(drive().Delete(root_, item), AERROR::SUCCESS);
    EXPECT_EQ(drive().Info(&item), AERROR::FILE_NOT_FOUND);
    EXPECT_FALSE(tree().Get(is_folder ? folder.id : file.id));
    EXPECT_EQ(tree().Get(folder.id).has_value(), !is_folder);
  }
  Item gone;
  gone.id = "/doc";
  std::vector<Item> items;
  EXPECT_EQ(drive().List(gone, &items), AERROR::FILE_NOT_FOUND);
}

TEST(MountedPCloud, FollowsWorkOnBothSides) {
  PCloudStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

// Only one of them shows, and stays the one.
TEST(MountedPCloud, SavesKeepTheItem) {
  PCloudStorage storage;
  fake::ExpectSavesKeepTheItem(storage, storage.service());
}

TEST(MountedPCloud, AServerThatAcceptsAndSaysNothingIsLeftForAnother) {
  test::SetSetting("FILESYSTEM", "read_timeout", "1000", "tsfs.ini");
  PCloudStorage storage;
  const std::string silent = "localhost:" + std::to_string(storage.service().port());
  storage.service().SetBestServer(silent);
  const auto is_silent = [=](const fake::Request& request) {
    return request.Header("Host") == silent;
  };
  storage.service().Script({.path = "secret-link", .times = fake::kAlways, .where = is_silent},
                           Fault::Hang());
  storage.service().tree().Put("f", "data");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  EXPECT_EQ(test::Shell("cat '" + drive / "f'").output, "data");
  service.Unmount(drive);
}

TEST(MountedPCloud, OfAFileAndAFolderOfOneNameTheOneThatShowsGoes) {
  for (const char* age : {"fetch_list_async", "fetch_list_sync"}) {
    test::SetSetting("FILESYSTEM", age, "100", "tsfs.ini");
  }
  for (const bool folder_first : {false, true}) {
    PCloudStorage storage;
    fake::Tree& tree = storage.service().tree();
    const auto make_folder = [&] { return tree.AddFolder(tree.root_id(), "doc").id; };
    std::string folder = folder_first ? make_folder() : "";
    const std::string file = tree.AddFile(tree.root_id(), "doc", "text").id;
    if (!folder_first) folder = make_folder();
    test::Service service;
    const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
    const platform::ToolResult result = test::Shell("cd '" + drive.path() + R"('
      for look in 1 2 3 4; do ls > /dev/null; stat -c %F doc; sleep 0.3; done | uniq; rm -r doc)");
    service.Unmount(drive);
    const bool shows_folder = result.output == "directory\n";
    EXPECT_TRUE(shows_folder || result.output == "regular file\n") << result.output;
    EXPECT_FALSE(tree.Get(shows_folder ? folder : file));
    EXPECT_TRUE(tree.Get(shows_folder ? file : folder));
  }
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "PCloud", .start = test::Starts<PCloudStorage>});
