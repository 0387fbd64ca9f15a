// Uploads and downloads, judged by the bytes at both ends.
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "common/scope_exit.h"
#include "connectors/azure/tests/files_storage.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/gdrive/tests/drive_storage.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "ui/browse/tests/browser_fixture.h"

static std::atomic<bool> g_disk_fails = false;

// Stands in for the system's: no real disk here fails only when it is flushed.
extern "C" int fsync(int fd) {
  if (!g_disk_fails) return syscall(SYS_fsync, fd);
  errno = EIO;
  return -1;
}

namespace ui {
namespace {

namespace fs = std::filesystem;
using enum BrowseConflictChoice;
using ::test::Await;
using ::test::ReadFile;
using ::test::RunUntil;
using ::test::WriteFile;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;
using testing::Pair;
using testing::UnorderedElementsAre;

constexpr char kTaken[] = "Something with this name is already there.";
constexpr char kSaved[] = "Somebody else has saved this file in the meantime.";

// Whether a file whose name holds `piece` has begun to fill.
bool IsFilling(const std::string& folder, const std::string& piece) {
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    std::error_code gone;
    const bool named = entry.path().filename().string().find(piece) != std::string::npos;
    if (named && entry.file_size(gone) > 0 && !gone) return true;
  }
  return false;
}

class SftpDrive : public BrowserTest {
 protected:
  SftpDrive() { AddDrive("Work", remote_.storage->Drive()); }
  Remote remote_{Remote::Kind::kSftp};
};

TEST_P(EveryRemote, ATreeGoesUpAndComesDownAsItIs) {
  DiskTree tree = {{"tree/a\\b.txt", "backslash"}, {"tree/.hidden", "dot"}, {"tree/empty", ""}};
  for (int i = 0; i < 500; ++i) {
    const std::string number = std::to_string(i);
    tree["tree/" + std::to_string(i % 3) + "/ü " + std::to_string(i % 7) + "/" + number] = number;
  }
  WriteTree(local_.path(), tree);
  int most_active = 0;
  const QObject watcher;
  browser_->transfers.Watch(&watcher, [&] {
    most_active = std::max<int>(
        most_active, std::ranges::count(browser_->transfers.state().transfers,
                                        BrowseTransferStatus::active, &BrowseTransfer::status));
  });
  Open("Work");
  EXPECT_THAT(Upload({"tree"}), IsEmpty());
  AwaitTransfers();
  EXPECT_TRUE(TreeOf(remote_.root) == tree);
  EXPECT_THAT(Download({"tree"}), IsEmpty());
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), IsEmpty());
  EXPECT_TRUE(TreeOf(downloads_.path()) == tree);
  EXPECT_EQ(most_active, 3);
}

TEST_P(EveryRemote, EachAnswerToAConflictDoesWhatItSays) {
  WriteTree(local_.path(), {{"a.txt", "new"}, {"a (1).txt", "one"}, {"again/a.txt", "twice"}});
  const std::pair<BrowseConflictChoice, DiskTree> cases[] = {
      {skip, {{"A.txt", "old"}, {"a (1).txt", "one"}}},
      {keepBoth,
       {{"A.txt", "old"}, {"a (1).txt", "one"}, {"a (2).txt", "new"}, {"a (3).txt", "twice"}}},
      {overwrite, {{"A.txt", "new"}, {"a (1).txt", "one"}}}};
  Open("Work");
  for (const auto& [choice, expected] : cases) {
    for (const auto& entry : fs::directory_iterator(remote_.root)) fs::remove(entry);
    WriteFile(remote_ / "A.txt", "old");  // Behind the listing's back.
    const BrowseFailures busy = Upload({"a.txt", "a (1).txt", "again/a.txt"}, choice);
    AwaitTransfers();
    EXPECT_EQ(TreeOf(remote_.root), expected);
    EXPECT_EQ(busy.size(), choice == overwrite ? 1u : 0u);
    EXPECT_THAT(FailedRows(), IsEmpty());
  }
}

