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
using ::test::await;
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
bool isFilling(const std::string& folder, const std::string& piece) {
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    std::error_code gone;
    const bool named = entry.path().filename().string().find(piece) != std::string::npos;
    if (named && entry.file_size(gone) > 0 && !gone) return true;
  }
  return false;
}

class SftpDrive : public BrowserTest {
 protected:
  SftpDrive() { addDrive("Work", remote_.storage->Drive()); }
  Remote remote_{Remote::Kind::kSftp};
};

TEST_P(EveryRemote, ATreeGoesUpAndComesDownAsItIs) {
  DiskTree tree = {{"tree/a\\b.txt", "backslash"}, {"tree/.hidden", "dot"}, {"tree/empty", ""}};
  for (int i = 0; i < 500; ++i) {
    const std::string number = std::to_string(i);
    tree["tree/" + std::to_string(i % 3) + "/ü " + std::to_string(i % 7) + "/" + number] = number;
  }
  writeTree(local_.path(), tree);
  int most_active = 0;
  const QObject watcher;
  browser_->transfers.watch(&watcher, [&] {
    most_active = std::max<int>(
        most_active, std::ranges::count(browser_->transfers.state().transfers,
                                        BrowseTransferStatus::active, &BrowseTransfer::status));
  });
  open("Work");
  EXPECT_THAT(upload({"tree"}), IsEmpty());
  awaitTransfers();
  EXPECT_TRUE(treeOf(remote_.root) == tree);
  EXPECT_THAT(download({"tree"}), IsEmpty());
  awaitTransfers();
  EXPECT_THAT(failedRows(), IsEmpty());
  EXPECT_TRUE(treeOf(downloads_.path()) == tree);
  EXPECT_EQ(most_active, 3);
}

TEST_P(EveryRemote, EachAnswerToAConflictDoesWhatItSays) {
  writeTree(local_.path(), {{"a.txt", "new"}, {"a (1).txt", "one"}, {"again/a.txt", "twice"}});
  const std::pair<BrowseConflictChoice, DiskTree> cases[] = {
      {skip, {{"A.txt", "old"}, {"a (1).txt", "one"}}},
      {keepBoth,
       {{"A.txt", "old"}, {"a (1).txt", "one"}, {"a (2).txt", "new"}, {"a (3).txt", "twice"}}},
      {overwrite, {{"A.txt", "new"}, {"a (1).txt", "one"}}}};
  open("Work");
  for (const auto& [choice, expected] : cases) {
    for (const auto& entry : fs::directory_iterator(remote_.root)) fs::remove(entry);
    WriteFile(remote_ / "A.txt", "old");  // Behind the listing's back.
    const BrowseFailures busy = upload({"a.txt", "a (1).txt", "again/a.txt"}, choice);
    awaitTransfers();
    EXPECT_EQ(treeOf(remote_.root), expected);
    EXPECT_EQ(busy.size(), choice == overwrite ? 1u : 0u);
    EXPECT_THAT(failedRows(), IsEmpty());
  }
}

TEST_P(EveryRemote, AnUploadReplacesOnlyWhatTheUserWasAskedAbout) {
  writeTree(local_.path(), {{"asked", "new"},
                            {"later", "new"},
                            {"folder", "new"},
                            {"file/x", "x"},
                            {"other/folder", "new"}});
  writeTree(remote_.root, {{"asked", "old"}, {"folder/keep", "k"}, {"file", "old"}});
  open("Work");
  const BrowseUploadPlan plan = planUpload({"asked", "later", "folder", "file"});
  EXPECT_TRUE(plan.conflicts().size() == 2 && plan.blocked.size() == 1);
  WriteFile(remote_ / "later", "theirs");
  QStringList told;
  QObject::connect(&browser_->transfers, &BrowseTransferController::uploadFailed,
                   [&](const QString& name) { told.append(name); });
  await(browser_->transfers.startUploads(plan, overwrite));
  awaitTransfers();
  EXPECT_THAT(failedRows(),
              ElementsAre(Pair("file/x", kTaken), Pair("folder", kTaken), Pair("later", kTaken)));
  EXPECT_THAT(told, UnorderedElementsAre("x", "folder", "later"));
  retryFailedRows();
  download({"folder"});
  awaitTransfers();
  EXPECT_EQ(failedRows().size(), 3u);
  EXPECT_EQ(upload({"other/folder"}, overwrite).size(), 1u);
  upload({"file"}, keepBoth);
  awaitTransfers();
  // Nor is anything left out that was not asked about.
  writeTree(local_.path(), {{"second", "new"}});
  const BrowseUploadPlan other = planUpload({"asked", "second"});
  WriteFile(remote_ / "second", "theirs");
  await(browser_->transfers.startUploads(other, skip));
  awaitTransfers();
  EXPECT_EQ(failedRows()["second"], kTaken);
  fs::remove(remote_ / "second");
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"asked", "new"},
                                            {"later", "theirs"},
                                            {"folder/keep", "k"},
                                            {"file", "old"},
                                            {"file (1)/x", "x"}}));
}

