#include <fstream>

#include "ui/screens/browse/tests/page_fixture.h"

namespace ui {
namespace {

using testing::ElementsAre;

// Ann browses a drive that Bob has published to their team.
class TeamPage : public BrowsePageTest {
 protected:
  TeamPage() {
    system_.server.JoinTeam("ann@example.org", "team");
    system_.server.JoinTeam("bob@example.org", "team", /*maintainer=*/true);
    JsonObject record = ::test::StorageRecord("Team", remote_.storage->Drive());
    record.Insert("item_type", "team");
    id_ = system_.server.AddDrive(bob_, record);
    system_.server.Publish(bob_, id_);
    WriteTree(remote_.root,
              {{"mine.txt", ""}, {"theirs.txt", "old"}, {"docs/plan.docx", ""}, {"to/", ""}});
    for (const char* path : {"/theirs.txt", "/docs/plan.docx"})
      system_.server.Lock(bob_, id_, remote_.root + path, "bobs");
    ui_.WaitUntil("the team's drive", [&] {
      ReadDrives();
      return !host_.drives.state().value->empty();
    });
    guid_ = host_.drives.state().value->front().guid;
  }

  QString KeyOf(const char* control, const char* path) const {
    return control + QString::fromStdString(remote_ / path);
  }

  const Remote remote_{Remote::Kind::kFolder};
  const std::string bob_ = system_.server.NewUser("bob@example.org", "bobs");
  int id_ = 0;
  QString guid_;
};

TEST_F(TeamPage, LocksShowAndBlockUntilTheyAreReleasedOrForcedOpen) {
  OpenDrive(guid_);
  EXPECT_EQ(ui_.Tooltip("browse.row.docs.lock"), "Contains locked files");
  ui_.RightClick("browse.row.mine.txt");
  ui_.Click("browse.menu.lock");
  ui_.WaitText("browse.table.locked", "3 locked · 1 yours");
  const ::test::Drive bobs =
      system_.service.Mount(::test::Drive("Bob's", remote_.storage->Drive())
                                .With("protocol_info", "drive_id", std::to_string(id_))
                                .With("protocol_info", "item_type", "team")
                                .With("protocol_info", "user_token", bob_)
                                .With("protocol_info", "device_id", "bobs")
                                .With("protocol_info", "tfls_support", true));
  system_.service.AwaitEvent(JsonOf({{"op", "file_locked"}, {"path", bobs / "mine.txt"}}));
  EXPECT_FALSE(std::ofstream(bobs / "mine.txt"));
  system_.service.Unmount(bobs);
  ui_.RightClick("browse.row.mine.txt");
  ui_.Click("browse.menu.unlock");
  ui_.WaitGone("browse.row.mine.txt.lock");

  Select("theirs.txt");
  EXPECT_FALSE(ui_.Enabled("browse.toolbar.move") || ui_.Enabled("browse.toolbar.delete"));
  DragRow("theirs.txt", "browse.drop.folder.to");
  ui_.WaitGone("browse.row.mine.txt");
  EXPECT_EQ(shell_.notices.state()->text, "1 locked item was not moved.");
  shell_.notices.Close();
  ::test::WriteFile(local_ / "THEIRS.txt", "new");
  DropFiles({"THEIRS.txt"});
  ui_.Wait("browse.conflict.overwrite");
  EXPECT_FALSE(ui_.Enabled("browse.conflict.overwrite"));
  ui_.Click("browse.conflict.cancel");

  ui_.Click("browse.toolbar.lock");
  ui_.Hover(KeyOf("browse.lockPanel.row.", "theirs.txt"));
  Picture("lock-panel");
  ui_.Click(KeyOf("browse.lockPanel.forceUnlock.", "theirs.txt"));
  ui_.Wait(KeyOf("browse.forceUnlock.row.", "theirs.txt"));
  Picture("force-unlock-dialog");
  ui_.Click("browse.forceUnlock.ok");
  ui_.WaitGone("browse.row.theirs.txt.lock");
  EXPECT_THAT(system_.server.LockedPaths(bob_, id_), ElementsAre(remote_ / "docs/plan.docx"));
  ui_.Click(KeyOf("browse.lockPanel.goto.", "docs/plan.docx"));
  ui_.Wait("browse.row.docs/plan.docx.lock");
  ui_.Click("browse.lockPanel.close");
  ui_.WaitGone("browse.lockPanel");
}

TEST_F(TeamPage, AFileThatWasLockedAfterThePageWasOpenedIsLeftAlone) {
  ::test::WriteFile(remote_ / "second.txt", "");
  OpenDrive(guid_);
  ui_.Wait("browse.row.docs.lock");
  for (const auto& [command, file] : {std::pair("delete", "mine.txt"), {"move", "second.txt"}}) {
    Select(file);
    ui_.Click(QString("browse.toolbar.") + command);
    ui_.Wait(QString("browse.%1.dialog").arg(command));
    system_.server.Lock(bob_, id_, remote_ / file, "bobs");
    if (ui_.Has("browse.move.dialog")) ui_.Click("browse.move.folder.to");
    ui_.Click(QString("browse.%1.ok").arg(command));
    ui_.WaitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
    shell_.notices.Close();
    host_.browser.controller.clearSelection();
    EXPECT_TRUE(std::ifstream(remote_ / file));
  }

  ui_.Click("browse.toolbar.refresh");
  AwaitListing();
  system_.server.Unlock(bob_, id_, remote_ / "mine.txt", "bobs");
  Spawn(host_.browser.locks.refresh());
  ui_.WaitGone("browse.row.mine.txt.lock");
  Select("mine.txt");
  ui_.Click("browse.toolbar.rename");
  ui_.Type("browse.name.field", "renamed.txt");
  system_.server.Lock(bob_, id_, remote_ / "mine.txt", "bobs");
  ui_.Click("browse.name.ok");
  ui_.WaitUntil("the refusal",
                [&] { return ui_.Text("browse.name.dialog").contains("cannot be renamed"); });
  ui_.Press(Qt::Key_Escape);
  ui_.WaitGone("browse.name.dialog");
  for (const char* name : {"dragged.txt", "free.txt", "other.txt"})
    ::test::WriteFile(remote_ / name, "");
  ui_.Click("browse.toolbar.refresh");
  ui_.Wait("browse.row.dragged.txt");
  AwaitListing();
  host_.browser.controller.clearSelection();
  system_.server.Lock(bob_, id_, remote_ / "dragged.txt", "bobs");
  DragRow("dragged.txt", "browse.drop.folder.to");
  ui_.WaitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
  shell_.notices.Close();
  EXPECT_TRUE(std::ifstream(remote_ / "dragged.txt"));
  // What is selected while the server is asked for the locks does not go along.
  host_.browser.controller.selectOnly("free.txt");
  Spawn(host_.commands.runMoveToUnlocked("to"));
  host_.browser.controller.selectOnly("other.txt");
  ui_.WaitGone("browse.row.free.txt");
  AwaitListing();
  EXPECT_TRUE(std::ifstream(remote_ / "other.txt"));

  ::test::WriteFile(remote_ / "third.txt", "old");
  ::test::WriteFile(local_ / "third.txt", "new");
  DropFiles({"third.txt"});
  ui_.Click("browse.conflict.overwrite");
  system_.server.Lock(bob_, id_, remote_ / "third.txt", "bobs");
  Spawn(host_.browser.locks.refresh());
  ui_.WaitText("browse.table.locked", "6 locked · 0 yours");
  ui_.Click("browse.conflict.apply");
  ui_.WaitUntil("the second question", [&] { return !ui_.Enabled("browse.conflict.overwrite"); });
  ui_.Click("browse.conflict.cancel");
  EXPECT_EQ(::test::ReadFile(remote_ / "third.txt"), "old");
}

TEST_F(TeamPage, ADriveThatIsTakenBackIsClosed) {
  OpenDrive(guid_);
  host_.drives.Set(AsyncValue<std::vector<Drive>>::Data({}));
  ui_.Wait("browse.launcher.empty");
}

TEST_F(TeamPage, APathOnTheMountedDriveOpensItsLocks) {
  system_.server.Lock(bob_, id_, remote_ / "vanished.txt", "bobs");
  const std::string mount = system_.agent.Mount(token_, std::to_string(id_));
  shell_.navigation.Set(NavDestination::drives);
  host_.drives.Set({});
  host_.requestFileLockList(QString::fromStdString(mount + "/docs/plan.docx"));
  ReadDrives();
  ui_.Wait(KeyOf("browse.lockPanel.missing.", "vanished.txt"));
  EXPECT_FALSE(ui_.Has(KeyOf("browse.lockPanel.missing.", "theirs.txt")) ||
               ui_.Has(KeyOf("browse.lockPanel.goto.", "vanished.txt")));
}

}  // namespace
}  // namespace ui
