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
    writeTree(remote_.root,
              {{"mine.txt", ""}, {"theirs.txt", "old"}, {"docs/plan.docx", ""}, {"to/", ""}});
    for (const char* path : {"/theirs.txt", "/docs/plan.docx"})
      system_.server.Lock(bob_, id_, remote_.root + path, "bobs");
    ui_.waitUntil("the team's drive", [&] {
      readDrives();
      return !host_.drives.state().value->empty();
    });
    guid_ = host_.drives.state().value->front().guid;
  }

  QString keyOf(const char* control, const char* path) const {
    return control + QString::fromStdString(remote_ / path);
  }

  const Remote remote_{Remote::Kind::kFolder};
  const std::string bob_ = system_.server.NewUser("bob@example.org", "bobs");
  int id_ = 0;
  QString guid_;
};

TEST_F(TeamPage, LocksShowAndBlockUntilTheyAreReleasedOrForcedOpen) {
  openDrive(guid_);
  EXPECT_EQ(ui_.tooltip("browse.row.docs.lock"), "Contains locked files");
  ui_.rightClick("browse.row.mine.txt");
  ui_.click("browse.menu.lock");
  ui_.waitText("browse.table.locked", "3 locked · 1 yours");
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
  ui_.rightClick("browse.row.mine.txt");
  ui_.click("browse.menu.unlock");
  ui_.waitGone("browse.row.mine.txt.lock");

  select("theirs.txt");
  EXPECT_FALSE(ui_.enabled("browse.toolbar.move") || ui_.enabled("browse.toolbar.delete"));
  dragRow("theirs.txt", "browse.drop.folder.to");
  ui_.waitGone("browse.row.mine.txt");
  EXPECT_EQ(shell_.notices.state()->text, "1 locked item was not moved.");
  shell_.notices.close();
  ::test::WriteFile(local_ / "THEIRS.txt", "new");
  dropFiles({"THEIRS.txt"});
  ui_.wait("browse.conflict.overwrite");
  EXPECT_FALSE(ui_.enabled("browse.conflict.overwrite"));
  ui_.click("browse.conflict.cancel");

  ui_.click("browse.toolbar.lock");
  ui_.hover(keyOf("browse.lockPanel.row.", "theirs.txt"));
  picture("lock-panel");
  ui_.click(keyOf("browse.lockPanel.forceUnlock.", "theirs.txt"));
  ui_.wait(keyOf("browse.forceUnlock.row.", "theirs.txt"));
  picture("force-unlock-dialog");
  ui_.click("browse.forceUnlock.ok");
  ui_.waitGone("browse.row.theirs.txt.lock");
  EXPECT_THAT(system_.server.LockedPaths(bob_, id_), ElementsAre(remote_ / "docs/plan.docx"));
  ui_.click(keyOf("browse.lockPanel.goto.", "docs/plan.docx"));
  ui_.wait("browse.row.docs/plan.docx.lock");
  ui_.click("browse.lockPanel.close");
  ui_.waitGone("browse.lockPanel");
}

TEST_F(TeamPage, AFileThatWasLockedAfterThePageWasOpenedIsLeftAlone) {
  ::test::WriteFile(remote_ / "second.txt", "");
  openDrive(guid_);
  ui_.wait("browse.row.docs.lock");
  for (const auto& [command, file] : {std::pair("delete", "mine.txt"), {"move", "second.txt"}}) {
    select(file);
    ui_.click(QString("browse.toolbar.") + command);
    ui_.wait(QString("browse.%1.dialog").arg(command));
    system_.server.Lock(bob_, id_, remote_ / file, "bobs");
    if (ui_.has("browse.move.dialog")) ui_.click("browse.move.folder.to");
    ui_.click(QString("browse.%1.ok").arg(command));
    ui_.waitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
    shell_.notices.close();
    host_.browser.controller.clearSelection();
    EXPECT_TRUE(std::ifstream(remote_ / file));
  }

  ui_.click("browse.toolbar.refresh");
  awaitListing();
  system_.server.Unlock(bob_, id_, remote_ / "mine.txt", "bobs");
  spawn(host_.browser.locks.refresh());
  ui_.waitGone("browse.row.mine.txt.lock");
  select("mine.txt");
  ui_.click("browse.toolbar.rename");
  ui_.type("browse.name.field", "renamed.txt");
  system_.server.Lock(bob_, id_, remote_ / "mine.txt", "bobs");
  ui_.click("browse.name.ok");
  ui_.waitUntil("the refusal",
                [&] { return ui_.text("browse.name.dialog").contains("cannot be renamed"); });
  ui_.press(Qt::Key_Escape);
  ui_.waitGone("browse.name.dialog");
  for (const char* name : {"dragged.txt", "free.txt", "other.txt"})
    ::test::WriteFile(remote_ / name, "");
  ui_.click("browse.toolbar.refresh");
  ui_.wait("browse.row.dragged.txt");
  awaitListing();
  host_.browser.controller.clearSelection();
  system_.server.Lock(bob_, id_, remote_ / "dragged.txt", "bobs");
  dragRow("dragged.txt", "browse.drop.folder.to");
  ui_.waitUntil("the notice", [&] { return shell_.notices.state().has_value(); });
  shell_.notices.close();
  EXPECT_TRUE(std::ifstream(remote_ / "dragged.txt"));
  // What is selected while the server is asked for the locks does not go along.
  host_.browser.controller.selectOnly("free.txt");
  spawn(host_.commands.runMoveToUnlocked("to"));
  host_.browser.controller.selectOnly("other.txt");
  ui_.waitGone("browse.row.free.txt");
  awaitListing();
  EXPECT_TRUE(std::ifstream(remote_ / "other.txt"));

  ::test::WriteFile(remote_ / "third.txt", "old");
  ::test::WriteFile(local_ / "third.txt", "new");
  dropFiles({"third.txt"});
  ui_.click("browse.conflict.overwrite");
  system_.server.Lock(bob_, id_, remote_ / "third.txt", "bobs");
  spawn(host_.browser.locks.refresh());
  ui_.waitText("browse.table.locked", "6 locked · 0 yours");
  ui_.click("browse.conflict.apply");
  ui_.waitUntil("the second question", [&] { return !ui_.enabled("browse.conflict.overwrite"); });
  ui_.click("browse.conflict.cancel");
  EXPECT_EQ(::test::ReadFile(remote_ / "third.txt"), "old");
}

TEST_F(TeamPage, ADriveThatIsTakenBackIsClosed) {
  openDrive(guid_);
  host_.drives.set(AsyncValue<std::vector<Drive>>::data({}));
  ui_.wait("browse.launcher.empty");
}

TEST_F(TeamPage, APathOnTheMountedDriveOpensItsLocks) {
  system_.server.Lock(bob_, id_, remote_ / "vanished.txt", "bobs");
  const std::string mount = system_.agent.Mount(token_, std::to_string(id_));
  shell_.navigation.set(NavDestination::drives);
  host_.drives.set({});
  host_.requestFileLockList(QString::fromStdString(mount + "/docs/plan.docx"));
  readDrives();
  ui_.wait(keyOf("browse.lockPanel.missing.", "vanished.txt"));
  EXPECT_FALSE(ui_.has(keyOf("browse.lockPanel.missing.", "theirs.txt")) ||
               ui_.has(keyOf("browse.lockPanel.goto.", "vanished.txt")));
}

}  // namespace
}  // namespace ui