TEST_P(EveryRemote, ANameThatIsTakenWhileAFileWaitsItsTurnIsLeftAlone) {
  const QStringList ahead = {"huge1", "huge2", "huge3"};
  for (const QString& name : ahead) writeHugeFile(local_ / name.toStdString());
  writeTree(local_.path(), {{"late", "mine"}, {"folder", "mine"}, {"free", "mine"}});
  open("Work");
  upload(ahead + QStringList{"late", "folder", "free"});
  writeTree(remote_.root, {{"late", "theirs"}, {"folder/", ""}});
  for (const QString& name : ahead) await(browser_->transfers.cancel("Work:" + name));
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Pair("folder", kTaken), Pair("late", kTaken)));
  retryFailedRows();
  EXPECT_EQ(ReadFile(remote_ / "late"), "theirs");
  EXPECT_EQ(ReadFile(remote_ / "free"), "mine");
}

TEST_P(EveryRemote, AFolderThatIsGoneIsCalledSo) {
  writeTree(local_.path(), {{"small", "s"}, {"large", std::string(1 << 20, 'l')}});
  writeTree(remote_.root, {{"folder/", ""}});
  open("Work");
  enter("folder");
  const BrowseUploadPlan plan = planUpload({"small", "large"});
  fs::remove(remote_ / "folder");
  await(browser_->transfers.startUploads(plan, skip));
  awaitTransfers();
  constexpr char kGone[] = "It is not there any more.";
  EXPECT_THAT(failedRows(), ElementsAre(Pair("folder/large", kGone), Pair("folder/small", kGone)));
}

// A listing may tell no seconds.
TEST_P(EveryRemote, AFileThatIsSavedInTheMinuteOfTheQuestionIsNotOverwritten) {
  writeTree(local_.path(), {{"asking", "mine"}, {"sending", "mine"}});
  const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now()) -
                      std::chrono::hours(1);
  const auto save = [&](const std::string& name, const std::string& text, int second) {
    WriteFile(remote_ / name, text);
    fs::last_write_time(remote_ / name, minute + std::chrono::seconds(second));
  };
  for (const char* name : {"asking", "sending"}) save(name, "old", 10);
  open("Work");
  const BrowseUploadPlan plan = planUpload({"asking", "sending"});
  save("asking", "NEW", 20);
  await(browser_->transfers.startUploads(plan, overwrite));
  save("sending", "NEW", 20);
  awaitTransfers();
  retryFailedRows();
  EXPECT_THAT(failedRows(), ElementsAre(Pair("asking", kSaved), Pair("sending", kSaved)));
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"asking", "NEW"}, {"sending", "NEW"}}));
}

// Their times are listed by the minute, or by the day.
TEST_P(EveryRemote, OldFilesAreOverwrittenToo) {
  const DiskTree files = {{"days", "new"}, {"today", "new"}, {"years", "new"}};
  writeTree(local_.path(), files);
  for (const auto& [name, days] : {std::pair("days", 10), {"today", 0}, {"years", 800}}) {
    WriteFile(remote_ / name, "old");
    fs::last_write_time(remote_ / name, fs::file_time_type::clock::now() -
                                            std::chrono::hours(24 * days) -
                                            std::chrono::seconds(4321));
  }
  open("Work");
  upload({"days", "today", "years"}, overwrite);
  awaitTransfers();
  EXPECT_THAT(failedRows(), IsEmpty());
  EXPECT_EQ(treeOf(remote_.root), files);
}

TEST_F(SftpDrive, ALinkStaysALink) {
  WriteFile(remote_ / "target", "old");
  fs::create_symlink("target", remote_ / "link");
  WriteFile(local_ / "link", "new");
  open("Work");
  upload({"link"}, overwrite);
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("link")));
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"target", "old"}, {"link", "link"}}));
}

