#include "standins/server/tests/account_server.h"
#include "tests/system/service.h"
#include "ui/browse/browse_commands.h"
#include "ui/browse/tests/browser_fixture.h"
#include "ui/desktop/desktop.h"
#include "ui/ffi/fs_channel.h"
#include "ui/shell/dialogs.h"
#include "ui/shell/notices.h"

namespace ui {
namespace {

using ::test::await;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(LockPaths, MeetTheBrowsersInEverySpelling) {
  EXPECT_EQ(normalizeLockServerPath(" Docs\\cafe\u0301/ "), "/Docs/caf\u00e9");
  EXPECT_EQ(lockServerPathOf("a/b", "/R/"), "/R/a/b");
  EXPECT_EQ(lockServerPathOf("", "/"), "/");
  DriveLockState locks{.remotePath = "Team/"};
  const std::vector<LockedFile> files = {{"/Team/x/caf\u00e9"}, {"/Teams/outside"}};
  locks.setFiles(files);
  EXPECT_TRUE(locks.lockOf("x/cafe\u0301") && locks.folderHasLocked("x"));
  EXPECT_FALSE(locks.lockOf("outside") || locks.folderHasLocked(""));
  locks.remotePath.reset();
  locks.setFiles(files);
  EXPECT_TRUE(locks.lockOf("outside") && locks.folderHasLocked("Team/x"));
}

// A team's drive, with the real mount service between the browser and the lock server.
class TeamDrive : public BrowserTest {
 protected:
  TeamDrive() {
    account_token_ = QString::fromStdString(server_.NewUser("ann@example.org", "this-device"));
    bob_ = server_.NewUser("bob@example.org", "bobs-device");
    server_.JoinTeam("ann@example.org", "team");
    server_.JoinTeam("bob@example.org", "team", /*maintainer=*/true);
    id_ = server_.AddTeamDrive(bob_, "Work");
    drive_.id = drive_.guid = QString::number(id_);
    drives_type_ = DriveItemType::team;
    writeTree(remote_.root, {{"mine", ""}, {"docs/theirs", ""}});
    addDrive(drive_.guid, remote_.storage->Drive());
    await(channel_->init());
    open(drive_.guid);
  }
  ~TeamDrive() override {
    await(browser_->locks.syncTo(std::nullopt));
    await(channel_->shutdown());
  }

  ActionAvailability actionsFor(const QStringList& names) {
    select(names);
    return browser_->actions().state();
  }

