#include "common/closed_folder.h"
#include "common/folder_content.h"
#include "common/learned_features.h"
#include "common/text_result.h"
#include "connectors/gdrive/tests/drive_storage.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class GoogleDriveTest : public fake::CloudTest<test::GoogleDriveStorage> {
 protected:
  void SetUp() override {
    CloudTest::SetUp();
    home_ = drive().Child(root_, "My Drive");
  }

  Item PutDocument(const std::string& name) {
    tree().Put(name, "the document");
    service().Set(name, "mimeType", "application/vnd.google-apps.spreadsheet");
    return drive().Child(home_, name + ".Google Sheets.webloc");
  }

  Item home_;
};

TEST(FakeDrive, ServesAnIndependentClient) {
  fake::Running<fake::Drive> drive;
  fake::Rclone(drive, "type = drive\nuse_trash = false\nupload_cutoff = 0\nchunk_size = 256Ki")
      .ExpectEverydayWork();
}

TEST_F(GoogleDriveTest, TellsOfTheAccountAndItsSpace) {
  std::string user;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(user, "Tess (tess@example.com)");
  EXPECT_EQ(drive()->GetFeature() & ~kFeatureLineMoves,
            0x45u | kFeatureMoveDropsReplaced | kFeatureRootTakesNoFiles);
  unsigned long long total = 0, used = 0;
  ASSERT_EQ(drive()->GetQuota(&total, &used), AERROR::SUCCESS);
  EXPECT_EQ(std::pair(total, used), std::pair(1ULL << 61, 1ULL));

  const auto set = [&](const char* values) {
    return drive()->SetOpt("option_fields", test::FormValues(values).c_str());
  };
  ASSERT_EQ(set(R"({"usevirtualspace":true,"maxtotal":"10"})"), AERROR::SUCCESS);
  ASSERT_EQ(drive()->GetQuota(&total, &used), AERROR::SUCCESS);
  EXPECT_EQ(total, 10ULL << 40);
  EXPECT_EQ(set(R"({"maxtotal":"many"})"), AERROR::FAILED);

  service().Script({"GET", "/files/root"}, Fault::Status(400));
  EXPECT_EQ(drive().Connect(), AERROR::AUTH_FAILED);
}

TEST_F(GoogleDriveTest, ListsInPagesAndWaitsWhenItIsAskedTo) {
  for (int n = 0; n < 250; ++n) tree().Put(std::to_string(n), "");
  service().ForgetRequests();
  for (const int status : {403, 429, 500, 503})
    service().Script({.skip = 1}, Fault::Status(status));
  EXPECT_EQ(drive().Names(home_).size(), 250u);
  EXPECT_EQ(service().Count(), 3u + 4);

  std::vector<Item> items;
  service().Script({.skip = 1}, Fault::Answer({200, {}, "{}"}));
  EXPECT_EQ(drive().List(home_, &items), AERROR::FAILED);
}

TEST_F(GoogleDriveTest, SharedItemsAndSharedDrivesStandBesideTheOwnFiles) {
  tree().Put("Team/plan", "the plan");
  service().Set("Team", "outside", "drive");
  for (const char* name : {"given", "filed"}) {
    tree().Put(name, name);
    service().Set(name, "outside", "shared");
  }
  service().Set("filed", "also_in", home_.id);
  tree().AddFile(home_.id, " a/b ", "");

  EXPECT_THAT(drive().Names(root_), ElementsAre("My Drive", "Shared drives", "Shared with me"));
  EXPECT_THAT(drive().Names(home_), ElementsAre(" a／b ", "filed"));
  EXPECT_THAT(drive().Names(drive().Child(root_, "Shared with me")), ElementsAre("given"));
  const Item team = drive().Child(drive().Child(root_, "Shared drives"), "Team");
  Item plan = drive().Child(team, "plan");
  EXPECT_EQ(drive().Content(plan), "the plan");
  EXPECT_EQ(drive().Upload(team, &plan, "a better one"), AERROR::SUCCESS);
  std::string link;
  EXPECT_EQ(drive()->GetShareableLink(&plan, link), AERROR::SUCCESS);
  EXPECT_THAT(link, HasSubstr(plan.id));
  EXPECT_EQ(drive().Delete(team, plan), AERROR::SUCCESS);
}