TEST_F(SftpDrive, ARetryCanBeCancelledBeforeItBegins) {
  WriteFile(remote_ / "file", "old");
  WriteFile(local_ / "file", "new");
  open("Work");
  const BrowseUploadPlan plan = planUpload({"file"});
  remote_.storage->Stop();
  await(browser_->transfers.startUploads(plan, overwrite));
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("file")));
  remote_.storage->Start();
  browser_->sessions.release("Work");  // So that the retry has to connect first.
  Task<> retry = browser_->transfers.retry("Work:file");
  await(browser_->transfers.cancel("Work:file"));
  await(std::move(retry));
  EXPECT_EQ(browser_->transfers.state().transfers[0]->status, BrowseTransferStatus::cancelled);
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"file", "old"}}));
}

TEST_F(BrowserTest, AServerThatRenamesNothingStillTakesNewFiles) {
  ::test::SftpStorage storage(::test::ServerOptions{{"ARGS", "-P rename,posix-rename"}});
  WriteFile(local_ / "file", "new");
  addDrive("Work", storage.Drive());
  open("Work");
  upload({"file"});
  awaitTransfers();
  EXPECT_THAT(failedRows(), IsEmpty());
  ASSERT_TRUE(RunUntil([&] { return !isFilling(storage.OnDisk(""), ".upload-"); }));
  EXPECT_EQ(treeOf(storage.OnDisk("")), (DiskTree{{"file", "new"}}));
}

TEST_F(BrowserTest, ANameThatTheServerForbidsCostsNoOtherFileItsTemporaryName) {
  ::test::FtpStorage storage(::test::ServerKind::kProFtpd,
                             {{"CONFIG", "PathDenyFilter \"forbidden$\""}});
  const std::string root = storage.OnDisk("");
  WriteFile(local_ / "forbidden", "new");
  writeHugeFile(local_ / "huge");
  addDrive("Work", storage.Drive());
  open("Work");
  upload({"forbidden"});
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("forbidden")));
  upload({"huge"});
  ASSERT_TRUE(RunUntil([&] { return isFilling(root, "huge"); }));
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
  open("Work");
  enter("disk");
  upload({"file"}, overwrite);
  awaitTransfers();
  EXPECT_THAT(failedRows(),
              ElementsAre(Pair("disk/file",
                               testing::Property(&QString::toStdString, HasSubstr("free space")))));
  EXPECT_EQ(treeOf(disk), (DiskTree{{"file", "old"}}));
}

TEST_F(SftpDrive, ADownloadThatDoesNotReachTheDiskIsNotDone) {
  WriteFile(remote_ / "file", "text");
  open("Work");
  g_disk_fails = true;
  download({"file"});
  awaitTransfers();
  g_disk_fails = false;
  EXPECT_THAT(failedRows(), ElementsAre(Key("file")));
  EXPECT_THAT(treeOf(downloads_.path()), IsEmpty());
}

TEST_F(BrowserTest, ADownloadOfAFileThatIsSavedMeanwhileIsNotDone) {
  ::test::FollowedGoogleDriveStorage google;
  fake::Tree& tree = google.service().tree();
  tree.Put("/file", "old");
  const auto is_read = [](const fake::Request& request) { return request.Query("alt") == "media"; };
  google.service().Script({.where = is_read},
                          fake::Fault::Before([&] { tree.Put("/file", "a longer text"); }));
  addDrive("Google", google.Drive());
  open("Google");
  download({"file"});
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Pair("file", "the file changed during the transfer")));
  EXPECT_THAT(treeOf(downloads_.path()), IsEmpty());
  retryFailedRows();
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"file", "a longer text"}}));
}

// It makes a file with its full length first, and then fills it.
TEST_F(BrowserTest, AnUploadToAzureFilesThatBreaksOffLeavesNoFileOfZeros) {
  ::test::AzureFilesStorage azure;
  const auto fills = [](const fake::Request& request) { return request.Query("comp") == "range"; };
  azure.service().Script({.times = fake::kAlways, .where = fills}, fake::Fault::Status(500));
  WriteFile(local_ / "file", "new");
  addDrive("Azure", azure.Drive());
  open("Azure");
  enter("share");
  upload({"file"});
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("share/file")));
  EXPECT_FALSE(azure.service().tree().Find("/share/file"));
  azure.service().ClearScript();
  retryFailedRows();
  EXPECT_THAT(failedRows(), IsEmpty());
  EXPECT_EQ(azure.service().tree().ContentOf("/share/file"), "new");
}

