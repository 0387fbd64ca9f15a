// Opening, listing, selecting and changing.
#include <filesystem>

#include "browse/tsbrowse.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/gdrive/tests/drive_storage.h"
#include "ui/browse/tests/browser_fixture.h"
#include "ui/drives/mount_errors.h"

namespace ui {
namespace {

namespace fs = std::filesystem;
using ::test::Await;
using ::test::Exists;
using ::test::WriteFile;
using testing::ElementsAre;
using testing::IsEmpty;

template <class T>
bool FailsAs(FileOpErrorKind kind, Task<T> task) {
  try {
    Await(std::move(task));
  } catch (const FileOpException& error) {
    return error.kind == kind;
  }
  return false;
}

class LocalDrive : public BrowserTest {
 protected:
  LocalDrive() { AddDrive("Work", remote_.storage->Drive()); }
  Remote remote_{Remote::Kind::kFolder};
};

TEST_P(EveryRemote, ADriveOpensAtItsLastFolderOrTheNearestAboveIt) {
  WriteTree(remote_.root, {{"a/b/c/file", "x"}, {"other", "y"}});
  Open("Work");
  EXPECT_THAT(Names(), ElementsAre("a", "other"));
  for (const char* folder : {"a", "b", "c"}) Enter(folder);
  Await(browser_->controller.navigateTo(2));
  Restart();
  Open("Work");
  EXPECT_EQ(shown().path, "a/b");
  EXPECT_THAT(Names(), ElementsAre("c"));

  browser_->controller.goHome();
  fs::remove_all(remote_ / "a/b");
  Open("Work");
  EXPECT_EQ(shown().path, "a");

  browser_->resumeLastPath.set(false);
  Restart();
  Open("Work");
  EXPECT_EQ(shown().path, "");
}

TEST_F(LocalDrive, OrderFilterAndSelectionActOnTheRightRows) {
  WriteTree(remote_.root,
            {{"z/", ""}, {"B.txt", "22"}, {"a.txt", "22"}, {"c.pdf", "333"}, {"d.txt", ""}});
  Open("Work");
  BrowseController& browser = browser_->controller;
  EXPECT_THAT(Names(), ElementsAre("z", "a.txt", "B.txt", "c.pdf", "d.txt"));
  browser.setSort(BrowserSortField::size, SortDirection::descending);
  EXPECT_THAT(Names(), ElementsAre("z", "c.pdf", "a.txt", "B.txt", "d.txt"));
  browser.setSort(BrowserSortField::name, SortDirection::descending);

  browser.toggleSelect("z");
  browser.setFilter(" .TXT ");
  browser.extendSelectionTo("a.txt");  // The anchor is hidden: this only toggles.
  browser.extendSelectionTo("d.txt");
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("z", "a.txt", "d.txt", "B.txt"));
  EXPECT_TRUE(browser_->actions().state().canDelete && !browser_->actions().state().canRename);

  fs::remove(remote_ / "d.txt");
  Await(browser.refresh());
  EXPECT_THAT(Names(), ElementsAre("B.txt", "a.txt"));
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("z", "a.txt", "B.txt"));
}

TEST_F(LocalDrive, ALongListingComesSortedAndOnlyTheNewestOneIsShown) {
  for (int i = 0; i < 1700; ++i) WriteFile(remote_ / ("long/" + std::to_string(i)), "");
  Open("Work");
  const Task<> superseded = browser_->controller.enterFolder(Entry("long"));
  Await(browser_->controller.navigateTo(0));
  EXPECT_TRUE(::test::RunUntil([&] { return superseded.isReady(); }));
  EXPECT_THAT(Names(), ElementsAre("long"));
  Enter("long");
  EXPECT_EQ(shown().loaded, 1700);
  EXPECT_TRUE(Names().size() == 1700 && std::ranges::is_sorted(Names()));
}

