// What the browser's menus do on each kind of storage, checked on the server's side.
#include <sys/resource.h>

#include <filesystem>

#include "browse/tests/folder_storage.h"
#include "common/json_of.h"
#include "common/scope_exit.h"
#include "connectors/azure/tests/files_storage.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/gdrive/tests/drive_storage.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "fileview/tests/browser_user.h"

namespace test {
namespace {

using testing::ElementsAre;
using User = BrowserUser;

struct QuietGoogleDrive : GoogleDriveStorage {
  DriveSpec Drive() override {
    DriveSpec drive = GoogleDriveStorage::Drive();
    drive.options =
        FormValues(R"({"use_team_drive":false,"show_shared":false,"use_get_changes":false})");
    return drive;
  }
};

// `server_` acts behind the browser's back.
class EveryStorage : public HostTest, public testing::WithParamInterface<ConformanceRow> {
 protected:
  void SetUp() override {
    fake::ShortenPauses();
    ASSERT_EQ(server_.Connect(), AERROR::SUCCESS);
    top_ = server_.Root();
    docs_ = server_.MakeFolder(top_, "docs");
    server_.Put(docs_, "old.txt", "old");
    server_.Put(top_, "top.txt", "top");
  }

  std::string Stored(const char* name) { return server_.Content(server_.Child(docs_, name)); }

