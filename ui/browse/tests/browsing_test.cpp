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
using ::test::await;
using ::test::Exists;
using ::test::WriteFile;
using testing::ElementsAre;
using testing::IsEmpty;

template <class T>
bool failsAs(FileOpErrorKind kind, Task<T> task) {
  try {
    await(std::move(task));
  } catch (const FileOpException& error) {
    return error.kind == kind;
  }
  return false;
}

class LocalDrive : public BrowserTest {
 protected:
  LocalDrive() { addDrive("Work", remote_.storage->Drive()); }
  Remote remote_{Remote::Kind::kFolder};
};

TEST_P(EveryRemote, ADriveOpensAtItsLastFolderOrTheNearestAboveIt) {
  writeTree(remote_.root, {{"a/b/c/file", "x"}, {"other", "y"}});
  open("Work");
  EXPECT_THAT(names(), ElementsAre("a", "other"));
  for (const char* folder : {"a", "b", "c"}) enter(folder);
  await(browser_->controller.navigateTo(2));
  restart();
  open("Work");
  EXPECT_EQ(shown().path, "a/b");
  EXPECT_THAT(names(), ElementsAre("c"));

  browser_->controller.goHome();
  fs::remove_all(remote_ / "a/b");
  open("Work");
  EXPECT_EQ(shown().path, "a");

  browser_->resumeLastPath.set(false);
  restart();
  open("Work");
  EXPECT_EQ(shown().path, "");
}

TEST_F(LocalDrive, OrderFilterAndSelectionActOnTheRightRows) {
  writeTree(remote_.root,
            {{"z/", ""}, {"B.txt", "22"}, {"a.txt", "22"}, {"c.pdf", "333"}, {"d.txt", ""}});
  open("Work");
  BrowseController& browser = browser_->controller;
  EXPECT_THAT(names(), ElementsAre("z", "a.txt", "B.txt", "c.pdf", "d.txt"));
  browser.setSort(BrowserSortField::size, SortDirection::descending);
  EXPECT_THAT(names(), ElementsAre("z", "c.pdf", "a.txt", "B.txt", "d.txt"));
  browser.setSort(BrowserSortField::name, SortDirection::descending);

  browser.toggleSelect("z");
  browser.setFilter(" .TXT ");
  browser.extendSelectionTo("a.txt");  // The anchor is hidden: this only toggles.
  browser.extendSelectionTo("d.txt");
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("z", "a.txt", "d.txt", "B.txt"));
  EXPECT_TRUE(browser_->actions().state().canDelete && !browser_->actions().state().canRename);

  fs::remove(remote_ / "d.txt");
  await(browser.refresh());
  EXPECT_THAT(names(), ElementsAre("B.txt", "a.txt"));
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("z", "a.txt", "B.txt"));
}

TEST_F(LocalDrive, ALongListingComesSortedAndOnlyTheNewestOneIsShown) {
  for (int i = 0; i < 1700; ++i) WriteFile(remote_ / ("long/" + std::to_string(i)), "");
  open("Work");
  const Task<> superseded = browser_->controller.enterFolder(entry("long"));
  await(browser_->controller.navigateTo(0));
  EXPECT_TRUE(::test::RunUntil([&] { return superseded.isReady(); }));
  EXPECT_THAT(names(), ElementsAre("long"));
  enter("long");
  EXPECT_EQ(shown().loaded, 1700);
  EXPECT_TRUE(names().size() == 1700 && std::ranges::is_sorted(names()));
}

TEST_P(EveryRemote, NoChangeReplacesWhatWasMadeElsewhereSinceTheListing) {
  writeTree(remote_.root,
            {{"a.txt", "mine"}, {"a (1).txt", "also mine"}, {"dir/x", "x"}, {"to/", ""}});
  open("Work");
  writeTree(
      remote_.root,
      {{"Caf\u00e9", "theirs"}, {"full/keep", "k"}, {"to/A.TXT", "theirs"}, {"to/dir/keep", "k"}});
  const DiskTree before = treeOf(remote_.root);
  BrowseController& browser = browser_->controller;
  constexpr auto kTaken = FileOpErrorKind::alreadyExists;
  EXPECT_TRUE(failsAs(kTaken, browser.rename("Work", entry("a.txt"), "cafe\u0301")));
  EXPECT_TRUE(failsAs(kTaken, browser.rename("Work", entry("dir"), "full")));
  EXPECT_TRUE(failsAs(kTaken, browser.createFolder("Work", "", "FULL")));
  EXPECT_EQ(treeOf(remote_.root), before);

  EXPECT_THAT(await(browser.moveSelected(select({"a.txt", "a (1).txt", "dir"}), "to")), IsEmpty());
  await(browser.rename("Work", entry("to"), "To"));
  await(browser.createFolder("Work", "", "a\\b"));
  EXPECT_THAT(names(), ElementsAre("a\\b", "To"));
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"Caf\u00e9", "theirs"},
                                            {"full/keep", "k"},
                                            {"a\\b/", ""},
                                            {"To/A.TXT", "theirs"},
                                            {"To/a (2).txt", "mine"},
                                            {"To/a (1).txt", "also mine"},
                                            {"To/dir/keep", "k"},
                                            {"To/dir (1)/x", "x"}}));
}