TEST_P(EveryRemote, AnUploadReplacesOnlyWhatTheUserWasAskedAbout) {
  WriteTree(local_.path(), {{"asked", "new"},
                            {"later", "new"},
                            {"folder", "new"},
                            {"file/x", "x"},
                            {"other/folder", "new"}});
  WriteTree(remote_.root, {{"asked", "old"}, {"folder/keep", "k"}, {"file", "old"}});
  Open("Work");
  const BrowseUploadPlan plan = Plan({"asked", "later", "folder", "file"});
  EXPECT_TRUE(plan.conflicts().size() == 2 && plan.blocked.size() == 1);
  WriteFile(remote_ / "later", "theirs");
  QStringList told;
  QObject::connect(&browser_->transfers, &BrowseTransferController::uploadFailed,
                   [&](const QString& name) { told.append(name); });
  Await(browser_->transfers.startUploads(plan, overwrite));
  AwaitTransfers();
  EXPECT_THAT(FailedRows(),
              ElementsAre(Pair("file/x", kTaken), Pair("folder", kTaken), Pair("later", kTaken)));
  EXPECT_THAT(told, UnorderedElementsAre("x", "folder", "later"));
  RetryFailedRows();
  Download({"folder"});
  AwaitTransfers();
  EXPECT_EQ(FailedRows().size(), 3u);
  EXPECT_EQ(Upload({"other/folder"}, overwrite).size(), 1u);
  Upload({"file"}, keepBoth);
  AwaitTransfers();
  // Nor is anything left out that was not asked about.
  WriteTree(local_.path(), {{"second", "new"}});
  const BrowseUploadPlan other = Plan({"asked", "second"});
  WriteFile(remote_ / "second", "theirs");
  Await(browser_->transfers.startUploads(other, skip));
  AwaitTransfers();
  EXPECT_EQ(FailedRows()["second"], kTaken);
  fs::remove(remote_ / "second");
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"asked", "new"},
                                            {"later", "theirs"},
                                            {"folder/keep", "k"},
                                            {"file", "old"},
                                            {"file (1)/x", "x"}}));
}

TEST_P(EveryRemote, ANameThatIsTakenWhileAFileWaitsItsTurnIsLeftAlone) {
  const QStringList ahead = {"huge1", "huge2", "huge3"};
  for (const QString& name : ahead) WriteHugeFile(local_ / name.toStdString());
  WriteTree(local_.path(), {{"late", "mine"}, {"folder", "mine"}, {"free", "mine"}});
  Open("Work");
  Upload(ahead + QStringList{"late", "folder", "free"});
  WriteTree(remote_.root, {{"late", "theirs"}, {"folder/", ""}});
  for (const QString& name : ahead) Await(browser_->transfers.cancel("Work:" + name));
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Pair("folder", kTaken), Pair("late", kTaken)));
  RetryFailedRows();
  EXPECT_EQ(ReadFile(remote_ / "late"), "theirs");
  EXPECT_EQ(ReadFile(remote_ / "free"), "mine");
}

TEST_P(EveryRemote, AFolderThatIsGoneIsCalledSo) {
  WriteTree(local_.path(), {{"small", "s"}, {"large", std::string(1 << 20, 'l')}});
  WriteTree(remote_.root, {{"folder/", ""}});
  Open("Work");
  Enter("folder");
  const BrowseUploadPlan plan = Plan({"small", "large"});
  fs::remove(remote_ / "folder");
  Await(browser_->transfers.startUploads(plan, skip));
  AwaitTransfers();
  constexpr char kGone[] = "It is not there any more.";
  EXPECT_THAT(FailedRows(), ElementsAre(Pair("folder/large", kGone), Pair("folder/small", kGone)));
}

// A listing may tell no seconds.
TEST_P(EveryRemote, AFileThatIsSavedInTheMinuteOfTheQuestionIsNotOverwritten) {
  WriteTree(local_.path(), {{"asking", "mine"}, {"sending", "mine"}});
  const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now()) -
                      std::chrono::hours(1);
  const auto save = [&](const std::string& name, const std::string& text, int second) {
    WriteFile(remote_ / name, text);
    fs::last_write_time(remote_ / name, minute + std::chrono::seconds(second));
  };
  for (const char* name : {"asking", "sending"}) save(name, "old", 10);
  Open("Work");
  const BrowseUploadPlan plan = Plan({"asking", "sending"});
  save("asking", "NEW", 20);
  Await(browser_->transfers.startUploads(plan, overwrite));
  save("sending", "NEW", 20);
  AwaitTransfers();
  RetryFailedRows();
  EXPECT_THAT(FailedRows(), ElementsAre(Pair("asking", kSaved), Pair("sending", kSaved)));
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"asking", "NEW"}, {"sending", "NEW"}}));
}