TEST_P(EveryRemote, NoChangeReplacesWhatWasMadeElsewhereSinceTheListing) {
  WriteTree(remote_.root,
            {{"a.txt", "mine"}, {"a (1).txt", "also mine"}, {"dir/x", "x"}, {"to/", ""}});
  Open("Work");
  WriteTree(
      remote_.root,
      {{"Caf\u00e9", "theirs"}, {"full/keep", "k"}, {"to/A.TXT", "theirs"}, {"to/dir/keep", "k"}});
  const DiskTree before = TreeOf(remote_.root);
  BrowseController& browser = browser_->controller;
  constexpr auto kTaken = FileOpErrorKind::alreadyExists;
  EXPECT_TRUE(FailsAs(kTaken, browser.rename("Work", Entry("a.txt"), "cafe\u0301")));
  EXPECT_TRUE(FailsAs(kTaken, browser.rename("Work", Entry("dir"), "full")));
  EXPECT_TRUE(FailsAs(kTaken, browser.createFolder("Work", "", "FULL")));
  EXPECT_EQ(TreeOf(remote_.root), before);

  EXPECT_THAT(Await(browser.moveSelected(Select({"a.txt", "a (1).txt", "dir"}), "to")), IsEmpty());
  Await(browser.rename("Work", Entry("to"), "To"));
  Await(browser.createFolder("Work", "", "a\\b"));
  EXPECT_THAT(Names(), ElementsAre("a\\b", "To"));
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"Caf\u00e9", "theirs"},
                                            {"full/keep", "k"},
                                            {"a\\b/", ""},
                                            {"To/A.TXT", "theirs"},
                                            {"To/a (2).txt", "mine"},
                                            {"To/a (1).txt", "also mine"},
                                            {"To/dir/keep", "k"},
                                            {"To/dir (1)/x", "x"}}));
}

TEST_P(EveryRemote, NorWhatIsMadeWhileABatchIsMoved) {
  WriteTree(remote_.root, {{"1", "mine"}, {"2", "mine"}, {"to/other", "o"}});
  Open("Work");
  // First the source is listed, and then the destination.
  AfterNextListing([&] { AfterNextListing([&] { WriteFile(remote_ / "to/2", "theirs"); }); });
  EXPECT_EQ(Await(browser_->controller.moveSelected(Select({"1", "2"}), "to")).size(), 1u);
  EXPECT_EQ(TreeOf(remote_.root),
            (DiskTree{{"2", "mine"}, {"to/1", "mine"}, {"to/2", "theirs"}, {"to/other", "o"}}));
}

TEST_P(EveryRemote, DeletingATreeSparesTheTargetsOfItsLinks) {
  WriteTree(remote_.root, {{"target/keep", "k"}, {"tree/sub/file", "f"}, {"tree/empty/", ""}});
  if (GetParam() != Remote::Kind::kWebDav) {
    fs::create_directory_symlink("../../target", remote_ / "tree/sub/link");
    fs::create_directory_symlink("target", remote_ / "top link");
  }
  Open("Work");
  QStringList doomed = Names();
  doomed.removeAll("target");
  EXPECT_THAT(Await(browser_->controller.deleteSelected(Select(doomed))), IsEmpty());
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"target/keep", "k"}}));
}

TEST_P(EveryRemote, ALinkThatCannotBeDeletedKeepsItsTargetToo) {
  if (GetParam() == Remote::Kind::kWebDav) return;
  WriteTree(remote_.root, {{"target/keep", "k"}, {"fixed/", ""}});
  const std::string fixed = remote_ / "fixed";
  fs::create_directory_symlink("../target", fixed + "/link");
  ASSERT_EQ(::test::Shell("mount --bind -o ro " + fixed + " " + fixed).status, 0);
  if (GetParam() != Remote::Kind::kFolder) {  // A server has the mounts of its start.
    remote_.storage->Stop();
    remote_.storage->Start();
  }
  Open("Work");
  EXPECT_EQ(Await(browser_->controller.deleteSelected(Select({"fixed"}))).size(), 1u);
  EXPECT_EQ(::test::Shell("umount " + fixed).status, 0);
  EXPECT_TRUE(fs::exists(remote_ / "target/keep"));
}

