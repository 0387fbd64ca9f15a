// The page by its controls. What the commands do to files is tested more closely in ui/browse.
#include <sys/mount.h>
#include <sys/stat.h>

#include <QQuickItem>
#include <filesystem>

#include "common/files.h"
#include "ui/screens/browse/tests/page_fixture.h"

namespace ui {
namespace {

namespace fs = std::filesystem;
using ::test::WriteFile;
using testing::ElementsAre;

class WebDavPage : public BrowsePageTest {
 protected:
  void openWith(const DiskTree& files) {
    writeTree(remote_.root, files);
    openDrive(guid_);
  }

  Remote remote_{Remote::Kind::kWebDav};
  const QString guid_ = addDrive("Work", remote_.storage->Drive());
};

TEST_F(BrowsePageTest, TheLauncherAndTheChipFindAndOpenDrives) {
  ui_.waitText("browse.launcher.empty", "No drive can be browsed.");
  picture("launcher-empty");
  const Remote photos(Remote::Kind::kFolder), server(Remote::Kind::kSftp);
  WriteFile(photos / "a/b/c/d/file", "");
  const QString first = addDrive("Photos", photos.storage->Drive());
  const QString second = addDrive("Build server", server.storage->Drive());
  const QString broken = addDrive("Archive", {.type = "s3"});

  openDrive(first);
  for (const char* folder : {"a", "a/b", "a/b/c", "a/b/c/d"})
    ui_.doubleClick(QString("browse.row.") + folder);
  ui_.wait("browse.row.a/b/c/d/file");
  EXPECT_THAT(
      ui_.keys("browse.breadcrumb."),
      ElementsAre("browse.breadcrumb.home", "browse.breadcrumb.root", "browse.breadcrumb.ellipsis",
                  "browse.breadcrumb.2", "browse.breadcrumb.3", "browse.breadcrumb.4"));
  ui_.click("browse.breadcrumb.2");
  ui_.wait("browse.row.a/b/c");

  ui_.click("browse.chip");
  picture("chip");
  ui_.type("browse.chip.search", "sftp");
  EXPECT_THAT(ui_.keys("browse.chip.item."), ElementsAre("browse.chip.item." + second));
  server.storage->Freeze();
  ui_.click("browse.chip.item." + second);
  ui_.wait("browse.connecting");
  ui_.picture("browse", "connecting");
  ui_.click("browse.connecting.cancel");
  server.storage->Thaw();

  ui_.click("browse.launcher.card." + broken);
  ui_.wait("browse.retry");
  picture("failed");
  ui_.click("browse.breadcrumb.home");
  EXPECT_TRUE(ui_.text("browse.launcher.recent." + first).contains("Photos"));
  picture("launcher");
  ui_.type("browse.launcher.search", "photos");
  ui_.press(Qt::Key_Return);
  ui_.wait("browse.row.a/b/c");
  ui_.click("browse.chip");
  ui_.type("browse.chip.search", "build");
  ui_.press(Qt::Key_Return);
  ui_.waitText("browse.breadcrumb.root", "Build server");
  ui_.click("browse.breadcrumb.home");
  ui_.type("browse.launcher.search", "nothing");
  ui_.wait("browse.launcher.noResult");

  shell_.navigation.set(NavDestination::drives);
  host_.requestBrowseOpen(first);
  ui_.wait("browse.row.a/b/c");
}

TEST_F(WebDavPage, OnceTheServerIsBackTheErrorGoesByItself) {
  remote_.storage->Stop();
  ui_.click("browse.launcher.card." + guid_);
  ui_.wait("browse.retry");
  WriteFile(remote_ / "a", "");
  const auto come_back = [&] {
    shell_.windowActive.set(false);
    shell_.windowActive.set(true);
  };
  come_back();
  EXPECT_TRUE(ui_.has("browse.retry"));
  remote_.storage->Start();
  ui_.waitUntil("the listing", [&] { return come_back(), ui_.has("browse.row.a"); });
}

TEST_F(WebDavPage, SortFilterClicksKeysAndTheMenuActOnTheRightRows) {
  openWith({{"Archive 2024/", ""},
            {"Shared/x", ""},
            {"Sketches/", ""},
            {"budget.xlsx", std::string(48200, 'x')},
            {"demo.mp4", std::string(3400000, 'x')},
            {"<b>logo.png", std::string(9100, 'x')},
            {"notes.txt", "n"},
            {"report.pdf", std::string(720000, 'x')},
            {"tool.py", "py"}});
  ui_.waitText("browse.table.status", "3 folders · 6 files");
  picture("listing");
  ui_.click("browse.table.head.size");
  ui_.click("browse.table.head.size");
  EXPECT_EQ(rows().mid(2, 3), QStringList({"Sketches", "demo.mp4", "report.pdf"}));

  select("demo.mp4");
  ui_.click("browse.row.budget.xlsx", Qt::ShiftModifier);
  EXPECT_THAT(selected(), ElementsAre("demo.mp4", "report.pdf", "budget.xlsx"));
  EXPECT_EQ(ui_.tooltip("browse.toolbar.rename"), "Only when one item is selected.");
  ui_.rightClick("browse.row.report.pdf");
  ui_.waitText("browse.menu.delete", "Delete 3 items…");
  EXPECT_FALSE(ui_.has("browse.menu.rename"));
  picture("selection-menu");
  ui_.press(Qt::Key_Escape);
  ui_.waitGone("browse.menu.delete");
  // Beside an open menu, a right click opens that of another row, and a left one only closes it.
  ui_.rightClick("browse.row.Sketches");
  ui_.wait("browse.menu.rename");
  ui_.rightClick("browse.row.notes.txt.check");
  ui_.wait("browse.menu.rename");
  EXPECT_THAT(selected(), ElementsAre("notes.txt"));
  ui_.click("browse.row.tool.py");
  ui_.waitGone("browse.menu.rename");
  EXPECT_THAT(selected(), ElementsAre("notes.txt"));
  ui_.rightClick("browse.row.notes.txt");
  ui_.click("browse.menu.refresh");
  awaitListing();
  EXPECT_FALSE(ui_.has("browse.menu.refresh"));
  ui_.hover("browse.row.notes.txt");
  ui_.click("browse.row.notes.txt.kebab");
  ui_.wait("browse.menu.rename");
  EXPECT_THAT(selected(), ElementsAre("notes.txt"));
  host_.announcesDownloads = [] { return readyTask(true); };
  ui_.click("browse.menu.download");
  ui_.click("browse.downloadDone.show");
  EXPECT_THAT(desktop_.revealed, ElementsAre(QString::fromStdString(downloads_ / "notes.txt")));

  ui_.type("browse.toolbar.filter", " S ");
  ui_.waitText("browse.table.status", "2 folders · 2 files");
  ui_.click("browse.table.selectAll");
  ui_.waitText("browse.table.selected", "4 selected");
  ui_.click("browse.table.selectAll");
  select("Shared");
  ui_.press(Qt::Key_Return);
  ui_.wait("browse.row.Shared/x");
  EXPECT_EQ(ui_.text("browse.toolbar.filter"), "");
  ui_.click("browse.breadcrumb.root");
  awaitListing();

  theme_mode_.set(ThemeMode::dark);
  select("report.pdf");
  ui_.waitUntil("the dark theme", [&] { return !theme_.changing(); });
  ui_.picture("browse", "listing-dark");
  theme_mode_.set(ThemeMode::light);
  l10n_.setLocale(Locale{"he"});
  ui_.waitUntil("the light theme", [&] { return !theme_.changing(); });
  ui_.picture("browse", "listing-hebrew");
  l10n_.setLocale(Locale{"en"});
  ui_.resize(860, 600);
  EXPECT_FALSE(ui_.text("browse.toolbar").contains("New folder"));
  ui_.picture("browse", "listing-compact");
}

TEST_F(WebDavPage, NewFolderRenameMoveAndDelete) {
  openWith({{"a.txt", "mine"}, {"b.txt", "b"}, {"docs/a.txt", "theirs"}, {"docs/deep/", ""}});
  ui_.click("browse.toolbar.newFolder");
  ui_.type("browse.name.field", "docs");
  EXPECT_FALSE(ui_.enabled("browse.name.ok"));
  picture("name-dialog");
  ui_.type("browse.name.field", " new ");
  ui_.press(Qt::Key_Return);
  ui_.waitGone("browse.name.dialog");

  WriteFile(remote_ / "c.txt", "made elsewhere");
  select("b.txt");
  ui_.click("browse.toolbar.rename");
  ui_.type("browse.name.field", "c.txt");
  ui_.click("browse.name.ok");
  ui_.waitUntil("the refusal",
                [&] { return ui_.text("browse.name.dialog").contains("is already there."); });
  ui_.type("browse.name.field", "d.txt");
  ui_.click("browse.name.ok");
  ui_.wait("browse.row.d.txt");

  select("a.txt");
  select("new");
  ui_.click("browse.toolbar.move");
  ui_.wait("browse.move.folder.new");
  EXPECT_FALSE(ui_.enabled("browse.move.ok") || ui_.enabled("browse.move.folder.new"));
  ui_.click("browse.move.folder.docs");
  ui_.wait("browse.move.folder.docs/deep");
  picture("move-dialog");
  ui_.click("browse.move.ok");
  ui_.waitGone("browse.row.a.txt");

  dragRow("docs", "browse.drop.crumb.0");  // It is there already.
  dragRow("d.txt", "browse.drop.folder.docs", "row-drag");
  ui_.waitGone("browse.row.d.txt");
  ui_.doubleClick("browse.row.docs");
  dragRow("docs/a.txt", "browse.drop.crumb.0");
  ui_.waitGone("browse.row.docs/a.txt");
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"a.txt", "theirs"},
                                            {"c.txt", "made elsewhere"},
                                            {"docs/a (1).txt", "mine"},
                                            {"docs/d.txt", "b"},
                                            {"docs/deep/", ""},
                                            {"docs/new/", ""}}));
}

