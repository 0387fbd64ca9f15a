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
  void OpenWith(const DiskTree& files) {
    WriteTree(remote_.root, files);
    OpenDrive(guid_);
  }

  Remote remote_{Remote::Kind::kWebDav};
  const QString guid_ = AddDrive("Work", remote_.storage->Drive());
};

TEST_F(BrowsePageTest, TheLauncherAndTheChipFindAndOpenDrives) {
  ui_.WaitText("browse.launcher.empty", "No drive can be browsed.");
  Picture("launcher-empty");
  const Remote photos(Remote::Kind::kFolder), server(Remote::Kind::kSftp);
  WriteFile(photos / "a/b/c/d/file", "");
  const QString first = AddDrive("Photos", photos.storage->Drive());
  const QString second = AddDrive("Build server", server.storage->Drive());
  const QString broken = AddDrive("Archive", {.type = "s3"});

  OpenDrive(first);
  for (const char* folder : {"a", "a/b", "a/b/c", "a/b/c/d"})
    ui_.DoubleClick(QString("browse.row.") + folder);
  ui_.Wait("browse.row.a/b/c/d/file");
  EXPECT_THAT(
      ui_.Keys("browse.breadcrumb."),
      ElementsAre("browse.breadcrumb.home", "browse.breadcrumb.root", "browse.breadcrumb.ellipsis",
                  "browse.breadcrumb.2", "browse.breadcrumb.3", "browse.breadcrumb.4"));
  ui_.Click("browse.breadcrumb.2");
  ui_.Wait("browse.row.a/b/c");

  ui_.Click("browse.chip");
  Picture("chip");
  ui_.Type("browse.chip.search", "sftp");
  EXPECT_THAT(ui_.Keys("browse.chip.item."), ElementsAre("browse.chip.item." + second));
  server.storage->Freeze();
  ui_.Click("browse.chip.item." + second);
  ui_.Wait("browse.connecting");
  ui_.Picture("browse", "connecting");
  ui_.Click("browse.connecting.cancel");
  server.storage->Thaw();

  ui_.Click("browse.launcher.card." + broken);
  ui_.Wait("browse.retry");
  Picture("failed");
  ui_.Click("browse.breadcrumb.home");
  EXPECT_TRUE(ui_.Text("browse.launcher.recent." + first).contains("Photos"));
  Picture("launcher");
  ui_.Type("browse.launcher.search", "photos");
  ui_.Press(Qt::Key_Return);
  ui_.Wait("browse.row.a/b/c");
  ui_.Click("browse.chip");
  ui_.Type("browse.chip.search", "build");
  ui_.Press(Qt::Key_Return);
  ui_.WaitText("browse.breadcrumb.root", "Build server");
  ui_.Click("browse.breadcrumb.home");
  ui_.Type("browse.launcher.search", "nothing");
  ui_.Wait("browse.launcher.noResult");

  shell_.navigation.Set(NavDestination::drives);
  host_.requestBrowseOpen(first);
  ui_.Wait("browse.row.a/b/c");
}

TEST_F(WebDavPage, SortFilterClicksKeysAndTheMenuActOnTheRightRows) {
  OpenWith({{"Archive 2024/", ""},
            {"Shared/x", ""},
            {"Sketches/", ""},
            {"budget.xlsx", std::string(48200, 'x')},
            {"demo.mp4", std::string(3400000, 'x')},
            {"<b>logo.png", std::string(9100, 'x')},
            {"notes.txt", "n"},
            {"report.pdf", std::string(720000, 'x')},
            {"tool.py", "py"}});
  ui_.WaitText("browse.table.status", "3 folders · 6 files");
  Picture("listing");
  ui_.Click("browse.table.head.size");
  ui_.Click("browse.table.head.size");
  EXPECT_EQ(Rows().mid(2, 3), QStringList({"Sketches", "demo.mp4", "report.pdf"}));

  Select("demo.mp4");
  ui_.Click("browse.row.budget.xlsx", Qt::ShiftModifier);
  EXPECT_THAT(Selected(), ElementsAre("demo.mp4", "report.pdf", "budget.xlsx"));
  EXPECT_EQ(ui_.Tooltip("browse.toolbar.rename"), "Only when one item is selected.");
  ui_.RightClick("browse.row.report.pdf");
  ui_.WaitText("browse.menu.delete", "Delete 3 items…");
  EXPECT_FALSE(ui_.Has("browse.menu.rename"));
  Picture("selection-menu");
  ui_.Press(Qt::Key_Escape);
  ui_.WaitGone("browse.menu.delete");
  // Beside an open menu, a right click opens that of another row, and a left one only closes it.
  ui_.RightClick("browse.row.Sketches");
  ui_.Wait("browse.menu.rename");
  ui_.RightClick("browse.row.notes.txt.check");
  ui_.Wait("browse.menu.rename");
  EXPECT_THAT(Selected(), ElementsAre("notes.txt"));
  ui_.Click("browse.row.tool.py");
  ui_.WaitGone("browse.menu.rename");
  EXPECT_THAT(Selected(), ElementsAre("notes.txt"));
  ui_.RightClick("browse.row.notes.txt");
  ui_.Click("browse.menu.refresh");
  AwaitListing();
  EXPECT_FALSE(ui_.Has("browse.menu.refresh"));
  ui_.Hover("browse.row.notes.txt");
  ui_.Click("browse.row.notes.txt.kebab");
  ui_.Wait("browse.menu.rename");
  EXPECT_THAT(Selected(), ElementsAre("notes.txt"));
  host_.announcesDownloads = [] { return Ready(true); };
  ui_.Click("browse.menu.download");
  ui_.Click("browse.downloadDone.show");
  EXPECT_THAT(desktop_.revealed, ElementsAre(QString::fromStdString(downloads_ / "notes.txt")));

  ui_.Type("browse.toolbar.filter", " S ");
  ui_.WaitText("browse.table.status", "2 folders · 2 files");
  ui_.Click("browse.table.selectAll");
  ui_.WaitText("browse.table.selected", "4 selected");
  ui_.Click("browse.table.selectAll");
  Select("Shared");
  ui_.Press(Qt::Key_Return);
  ui_.Wait("browse.row.Shared/x");
  EXPECT_EQ(ui_.Text("browse.toolbar.filter"), "");
  ui_.Click("browse.breadcrumb.root");
  AwaitListing();

  theme_mode_.Set(ThemeMode::dark);
  Select("report.pdf");
  ui_.WaitUntil("the dark theme", [&] { return !theme_.changing(); });
  ui_.Picture("browse", "listing-dark");
  theme_mode_.Set(ThemeMode::light);
  l10n_.SetLocale(Locale{"he"});
  ui_.WaitUntil("the light theme", [&] { return !theme_.changing(); });
  ui_.Picture("browse", "listing-hebrew");
  l10n_.SetLocale(Locale{"en"});
  ui_.Resize(860, 600);
  EXPECT_FALSE(ui_.Text("browse.toolbar").contains("New folder"));
  ui_.Picture("browse", "listing-compact");
}