TEST_F(BrowserTest, SoDoesALinkThatAnFtpServerListsAsAPlainFolder) {
  ::test::FtpStorage storage(::test::ServerKind::kProFtpd, {{"CONFIG", "ShowSymlinks off"}});
  WriteTree(storage.OnDisk(""), {{"target/keep", "k"}, {"fixed/", ""}, {"free/sub/file", "f"}});
  const std::string fixed = storage.OnDisk("/fixed");
  fs::create_directory_symlink("../target", fixed + "/link");
  fs::create_directory_symlink("../target", storage.OnDisk("/free/link"));
  ASSERT_EQ(::test::Shell("mount --bind -o ro " + fixed + " " + fixed).status, 0);
  storage.server().Restart();
  AddDrive("Work", storage.Drive());
  Open("Work");
  EXPECT_THAT(Await(browser_->controller.deleteSelected(Select({"free"}))), IsEmpty());
  Enter("fixed");
  EXPECT_THAT(Await(browser_->repository.fileJsonFor(QString("Work"), Entry("link"))),
              testing::Not(testing::HasSubstr(R"("ctx":"link")")));
  EXPECT_EQ(Await(browser_->controller.deleteSelected(Select({"link"}))).size(), 1u);
  EXPECT_EQ(::test::Shell("umount " + fixed).status, 0);
  EXPECT_EQ(TreeOf(storage.OnDisk("")), (DiskTree{{"target/keep", "k"}, {"fixed/link", "link"}}));
}

TEST_P(EveryRemote, ADeleteThatFailsAloneStaysSelected) {
  WriteTree(remote_.root, {{"1", ""}, {"2", ""}, {"3", ""}});
  Open("Work");
  fs::remove(remote_ / "2");
  WriteFile(remote_ / "2/somebody's work", "w");
  const BrowseFailures failures =
      Await(browser_->controller.deleteSelected(Select({"1", "2", "3"})));
  ASSERT_EQ(failures.size(), 1u);
  EXPECT_EQ(failures[0].path, "2");
  EXPECT_THAT(Names(), ElementsAre("2"));
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("2"));
  EXPECT_FALSE(shown().busy);
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"2/somebody's work", "w"}}));
}

TEST_P(EveryRemote, NoIdBelowARenamedFolderIsKept) {
  WriteFile(remote_ / "old/sub/file", "first");
  Open("Work");
  Enter("old");
  Enter("sub");
  Await(browser_->controller.navigateTo(0));
  Await(browser_->controller.rename("Work", Entry("old"), "new"));
  WriteFile(remote_ / "old/sub/file", "second");
  Enter("new");
  Enter("sub");
  EXPECT_THAT(Await(browser_->controller.deleteSelected(Select({"file"}))), IsEmpty());
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"new/sub/", ""}, {"old/sub/file", "second"}}));
}

TEST_F(LocalDrive, WorkUnderWayEndsOnItsOwnDriveAndRoot) {
  const Remote other(Remote::Kind::kFolder);
  AddDrive("Other", other.storage->Drive());
  DiskTree both;
  for (int i = 0; i < 20; ++i) both["doomed/" + std::to_string(i)] = "";
  both["file"] = both["last"] = "theirs";
  WriteTree(other.root, both);
  WriteTree(remote_.root, both);
  WriteFile(remote_ / "file", "ours");
  Open("Work");
  Task<BrowseFailures> download =
      browser_->transfers.downloadEntries("Work", "", Select({"file"}).entries);
  Task<BrowseFailures> deletion = browser_->controller.deleteSelected(Select({"doomed", "last"}));
  AddDrive("Work", other.storage->Drive());
  Spawn(browser_->controller.driveEdited("Work", true, Ready()));
  Open("Other");
  EXPECT_THAT(Await(std::move(deletion)), IsEmpty());
  Await(std::move(download));
  AwaitTransfers();
  EXPECT_THAT(Names(), ElementsAre("doomed", "file", "last"));
  EXPECT_EQ(TreeOf(other.root), both);
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"file", "ours"}}));
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"file", "ours"}}));
}