TEST_F(WebDavPage, ADeleteAsksFirstAndListsWhatFailed) {
  openWith({{"folder/x", ""}, {"gone", ""}, {"last", ""}});
  for (const char* path : {"gone", "last"}) select(path);
  ui_.type("browse.toolbar.filter", "fold");
  ui_.waitGone("browse.row.gone");
  ui_.click("browse.row.folder");
  ui_.press(Qt::Key_Delete);  // While the click may still be the first of two.
  ui_.waitText("browse.delete.names", "gone · last · folder");
  ui_.wait("browse.delete.warning");
  picture("delete-dialog");
  ui_.click("browse.delete.cancel");
  EXPECT_EQ(treeOf(remote_.root).size(), 3u);
  ui_.type("browse.toolbar.filter", "");

  fs::remove(remote_ / "gone");
  ui_.click("browse.toolbar.delete");
  remote_.storage->Freeze();
  ui_.click("browse.delete.ok");
  ui_.wait("browse.table.busy");
  remote_.storage->Thaw();
  ui_.waitText("browse.failures.row.gone", "gone\nIt is not there any more.");
  picture("failure-dialog");
  ui_.click("browse.failures.close");
  EXPECT_THAT(rows(), ElementsAre("gone"));
  EXPECT_THAT(selected(), ElementsAre("gone"));
  ui_.click("browse.toolbar.refresh");
  ui_.wait("browse.emptyFolder");
  picture("empty-folder");
}