TEST_F(SftpDrive, TheOldFileOutlivesAnOverwriteThatIsCancelledOrLosesItsServer) {
  const DiskTree old = {{"file", "old"}};
  writeTree(remote_.root, old);
  writeHugeFile(local_ / "file");
  open("Work");
  const auto begin = [&] {
    upload({"file"}, overwrite);
    ASSERT_TRUE(RunUntil([&] { return isFilling(remote_.root, "file.upload-"); }));
  };
  begin();
  await(browser_->transfers.cancel("Work:file"));
  awaitTransfers();
  EXPECT_EQ(browser_->transfers.state().transfers[0]->status, BrowseTransferStatus::cancelled);
  EXPECT_EQ(treeOf(remote_.root), old);

  begin();
  remote_.storage->Stop();
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("file")));
  EXPECT_EQ(ReadFile(remote_ / "file"), "old");

  remote_.storage->Start();
  WriteFile(local_ / "file", "new");
  retryFailedRows();
  EXPECT_EQ(ReadFile(remote_ / "file"), "new");
  EXPECT_TRUE(RunUntil([&] { return !isFilling(remote_.root, "file.upload-"); }));
}

TEST_F(SftpDrive, WhatAnUploadHasLeftGoesAfterARestart) {
  const DiskTree old = {{"file", "old"}};
  writeTree(remote_.root, old);
  writeHugeFile(local_ / "file");
  open("Work");
  upload({"file"}, overwrite);
  ASSERT_TRUE(RunUntil([&] { return isFilling(remote_.root, "file.upload-"); }));
  remote_.storage->Stop();
  awaitTransfers();
  restart();
  remote_.storage->Start();
  EXPECT_NE(treeOf(remote_.root).size(), 1u);
  open("Work");
  EXPECT_THAT(names(), ElementsAre("file"));
  EXPECT_TRUE(RunUntil([&] { return treeOf(remote_.root) == old; }));
}

TEST_F(BrowserTest, WhereNothingCanBeRenamedTheOldFileStays) {
  ::test::SftpStorage storage(::test::ServerOptions{{"ARGS", "-P rename,posix-rename"}});
  WriteFile(storage.OnDisk("/file"), "old");
  WriteFile(local_ / "file", "new");
  addDrive("Work", storage.Drive());
  open("Work");
  upload({"file"}, overwrite);
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("file")));
  EXPECT_EQ(treeOf(storage.OnDisk("")), (DiskTree{{"file", "old"}}));
}

TEST_F(SftpDrive, WhenTheServerIsBackARetryWorksAndLeavesNoCutFile) {
  WriteFile(remote_ / "down", "text");
  writeHugeFile(local_ / "up");
  open("Work");
  upload({"up"});
  ASSERT_TRUE(RunUntil([&] { return isFilling(remote_.root, "up"); }));
  remote_.storage->Stop();
  download({"down"});
  awaitTransfers();
  await(browser_->controller.refresh());
  EXPECT_TRUE(shown().error && names().contains("down"));
  EXPECT_THAT(failedRows(), ElementsAre(Key("down"), Key("up")));
  EXPECT_THAT(treeOf(downloads_.path()), IsEmpty());
  EXPECT_FALSE(fs::exists(remote_ / "up"));

  remote_.storage->Start();
  WriteFile(local_ / "up", "whole");
  WriteFile(remote_ / "up", "few");  // A colleague's, and no cut copy of ours.
  retryFailedRows();
  EXPECT_THAT(failedRows(), ElementsAre(Pair("up", kTaken)));
  EXPECT_EQ(ReadFile(remote_ / "up"), "few");

  fs::remove(remote_ / "up");
  retryFailedRows();
  ASSERT_TRUE(RunUntil([&] { return !isFilling(remote_.root, "up.upload-"); }));
  await(browser_->controller.refresh());
  EXPECT_FALSE(shown().error);
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"down", "text"}, {"up", "whole"}}));
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"down", "text"}}));
}