// Their times are listed by the minute, or by the day.
TEST_P(EveryRemote, OldFilesAreOverwrittenToo) {
  const DiskTree files = {{"days", "new"}, {"today", "new"}, {"years", "new"}};
  WriteTree(local_.path(), files);
  for (const auto& [name, days] : {std::pair("days", 10), {"today", 0}, {"years", 800}}) {
    WriteFile(remote_ / name, "old");
    fs::last_write_time(remote_ / name, fs::file_time_type::clock::now() -
                                            std::chrono::hours(24 * days) -
                                            std::chrono::seconds(4321));
  }
  Open("Work");
  Upload({"days", "today", "years"}, overwrite);
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), IsEmpty());
  EXPECT_EQ(TreeOf(remote_.root), files);
}

TEST_F(SftpDrive, ALinkStaysALink) {
  WriteFile(remote_ / "target", "old");
  fs::create_symlink("target", remote_ / "link");
  WriteFile(local_ / "link", "new");
  Open("Work");
  Upload({"link"}, overwrite);
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("link")));
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"target", "old"}, {"link", "link"}}));
}

TEST_F(SftpDrive, ARetryCanBeCancelledBeforeItBegins) {
  WriteFile(remote_ / "file", "old");
  WriteFile(local_ / "file", "new");
  Open("Work");
  const BrowseUploadPlan plan = Plan({"file"});
  remote_.storage->Stop();
  Await(browser_->transfers.startUploads(plan, overwrite));
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("file")));
  remote_.storage->Start();
  Task<> retry = browser_->transfers.retry("Work:file");
  Await(browser_->transfers.cancel("Work:file"));
  Await(std::move(retry));
  EXPECT_EQ(browser_->transfers.state().transfers[0]->status, BrowseTransferStatus::cancelled);
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"file", "old"}}));
}

TEST_F(BrowserTest, AServerThatRenamesNothingStillTakesNewFiles) {
  ::test::SftpStorage storage(::test::ServerOptions{{"ARGS", "-P rename,posix-rename"}});
  WriteFile(local_ / "file", "new");
  AddDrive("Work", storage.Drive());
  Open("Work");
  Upload({"file"});
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), IsEmpty());
  ASSERT_TRUE(RunUntil([&] { return !IsFilling(storage.OnDisk(""), ".upload-"); }));
  EXPECT_EQ(TreeOf(storage.OnDisk("")), (DiskTree{{"file", "new"}}));
}

TEST_F(BrowserTest, ANameThatTheServerForbidsCostsNoOtherFileItsTemporaryName) {
  ::test::FtpStorage storage(::test::ServerKind::kProFtpd,
                             {{"CONFIG", "PathDenyFilter \"forbidden$\""}});
  const std::string root = storage.OnDisk("");
  WriteFile(local_ / "forbidden", "new");
  WriteHugeFile(local_ / "huge");
  AddDrive("Work", storage.Drive());
  Open("Work");
  Upload({"forbidden"});
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("forbidden")));
  Upload({"huge"});
  ASSERT_TRUE(RunUntil([&] { return IsFilling(root, "huge"); }));
  EXPECT_FALSE(fs::exists(root + "/huge"));
}

TEST_P(EveryRemote, AFullServerIsCalledSoAndKeepsTheOldFile) {
  const std::string disk = remote_ / "disk";
  fs::create_directory(disk);
  remote_.storage->Stop();  // It sees the disks that are there when it starts.
  ASSERT_EQ(mount("none", disk.c_str(), "tmpfs", 0, "size=1m,mode=777"), 0);
  const ScopeExit unmount([&] { umount2(disk.c_str(), MNT_DETACH); });
  remote_.storage->Start();
  WriteFile(disk + "/file", "old");
  WriteFile(local_ / "file", std::string(3 << 20, 'n'));
  Open("Work");
  Enter("disk");
  Upload({"file"}, overwrite);
  AwaitTransfers();
  EXPECT_THAT(FailedRows(),
              ElementsAre(Pair("disk/file",
                               testing::Property(&QString::toStdString, HasSubstr("free space")))));
  EXPECT_EQ(TreeOf(disk), (DiskTree{{"file", "old"}}));
}

