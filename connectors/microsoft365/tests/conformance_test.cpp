#include <thread>

#include "connectors/microsoft365/tests/storages.h"
#include "connectors/tests/fake/mounted_cloud.h"
#include "connectors/tests/fake/rclone.h"

namespace {

template <class Storage>
test::ConformanceRow Row(const char* name) {
  return {.name = name,
          .start = test::Starts<Storage>,
          .lose_answer = fake::LosesAnswerTo<Storage>({"PUT"}, fake::Match{"GET", ":/"}),
          .forbidden_in_names = test::kForbiddenInMicrosoft365};
}

TEST(FakeGraph, ServesAnIndependentClient) {
  for (const std::string type : {"personal", "business", "documentLibrary"}) {
    SCOPED_TRACE(type);
    fake::Running<fake::Graph> graph(type);
    graph.TolerateTokenOnPieces();
    const std::string drive = fake::Graph::kMain;
    fake::Rclone(graph, "type = onedrive\ndrive_id = " + drive + "\ndrive_type = " + type)
        .ExpectEverydayWork();
  }
}

template <class Storage>
class MountedMicrosoft365 : public testing::Test {};
using Storages =
    testing::Types<test::SharePointStorage, test::OneDriveStorage, test::OneDriveBusinessStorage,
                   test::OlderOneDriveStorage, test::OlderOneDriveBusinessStorage>;
TYPED_TEST_SUITE(MountedMicrosoft365, Storages);

TYPED_TEST(MountedMicrosoft365, FollowsWorkOnBothSides) {
  TypeParam storage;
  fake::ExpectMountedDriveFollows(storage, storage.service(), /*tree_folder=*/"");
}

TYPED_TEST(MountedMicrosoft365, AMoveIsJudgedByItsEffect) {
  TypeParam storage;
  fake::ExpectMovesAreJudgedByTheirEffect(storage, storage.service(), "PATCH", /*tree_folder=*/"");
}

// `way` leads to the folder "project" of `files`, of whose changes the drive is not told.
void ExpectChangesShow(test::GraphStorage& storage, fake::Tree& files, const std::string& way) {
  for (const char* age : {"fetch_list_async", "fetch_list_sync"}) {
    test::SetSetting("FILESYSTEM", age, "200", "tsfs.ini");
  }
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  const auto shown = [&] {
    return test::Shell("cd '" + drive / way + "' && grep -r '' project | sort").output;
  };
  EXPECT_EQ(shown(), "project/deep/plan:first\n");
  files.MovePath("project/deep/plan", "project/plan");
  files.Put("project/deep/memo", "new");
  const std::string expected = "project/deep/memo:new\nproject/plan:first\n";
  EXPECT_TRUE(test::Eventually([&] { return shown() == expected; })) << shown();
  service.Unmount(drive);
}

TEST(MountedSharePoint, ChangesShowOutsideTheDefaultLibrary) {
  test::SharePointStorage storage;
  fake::Tree& archive = storage.service().drive(fake::Graph::kArchive);
  archive.Put("project/deep/plan", "first");
  ExpectChangesShow(storage, archive, "Sites/team/Drives/Archive");
}

TEST(MountedOneDrive, ChangesShowInWhatOthersShare) {
  test::OneDriveStorage storage;
  fake::Tree& theirs = storage.service().drive("b!colleague");
  theirs.Put("project/deep/plan", "first");
  storage.service().Share("b!colleague", "project");
  ExpectChangesShow(storage, theirs, "Shared with me");
}

TEST(MountedOneDrive, AFileOfWhichAWrongSizeIsToldIsNeitherCutNorOverwritten) {
  test::OneDriveStorage storage;
  fake::Tree& files = storage.service().tree();
  const std::string content = test::RandomBytes(10'000);
  const std::map<std::string, int> told = {{"notes.one", 170}, {"photo.heic", 30'000}};
  for (const auto& [name, size] : told) {
    for (const std::string way : {"moved ", "grown "}) {
      files.Put(way + name, content);
      storage.service().TellWrongSize(way + name, size);
    }
  }
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  const test::TempDir local;
  const auto run = [&](const std::string& command) {
    const auto result = test::Shell("cd '" + drive / "My Drive' && " + command);
    EXPECT_EQ(result.status, 0) << result.output;
  };
  for (const auto& [name, size] : told) {
    run("mv 'moved " + name + "' " + local.path());
    EXPECT_TRUE(test::ReadFile(local / ("moved " + name)) == content) << name;
    std::string grown = content;
    for (int n = 0; n < 2; ++n) {
      run("printf more >> 'grown " + name + "'");
      service.AwaitUpload(drive / ("My Drive/grown " + name));
      grown += "more";
      EXPECT_EQ(files.ContentOf("grown " + name)->size(), grown.size());
      EXPECT_TRUE(files.ContentOf("grown " + name) == grown) << name;
      // Also once the service has reported the change.
      for (const char* pause : {"0", "0.3"}) {
        run(std::string("sleep ") + pause + "; cat 'grown " + name + "' > '" + local / "copy'");
        EXPECT_TRUE(test::ReadFile(local / "copy") == grown) << name;
      }
    }
    std::this_thread::sleep_for(std::chrono::seconds(1));  // The service tells no fractions.
    const std::string theirs = test::RandomBytes(12'345);
    files.Put("grown " + name, theirs);
    EXPECT_TRUE(test::Eventually([&] {
      const std::string copy = "cat '" + drive / ("My Drive/grown " + name) + "' > '";
      const bool is_copied = test::Shell(copy + local / "copy'").status == 0;
      const std::string copied = test::ReadFile(local / "copy");
      EXPECT_TRUE(!is_copied || copied == grown || copied == theirs) << copied.size();
      return copied == theirs;
    })) << name;
  }
  service.Unmount(drive);
}

TEST(MountedOneDrive, AnothersFolderIsRenamedAndRemovedOnlyHereAndTakesAMoveAsACopy) {
  test::OneDriveStorage storage;
  fake::Tree& theirs = storage.service().drive("b!colleague");
  theirs.Put("project/plan", "theirs");
  storage.service().AddToMyFiles("b!colleague", "project");
  storage.service().tree().Put("memo", "mine");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  const auto run = [&](const std::string& command) {
    const auto result = test::Shell("cd '" + drive / "My Drive' && " + command);
    EXPECT_EQ(result.status, 0) << result.output;
  };
  run("mv project ours && mv memo ours/");
  service.AwaitUpload(drive / "My Drive/ours/memo");
  EXPECT_THAT(theirs.Paths(), testing::ElementsAre("/project/", "/project/memo", "/project/plan"));
  EXPECT_THAT(storage.service().tree().Paths(), testing::ElementsAre("/ours/"));

  run("rm ours/* && rmdir ours");
  service.Unmount(drive);
  EXPECT_THAT(theirs.Paths(), testing::ElementsAre("/project/"));
  EXPECT_THAT(storage.service().tree().Paths(), testing::IsEmpty());
}

TEST(MountedOneDrive, EditsOfWhatOthersOwnReachThem) {
  test::OneDriveStorage storage;
  fake::Tree& theirs = storage.service().drive("b!colleague");
  for (const char* name : {"memo", "project/plan"}) {
    theirs.Put(name, "theirs");
    storage.service().Share("b!colleague", name);
  }
  const std::string plan = theirs.IdOf("project/plan");
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  const auto run = [&](const std::string& command) {
    return test::Shell("cd '" + drive.path() + "'; " + command).output;
  };
  EXPECT_EQ(run("cd 'Shared with me'; printf ', and mine' >> memo; printf ' too' >> plan"), "");
  for (const char* refused : {"new", "Shared with me/new"}) {
    EXPECT_THAT(run("echo lost > '" + std::string(refused) + "'"),
                testing::HasSubstr("Permission denied"));
  }
  service.Unmount(drive);
  EXPECT_EQ(theirs.ContentOf("memo"), "theirs, and mine");
  EXPECT_EQ(theirs.Get(plan)->content(), "theirs too");
}

TEST(MountedOneDrive, ASaveByRenameKeepsTheDocumentWithItsLinksAndVersions) {
  test::OneDriveStorage storage;
  fake::Tree& files = storage.service().tree();
  const std::string document = files.Put("document", "old").id;
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  for (const std::string version : {"first", "second"}) {
    test::WriteFile(drive / "My Drive/new", version);
    service.AwaitUpload(drive / "My Drive/new");
    EXPECT_EQ(test::Shell("cd '" + drive / "My Drive' && mv new document").status, 0);
    service.AwaitUpload(drive / "My Drive/document");
    EXPECT_EQ(files.Get(document)->content(), version);
  }
  service.Unmount(drive);
  EXPECT_THAT(files.Paths(), testing::ElementsAre("/document"));
}

TEST(MountedOneDrive, ANameThatItRefusesFailsTheProgram) {
  test::OneDriveStorage storage;
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  for (const std::string name : {"a*b", " a", "a ", "a?", "a."}) {
    for (const std::string make : {"echo lost > '", "mkdir '"}) {
      EXPECT_THAT(test::Shell(make + drive / ("My Drive/" + name) + "'").output,
                  testing::HasSubstr("Invalid argument"));
    }
  }
  service.Unmount(drive);
}

TEST(MountedSharePoint, ADocumentThatTheLibraryHasCompletedIsSavedAgainAndWhole) {
  test::SharePointStorage storage;
  fake::Tree& files = storage.service().tree();
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  const std::string document = drive / "Sites/team/Drives/Documents/report.docx";
  for (const std::string version : {"first", "the second one"}) {
    test::WriteFile(document, version);
    service.AwaitUpload(document);
    EXPECT_GT(files.ContentOf("report.docx")->size(), version.size());
    EXPECT_EQ(test::ReadFile(document), files.ContentOf("report.docx"));
  }
  service.Unmount(drive);
  EXPECT_THAT(test::KeptCopies("report.docx"), testing::IsEmpty());
}

TEST(MountedOneDrive, ANewFileSparesAColleaguesThatIsNotReportedYet) {
  test::OneDriveStorage storage;
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Cloud", storage.Drive()));
  EXPECT_EQ(test::Shell("ls '" + drive / "My Drive'").output, "");
  storage.service().Script({.path = "/delta", .times = fake::kAlways}, fake::Fault::Status(500));
  const std::map<std::string, std::string> ours = {{"new", "mine"},
                                                   {"large", std::string(4 << 20, 'x')}};
  for (const auto& [name, content] : ours) {
    storage.service().tree().Put(name, "theirs");
    test::WriteFile(drive / ("My Drive/" + name), content);
    service.AwaitUpload(drive / ("My Drive/" + name));
  }
  service.Unmount(drive);
  for (const auto& [name, content] : ours) {
    EXPECT_EQ(storage.service().tree().ContentOf(name), "theirs");
    EXPECT_TRUE(test::KeptCopies(name) == std::vector{content}) << name;
  }
}

}  // namespace

CONNECTOR_CONFORMANCE(Row<SharePointStorage>("SharePoint"), Row<OneDriveStorage>("OneDrive"),
                      Row<OneDriveBusinessStorage>("OneDriveBusiness"),
                      Row<OlderOneDriveStorage>("OlderOneDrive"),
                      Row<OlderOneDriveBusinessStorage>("OlderOneDriveBusiness"));