  ::test::AccountServer server_;
  ::test::Service service_;
  const std::shared_ptr<FsChannel> channel_ = newFfiFsChannel();
  const Remote remote_{Remote::Kind::kWebDav};
  std::string bob_;
  int id_ = 0;
  Drive drive_{.itemType = DriveItemType::team};
};

TEST_F(TeamDrive, ALockBlocksChangesUntilItIsReleasedOrForcedOpen) {
  DriveLockController& locks = browser_->locks;
  for (int i = 0; i < 20; ++i) server_.Lock(bob_, id_, "/gone" + std::to_string(i), "bobs-device");
  server_.Lock(bob_, id_, "/docs/theirs", "bobs-device");
  spawn(
      locks.syncTo(drive_));  // Superseded at once: its end must not close the next one's session.
  spawn(locks.syncTo(std::nullopt));
  await(locks.syncTo(drive_));
  ASSERT_EQ(locks.state().lockedCount(), 21) << qUtf8Printable(errorText(locks.state().error));
  EXPECT_TRUE(actionsFor({"docs"}).deleteLockBlocked);
  EXPECT_EQ(actionsFor({"docs"}).lockBlock, BrowseLockBlock::folder);

  EXPECT_TRUE(actionsFor({"mine"}).canLock);
  await(locks.lockFile(*locks.state().serverPathOf("mine"), "id"));
  EXPECT_TRUE(actionsFor({"mine"}).canUnlock && !actionsFor({"mine"}).canRename);
  EXPECT_NE(server_.Lock(bob_, id_, "/mine", "bobs-device"), 0);

  drive_.mountPath = QString::fromStdString(remote_.root);
  await(locks.syncTo(drive_));
  await(browser_->lockPanel.open());
  EXPECT_EQ(locks.state().mineCount(), 1);
  EXPECT_EQ(browser_->lockPanel.state().missing.size(), 20);

  enter("docs");
  EXPECT_TRUE(actionsFor({"theirs"}).canForceUnlock);
  EXPECT_THROW(await(locks.unlockFile("/docs/theirs", false)), TflsFailedException);
  await(locks.unlockFile("/docs/theirs", true));
  EXPECT_TRUE(actionsFor({"theirs"}).canDelete);
  EXPECT_EQ(server_.LockedPaths(bob_, id_).size(), 21u);
}

TEST_F(TeamDrive, ARefusedLockSaysWhy) {
  await(browser_->locks.syncTo(drive_));
  server_.Lock(bob_, id_, "/mine", "bobs-device");
  Dialogs dialogs;
  Notices notices(clock_);
  const Desktop desktop;
  BrowseCommands commands(*browser_, dialogs, notices, desktop, l10n_);
  await(commands.runLock({{"id", "mine", "/mine"}}));
  ASSERT_TRUE(notices.state());
  EXPECT_EQ(notices.state()->text,
            "Could not lock the file.\nLocked by bob@example.org · name of bobs-device");

  server_.Stop();
  await(commands.runUnlock({{"id", "mine", "/mine"}}));
  EXPECT_EQ(notices.state()->text,
            "Could not unlock the file.\nCannot reach the server (connection error).");
}

TEST_F(TeamDrive, AfterARestartTheServiceHasItsSessionsAndLosesNobodyElses) {
  DriveLockController& locks = browser_->locks;
  await(locks.syncTo(drive_));
  service_.Stop(SIGTERM);
  service_.Start();
  server_.Lock(bob_, id_, "/docs/theirs", "bobs-device");
  ASSERT_TRUE(::test::RunUntil([&] {
    await(locks.refresh());
    return locks.state().lockedCount() == 1;
  }));
  await(locks.lockFile("/mine", "id"));
  EXPECT_EQ(server_.LockedPaths(bob_, id_).size(), 2u);

  // A mounted drive joins the same channel, and must keep it when the browser leaves.
  const QString channel = locks.state().channel;
  service_.Stop(SIGTERM);
  service_.Start();
  ASSERT_TRUE(::test::RunUntil([&] { return !await(browser_->lockCalls.service()).isEmpty(); }));
  await(browser_->lockCalls.createSession(channel, account_token_));
  await(locks.syncTo(std::nullopt));
  EXPECT_TRUE(await(browser_->lockCalls.waitChannelConnected(&clock_, channel)));
}

TEST_F(TeamDrive, AReplaceLeavesAFileAloneThatWasLockedMeanwhile) {
  ::test::WriteFile(local_ / "mine", "new");
  for (const bool shown : {true, false}) {
    await(browser_->locks.syncTo(drive_));
    const BrowseUploadPlan plan = planUpload({"mine"});
    server_.Lock(bob_, id_, "/mine", "bobs-device");
    if (!shown) await(browser_->locks.syncTo(std::nullopt));
    await(browser_->transfers.startUploads(plan, BrowseConflictChoice::overwrite));
    awaitTransfers();
    EXPECT_THAT(failedRows(),
                ElementsAre(testing::Pair("mine", "A locked file cannot be overwritten.")));
    EXPECT_EQ(::test::ReadFile(remote_ / "mine"), "");
  }
}

TEST_F(TeamDrive, ALockCountsForAllWhoAskAtOnceAlsoWhenTheServiceIsJustBack) {
  DriveLockController& locks = browser_->locks;
  const auto expect_locked = [&](const QString& path) {
    server_.Lock(bob_, id_, "/" + path.toStdString(), "bobs-device");
    Task<bool> first = locks.isLocked(drive_.guid, path),
               second = locks.isLocked(drive_.guid, path);
    EXPECT_TRUE(await(std::move(first)) && await(std::move(second))) << path.toStdString();
  };
  service_.Stop(SIGTERM);
  await(locks.syncTo(drive_));
  EXPECT_FALSE(locks.state().sessionReady);
  service_.Start();
  expect_locked("mine");
  expect_locked("docs/theirs");
}

TEST_F(TeamDrive, WithoutALockServerAllElseWorksAtOnce) {
  server_.Stop();
  Task<> sync = browser_->locks.syncTo(drive_);
  EXPECT_TRUE(actionsFor({"mine"}).canDelete);
  EXPECT_THAT(await(browser_->controller.deleteSelected(select({"mine"}))), IsEmpty());
  EXPECT_THAT(names(), ElementsAre("docs"));
  await(std::move(sync));
  EXPECT_TRUE(browser_->locks.state().error && !browser_->locks.state().isLoading);
}

}  // namespace
}  // namespace ui