TEST_F(LocalDrive, AfterItsRootWasChangedAFolderLandsInTheNewOne) {
  const Remote moved(Remote::Kind::kFolder);
  WriteFile(remote_ / "photos/old", "");
  WriteFile(local_ / "photos/new", "n");
  Open("Work");
  Enter("photos");
  AddDrive("Work", moved.storage->Drive());
  Await(browser_->controller.driveEdited("Work", true, Ready()));
  Upload({"photos"});
  AwaitTransfers();
  EXPECT_EQ(TreeOf(moved.root), (DiskTree{{"photos/new", "n"}}));
  EXPECT_FALSE(Exists(remote_ / "photos/new"));
}

TEST_F(BrowserTest, TwinsAreToldApartAlsoWhenTheirNumbersShift) {
  ::test::FollowedGoogleDriveStorage google;
  fake::Tree& tree = google.service().tree();
  for (const char* content : {"1", "2", "3"}) tree.AddFile(tree.root_id(), "a.txt", content);
  tree.AddFile(tree.root_id(), "a (1).txt", "real");
  AddDrive("Google", google.Drive());
  Open("Google");
  ASSERT_THAT(Names(), ElementsAre("a (1).txt", "a (2).txt", "a (3).txt", "a.txt"));
  Download(Names());
  AwaitTransfers();
  DiskTree contents;
  for (const FileEntryRef& entry : shown().entries) {
    contents[entry->name.toStdString()] = tree.Get(entry->remoteId.toStdString())->content();
  }
  EXPECT_EQ(TreeOf(downloads_.path()), contents);

  for (const char* name : {"a.txt", "a (2).txt"}) {
    EXPECT_THAT(Await(browser_->controller.deleteSelected(Select({name}))), IsEmpty());
  }
  std::vector<std::string> left;
  for (const fake::Item& item : tree.Children(tree.root_id())) left.push_back(item.content());
  EXPECT_THAT(left, testing::UnorderedElementsAre("real", contents["a (3).txt"]));
}

TEST_F(BrowserTest, ADriveThatCannotBeOpenedSaysWhy) {
  AddDrive("No connector", {.type = "s3"});
  const auto text_for = [&](const char* drive) {
    Await(browser_->controller.openDrive(drive));
    return browseErrorText(l10n_.texts(), shown().error);
  };
  EXPECT_EQ(text_for("No connector"),
            "Could not read this folder. (protocol module not found: s3)");
  EXPECT_EQ(text_for("Deleted"), "That drive is gone from the list.");
  const auto another_key =
      std::make_exception_ptr(TsbrException(TSBR_CONNECT_FAILED, "", AERROR::CERT_NEED_CONFIRM));
  EXPECT_EQ(browseErrorText(l10n_.texts(), asListError(another_key, "")),
            hostKeyText(l10n_.texts()));
  EXPECT_FALSE(browser_->actions().state().folderReady);
}

TEST(ConflictNames, TheNumberIsAboveEveryOneInUse) {
  const std::tuple<QStringList, QString, QString> cases[] = {
      {{"b"}, "a", "a"},
      {{"report.pdf", "report (1).pdf", "Report (4).PDF"}, "report.pdf", "report (5).pdf"},
      {{"report (2).pdf"}, "report (2).pdf", "report (3).pdf"},
      {{".bashrc"}, ".bashrc", ".bashrc (1)"},
      {{"a.tar.gz"}, "a.tar.gz", "a (1).tar.gz"},
      {{"a", "a (99999999999999999999)"}, "a", "a (1)"}};
  for (const auto& [taken, name, free] : cases) {
    ConflictNameResolver names;
    for (const QString& one : taken) names.add(one);
    EXPECT_EQ(names.resolve(name), free);
  }
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(, EveryRemote,
                         testing::Values(Remote::Kind::kFolder, Remote::Kind::kWebDav,
                                         Remote::Kind::kSftp, Remote::Kind::kFtp),
                         testing::PrintToStringParamName());

}  // namespace ui