TEST_P(EveryRemote, NorWhatIsMadeWhileABatchIsMoved) {
  writeTree(remote_.root, {{"1", "mine"}, {"2", "mine"}, {"to/other", "o"}});
  open("Work");
  // First the source is listed, and then the destination.
  afterNextListing([&] { afterNextListing([&] { WriteFile(remote_ / "to/2", "theirs"); }); });
  EXPECT_EQ(await(browser_->controller.moveSelected(select({"1", "2"}), "to")).size(), 1u);
  EXPECT_EQ(treeOf(remote_.root),
            (DiskTree{{"2", "mine"}, {"to/1", "mine"}, {"to/2", "theirs"}, {"to/other", "o"}}));
}

TEST_P(EveryRemote, DeletingATreeSparesTheTargetsOfItsLinks) {
  writeTree(remote_.root, {{"target/keep", "k"}, {"tree/sub/file", "f"}, {"tree/empty/", ""}});
  if (GetParam() != Remote::Kind::kWebDav) {
    fs::create_directory_symlink("../../target", remote_ / "tree/sub/link");
    fs::create_directory_symlink("target", remote_ / "top link");
  }
  open("Work");
  QStringList doomed = names();
  doomed.removeAll("target");
  EXPECT_THAT(await(browser_->controller.deleteSelected(select(doomed))), IsEmpty());
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"target/keep", "k"}}));
}

TEST_P(EveryRemote, ALinkThatCannotBeDeletedKeepsItsTargetToo) {
  if (GetParam() == Remote::Kind::kWebDav) return;
  writeTree(remote_.root, {{"target/keep", "k"}, {"fixed/", ""}});
  const std::string fixed = remote_ / "fixed";
  fs::create_directory_symlink("../target", fixed + "/link");
  ASSERT_EQ(::test::Shell("mount --bind -o ro " + fixed + " " + fixed).status, 0);
  if (GetParam() != Remote::Kind::kFolder) {  // A server has the mounts of its start.
    remote_.storage->Stop();
    remote_.storage->Start();
  }
  open("Work");
  EXPECT_EQ(await(browser_->controller.deleteSelected(select({"fixed"}))).size(), 1u);
  EXPECT_EQ(::test::Shell("umount " + fixed).status, 0);
  EXPECT_TRUE(fs::exists(remote_ / "target/keep"));
}

TEST_F(BrowserTest, SoDoesALinkThatAnFtpServerListsAsAPlainFolder) {
  ::test::FtpStorage storage(::test::ServerKind::kProFtpd, {{"CONFIG", "ShowSymlinks off"}});
  writeTree(storage.OnDisk(""), {{"target/keep", "k"}, {"fixed/", ""}, {"free/sub/file", "f"}});
  const std::string fixed = storage.OnDisk("/fixed");
  fs::create_directory_symlink("../target", fixed + "/link");
  fs::create_directory_symlink("../target", storage.OnDisk("/free/link"));
  ASSERT_EQ(::test::Shell("mount --bind -o ro " + fixed + " " + fixed).status, 0);
  storage.server().Restart();
  addDrive("Work", storage.Drive());
  open("Work");
  EXPECT_THAT(await(browser_->controller.deleteSelected(select({"free"}))), IsEmpty());
  enter("fixed");
  EXPECT_THAT(await(browser_->repository.fileJsonFor(QString("Work"), entry("link"))),
              testing::Not(testing::HasSubstr(R"("ctx":"link")")));
  EXPECT_EQ(await(browser_->controller.deleteSelected(select({"link"}))).size(), 1u);
  EXPECT_EQ(::test::Shell("umount " + fixed).status, 0);
  EXPECT_EQ(treeOf(storage.OnDisk("")), (DiskTree{{"target/keep", "k"}, {"fixed/link", "link"}}));
}

TEST_P(EveryRemote, ADeleteThatFailsAloneStaysSelected) {
  writeTree(remote_.root, {{"1", ""}, {"2", ""}, {"3", ""}});
  open("Work");
  fs::remove(remote_ / "2");
  WriteFile(remote_ / "2/somebody's work", "w");
  const BrowseFailures failures =
      await(browser_->controller.deleteSelected(select({"1", "2", "3"})));
  ASSERT_EQ(failures.size(), 1u);
  EXPECT_EQ(failures[0].path, "2");
  EXPECT_THAT(names(), ElementsAre("2"));
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("2"));
  EXPECT_FALSE(shown().busy);
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"2/somebody's work", "w"}}));
}

