// The browser among the other features.
#include <filesystem>

#include "ui/auth/auth_controller.h"
#include "ui/browse/browse_host.h"
#include "ui/browse/tests/browser_fixture.h"
#include "ui/drives/drives.h"
#include "ui/helper/app_links.h"
#include "ui/tests/app_test.h"

namespace ui {
namespace {

using BrowserInApplication = ::test::AppTest;

TEST_F(BrowserInApplication, RemembersItsFolderUntilTheSignOut) {
  const ::test::TempDir folder;
  writeTree(folder.path(), {{"docs/a.txt", "a"}});
  const std::string id =
      system_.agent.AddDrive(token(), ::test::FolderRecord("Work", folder.path()));
  const QString guid = QString::fromStdString(system_.agent.Entry(token(), id).TextAt("guid"));
  ::test::Driver& first = startSignedIn();
  first.click("shell.nav.browse");
  first.click("browse.launcher.card." + guid);
  first.doubleClick("browse.row.docs");
  first.wait("browse.row.docs/a.txt");
  first.click("shell.nav.drives");
  writeTree(folder.path(), {{"docs/b.txt", "b"}});
  root().backend.links.openInBrowser(guid);
  first.wait("browse.row.docs/b.txt");
  quit();

  ::test::Driver& second = startSignedIn();
  EXPECT_EQ(root().backend.links.recentDrives(), QStringList(guid));
  root().backend.links.openInBrowser(guid);
  second.wait("browse.row.docs/a.txt");
  ::test::await(root().drives.controller.logout());
  EXPECT_TRUE(root().backend.links.recentDrives().isEmpty());
  EXPECT_EQ(root().browse.browser.controller.value().driveGuid, "");
}

// As when the agent has been restarted, and knows an account no more that was not to be remembered.
TEST_F(BrowserInApplication, ASignInThatEndsWithoutASignOutLeavesNothingOpen) {
  const ::test::TempDir folder;
  writeTree(folder.path(), {{"a.txt", "a"}});
  const std::string id =
      system_.agent.AddDrive(token(), ::test::FolderRecord("Work", folder.path()));
  const QString guid = QString::fromStdString(system_.agent.Entry(token(), id).TextAt("guid"));
  ::test::Driver& ui = startSignedIn();
  root().backend.links.openInBrowser(guid);
  ui.wait("browse.row.a.txt");
  root().signIn.account.tokens.clear();
  root().signIn.auth.startOver();
  ui.wait("login.email");
  EXPECT_EQ(root().browse.browser.controller.value().driveGuid, "");
  EXPECT_FALSE(root().browse.browser.sessions.current(guid));
}

TEST_F(BrowserInApplication, ItsTransfersAreRetriedOnTheUploadsPage) {
  const ::test::TempDir folder, downloads;
  writeTree(folder.path(), {{"a.txt", "a"}});
  const std::string id =
      system_.agent.AddDrive(token(), ::test::FolderRecord("Work", folder.path()));
  const QString guid = QString::fromStdString(system_.agent.Entry(token(), id).TextAt("guid"));
  ::test::Driver& ui = startSignedIn();
  root().browse.browser.downloadDir.set(QString::fromStdString(downloads.path()));
  root().backend.links.openInBrowser(guid);
  ui.click("browse.row.a.txt");
  std::filesystem::rename(folder / "a.txt", folder / "away");
  ui.click("browse.toolbar.download");
  ui.wait("browse.downloadFailed");
  ui.click("shell.nav.uploading");
  const QString retry = "uploads.row." + guid + ":a.txt.retry";
  ui.wait(retry);
  ui.picture("browse", "transfer-failed");
  std::filesystem::rename(folder / "away", folder / "a.txt");
  ui.click(retry);
  ui.waitUntil("the download", [&] {
    return !root().browse.browser.transfers.state().finishedDownloadRows().isEmpty();
  });
  EXPECT_EQ(treeOf(downloads.path()), (DiskTree{{"a.txt", "a"}}));
}

}  // namespace
}  // namespace ui