TEST_F(WebDavPage, NewFolderRenameMoveAndDelete) {
  OpenWith({{"a.txt", "mine"}, {"b.txt", "b"}, {"docs/a.txt", "theirs"}, {"docs/deep/", ""}});
  ui_.Click("browse.toolbar.newFolder");
  ui_.Type("browse.name.field", "docs");
  EXPECT_FALSE(ui_.Enabled("browse.name.ok"));
  Picture("name-dialog");
  ui_.Type("browse.name.field", " new ");
  ui_.Press(Qt::Key_Return);
  ui_.WaitGone("browse.name.dialog");

  WriteFile(remote_ / "c.txt", "made elsewhere");
  Select("b.txt");
  ui_.Click("browse.toolbar.rename");
  ui_.Type("browse.name.field", "c.txt");
  ui_.Click("browse.name.ok");
  ui_.WaitUntil("the refusal",
                [&] { return ui_.Text("browse.name.dialog").contains("is already there."); });
  ui_.Type("browse.name.field", "d.txt");
  ui_.Click("browse.name.ok");
  ui_.Wait("browse.row.d.txt");

  Select("a.txt");
  Select("new");
  ui_.Click("browse.toolbar.move");
  ui_.Wait("browse.move.folder.new");
  EXPECT_FALSE(ui_.Enabled("browse.move.ok") || ui_.Enabled("browse.move.folder.new"));
  ui_.Click("browse.move.folder.docs");
  ui_.Wait("browse.move.folder.docs/deep");
  Picture("move-dialog");
  ui_.Click("browse.move.ok");
  ui_.WaitGone("browse.row.a.txt");

  DragRow("docs", "browse.drop.crumb.0");  // It is there already.
  DragRow("d.txt", "browse.drop.folder.docs", "row-drag");
  ui_.WaitGone("browse.row.d.txt");
  ui_.DoubleClick("browse.row.docs");
  DragRow("docs/a.txt", "browse.drop.crumb.0");
  ui_.WaitGone("browse.row.docs/a.txt");
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"a.txt", "theirs"},
                                            {"c.txt", "made elsewhere"},
                                            {"docs/a (1).txt", "mine"},
                                            {"docs/d.txt", "b"},
                                            {"docs/deep/", ""},
                                            {"docs/new/", ""}}));
}

TEST_F(WebDavPage, ADeleteAsksFirstAndListsWhatFailed) {
  OpenWith({{"folder/x", ""}, {"gone", ""}, {"last", ""}});
  for (const char* path : {"gone", "last"}) Select(path);
  ui_.Type("browse.toolbar.filter", "fold");
  ui_.WaitGone("browse.row.gone");
  ui_.Click("browse.row.folder");
  ui_.Press(Qt::Key_Delete);  // While the click may still be the first of two.
  ui_.WaitText("browse.delete.names", "gone · last · folder");
  ui_.Wait("browse.delete.warning");
  Picture("delete-dialog");
  ui_.Click("browse.delete.cancel");
  EXPECT_EQ(TreeOf(remote_.root).size(), 3u);
  ui_.Type("browse.toolbar.filter", "");

  fs::remove(remote_ / "gone");
  ui_.Click("browse.toolbar.delete");
  remote_.storage->Freeze();
  ui_.Click("browse.delete.ok");
  ui_.Wait("browse.table.busy");
  remote_.storage->Thaw();
  ui_.WaitText("browse.failures.row.gone", "gone\nIt is not there any more.");
  Picture("failure-dialog");
  ui_.Click("browse.failures.close");
  EXPECT_THAT(Rows(), ElementsAre("gone"));
  EXPECT_THAT(Selected(), ElementsAre("gone"));
  ui_.Click("browse.toolbar.refresh");
  ui_.Wait("browse.emptyFolder");
  Picture("empty-folder");
}