  const std::unique_ptr<Storage> storage_ = GetParam().start();
  Connection server_{storage_->Drive()};
  Connection::Item top_, docs_;
  const TempDir local_;
};

TEST_P(EveryStorage, TransfersArriveWholeAndReplaceOnlyWhenAsked) {
  User user(BrowserRecord(storage_->Drive()));
  EXPECT_EQ(user.Rows(""), "docs top.txt");
  user.Expand("docs");
  EXPECT_EQ(user.Rows("docs"), "old.txt");

  const std::string file = local_ / "new.bin", first = RandomBytes(700'000);
  WriteFile(file, first);
  EXPECT_EQ(user.Do("docs", "Upload file", {User::Files(file)}), "");
  EXPECT_EQ(user.Rows("docs"), "new.bin old.txt");
  WriteFile(file, "second");
  const QString question = "Upload: A file with the same name as new.bin exists.";
  EXPECT_EQ(user.Do("docs", "Upload file", {User::Files(file), User::Press("No")}), question);
  EXPECT_TRUE(Stored("new.bin") == first);
  EXPECT_EQ(user.Do("docs", "Upload file", {User::Files(file), User::Press("Yes")}), question);
  EXPECT_EQ(Stored("new.bin"), "second");
  EXPECT_THAT(server_.Names(docs_), ElementsAre("new.bin", "old.txt"));

  // It grows after it was listed.
  Connection::Item grown = server_.Child(docs_, "old.txt");
  ASSERT_EQ(server_.Upload(docs_, &grown, first), AERROR::SUCCESS);
  WriteFile(local_ / "to/old.txt", "mine");
  EXPECT_EQ(user.Do("docs/old.txt", "Download to...", {User::Files(local_ / "to")}), "");
  EXPECT_EQ(ReadFile(local_ / "to/old.txt"), "mine");
  EXPECT_TRUE(ReadFile(local_ / "to/old(1).txt") == first);
}

TEST_P(EveryStorage, WhatSomebodySavesWhileTheQuestionIsOpenStays) {
  User user(BrowserRecord(storage_->Drive()));
  WriteFile(local_ / "old.txt", "mine");
  const auto save_and_agree = [&](QWidget* question) {
    Connection::Item old = server_.Child(docs_, "old.txt");
    ASSERT_EQ(server_.Upload(docs_, &old, "a colleague's"), AERROR::SUCCESS);
    ClickButton(question, "Yes");
  };
  EXPECT_THAT(user.Do("docs", "Upload file", {User::Files(local_ / "old.txt"), save_and_agree})
                  .toStdString(),
              testing::HasSubstr("Upload: Failed to upload the file."));
  EXPECT_EQ(Stored("old.txt"), "a colleague's");
}

TEST_P(EveryStorage, NamesThatItTellsApartStandSideBySide) {
  server_.Put(docs_, "other.txt", "other");
  WriteFile(local_ / "OLD.txt", "mine");
  User user(BrowserRecord(storage_->Drive()));
  user.Expand("docs");
  EXPECT_EQ(user.Do("docs/other.txt", "Rename", {User::Name("Old.txt")}), "");
  user.Do("docs", "Upload file", {User::Files(local_ / "OLD.txt"), User::Press("Yes")});
  EXPECT_EQ(Stored("old.txt") + Stored("Old.txt") + Stored("OLD.txt"), "oldothermine");
}

TEST_P(EveryStorage, ChangesReplaceNothing) {
  User user(BrowserRecord(storage_->Drive()));
  user.Expand("docs");
  server_.Put(docs_, "unseen.txt", "unseen");
  EXPECT_EQ(user.Do("docs/old.txt", "Rename", {User::Name("unseen.txt")}),
            "Failed Action: A file with the same name as unseen.txt exists.");
  EXPECT_EQ(user.Do("docs/old.txt", "Rename", {User::Name("../top.txt")}),
            "Rename: Failed to rename file with ../top.txt");
  EXPECT_EQ(user.Do("docs/old.txt", "Rename", {User::Name("top.txt")}), "");
  EXPECT_EQ(user.Rows("docs"), "top.txt unseen.txt");
  EXPECT_EQ(Stored("top.txt") + Stored("unseen.txt"), "oldunseen");

  EXPECT_EQ(user.Do("top.txt", "Move", {User::Folder("docs")}),
            "Move File: Destination folder has a file with the same name.");
  EXPECT_EQ(user.Do("docs", "New folder", {User::Name("sub")}), "");
  EXPECT_EQ(user.Rows("docs"), "sub top.txt unseen.txt");
  EXPECT_EQ(user.Do("top.txt", "Move", {User::Folder("docs/sub")}), "");
  EXPECT_EQ(user.Rows(""), "docs");
  EXPECT_EQ(server_.Content(server_.Child(server_.Child(docs_, "sub"), "top.txt")), "top");

  user.Expand("docs");
  EXPECT_EQ(user.Do("docs/top.txt", "Delete", {User::Press("No")}), "");
  EXPECT_EQ(user.Do("docs/unseen.txt", "Delete", {User::Press("Yes")}), "");
  EXPECT_THAT(server_.Names(docs_), ElementsAre("sub", "top.txt"));
  const bool takes_full_folders = GetParam().has_server;
  EXPECT_EQ(user.Do("docs", "Delete", {User::Press("Yes")}),
            takes_full_folders ? "" : "Delete File: Failed to delete file.");
  EXPECT_EQ(server_.Names(top_).empty(), takes_full_folders);
}

INSTANTIATE_TEST_SUITE_P(
    , EveryStorage,
    testing::Values(
        ConformanceRow{.name = "Folder", .start = Starts<FolderStorage>, .has_server = false},
        ConformanceRow{.name = "WebDav", .start = Starts<ApacheStorage>},
        ConformanceRow{.name = "Sftp", .start = Starts<SftpStorage>},
        ConformanceRow{.name = "GoogleDrive", .start = Starts<QuietGoogleDrive>}),
    [](const auto& row) { return row.param.name; });

using OnServers = HostTest;

TEST_F(OnServers, DeletingAFolderSparesWhatItLinksTo) {
  SftpStorage sftp;
  FtpStorage ftp(ServerKind::kProFtpd, {});
  for (ServerStorage* storage : std::initializer_list<ServerStorage*>{&sftp, &ftp}) {
    WriteFile(storage->OnDisk("/target/precious"), "precious");
    WriteFile(storage->OnDisk("/doomed/deep/file"), "");
    std::filesystem::create_directory_symlink("../target", storage->OnDisk("/doomed/link"));
    // This link can't go, as in a folder of somebody else's. A server keeps the mounts of its
    // start.
    const std::string fixed = storage->OnDisk("/fixed");
    std::filesystem::create_directory(fixed);
    std::filesystem::create_directory_symlink("../target", fixed + "/link");
    storage->Stop();
    ASSERT_EQ(Shell("mount --bind -o ro " + fixed + " " + fixed).status, 0);
    storage->Start();
    ASSERT_EQ(Shell("umount " + fixed).status, 0);

    User user(BrowserRecord(storage->Drive()));
    EXPECT_EQ(user.Do("fixed", "Delete", {User::Press("Yes")}),
              "Delete File: Failed to delete file.");
    EXPECT_EQ(user.Do("doomed", "Delete", {User::Press("Yes")}), "");
    EXPECT_EQ(user.Rows(""), "fixed target");
    EXPECT_EQ(ReadFile(storage->OnDisk("/target/precious")), "precious");
  }
}

TEST_F(OnServers, ANameInOtherCapitalsReplacesNothingUnasked) {
  AzureFilesStorage storage;
  fake::Tree& tree = storage.service().tree();
  for (const char* path : {"/share/a.txt", "/share/b.txt", "/share/sub/A.txt"})
    tree.Put(path, path);
  const TempDir local;
  WriteFile(local / "B.txt", "mine");
  User user(BrowserRecord(storage.Drive()));
  user.Expand("share/sub");
  EXPECT_EQ(user.Do("share/a.txt", "Rename", {User::Name("B.txt")}),
            "Failed Action: A file with the same name as B.txt exists.");
  EXPECT_EQ(user.Do("share/sub/A.txt", "Move", {User::Folder("share")}),
            "Move File: Destination folder has a file with the same name.");
  EXPECT_EQ(user.Do("share", "Upload file", {User::Files(local / "B.txt"), User::Press("No")}),
            "Upload: A file with the same name as b.txt exists.");
  for (const char* path : {"/share/a.txt", "/share/b.txt"}) EXPECT_EQ(tree.ContentOf(path), path);

  // Nor does one of two that were chosen together replace the other.
  WriteFile(local / "Notes", "first");
  WriteFile(local / "notes", "second");
  const std::string both = '"' + (local / "Notes") + "\" \"" + (local / "notes") + '"';
  EXPECT_EQ(user.Do("share", "Upload file", {User::Files(both), User::Press("No")}),
            "Upload: A file with the same name as Notes exists.");
  EXPECT_EQ(tree.ContentOf("/share/Notes"), "first");
}

TEST_F(OnServers, MoreFilesThanDescriptorsAllArrive) {
  ApacheStorage apache;
  std::filesystem::create_directory(apache.folder() / "docs");
  const TempDir local;
  std::string chosen;
  for (int number = 0; number < 100; ++number) {
    const std::string file = local / std::to_string(number);
    WriteFile(file, "content");
    chosen += '"' + file + "\" ";
  }
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const ScopeExit restore([&] { setrlimit(RLIMIT_NOFILE, &usual); });
  const rlimit tight{.rlim_cur = 100, .rlim_max = usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &tight);
  User user(BrowserRecord(apache.Drive()));
  EXPECT_EQ(user.Do("docs", "Upload file", {User::Files(chosen)}), "");
  EXPECT_EQ(user.Rows("docs").split(' ').size(), 100);
}

TEST_F(OnServers, AFileThatWaitsForItsTurnReplacesNothing) {
  AzureFilesStorage storage;
  fake::Tree& tree = storage.service().tree();
  tree.PutFolder("/share/docs");
  const TempDir local;
  std::string chosen;
  for (const char* name : {"1", "2", "3", "4", "5", "6"}) {
    WriteFile(local / name, "mine");
    chosen += '"' + (local / name) + "\" ";
  }
  // A colleague saves the same names when the first is on its way; two more may be, by then.
  storage.service().Script({"PUT", "/docs/"}, fake::Fault::Before([&] {
                             for (const char* name : {"1", "2", "3", "4", "5", "6"})
                               tree.Put(std::string("/share/docs/") + name, "a colleague's");
                           }));
  User user(BrowserRecord(storage.Drive()));
  user.Expand("share");
  const QString said = user.Do("share/docs", "Upload file", {User::Files(chosen)});
  int spared = 0;
  for (const fake::Item& item : tree.Children(tree.IdOf("/share/docs")))
    spared += item.content() == "a colleague's";
  EXPECT_GE(spared, 3);
  EXPECT_GE(said.count("A file with the same name as "), 3);
}

// A drive over a line that the test can break.
DriveSpec Over(const FaultProxy& proxy, const FtpStorage& storage) {
  const std::string address = JsonOf({{"url", proxy.Url("ftp")}}).ToText();
  return {"ftp", "ftp", storage.SignIn(address), FormValues(R"({"charset":"Autodetect"})")};
}
DriveSpec Over(const FaultProxy& proxy, const SftpStorage& storage) {
  return {"sftp", "sftp", storage.SignIn({{"url", proxy.Url("sftp")}})};
}

// These servers empty a file that is written anew.
template <class Storage>
void BreakReplacements() {
  fake::ShortenPauses();
  Storage storage;
  FaultProxy proxy(storage.server().port());
  const TempDir local;
  WriteFile(local / "file", RandomBytes(700'000));
  WriteFile(storage.OnDisk("/docs/file"), "old");
  for (size_t step = 0; step < 3; ++step) {
    User user(BrowserRecord(Over(proxy, storage)));
    const auto break_and_agree = [&](QWidget* question) {
      std::vector<std::string> faults(step, "ok");
      faults.push_back("*cut 0");
      proxy.Script(faults);
      ClickButton(question, "Yes");
    };
    EXPECT_THAT(user.Do("docs", "Upload file", {User::Files(local / "file"), break_and_agree})
                    .toStdString(),
                testing::HasSubstr("Upload: Failed to upload the file."));
    proxy.Script({});
    EXPECT_EQ(ReadFile(storage.OnDisk("/docs/file")), "old") << step;
  }
}

TEST_F(OnServers, AReplacementThatFailsLeavesTheOldFile) {
  BreakReplacements<SftpStorage>();
  BreakReplacements<FtpStorage>();
}

// Its text can't show every byte.
TEST_F(OnServers, ANameThatIsLeftAsItIsStays) {
  SftpStorage sftp;
  WriteFile(sftp.OnDisk("/caf\xe9"), "text");
  User user(BrowserRecord(sftp.Drive()));
  user.Do(user.Rows(""), "Rename", {User::Press("OK")});
  EXPECT_TRUE(Exists(sftp.OnDisk("/caf\xe9")));
}

// The host's only thread would stand still with the window.
TEST_F(OnServers, AWindowOnASilentServerClosesAtOnce) {
  Server apache(ServerKind::kApache);
  std::filesystem::create_directory(apache.folder() / "docs");
  FaultProxy proxy(apache.port());
  User user(BrowserRecord(WebDavDrive(proxy.Url("http"))));
  user.CloseWhileSilent(proxy, "docs", "Reload");
}

TEST_F(OnServers, UnsavedCredentialsAreAskedFor) {
  ApacheStorage apache;
  JsonObject record = BrowserRecord(apache.Drive());
  JsonObject values = record["data"]["info"]["connect_info"]["values"];
  values["saveuserpassword"].Insert("value", false);
  values.Remove("password");
  WriteFile(apache.folder() / "a", "");
  const auto type = [](const char* password) {
    return [password](QWidget* prompt) {
      Type(Find(prompt, "lineEdit_user"), kServerUser);
      Type(Find(prompt, "lineEdit_password"), password);
      ClickButton(prompt, "OK");
    };
  };
  EXPECT_EQ(User(record, {type("wrong")}).Settle(), "Connection Fail: Failed to connect protocol.");
  EXPECT_EQ(User(record, {type(kServerPassword)}).Rows(""), "a");
  const auto close_window = [](QWidget* prompt) { prompt->parentWidget()->close(); };
  EXPECT_TRUE(User(record, {close_window}).IsClosed());

  record["data"]["info"].Remove("user_info");
  EXPECT_THROW(User{record}, AERROR);
}

}  // namespace
}  // namespace test