TEST_F(GoogleDriveTest, ADocumentIsALinkFileThatNeedsNoRequestAndTakesNoChange) {
  Item link = PutDocument("Budget");
  service().ForgetRequests();
  const std::string text = drive().Content(link);
  EXPECT_EQ(link.size, std::ssize(text));
  EXPECT_THAT(text, HasSubstr("<string>https://drive.example/" + link.id + "?usp=a&amp;b=c<"));
  for (const long long offset : {100LL, link.size}) {
    std::string piece;
    EXPECT_EQ(drive().Read(link, offset, 1000, &piece), AERROR::SUCCESS);
    EXPECT_EQ(piece, text.substr(offset));
  }
  EXPECT_EQ(drive().Move(&link, home_, home_, "other"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Delete(home_, link), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Upload(home_, &link, text), AERROR::ACCESS_DENIED);
  EXPECT_EQ(service().Count(), 0u);

  tree().Put("Trip", "");
  service().Set("Trip", "mimeType", "application/vnd.google-apps.map");
  EXPECT_THAT(drive().Content(drive().Child(home_, "Trip.Google Drive.webloc")),
              HasSubstr("https://drive.example/"));
}

TEST_F(GoogleDriveTest, TheVirtualFoldersRefuseEveryChange) {
  Item file = drive().Put(home_, "f", "data");
  for (Item folder :
       {root_, drive().Child(root_, "Shared with me"), drive().Child(root_, "Shared drives")}) {
    service().ForgetRequests();
    Item fresh = Named("new");
    EXPECT_EQ(drive().Info(&folder), AERROR::SUCCESS);
    folder.attr = kAttrFolder;
    for (const AERROR result :
         {drive().Upload(folder, &fresh, "x"), drive().CreateFolder(folder, &fresh),
          drive().Move(&file, home_, folder, "f"), drive().Move(&folder, root_, home_, "x"),
          drive().Move(&folder, root_, root_, "x"), drive().Delete(root_, folder)}) {
      EXPECT_EQ(result, AERROR::ACCESS_DENIED) << folder.id;
    }
    EXPECT_EQ(service().Count(), 0u);
  }
}

TEST_F(GoogleDriveTest, UploadsNameOfficeTypesAndKeepTheirAddressOutOfTheLog) {
  drive()->SetOpt("verbose", "on");
  Item report = drive().Put(home_, "Report.DOCX", "text");
  drive().Put(home_, "notes.txt", "text");
  const auto sessions = service().Requests("POST", "/upload/");
  ASSERT_EQ(sessions.size(), 2u);
  EXPECT_THAT(sessions[0].Header("X-Upload-Content-Type"), HasSubstr("wordprocessingml"));
  EXPECT_THAT(tree().Find("Report.DOCX")->extra["mimeType"], HasSubstr("wordprocessingml"));
  ASSERT_EQ(drive().Upload(home_, &report, "edited"), AERROR::SUCCESS);
  EXPECT_THAT(tree().Find("Report.DOCX")->extra["mimeType"], HasSubstr("wordprocessingml"));
  EXPECT_THAT(tree().Find("notes.txt")->extra, IsEmpty());
  EXPECT_THAT(drive().log(), HasSubstr("upload_id"));
  EXPECT_THAT(drive().log(), Not(HasSubstr("open-sesame")));
}

TEST_F(GoogleDriveTest, AFileThatWasBinnedOrDeletedElsewhereIsCreatedAnew) {
  const std::function<void()> removals[] = {
      [&] { tree().RemovePath("f"); },
      [&] { service().Set("f", "trashed", "true"); },
  };
  Item file = drive().Put(home_, "f", "first");
  for (const auto& remove : removals) {
    const std::string old_id = file.id;
    remove();
    ASSERT_EQ(drive().Upload(home_, &file, "edited"), AERROR::SUCCESS);
    EXPECT_NE(file.id, old_id);
    EXPECT_EQ(drive().Child(home_, "f").id, file.id);
    EXPECT_EQ(drive().Content(file), "edited");
  }
}

TEST_F(GoogleDriveTest, ContentThatLandsInABinnedFolderIsNotReportedAsSaved) {
  const Item folder = drive().MakeFolder(home_, "folder");
  const Item old = drive().Put(folder, "old", "data");
  Item unanswered = Named("unanswered");
  service().Script({"PUT"}, Fault::LostAnswer());
  ASSERT_NE(drive().Upload(folder, &unanswered, "data"), AERROR::SUCCESS);
  service().Set("folder", "trashed", "true");
  // The last answer is silent about the bin.
  service().Script(
      {"PUT", "", 3}, Fault::Rewrite([](fake::Response& answer) {
        answer = fake::Response::Json(fake::Object({{"id", fake::Parse(answer.body)["id"]}}));
      }));
  for (const Item& given : {old, Named("new"), unanswered, old}) {
    Item file = given;
    EXPECT_EQ(drive().Upload(folder, &file, "data"), AERROR::PATH_NOT_FOUND);
    EXPECT_EQ(file.id, given.id);
  }
}

TEST_F(GoogleDriveTest, ALargeUploadSparesWhatSomebodySavesMeanwhile) {
  const std::string content = test::RandomBytes(5 << 20);
  const auto save = [&](fake::Request&) { tree().Put("f", "theirs"); };
  // While the content goes up, or while the service is too busy for the last bytes.
  const std::pair<fake::Match, Fault> moments[] = {
      {{"PUT"}, {.before = save}},
      {{.method = "PUT", .skip = 1}, {.before = save, .instead = fake::Response{503}}}};
  Item file = drive().Put(home_, "f", "old");
  for (const auto& [moment, fault] : moments) {
    service().Script(moment, fault);
    EXPECT_EQ(drive().Upload(home_, &file, content), AERROR::ALREADY_EXISTS);
    EXPECT_EQ(tree().ContentOf("f"), "theirs");
    ASSERT_EQ(drive().Upload(home_, &file, "old"), AERROR::SUCCESS);
  }
  // Nor is anything lost when Drive keeps only a part of what it was sent, or is busy for a moment.
  service().Script({"PUT"}, {.before = [](fake::Request& piece) { piece.body.resize(256 << 10); }});
  service().Script({.method = "PUT", .skip = 2}, Fault::Status(503));
  EXPECT_EQ(drive().Upload(home_, &file, content), AERROR::SUCCESS);
  EXPECT_TRUE(tree().ContentOf("f") == content);
}

TEST_F(GoogleDriveTest, AnEndedSessionDoesNotMakeASecondFile) {
  Item file = drive().Put(home_, "f", "first");
  service().Script({"PUT"}, Fault::Status(404));
  EXPECT_EQ(drive().Upload(home_, &file, "second"), AERROR::FAILED);
  EXPECT_THAT(tree().Paths(), ElementsAre("/f"));
}

TEST_F(GoogleDriveTest, ACreationWhoseAnswerIsLostLeavesOneItem) {
  Item file = Named("file"), folder = Named("folder"), retried = Named("retried");
  service().Script({"PUT"}, Fault::CutAfter(1));
  EXPECT_NE(drive().Upload(home_, &file, "first"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Upload(home_, &file, "second"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(file.id, tree().IdOf("file"));  // Somebody may have changed it.
  EXPECT_EQ(drive().Upload(home_, &file, "second"), AERROR::SUCCESS);
  EXPECT_EQ(drive().Content(file), "second");

  service().Script({"POST"}, Fault::CutAfter(1));
  EXPECT_NE(drive().CreateFolder(home_, &folder), AERROR::SUCCESS);
  EXPECT_EQ(drive().CreateFolder(home_, &folder), AERROR::SUCCESS);
  EXPECT_EQ(folder.id, tree().IdOf("folder"));

  service().Script({"POST"}, Fault::Rewrite([](fake::Response& answer) { answer = {500}; }));
  EXPECT_EQ(drive().CreateFolder(home_, &retried), AERROR::SUCCESS);
  EXPECT_THAT(tree().Paths(), ElementsAre("/file", "/folder/", "/retried/"));
}

TEST_F(GoogleDriveTest, AnUnansweredFileThatHasLeftItsPlaceIsNotOverwritten) {
  const std::pair<std::string, std::function<void(const std::string&)>> departures[] = {
      {"renamed", [&](const std::string& name) { tree().MovePath(name, "other name"); }},
      {"moved", [&](const std::string& name) { tree().MovePath(name, "sub/" + name); }},
      {"binned", [&](const std::string& name) { service().Set(name, "trashed", "true"); }},
      {"deleted", [&](const std::string& name) { tree().RemovePath(name); }},
  };
  for (const auto& [name, leave] : departures) {
    SCOPED_TRACE(name);
    Item file = Named(name);
    service().Script({"PUT"}, Fault::CutAfter(1));
    ASSERT_NE(drive().Upload(home_, &file, "first"), AERROR::SUCCESS);
    const std::string first = tree().IdOf(name);
    leave(name);
    ASSERT_EQ(drive().Upload(home_, &file, "second"), AERROR::SUCCESS);
    EXPECT_EQ(drive().Content(drive().Child(home_, name)), "second");
    if (const auto left = tree().Get(first)) {
      EXPECT_EQ(left->content(), "first");
    }
  }
}

TEST_F(GoogleDriveTest, DeletingTakesNoMoreThanTheUserSees) {
  const Item a = drive().MakeFolder(home_, "a");
  Item b = drive().MakeFolder(home_, "b");
  const Item twice = drive().Put(a, "twice", "data");
  service().Set("a/twice", "also_in", b.id);
  ASSERT_EQ(drive().Delete(a, twice), AERROR::SUCCESS);
  EXPECT_THAT(drive().Names(b), ElementsAre("twice"));

  tree().Put("a/sub/shortcut", "cannot be shown");
  service().Set("a/sub/shortcut", "mimeType", "application/vnd.google-apps.shortcut");
  const Item sub = drive().Child(a, "sub");
  EXPECT_THAT(drive().Names(sub), IsEmpty());
  ASSERT_EQ(drive().Delete(a, sub), AERROR::SUCCESS);
  EXPECT_THAT(drive().Names(a), IsEmpty());
  ASSERT_EQ(drive().Delete(home_, a), AERROR::SUCCESS);
  b.attr |= kAttrWithContent;
  ASSERT_EQ(drive().Delete(home_, b), AERROR::SUCCESS);
  EXPECT_THAT(drive().Names(home_), IsEmpty());
  EXPECT_THAT(tree().Paths(), ElementsAre("/a/", "/a/sub/", "/a/sub/shortcut"));  // in the bin
}

TEST_F(GoogleDriveTest, AnEmptyFolderGoesWithoutWhatIsInItsBin) {
  tree().PutFolder("empty");
  for (const char* name : {"used/late", "binned/old"}) tree().Put(name, "theirs");
  service().Set("binned/old", "trashed", "true");
  const std::pair<const char*, AERROR> cases[] = {
      {"empty", AERROR::SUCCESS}, {"used", AERROR::DIR_NOT_EMPTY}, {"binned", AERROR::SUCCESS}};
  for (const auto& [name, result] : cases) {
    EXPECT_EQ(drive().Delete(home_, drive().Child(home_, name)), result) << name;
  }
  // A colleague saves while the folder is being looked up.
  const Item folder = drive().MakeFolder(home_, "late");
  service().Script({"GET", folder.id}, Fault::Before([&] { tree().Put("late/f", "theirs"); }));
  EXPECT_EQ(drive().Delete(home_, folder), AERROR::DIR_NOT_EMPTY);
  tree().RemovePath("late");
  EXPECT_THAT(drive().Names(home_), ElementsAre("used"));
  EXPECT_THAT(tree().Paths(), ElementsAre("/binned/", "/binned/old", "/used/", "/used/late"));
}

TEST_F(GoogleDriveTest, WhoMayNotDeleteInASharedDrivePutsItsItemsIntoTheBin) {
  tree().Put("Team/folder/plan", "the plan");
  service().Set("Team", "outside", "drive");
  service().Set("Team", "not_manager", "true");
  const Item team = drive().Child(drive().Child(root_, "Shared drives"), "Team");
  const Item folder = drive().Child(team, "folder");
  EXPECT_EQ(drive().Delete(folder, drive().Child(folder, "plan")), AERROR::SUCCESS);
  EXPECT_EQ(drive().Delete(team, folder), AERROR::SUCCESS);
  EXPECT_THAT(drive().Names(team), IsEmpty());
  EXPECT_EQ(tree().ContentOf("Team/folder/plan"), "the plan");
}

TEST_F(GoogleDriveTest, AColleaguesFileStaysAndTheRefusalSaysWhyAtOnce) {
  tree().Put("plan", "the plan");
  service().Set("plan", "colleagues", "true");
  Item plan = drive().Child(home_, "plan");
  service().ForgetRequests();
  EXPECT_EQ(drive().Delete(home_, plan), AERROR::ACCESS_DENIED);
  EXPECT_THAT(drive().message(), HasSubstr("insufficientFilePermissions"));
  EXPECT_EQ(drive().Move(&plan, home_, home_, "mine"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().Upload(home_, &plan, "mine"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(service().Count(), 4u);
  EXPECT_EQ(tree().ContentOf("plan"), "the plan");
}

TEST_F(GoogleDriveTest, OnlyTheModificationTimeIsSet) {
  Item file = drive().Put(home_, "f", "data");
  const char* const time = "2024-03-10T09:30:00.000Z";
  ASSERT_EQ(drive()->SetFileTime(file.id.c_str(), time, time, time, &file, nullptr),
            AERROR::SUCCESS);
  EXPECT_EQ(file.mtime, time);
  EXPECT_THAT(service().Requests("PATCH").back().BodyJson().getMemberNames(),
              ElementsAre("modifiedTime"));
}

TEST(MountedGoogleDrive, FollowsWorkOnBothSides) {
  test::FollowedGoogleDriveStorage storage;
  fake::ExpectMountedDriveFollows(storage, storage.service());
}

TEST(MountedGoogleDrive, ShowsWhatHappensInSharedDrives) {
  test::GoogleDriveStorage storage;
  fake::Drive& cloud = storage.service();
  cloud.tree().Put("Team/old", "");
  cloud.Set("Team", "outside", "drive");
  test::DriveSpec spec = storage.Drive();
  spec.options = test::FormValues(R"({"use_get_changes":true})");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", spec));
  const auto shows = [&](const std::string& folder, const std::string& names) {
    return test::Eventually([&] {
      return test::Shell("ls '" + drive / "Shared drives" + folder + "'").output == names;
    });
  };
  EXPECT_TRUE(shows("/Team", "old\n"));
  cloud.tree().Put("Team/new", "");
  EXPECT_TRUE(shows("/Team", "new\nold\n"));
  cloud.tree().PutFolder("Other");
  cloud.Set("Other", "outside", "drive");
  EXPECT_TRUE(shows("", "Other\nTeam\n"));
  service.Unmount(drive);
}

TEST(MountedGoogleDrive, EditsOfWhatOthersOwnReachThem) {
  test::GoogleDriveStorage storage;
  fake::Drive& cloud = storage.service();
  for (const char* name : {"team/saved", "given"}) cloud.tree().Put(name, "theirs");
  cloud.Set("team/saved", "owner", "ann");
  cloud.Set("given", "outside", "shared");
  const std::string saved = cloud.tree().IdOf("team/saved");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  const auto run = [&](const std::string& command) {
    return test::Shell("cd '" + drive.path() + "'; " + command).output;
  };
  // With its links, comments and versions, which hang on its id.
  EXPECT_EQ(run("cd 'My Drive/team'; echo mine > new; mv new saved; ls"), "saved\n");
  EXPECT_EQ(run("printf ', and mine' >> 'Shared with me/given'"), "");
  EXPECT_THAT(run("echo lost > 'Shared with me/new'"), HasSubstr("Permission denied"));
  EXPECT_THAT(run("echo lost > new"), HasSubstr("Permission denied"));
  service.Unmount(drive);
  EXPECT_EQ(cloud.tree().Get(saved)->content(), "mine\n");
  EXPECT_EQ(cloud.tree().ContentOf("given"), "theirs, and mine");
  EXPECT_THAT(cloud.tree().Paths(), ElementsAre("/given", "/team/", "/team/saved"));
}

TEST(MountedGoogleDrive, WhatIsSharedForReadingRefusesTheProgram) {
  test::GoogleDriveStorage storage;
  fake::Drive& cloud = storage.service();
  for (const char* name : {"theirs/plan", "locked", "Notes"}) cloud.tree().Put(name, "theirs");
  for (const char* name : {"theirs", "theirs/plan", "locked"})
    cloud.Set(name, "colleagues", "true");
  cloud.Set("Notes", "mimeType", "application/vnd.google-apps.document");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  for (const char* name : {"theirs/plan", "theirs/new", "Notes.Google Docs.webloc"}) {
    const std::string path = "'" + drive / ("My Drive/" + std::string(name)) + "'";
    for (const std::string& change : {"echo lost >> " + path, "truncate -s 2 " + path}) {
      EXPECT_THAT(test::Shell(change).output, HasSubstr("Permission denied")) << change;
    }
  }
  EXPECT_EQ(test::ReadFile(drive / "My Drive/theirs/plan"), "theirs");
  const auto replaced = test::Shell("cd '" + drive / "My Drive'; echo new > new; mv new locked");
  EXPECT_THAT(replaced.output, HasSubstr("Permission denied"));
  for (const char* name : {"theirs", "theirs/plan"}) {
    cloud.tree().Edit(cloud.tree().IdOf(name), [](fake::Item& item) { item.extra.clear(); });
  }
  const auto granted = test::Shell("cd '" + drive / "My Drive/theirs'; echo 2 >> plan; echo > new");
  EXPECT_EQ(granted.status, 0) << granted.output;
  service.Unmount(drive);
  EXPECT_THAT(cloud.tree().Paths(),
              ElementsAre("/Notes", "/locked", "/new", "/theirs/", "/theirs/new", "/theirs/plan"));
}

TEST(MountedGoogleDrive, AFolderMovesIntoASharedDriveAsACopy) {
  test::GoogleDriveStorage storage;
  fake::Drive& cloud = storage.service();
  cloud.tree().PutFolder("Team");
  cloud.Set("Team", "outside", "drive");
  cloud.tree().Put("project/deep/plan", "mine");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  const auto moved =
      test::Shell("mv '" + drive / "My Drive/project' '" + drive / "Shared drives/Team/'");
  EXPECT_EQ(moved.status, 0) << moved.output;
  service.Unmount(drive);
  EXPECT_THAT(cloud.tree().Paths(), ElementsAre("/Team/", "/Team/project/", "/Team/project/deep/",
                                                "/Team/project/deep/plan"));
}

TEST(MountedGoogleDrive, ABlankAtAnEndOfANameStays) {
  test::GoogleDriveStorage storage;
  fake::Tree& tree = storage.service().tree();
  for (const char* age : {"fetch_list_async", "fetch_list_sync"}) {
    test::SetSetting("FILESYSTEM", age, "500", "tsfs.ini");
  }
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  const std::string folder = drive / "My Drive";
  const auto run = [&](const std::string& command) {
    const auto result = test::Shell("cd '" + folder + "' && " + command);
    EXPECT_EQ(result.status, 0) << command << "\n" << result.output;
    return result.output;
  };
  run("mkdir 'Photos ' && echo one > 'note ' && echo one > ' first'");
  service.AwaitUpload(folder + "/note ");
  tree.Put("told", "");
  ASSERT_TRUE(test::Eventually([&] { return run("ls").find("told") != std::string::npos; }));
  run("echo a > 'Photos /a' && echo two >> 'note ' && echo two >> ' first'");
  EXPECT_EQ(run("ls"), " first\nPhotos \nnote \ntold\n");
  service.Unmount(drive);
  EXPECT_THAT(tree.Paths(), ElementsAre("/ first", "/Photos /", "/Photos /a", "/note ", "/told"));
  EXPECT_EQ(tree.ContentOf("note "), "one\ntwo\n");
}

// Drive allows two items of one name.
TEST(MountedGoogleDrive, ANameKeepsItsItemWhenATwinIsAnnounced) {
  test::FollowedGoogleDriveStorage storage;
  fake::Tree& tree = storage.service().tree();
  const std::string file = tree.Put("notes", "mine").id, folder = tree.PutFolder("photos").id;
  tree.Put("photos/a", "mine");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  ASSERT_EQ(test::ReadFile(drive / "notes"), "mine");
  ASSERT_EQ(test::Shell("ls '" + drive / "photos'").output, "a\n");

  const std::string twin = tree.AddFile(tree.root_id(), "notes", "a colleague's").id;
  tree.AddFolder(tree.root_id(), "photos");
  tree.Put("told", "");
  ASSERT_TRUE(test::Eventually([&] { return access((drive / "told").c_str(), F_OK) == 0; }));
  EXPECT_EQ(test::Shell("ls '" + drive / "photos'").output, "a\n");
  test::WriteFile(drive / "notes", "mine, edited");
  service.Unmount(drive);
  EXPECT_EQ(tree.Get(twin)->content(), "a colleague's");
  EXPECT_EQ(tree.Get(file)->content(), "mine, edited");
  EXPECT_EQ(tree.Children(folder).size(), 1u);
}

TEST(MountedGoogleDrive, ShowsDocumentsAsLinksAndARefusedChangeAsAFailure) {
  test::GoogleDriveStorage storage;
  fake::Drive& cloud = storage.service();
  cloud.tree().Put("Notes", "");
  cloud.Set("Notes", "mimeType", "application/vnd.google-apps.document");
  cloud.tree().Put("sub/f", "data");
  cloud.tree().Put("theirs", "data");
  cloud.Set("theirs", "colleagues", "true");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Work", storage.Drive()));
  const auto run = [&](const std::string& command) {
    return test::Shell("cd '" + drive / "My Drive" + "'; " + command);
  };
  EXPECT_THAT(run("cat 'Notes.Google Docs.webloc'").output, HasSubstr("https://drive.example/"));
  EXPECT_NE(run("mkdir '../Shared with me/new'").status, 0);

  EXPECT_THAT(run("rm theirs").output, HasSubstr("Permission denied"));
  EXPECT_EQ(run("cat theirs").output, "data");

  cloud.Script({"PATCH", "", 0, fake::kAlways}, Fault::Status(403));
  EXPECT_NE(run("mv sub/f f").status, 0);
  EXPECT_EQ(run("cat sub/f").output, "data");
  service.Unmount(drive);
}

}  // namespace

CONNECTOR_CONFORMANCE(
    {.name = "GoogleDrive",
     .start = test::Starts<test::GoogleDriveStorage>,
     .lose_answer = fake::LosesAnswerTo<test::GoogleDriveStorage>({"PUT"})},
    {.name = "GoogleDriveFollowed",
     .start = test::Starts<test::FollowedGoogleDriveStorage>,
     .lose_answer = fake::LosesAnswerTo<test::FollowedGoogleDriveStorage>({"PUT"})});