TEST_F(SftpDrive, ADownloadThatDoesNotReachTheDiskIsNotDone) {
  WriteFile(remote_ / "file", "text");
  Open("Work");
  g_disk_fails = true;
  Download({"file"});
  AwaitTransfers();
  g_disk_fails = false;
  EXPECT_THAT(FailedRows(), ElementsAre(Key("file")));
  EXPECT_THAT(TreeOf(downloads_.path()), IsEmpty());
}

TEST_F(BrowserTest, ADownloadOfAFileThatIsSavedMeanwhileIsNotDone) {
  ::test::FollowedGoogleDriveStorage google;
  fake::Tree& tree = google.service().tree();
  tree.Put("/file", "old");
  const auto is_read = [](const fake::Request& request) { return request.Query("alt") == "media"; };
  google.service().Script({.where = is_read},
                          fake::Fault::Before([&] { tree.Put("/file", "a longer text"); }));
  AddDrive("Google", google.Drive());
  Open("Google");
  Download({"file"});
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Pair("file", "the file changed during the transfer")));
  EXPECT_THAT(TreeOf(downloads_.path()), IsEmpty());
  RetryFailedRows();
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"file", "a longer text"}}));
}

// It makes a file with its full length first, and then fills it.
TEST_F(BrowserTest, AnUploadToAzureFilesThatBreaksOffLeavesNoFileOfZeros) {
  ::test::AzureFilesStorage azure;
  const auto fills = [](const fake::Request& request) { return request.Query("comp") == "range"; };
  azure.service().Script({.times = fake::kAlways, .where = fills}, fake::Fault::Status(500));
  WriteFile(local_ / "file", "new");
  AddDrive("Azure", azure.Drive());
  Open("Azure");
  Enter("share");
  Upload({"file"});
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("share/file")));
  EXPECT_FALSE(azure.service().tree().Find("/share/file"));
  azure.service().ClearScript();
  RetryFailedRows();
  EXPECT_THAT(FailedRows(), IsEmpty());
  EXPECT_EQ(azure.service().tree().ContentOf("/share/file"), "new");
}

TEST_F(SftpDrive, TheOldFileOutlivesAnOverwriteThatIsCancelledOrLosesItsServer) {
  const DiskTree old = {{"file", "old"}};
  WriteTree(remote_.root, old);
  WriteHugeFile(local_ / "file");
  Open("Work");
  const auto begin = [&] {
    Upload({"file"}, overwrite);
    ASSERT_TRUE(RunUntil([&] { return IsFilling(remote_.root, "file.upload-"); }));
  };
  begin();
  Await(browser_->transfers.cancel("Work:file"));
  AwaitTransfers();
  EXPECT_EQ(browser_->transfers.state().transfers[0]->status, BrowseTransferStatus::cancelled);
  EXPECT_EQ(TreeOf(remote_.root), old);

  begin();
  remote_.storage->Stop();
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("file")));
  EXPECT_EQ(ReadFile(remote_ / "file"), "old");

  remote_.storage->Start();
  WriteFile(local_ / "file", "new");
  RetryFailedRows();
  EXPECT_EQ(ReadFile(remote_ / "file"), "new");
  EXPECT_TRUE(RunUntil([&] { return !IsFilling(remote_.root, "file.upload-"); }));
}

TEST_F(SftpDrive, WhatAnUploadHasLeftGoesAfterARestart) {
  const DiskTree old = {{"file", "old"}};
  WriteTree(remote_.root, old);
  WriteHugeFile(local_ / "file");
  Open("Work");
  Upload({"file"}, overwrite);
  ASSERT_TRUE(RunUntil([&] { return IsFilling(remote_.root, "file.upload-"); }));
  remote_.storage->Stop();
  AwaitTransfers();
  Restart();
  remote_.storage->Start();
  EXPECT_NE(TreeOf(remote_.root).size(), 1u);
  Open("Work");
  EXPECT_THAT(Names(), ElementsAre("file"));
  EXPECT_TRUE(RunUntil([&] { return TreeOf(remote_.root) == old; }));
}