TEST_F(WebDavPage, DropsAreCopiedAndConflictsAskedAbout) {
  WriteTree(local_.path(), {{"a.txt", "new"}, {"tree/b.txt", "b"}});
  OpenWith({{"a.txt", "old"}, {"a (3).txt", ""}});
  EXPECT_EQ(DropFiles({"a.txt", "tree"}, "drop-overlay"), Qt::CopyAction);
  ui_.Click("browse.conflict.cancel");
  EXPECT_EQ(TreeOf(remote_.root).size(), 2u);

  remote_.storage->Freeze();
  DropFiles({"a.txt", "tree"});
  ui_.WaitText("browse.table.status", "Reading — 0 items…");
  remote_.storage->Thaw();
  ui_.Click("browse.conflict.keepBoth");
  EXPECT_EQ(ui_.Text("browse.table.status"), "0 folders · 2 files");
  Picture("conflict-dialog");
  ui_.Click("browse.conflict.apply");
  ui_.Wait("browse.row.a (4).txt");
  AwaitTransfers();

  desktop_.choice = QStringList(QString::fromStdString(local_ / "a.txt"));
  ui_.Click("browse.toolbar.upload");
  ui_.Click("browse.toolbar.upload.files");
  ui_.Click("browse.conflict.overwrite");
  ui_.Click("browse.conflict.apply");
  ui_.WaitUntil("the new file", [&] { return ReadWholeFile(remote_ / "a.txt") == "new"; });
  AwaitTransfers();
  EXPECT_EQ(
      TreeOf(remote_.root),
      (DiskTree{{"a.txt", "new"}, {"a (3).txt", ""}, {"a (4).txt", "new"}, {"tree/b.txt", "b"}}));

  WriteHugeFile(remote_ / "a.txt");
  Select("a.txt");
  ui_.Click("browse.toolbar.download");
  ui_.WaitText("browse.table.transfers", "1 transferring");
  EXPECT_EQ(shell_.active_transfers.state(), 1);
  ui_.Click("browse.table.transfers.cancel");
  ui_.WaitGone("browse.table.transfers");
}

TEST_F(WebDavPage, AServerThatGoesLeavesTheListingUnderABanner) {
  OpenWith({{"a.txt", ""}, {"docs/", ""}});
  remote_.storage->Stop();
  ui_.Click("browse.toolbar.refresh");
  ui_.Wait("browse.errorBanner");
  EXPECT_TRUE(ui_.Text("browse.errorBanner").contains("Could not read this folder."));
  EXPECT_FALSE(ui_.Text("browse.errorBanner").contains("GetFileList"));
  EXPECT_THAT(Rows(), ElementsAre("docs", "a.txt"));
  EXPECT_FALSE(ui_.Enabled("browse.toolbar.upload"));
  Picture("error-banner");
  remote_.storage->Start();
  ui_.Click("browse.errorBanner.retry");
  AwaitListing();
  EXPECT_FALSE(ui_.Has("browse.errorBanner"));
}

TEST_F(BrowsePageTest, AHugeFolderIsCutShortAndOnlyRowsInSightAreMade) {
  const Remote remote(Remote::Kind::kFolder);
  ASSERT_EQ(mount("none", remote.root.c_str(), "tmpfs", 0, nullptr), 0);
  for (int i = 0; i <= 100000; ++i) mknod((remote / std::to_string(i)).c_str(), S_IFREG, 0);
  ui_.Click("browse.launcher.card." + AddDrive("Huge", remote.storage->Drive()));
  ASSERT_TRUE(::test::RunUntil([&] { return host_.browser.actions().state().folderReady; },
                               std::chrono::minutes(3)));
  umount(remote.root.c_str());
  ui_.Wait("browse.table.truncated");
  ui_.Picture("browse", "truncated");
  EXPECT_FALSE(Rows().isEmpty() || Rows().size() > 100);

  ui_.Wheel("browse.table.list", 20);
  const QStringList in_sight = Rows();
  shell_.navigation.Set(NavDestination::drives);
  ui_.WaitGone("browse.table");
  shell_.navigation.Set(NavDestination::browse);
  ui_.Wait("browse.row." + in_sight[in_sight.size() / 2]);
  ui_.Type("browse.toolbar.filter", "99998");
  ui_.WaitText("browse.table.status", "0 folders · 1 file");
  Select("99998");
}

}  // namespace
}  // namespace ui