TEST_P(EveryRemote, NoIdBelowARenamedFolderIsKept) {
  WriteFile(remote_ / "old/sub/file", "first");
  open("Work");
  enter("old");
  enter("sub");
  await(browser_->controller.navigateTo(0));
  await(browser_->controller.rename("Work", entry("old"), "new"));
  WriteFile(remote_ / "old/sub/file", "second");
  enter("new");
  enter("sub");
  EXPECT_THAT(await(browser_->controller.deleteSelected(select({"file"}))), IsEmpty());
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"new/sub/", ""}, {"old/sub/file", "second"}}));
}

TEST_F(LocalDrive, WorkUnderWayEndsOnItsOwnDriveAndRoot) {
  const Remote other(Remote::Kind::kFolder);
  addDrive("Other", other.storage->Drive());
  DiskTree both;
  for (int i = 0; i < 20; ++i) both["doomed/" + std::to_string(i)] = "";
  both["file"] = both["last"] = "theirs";
  writeTree(other.root, both);
  writeTree(remote_.root, both);
  WriteFile(remote_ / "file", "ours");
  open("Work");
  Task<BrowseFailures> download =
      browser_->transfers.downloadEntries("Work", "", select({"file"}).entries);
  Task<BrowseFailures> deletion = browser_->controller.deleteSelected(select({"doomed", "last"}));
  addDrive("Work", other.storage->Drive());
  spawn(browser_->controller.driveEdited("Work", true, readyTask()));
  open("Other");
  EXPECT_THAT(await(std::move(deletion)), IsEmpty());
  await(std::move(download));
  awaitTransfers();
  EXPECT_THAT(names(), ElementsAre("doomed", "file", "last"));
  EXPECT_EQ(treeOf(other.root), both);
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"file", "ours"}}));
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"file", "ours"}}));
}

TEST_F(LocalDrive, AfterItsRootWasChangedAFolderLandsInTheNewOne) {
  const Remote moved(Remote::Kind::kFolder);
  WriteFile(remote_ / "photos/old", "");
  WriteFile(local_ / "photos/new", "n");
  open("Work");
  enter("photos");
  addDrive("Work", moved.storage->Drive());
  await(browser_->controller.driveEdited("Work", true, readyTask()));
  upload({"photos"});
  awaitTransfers();
  EXPECT_EQ(treeOf(moved.root), (DiskTree{{"photos/new", "n"}}));
  EXPECT_FALSE(Exists(remote_ / "photos/new"));
}

TEST_F(BrowserTest, TwinsAreToldApartAlsoWhenTheirNumbersShift) {
  ::test::FollowedGoogleDriveStorage google;
  fake::Tree& tree = google.service().tree();
  for (const char* content : {"1", "2", "3"}) tree.AddFile(tree.root_id(), "a.txt", content);
  tree.AddFile(tree.root_id(), "a (1).txt", "real");
  addDrive("Google", google.Drive());
  open("Google");
  ASSERT_THAT(names(), ElementsAre("a (1).txt", "a (2).txt", "a (3).txt", "a.txt"));
  download(names());
  awaitTransfers();
  DiskTree contents;
  for (const FileEntryRef& entry : shown().entries) {
    contents[entry->name.toStdString()] = tree.Get(entry->remoteId.toStdString())->content();
  }
  EXPECT_EQ(treeOf(downloads_.path()), contents);

  for (const char* name : {"a.txt", "a (2).txt"}) {
    EXPECT_THAT(await(browser_->controller.deleteSelected(select({name}))), IsEmpty());
  }
  std::vector<std::string> left;
  for (const fake::Item& item : tree.Children(tree.root_id())) left.push_back(item.content());
  EXPECT_THAT(left, testing::UnorderedElementsAre("real", contents["a (3).txt"]));
}

TEST_F(BrowserTest, ADriveThatCannotBeOpenedSaysWhy) {
  addDrive("No connector", {.type = "s3"});
  const auto text_for = [&](const char* drive) {
    await(browser_->controller.openDrive(drive));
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

TEST_F(BrowserTest, AServerThatHasGoneIsNamedAsTheReasonInASubfolderToo) {
  const Remote remote(Remote::Kind::kWebDav);
  addDrive("Work", remote.storage->Drive());
  writeTree(remote.root, {{"folder/a", "x"}});
  open("Work");
  remote.storage->Stop();
  await(browser_->controller.enterFolder(entry("folder")));
  const auto failure = errorAs<FileListException>(shown().error);
  EXPECT_TRUE(failure && failure->kind == FileListErrorKind::network);
  remote.storage->Start();
}

TEST_F(LocalDrive, ADriveWhoseListingFailedIsListedAnewWhenItIsPickedAgain) {
  writeTree(remote_.root, {{"a", "x"}});
  fs::rename(remote_.root, remote_.root + " away");
  await(browser_->controller.openDrive("Work"));
  ASSERT_TRUE(shown().error);
  fs::rename(remote_.root + " away", remote_.root);
  await(browser_->controller.openDrive("Work"));
  EXPECT_FALSE(shown().error);
  EXPECT_EQ(names(), QStringList("a"));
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