TEST_F(BrowserTest, WhereNothingCanBeRenamedTheOldFileStays) {
  ::test::SftpStorage storage(::test::ServerOptions{{"ARGS", "-P rename,posix-rename"}});
  WriteFile(storage.OnDisk("/file"), "old");
  WriteFile(local_ / "file", "new");
  AddDrive("Work", storage.Drive());
  Open("Work");
  Upload({"file"}, overwrite);
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("file")));
  EXPECT_EQ(TreeOf(storage.OnDisk("")), (DiskTree{{"file", "old"}}));
}

TEST_F(SftpDrive, WhenTheServerIsBackARetryWorksAndLeavesNoCutFile) {
  WriteFile(remote_ / "down", "text");
  WriteHugeFile(local_ / "up");
  Open("Work");
  Upload({"up"});
  ASSERT_TRUE(RunUntil([&] { return IsFilling(remote_.root, "up"); }));
  remote_.storage->Stop();
  Download({"down"});
  AwaitTransfers();
  Await(browser_->controller.refresh());
  EXPECT_TRUE(shown().error && Names().contains("down"));
  EXPECT_THAT(FailedRows(), ElementsAre(Key("down"), Key("up")));
  EXPECT_THAT(TreeOf(downloads_.path()), IsEmpty());
  EXPECT_FALSE(fs::exists(remote_ / "up"));

  remote_.storage->Start();
  WriteFile(local_ / "up", "whole");
  WriteFile(remote_ / "up", "few");  // A colleague's, and no cut copy of ours.
  RetryFailedRows();
  EXPECT_THAT(FailedRows(), ElementsAre(Pair("up", kTaken)));
  EXPECT_EQ(ReadFile(remote_ / "up"), "few");

  fs::remove(remote_ / "up");
  RetryFailedRows();
  ASSERT_TRUE(RunUntil([&] { return !IsFilling(remote_.root, "up.upload-"); }));
  Await(browser_->controller.refresh());
  EXPECT_FALSE(shown().error);
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"down", "text"}, {"up", "whole"}}));
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"down", "text"}}));
}

TEST_F(SftpDrive, TransfersLeaveASessionForListingsAndAllCanBeCancelled) {
  QStringList up, down;
  for (const char* number : {"1", "2", "3", "4"}) {
    WriteHugeFile(local_ / (std::string("up") + number));
    WriteHugeFile(remote_ / (std::string("down") + number));
    up += QString("up") + number;
    down += QString("down") + number;
  }
  Open("Work");
  Upload(up);
  Download(down);
  Await(browser_->controller.refresh());
  EXPECT_EQ(std::ranges::count(browser_->transfers.state().transfers, BrowseTransferStatus::active,
                               &BrowseTransfer::status),
            4);
  EXPECT_EQ(Download({"down1"}).size(), 1u);
  // An end in the very round trip that makes a temporary file leaves that behind, empty.
  ASSERT_TRUE(RunUntil([&] {
    return std::ranges::all_of(browser_->transfers.state().transfers, [&](const auto& row) {
      return row->kind == BrowseTransferKind::download ||
             row->status != BrowseTransferStatus::active ||
             IsFilling(remote_.root, row->remoteName().toStdString() + ".upload-");
    });
  }));
  Restart();
  EXPECT_THAT(TreeOf(downloads_.path()), IsEmpty());
  EXPECT_EQ(std::ranges::distance(fs::directory_iterator(remote_.root)), 4);
}

TEST_F(SftpDrive, ASignOutDoesNotWaitForASilentServer) {
  WriteHugeFile(local_ / "file");
  Open("Work");
  Upload({"file"});
  ASSERT_TRUE(RunUntil([&] { return IsFilling(remote_.root, "file.upload-"); }));
  remote_.storage->Freeze();
  Await(browser_->transfers.cancel("Work:file"));
  EXPECT_TRUE(browser_->transfers.state().transfers[0]->cancelling);
  Await(browser_->resetForSignOut());
  EXPECT_TRUE(shown().driveGuid.isEmpty() && browser_->transfers.state().transfers.isEmpty());
  remote_.storage->Thaw();
  EXPECT_TRUE(RunUntil([&] { return TreeOf(remote_.root).empty(); }));
}