TEST_F(WebDavPage, DropsAreCopiedAndConflictsAskedAbout) {
  writeTree(local_.path(), {{"a.txt", "new"}, {"tree/b.txt", "b"}});
  openWith({{"a.txt", "old"}, {"a (3).txt", ""}});
  EXPECT_EQ(dropFiles({"a.txt", "tree"}, "drop-overlay"), Qt::CopyAction);
  ui_.click("browse.conflict.cancel");
  EXPECT_EQ(treeOf(remote_.root).size(), 2u);

  remote_.storage->Freeze();
  dropFiles({"a.txt", "tree"});
  ui_.waitText("browse.table.status", "Reading — 0 items…");
  remote_.storage->Thaw();
  ui_.click("browse.conflict.keepBoth");
  EXPECT_EQ(ui_.text("browse.table.status"), "0 folders · 2 files");
  picture("conflict-dialog");
  ui_.click("browse.conflict.apply");
  ui_.wait("browse.row.a (4).txt");
  awaitTransfers();

  desktop_.choice = QStringList(QString::fromStdString(local_ / "a.txt"));
  ui_.click("browse.toolbar.upload");
  ui_.click("browse.toolbar.upload.files");
  ui_.click("browse.conflict.overwrite");
  ui_.click("browse.conflict.apply");
  ui_.waitUntil("the new file", [&] { return ReadWholeFile(remote_ / "a.txt") == "new"; });
  awaitTransfers();
  EXPECT_EQ(
      treeOf(remote_.root),
      (DiskTree{{"a.txt", "new"}, {"a (3).txt", ""}, {"a (4).txt", "new"}, {"tree/b.txt", "b"}}));

  writeHugeFile(remote_ / "a.txt");
  select("a.txt");
  ui_.click("browse.toolbar.download");
  ui_.waitText("browse.table.transfers", "1 transferring");
  EXPECT_EQ(shell_.activeTransfers.state(), 1);
  ui_.click("browse.table.transfers.cancel");
  ui_.waitGone("browse.table.transfers");
}