TEST_F(SftpDrive, TransfersLeaveASessionForListingsAndAllCanBeCancelled) {
  QStringList up, down;
  for (const char* number : {"1", "2", "3", "4"}) {
    writeHugeFile(local_ / (std::string("up") + number));
    writeHugeFile(remote_ / (std::string("down") + number));
    up += QString("up") + number;
    down += QString("down") + number;
  }
  open("Work");
  upload(up);
  download(down);
  await(browser_->controller.refresh());
  EXPECT_EQ(std::ranges::count(browser_->transfers.state().transfers, BrowseTransferStatus::active,
                               &BrowseTransfer::status),
            4);
  EXPECT_EQ(download({"down1"}).size(), 1u);
  // An end in the very round trip that makes a temporary file leaves that behind, empty.
  ASSERT_TRUE(RunUntil([&] {
    return std::ranges::all_of(browser_->transfers.state().transfers, [&](const auto& row) {
      return row->kind == BrowseTransferKind::download ||
             row->status != BrowseTransferStatus::active ||
             isFilling(remote_.root, row->remoteName().toStdString() + ".upload-");
    });
  }));
  restart();
  EXPECT_THAT(treeOf(downloads_.path()), IsEmpty());
  EXPECT_EQ(std::ranges::distance(fs::directory_iterator(remote_.root)), 4);
}

TEST_F(SftpDrive, ASignOutDoesNotWaitForASilentServer) {
  writeHugeFile(local_ / "file");
  open("Work");
  upload({"file"});
  ASSERT_TRUE(RunUntil([&] { return isFilling(remote_.root, "file.upload-"); }));
  remote_.storage->Freeze();
  await(browser_->transfers.cancel("Work:file"));
  EXPECT_TRUE(browser_->transfers.state().transfers[0]->cancelling);
  await(browser_->resetForSignOut());
  EXPECT_TRUE(shown().driveGuid.isEmpty() && browser_->transfers.state().transfers.isEmpty());
  remote_.storage->Thaw();
  EXPECT_TRUE(RunUntil([&] { return treeOf(remote_.root).empty(); }));
}

TEST_F(SftpDrive, ADownloadChangesNoLocalFile) {
  WriteFile(remote_ / "a.txt", "remote");
  writeHugeFile(remote_ / "huge");
  WriteFile(downloads_ / "a.txt", "local");
  open("Work");
  download({"a.txt", "huge"});
  writeTree(downloads_.path(), {{"a (1).txt", "meanwhile"}, {"huge", "meanwhile"}});
  await(browser_->transfers.cancel("Work:huge"));  // Before the library knows of it.
  awaitTransfers();
  await(browser_->transfers.retry("Work:huge"));
  ASSERT_TRUE(RunUntil([&] { return isFilling(downloads_.path(), "huge.download-"); }));
  await(browser_->transfers.cancelAll());
  awaitTransfers();
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"a.txt", "local"},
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
  writeTree(local_.path(), {{"first", "1"}, {"second", "2"}});
  open("Work");
  for (const char* name : {"first", "second"}) {
    upload({name});
    awaitTransfers();
  }
  EXPECT_EQ(browser_->transfers.state().transfers.size(), 1);
}

TEST_F(BrowserTest, ALinkToItsOwnFolderIsNotFollowedForEver) {
  const ::test::Server server(::test::ServerKind::kNginx);  // Apache lists no links.
  WriteFile(server.folder() / "tree/file", "f");
  fs::create_directory_symlink(".", server.folder() / "tree/loop");
  addDrive("Work", ::test::WebDavDrive(server.Url("http")));
  open("Work");
  download({"tree"});
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("tree/loop")));
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"tree/file", "f"}}));
}

TEST_F(BrowserTest, WhatCantBeSentOfAFolderGetsFailedRowsAndTheRestGoesUp) {
  ::test::FtpStorage storage(::test::ServerKind::kProFtpd,
                             {{"CONFIG", "PathDenyFilter \"forbidden$\""}});
  writeTree(local_.path(), {{"tree/caf\xE9", "x"},
                            {"tree/closed/a", "a"},
                            {"tree/forbidden/deep/b", "b"},
                            {"tree/plain", "p"}});
  addDrive("Work", storage.Drive());
  open("Work");
  // Root reads everything.
  for (const auto& folder : {local_.path(), local_ / "tree"}) chmod(folder.c_str(), 0755);
  chmod((local_ / "tree/closed").c_str(), 0);
  ASSERT_EQ(seteuid(65534), 0);
  const BrowseUploadPlan plan = planUpload({"tree"});
  ASSERT_EQ(seteuid(0), 0);
  await(browser_->transfers.startUploads(plan, skip));
  awaitTransfers();
  EXPECT_THAT(failedRows(),
              ElementsAre(Key("tree/caf\uFFFD"), Key("tree/closed"), Key("tree/forbidden/deep/b")));
  EXPECT_EQ(treeOf(storage.OnDisk("")), (DiskTree{{"tree/plain", "p"}}));

  // A retry sends the folder that can be read by now.
  retryFailedRows();
  EXPECT_THAT(failedRows(), ElementsAre(Key("tree/caf\uFFFD"), Key("tree/forbidden/deep/b")));
  EXPECT_EQ(treeOf(storage.OnDisk("")), (DiskTree{{"tree/closed/a", "a"}, {"tree/plain", "p"}}));
}

