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
  WriteTree(folder.path(), {{"docs/a.txt", "a"}});
  const std::string id =
      system_.agent.AddDrive(Token(), ::test::FolderRecord("Work", folder.path()));
  const QString guid = QString::fromStdString(system_.agent.Entry(Token(), id).TextAt("guid"));
  ::test::Driver& first = StartSignedIn();
  first.Click("shell.nav.browse");
  first.Click("browse.launcher.card." + guid);
  first.DoubleClick("browse.row.docs");
  first.Wait("browse.row.docs/a.txt");
  first.Click("shell.nav.drives");
  WriteTree(folder.path(), {{"docs/b.txt", "b"}});
  Root().backend.links.open_in_browser(guid);
  first.Wait("browse.row.docs/b.txt");
  Quit();

  ::test::Driver& second = StartSignedIn();
  EXPECT_EQ(Root().backend.links.recent_drives(), QStringList(guid));
  Root().backend.links.open_in_browser(guid);
  second.Wait("browse.row.docs/a.txt");
  ::test::Await(Root().drives.controller.logout());
  EXPECT_TRUE(Root().backend.links.recent_drives().isEmpty());
  EXPECT_EQ(Root().browse.browser.controller.value().driveGuid, "");
}

// As when the agent has been restarted, and knows an account no more that was not to be remembered.
TEST_F(BrowserInApplication, ASignInThatEndsWithoutASignOutLeavesNothingOpen) {
  const ::test::TempDir folder;
  WriteTree(folder.path(), {{"a.txt", "a"}});
  const std::string id =
      system_.agent.AddDrive(Token(), ::test::FolderRecord("Work", folder.path()));
  const QString guid = QString::fromStdString(system_.agent.Entry(Token(), id).TextAt("guid"));
  ::test::Driver& ui = StartSignedIn();
  Root().backend.links.open_in_browser(guid);
  ui.Wait("browse.row.a.txt");
  Root().sign_in.account.tokens.clear();
  Root().sign_in.auth.startOver();
  ui.Wait("login.email");
  EXPECT_EQ(Root().browse.browser.controller.value().driveGuid, "");
  EXPECT_FALSE(Root().browse.browser.sessions.current(guid));
}

TEST_F(BrowserInApplication, ItsTransfersAreRetriedOnTheUploadsPage) {
  const ::test::TempDir folder, downloads;
  WriteTree(folder.path(), {{"a.txt", "a"}});
  const std::string id =
      system_.agent.AddDrive(Token(), ::test::FolderRecord("Work", folder.path()));
  const QString guid = QString::fromStdString(system_.agent.Entry(Token(), id).TextAt("guid"));
  ::test::Driver& ui = StartSignedIn();
  Root().browse.browser.downloadDir.set(QString::fromStdString(downloads.path()));
  Root().backend.links.open_in_browser(guid);
  ui.Click("browse.row.a.txt");
  std::filesystem::rename(folder / "a.txt", folder / "away");
  ui.Click("browse.toolbar.download");
  ui.Wait("browse.downloadFailed");
  ui.Click("shell.nav.uploading");
  const QString retry = "uploads.row." + guid + ":a.txt.retry";
  ui.Wait(retry);
  ui.Picture("browse", "transfer-failed");
  std::filesystem::rename(folder / "away", folder / "a.txt");
  ui.Click(retry);
  ui.WaitUntil("the download", [&] {
    return !Root().browse.browser.transfers.state().finishedDownloadRows().isEmpty();
  });
  EXPECT_EQ(TreeOf(downloads.path()), (DiskTree{{"a.txt", "a"}}));
}

}  // namespace
}  // namespace ui