TEST_F(WebDavPage, AServerThatGoesLeavesTheListingUnderABanner) {
  openWith({{"a.txt", ""}, {"docs/", ""}});
  remote_.storage->Stop();
  ui_.click("browse.toolbar.refresh");
  ui_.wait("browse.errorBanner");
  EXPECT_TRUE(ui_.text("browse.errorBanner").contains("Cannot reach the server"));
  EXPECT_FALSE(ui_.text("browse.errorBanner").contains("GetFileList"));
  EXPECT_THAT(rows(), ElementsAre("docs", "a.txt"));
  EXPECT_FALSE(ui_.enabled("browse.toolbar.upload"));
  picture("error-banner");
  remote_.storage->Start();
  ui_.click("browse.errorBanner.retry");
  awaitListing();
  EXPECT_FALSE(ui_.has("browse.errorBanner"));
}

TEST_F(BrowsePageTest, AHugeFolderIsCutShortAndOnlyRowsInSightAreMade) {
  const Remote remote(Remote::Kind::kFolder);
  ASSERT_EQ(mount("none", remote.root.c_str(), "tmpfs", 0, nullptr), 0);
  for (int i = 0; i <= 100000; ++i) mknod((remote / std::to_string(i)).c_str(), S_IFREG, 0);
  ui_.click("browse.launcher.card." + addDrive("Huge", remote.storage->Drive()));
  ASSERT_TRUE(::test::RunUntil([&] { return host_.browser.actions().state().folderReady; },
                               std::chrono::minutes(3)));
  umount(remote.root.c_str());
  ui_.wait("browse.table.truncated");
  ui_.picture("browse", "truncated");
  EXPECT_FALSE(rows().isEmpty() || rows().size() > 100);

  ui_.wheel("browse.table.list", 20);
  const QStringList in_sight = rows();
  shell_.navigation.set(NavDestination::drives);
  ui_.waitGone("browse.table");
  shell_.navigation.set(NavDestination::browse);
  ui_.wait("browse.row." + in_sight[in_sight.size() / 2]);
  ui_.type("browse.toolbar.filter", "99998");
  ui_.waitText("browse.table.status", "0 folders · 1 file");
  select("99998");
}

}  // namespace
}  // namespace ui