TEST_F(SftpDrive, ADownloadChangesNoLocalFile) {
  WriteFile(remote_ / "a.txt", "remote");
  WriteHugeFile(remote_ / "huge");
  WriteFile(downloads_ / "a.txt", "local");
  Open("Work");
  Download({"a.txt", "huge"});
  WriteTree(downloads_.path(), {{"a (1).txt", "meanwhile"}, {"huge", "meanwhile"}});
  Await(browser_->transfers.cancel("Work:huge"));  // Before the library knows of it.
  AwaitTransfers();
  Await(browser_->transfers.retry("Work:huge"));
  ASSERT_TRUE(RunUntil([&] { return IsFilling(downloads_.path(), "huge.download-"); }));
  Await(browser_->transfers.cancelAll());
  AwaitTransfers();
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"a.txt", "local"},
                                                 {"a (1).txt", "meanwhile"},
                                                 {"a (2).txt", "remote"},
                                                 {"huge", "meanwhile"}}));
  const auto finished = browser_->transfers.state().finishedDownloadRows();
  ASSERT_EQ(finished.size(), 1);
  EXPECT_EQ(finished[0]->localPath.toStdString(), downloads_ / "a (2).txt");
  browser_->transfers.dismissFinishedDownloads();
  EXPECT_EQ(browser_->transfers.state().transfers.size(), 1);
}

TEST_F(SftpDrive, UploadsThatAreDoneDoNotPileUp) {
  WriteTree(local_.path(), {{"first", "1"}, {"second", "2"}});
  Open("Work");
  for (const char* name : {"first", "second"}) {
    Upload({name});
    AwaitTransfers();
  }
  EXPECT_EQ(browser_->transfers.state().transfers.size(), 1);
}

TEST_F(BrowserTest, ALinkToItsOwnFolderIsNotFollowedForEver) {
  const ::test::Server server(::test::ServerKind::kNginx);  // Apache lists no links.
  WriteFile(server.folder() / "tree/file", "f");
  fs::create_directory_symlink(".", server.folder() / "tree/loop");
  AddDrive("Work", ::test::WebDavDrive(server.Url("http")));
  Open("Work");
  Download({"tree"});
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("tree/loop")));
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"tree/file", "f"}}));
}

TEST_F(BrowserTest, WhatCantBeSentOfAFolderGetsFailedRowsAndTheRestGoesUp) {
  ::test::FtpStorage storage(::test::ServerKind::kProFtpd,
                             {{"CONFIG", "PathDenyFilter \"forbidden$\""}});
  WriteTree(local_.path(), {{"tree/caf\xE9", "x"},
                            {"tree/closed/a", "a"},
                            {"tree/forbidden/deep/b", "b"},
                            {"tree/plain", "p"}});
  AddDrive("Work", storage.Drive());
  Open("Work");
  // Root reads everything.
  for (const auto& folder : {local_.path(), local_ / "tree"}) chmod(folder.c_str(), 0755);
  chmod((local_ / "tree/closed").c_str(), 0);
  ASSERT_EQ(seteuid(65534), 0);
  const BrowseUploadPlan plan = Plan({"tree"});
  ASSERT_EQ(seteuid(0), 0);
  Await(browser_->transfers.startUploads(plan, skip));
  AwaitTransfers();
  EXPECT_THAT(FailedRows(),
              ElementsAre(Key("tree/caf\uFFFD"), Key("tree/closed"), Key("tree/forbidden/deep/b")));
  EXPECT_EQ(TreeOf(storage.OnDisk("")), (DiskTree{{"tree/plain", "p"}}));

  // A retry sends the folder that can be read by now.
  RetryFailedRows();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("tree/caf\uFFFD"), Key("tree/forbidden/deep/b")));
  EXPECT_EQ(TreeOf(storage.OnDisk("")), (DiskTree{{"tree/closed/a", "a"}, {"tree/plain", "p"}}));
}