TEST_F(SftpDrive, ARetriedFolderGoesUpBesideWhatIsOnItsWayThere) {
  writeTree(local_.path(), {{"tree/a", "a"}, {"tree/b", "b"}, {"other/tree/", ""}});
  writeHugeFile(local_ / "other/tree/a");
  open("Work");
  // Root reads everything.
  chmod(local_.path().c_str(), 0755);
  chmod((local_ / "tree").c_str(), 0);
  ASSERT_EQ(seteuid(65534), 0);
  const BrowseUploadPlan plan = planUpload({"tree"});
  ASSERT_EQ(seteuid(0), 0);
  await(browser_->transfers.startUploads(plan, skip));
  ASSERT_THAT(failedRows(), ElementsAre(Key("tree")));
  upload({"other/tree"});
  await(browser_->transfers.retry("Work:tree"));
  EXPECT_THAT(failedRows(), IsEmpty());
  await(browser_->transfers.cancel("Work:tree/a"));
  awaitTransfers();
  EXPECT_EQ(treeOf(remote_.root), (DiskTree{{"tree/a (1)", "a"}, {"tree/b", "b"}}));
}

TEST_F(BrowserTest, AFolderBeyondTheLongestListingTakesFilesToo) {
  const Remote remote(Remote::Kind::kFolder);
  ASSERT_EQ(mount("none", remote.root.c_str(), "tmpfs", 0, nullptr), 0);
  const ScopeExit unmount([&] { umount(remote.root.c_str()); });
  for (int i = 0; i <= 100002; ++i) mknod((remote / std::to_string(i)).c_str(), S_IFREG, 0);
  addDrive("Work", remote.storage->Drive());
  open("Work");
  ASSERT_TRUE(shown().truncated);
  // One that the listing lacks.
  QSet<QString> missing = {"0", "1", "2"};
  for (int i = 0; i <= 100002; ++i) missing.insert(QString::number(i));
  for (const QString& name : names()) missing.remove(name);
  const QString hidden = *missing.begin();

  writeTree(local_.path(), {{"new", "n"}, {hidden.toStdString(), "mine"}});
  EXPECT_EQ(planUpload({hidden}).conflicts().size(), 1u);
  upload({"new"});
  awaitTransfers();
  EXPECT_EQ(ReadFile(remote / "new"), "n");
  BrowseController& controller = browser_->controller;
  await(controller.createFolder("Work", "", "folder"));
  EXPECT_THROW(await(controller.createFolder("Work", "", hidden)), FileOpException);
  const FileEntry entry = *shown().entries.last();
  EXPECT_THROW(await(controller.rename("Work", entry, hidden)), FileOpException);
  await(controller.rename("Work", entry, "renamed"));
  EXPECT_THAT(await(controller.moveSelected(select({"renamed"}), "folder")), IsEmpty());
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
  addDrive("Google", google.Drive());
  open("Google");
  download({"top"});
  awaitTransfers();
  EXPECT_THAT(failedRows(), ElementsAre(Key("top/.."), Key("top/closed")));
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"top/file", "f"}}));

  google.service().ClearScript();
  retryFailedRows();
  EXPECT_THAT(failedRows(), ElementsAre(Key("top/..")));
  EXPECT_EQ(treeOf(downloads_.path()), (DiskTree{{"top/file", "f"}, {"top/closed/file", "c"}}));
  enter("top");
  EXPECT_THAT(names(), ElementsAre("closed", "file"));

  WriteFile(local_ / "file", "new");
  upload({"file"}, overwrite);
  awaitTransfers();
  EXPECT_EQ(tree.ContentOf("/top/file"), "new");
  EXPECT_EQ(tree.Children(tree.IdOf("/top")).size(), 3u);
}

}  // namespace
}  // namespace ui