TEST_F(SftpDrive, ARetriedFolderGoesUpBesideWhatIsOnItsWayThere) {
  WriteTree(local_.path(), {{"tree/a", "a"}, {"tree/b", "b"}, {"other/tree/", ""}});
  WriteHugeFile(local_ / "other/tree/a");
  Open("Work");
  // Root reads everything.
  chmod(local_.path().c_str(), 0755);
  chmod((local_ / "tree").c_str(), 0);
  ASSERT_EQ(seteuid(65534), 0);
  const BrowseUploadPlan plan = Plan({"tree"});
  ASSERT_EQ(seteuid(0), 0);
  Await(browser_->transfers.startUploads(plan, skip));
  ASSERT_THAT(FailedRows(), ElementsAre(Key("tree")));
  Upload({"other/tree"});
  Await(browser_->transfers.retry("Work:tree"));
  EXPECT_THAT(FailedRows(), IsEmpty());
  Await(browser_->transfers.cancel("Work:tree/a"));
  AwaitTransfers();
  EXPECT_EQ(TreeOf(remote_.root), (DiskTree{{"tree/a (1)", "a"}, {"tree/b", "b"}}));
}

TEST_F(BrowserTest, AFolderBeyondTheLongestListingTakesFilesToo) {
  const Remote remote(Remote::Kind::kFolder);
  ASSERT_EQ(mount("none", remote.root.c_str(), "tmpfs", 0, nullptr), 0);
  const ScopeExit unmount([&] { umount(remote.root.c_str()); });
  for (int i = 0; i <= 100002; ++i) mknod((remote / std::to_string(i)).c_str(), S_IFREG, 0);
  AddDrive("Work", remote.storage->Drive());
  Open("Work");
  ASSERT_TRUE(shown().truncated);
  // One that the listing lacks.
  QSet<QString> missing = {"0", "1", "2"};
  for (int i = 0; i <= 100002; ++i) missing.insert(QString::number(i));
  for (const QString& name : Names()) missing.remove(name);
  const QString hidden = *missing.begin();

  WriteTree(local_.path(), {{"new", "n"}, {hidden.toStdString(), "mine"}});
  EXPECT_EQ(Plan({hidden}).conflicts().size(), 1u);
  Upload({"new"});
  AwaitTransfers();
  EXPECT_EQ(ReadFile(remote / "new"), "n");
  BrowseController& controller = browser_->controller;
  Await(controller.createFolder("Work", "", "folder"));
  EXPECT_THROW(Await(controller.createFolder("Work", "", hidden)), FileOpException);
  const FileEntry entry = *shown().entries.last();
  EXPECT_THROW(Await(controller.rename("Work", entry, hidden)), FileOpException);
  Await(controller.rename("Work", entry, "renamed"));
  EXPECT_THAT(Await(controller.moveSelected(Select({"renamed"}), "folder")), IsEmpty());
  EXPECT_TRUE(fs::exists(remote / "folder/renamed"));
}

TEST_F(BrowserTest, WhatAFolderDownloadLeavesOutHasAFailedRow) {
  ::test::FollowedGoogleDriveStorage google;
  fake::Tree& tree = google.service().tree();
  tree.Put("/top/file", "f");
  tree.Put("/top/closed/file", "c");
  tree.AddFile(tree.AddFolder(tree.IdOf("/top"), "..").id, "escaped", "e");
  const std::string closed = tree.IdOf("/top/closed");
  const auto lists_closed = [&](const fake::Request& request) {
    return request.Query("q").find(closed) != std::string::npos;
  };
  google.service().Script({.times = fake::kAlways, .where = lists_closed},
                          fake::Fault::Status(404));
  AddDrive("Google", google.Drive());
  Open("Google");
  Download({"top"});
  AwaitTransfers();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("top/.."), Key("top/closed")));
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"top/file", "f"}}));

  google.service().ClearScript();
  RetryFailedRows();
  EXPECT_THAT(FailedRows(), ElementsAre(Key("top/..")));
  EXPECT_EQ(TreeOf(downloads_.path()), (DiskTree{{"top/file", "f"}, {"top/closed/file", "c"}}));
  Enter("top");
  EXPECT_THAT(Names(), ElementsAre("closed", "file"));

  WriteFile(local_ / "file", "new");
  Upload({"file"}, overwrite);
  AwaitTransfers();
  EXPECT_EQ(tree.ContentOf("/top/file"), "new");
  EXPECT_EQ(tree.Children(tree.IdOf("/top")).size(), 3u);
}

}  // namespace
}  // namespace ui
