// The browser against services that misbehave on request, and what it leaves on the local disk.
#include <fcntl.h>

#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QLabel>
#include <filesystem>
#include <random>

#include "common/json_of.h"
#include "connectors/dropbox/tests/fake_dropbox.h"
#include "connectors/gdrive/tests/drive_storage.h"
#include "connectors/mega/tests/fake_mega.h"
#include "fileview/parts/file_looks.h"
#include "fileview/tests/browser_user.h"
#include "platform/unique_fd.h"
#include "standins/server/tests/oauth_provider.h"

namespace test {
namespace {

using fake::Fault;
using User = BrowserUser;

constexpr char kDownloadFailed[] = "File downloading failed: Can not download file from server.";

// Google Drive takes any name.
class AnyNames : public HostTest {
 protected:
  AnyNames() { std::filesystem::remove_all("/tmp/tessara-0"); }

  void Put(const std::string& name, const std::string& content) {
    tree.AddFile(tree.root_id(), name, content);
  }
  std::string Open(User& user, const QString& name) {
    EXPECT_EQ(user.Do(name, "Open"), "");
    return std::exchange(applications.opened, {}).value(0).toLocalFile().toStdString();
  }

  FollowedGoogleDriveStorage storage;
  fake::Tree& tree = storage.service().tree();
  const JsonObject record = BrowserRecord(storage.Drive());
  std::function<void(const std::string&)> on_open;
  Browser applications{[this](const QUrl& url) {
    if (on_open) on_open(url.toLocalFile().toStdString());
  }};
  const TempDir local;
};

TEST_F(AnyNames, StayInTheirFolderAndAreShownAsTheyAre) {
  for (const char* name : {"..", "../../x", "a/b", "<b>x</b>"}) Put(name, name);
  std::filesystem::create_directories(local / "in/here");
  User user(record);
  const QStringList names = user.Rows("").split(' ').replaceInStrings("/", "|");
  ASSERT_EQ(names.size(), 4);
  for (const QString& name : names) {
    EXPECT_EQ(user.Do(name, "Download to...", {User::Files(local / "in/here")}), "");
    EXPECT_THAT(Open(user, name),
                testing::MatchesRegex("/tmp/tessara-0/Orvel/Tessara/FileBrowser/[^/]+/[^/]+"));
  }
  EXPECT_EQ(Shell("cd " + local.path() + "; find -type f -printf '%h '").output,
            "./in/here ./in/here ./in/here ./in/here ");

  const QString markup = names.filter("<b>").value(0);
  const auto look = [&](QWidget* question) {
    EXPECT_EQ(Find<QLabel>(question, "labelDelete")->textFormat(), Qt::PlainText);
    ClickButton(question, "No");
  };
  user.Do(markup, "Delete", {look});
  EXPECT_EQ(user.Do(markup, "Rename", {User::Name("<i>y</i>")}),
            "Rename: Failed to rename file with <i>y</i>");
}

TEST_F(AnyNames, TheLongestCanBeDownloadedTwice) {
  const std::string longest(251, 'n');
  Put(longest + ".txt", "text");
  User user(record);
  for (int copy = 0; copy < 2; ++copy)
    EXPECT_EQ(user.Do(user.Rows(""), "Download to...", {User::Files(local.path())}), "");
  EXPECT_EQ(ReadFile(local / longest + ".txt"), "text");
  EXPECT_EQ(ReadFile(local / longest.substr(3) + "(1).txt"), "text");
  const auto look = [](QWidget* question) {
    EXPECT_LT(question->width(), 800);
    ClickButton(question, "No");
  };
  user.Do(user.Rows(""), "Delete", {look});
}

TEST_F(AnyNames, AnOpenedCopyGoesUnlessItIsEditedOrOpen) {
  Put("a.txt", "text");
  std::string edited, saved_beside, held, untouched;
  platform::UniqueFd holder;
  {
    User user(record);
    on_open = [](const std::string& path) { WriteFile(path, "my edit"); };
    edited = Open(user, "a.txt");
    on_open = [](const std::string& path) { WriteFile(path + ".new", "my edit"); };
    saved_beside = Open(user, "a.txt");
    on_open = [&](auto& path) { holder = platform::UniqueFd(open(path.c_str(), O_RDONLY)); };
    held = Open(user, "a.txt");
    on_open = [](const std::string& path) { EXPECT_EQ(ReadFile(path), "text"); };
    untouched = Open(user, "a.txt");
    // The older timers have fired by then.
    EXPECT_TRUE(RunUntil([&] { return !Exists(std::filesystem::path(untouched).parent_path()); }));
  }
  User{record};
  EXPECT_EQ(ReadFile(edited) + ReadFile(saved_beside + ".new") + ReadFile(held),
            "my editmy edittext");

  holder = {};
  // A closed browser keeps its copies until its threads have ended.
  EXPECT_TRUE(RunUntil([&] {
    User{record};
    return !Exists(held);
  }));
  EXPECT_TRUE(Exists(edited));

  // A cleaner of old temporary files takes the notes first.
  Shell("rm /tmp/tessara-0/Orvel/Tessara/FileBrowser/*.downloaded");
  User{record};
  EXPECT_TRUE(Exists(edited));
}

TEST_F(AnyNames, ATemporaryFolderOfSomebodyElseIsNotUsed) {
  Put("a.txt", "text");
  WriteFile(local / "Orvel/Tessara/FileBrowser/x/precious", "precious");
  std::filesystem::create_directory_symlink(local.path(), "/tmp/tessara-0");
  EXPECT_EQ(User(record).Do("a.txt", "Open"), "File Open: Failed to create temporary directory.");
  EXPECT_TRUE(Exists(local / "Orvel/Tessara/FileBrowser/x/precious"));
}

class Dropbox : public HostTest {
 protected:
  Dropbox() {
    tree.Put("/docs/a.txt", "a");
    tree.Put("/docs/sub/deep.txt", "deep");
    tree.Put("/shut/one.txt", "1");
    tree.Put("/big.bin", big);
  }

  const std::string big = RandomBytes(2'000'000);
  fake::FakeStorage<fake::Dropbox> storage{"dropbox", "dropbox"};
  fake::Dropbox& service = storage.service();
  fake::Tree& tree = service.tree();
  JsonObject record = BrowserRecord(storage.Drive());
  const TempDir local;
};

TEST_F(Dropbox, ChangesShowInOpenFoldersAndSpoilNoOther) {
  User user(record);
  user.Expand("docs/sub");
  tree.Put("/shut/two.txt", "2");
  tree.Put("/docs/a.txt", "longer");
  tree.MovePath("/docs/sub/deep.txt", "/docs/up.txt");
  tree.RemovePath("/big.bin");
  tree.PutFolder("/last");
  ASSERT_TRUE(RunUntil([&] { return user.Rows("") == "docs shut last"; }))
      << qPrintable(user.Rows(""));
  EXPECT_EQ(user.Rows("docs") + "," + user.Rows("docs/sub"), "sub a.txt up.txt,");
  EXPECT_EQ(user.IndexOf("docs/a.txt").siblingAtColumn(1).data(), "6 B");
  user.Expand("shut");
  EXPECT_EQ(user.Rows("shut"), "one.txt two.txt");
}

TEST_F(Dropbox, OnlyTheNewestListingCountsAndAFailedOneKeepsTheRows) {
  User user(record);
  user.Expand("docs");
  const fake::Match listing{.path = "/list_folder", .where = [](auto& request) {
                              return request.path.ends_with("list_folder");
                            }};
  service.Script(listing, Fault::Late(std::chrono::milliseconds(300)));
  user.Start("docs", "Reload");
  EXPECT_EQ(user.Do("docs", "Reload"), "");
  EXPECT_EQ(user.Rows("docs"), "sub a.txt");

  service.Script(listing, Fault::Status(400));
  EXPECT_EQ(user.Do("docs", "Reload"), "Reload Folder: Failed to reload folder.");
  EXPECT_EQ(user.Rows("docs"), "sub a.txt");

  EXPECT_THAT(user.Do("big.bin", "Get Shareable Link").toStdString(),
              testing::HasSubstr("link.\nhttp"));
  EXPECT_TRUE(QApplication::clipboard()->text().startsWith("http"));
}

TEST_F(Dropbox, ARepeatedRequestGivesTheRightBytesAndAFullDiskAnError) {
  record.Insert("fb_file_open_msg", true);
  User user(record);
  service.Script({.path = "/download"}, Fault::Status(429));
  const std::string saved = QDir::homePath().toStdString() + "/Downloads/big.bin";
  user.Start("big.bin", "Save to Downloads Folder");
  ASSERT_TRUE(RunUntil([&] { return !user.boxes.isEmpty(); }));
  EXPECT_EQ(
      user.Settle().toStdString(),
      "Download file path: " + saved + "\nFile path notifications can be turned off in SETTINGS.");
  EXPECT_TRUE(ReadFile(saved) == big);

  service.Script({.path = "/upload"}, Fault::Status(429));
  EXPECT_EQ(user.Do("docs", "Upload file", {User::Files(saved)}), "");
  EXPECT_TRUE(tree.ContentOf("/docs/big.bin") == big);

  ASSERT_EQ(Shell("mount -t tmpfs -o size=64k none " + local.path()).status, 0);
  EXPECT_EQ(user.Do("big.bin", "Download to...", {User::Files(local.path())}), kDownloadFailed);
  EXPECT_EQ(Shell("umount " + local.path()).status, 0);
}

TEST_F(Dropbox, NewContentGetsANewTime) {
  tree.Edit(tree.IdOf("/docs/a.txt"), [](fake::Item& item) { item.modified = 1000; });
  WriteFile(local / "a.txt", "b");
  User(record).Do("docs", "Upload file", {User::Files(local / "a.txt"), User::Press("Yes")});
  EXPECT_EQ(tree.ContentOf("/docs/a.txt"), "b");
  EXPECT_GT(tree.Find("/docs/a.txt")->extra["client_modified"], "1971");
}

TEST_F(Dropbox, PicturesOfTransfersThatClosingTheirWindowCancels) {
  User user(record);
  service.Script({.path = "/download", .times = 2}, Fault::StallAfter(1'200'000));
  service.Script({.path = "/upload", .times = 2}, Fault::Hang());
  WriteFile(local / "A report with a name that is far too long for its row.pdf", "report");
  const auto rows_become = [&](int count) {
    return RunUntil(
        [&] { return user.transfers()->findChildren<QLabel*>("status").size() == count; });
  };
  for (int round = 1; round <= 2; ++round) {
    user.Start("big.bin", "Download to...", {User::Files(local.path())});
    user.Start("docs", "Upload file",
               {User::Files(local / "A report with a name that is far too long for its row.pdf")});
    ASSERT_TRUE(rows_become(2 * round));
    ASSERT_TRUE(RunUntil([&] {
      return Find<QLabel>(user.transfers(), "status")->text() ==
             "downloading... 60.0% (1.1 MB / 1.9 MB)";
    }));
    EXPECT_EQ(user.transfers()->size(), QSize(290, 2 * 76 * round));
    if (round == 1) Photograph(user.transfers(), "browser", "transfers");
  }
  EXPECT_TRUE(Exists(local / "big(1).bin"));
  user.transfers()->close();
  EXPECT_EQ(user.Settle().split('\n').size(), 4);
  EXPECT_EQ(tree.Children(tree.IdOf("/docs")).size(), 2u);
}

TEST_F(Dropbox, ASignInAndARenewedTokenReachTheHost) {
  AccountServer server;
  fake::Running<fake::OAuthProvider> provider(&service);
  provider.RegisterAt(server, "dropbox");
  const Browser browser([](const QUrl& url) { Browse(url.toEncoded().toStdString()); });
  record["data"]["info"].Remove("connect_info");
  User user(record);
  ASSERT_TRUE(RunUntil([&] { return user.Rows("") == "docs shut big.bin"; }));

  service.ExpireToken();
  user.Expand("docs");
  EXPECT_EQ(user.Rows("docs"), "sub a.txt");
  EXPECT_FALSE(user.settings.filter(service.access_token().c_str()).isEmpty());

  server.Stop();
  service.ExpireToken();
  const JsonObject renewed = JsonOf({{"access_token", service.access_token()}});
  user.browser().UpdateInfo(JsonOf({{"info", JsonOf({{"protocol_info", renewed}})}}));
  user.Expand("shut");
  EXPECT_EQ(user.Rows("shut"), "one.txt");

  User refused(record);
  EXPECT_TRUE(RunUntil(
      [&] { return refused.boxes.contains("Connection Fail: Failed to connect protocol."); }));
}

TEST_F(HostTest, ASecondFactorServesForOneSignIn) {
  fake::FakeStorage<fake::Mega> storage("mega", "meganz");
  fake::UseMegaInMemory();
  storage.service().RequireSecondFactor("123456");
  storage.service().tree().Put("/a.txt", "a");
  DriveSpec drive = storage.Drive();
  drive.sign_in =
      FormValues(JsonOf({{"user", fake::Mega::kUser}, {"saveuserpassword", false}}).ToText());
  const JsonObject record = BrowserRecord(drive);
  const auto account = [](QWidget* prompt) {
    Type(Find(prompt, "lineEdit_user"), fake::Mega::kUser);
    Type(Find(prompt, "lineEdit_password"), fake::Mega::kPassword);
    ClickButton(prompt, "OK");
  };
  for (int start = 0; start < 2; ++start) {
    User user(record, {account, User::Name("123456")});
    EXPECT_EQ(user.Rows(""), "a.txt");
    EXPECT_FALSE(user.record().Find("data/info/connect_info/values/passphrase"));
  }
}

TEST_F(HostTest, AStorageWithoutAConnectorIsNotShownAsEmpty) {
  const JsonObject record = BrowserRecord({"", "unknown"});
  EXPECT_EQ(User(record).boxes.join("\n"), "Connection Fail: Failed to connect protocol.");
}

// Meant for the address sanitizer too.
TEST_F(Dropbox, SurvivesReloadsChangesAndClosingsInAnyOrder) {
  std::mt19937 random(7);
  std::optional<User> user(std::in_place, record);
  for (int step = 0; step < 1000; ++step) {
    const std::string path =
        std::string(random() % 2 ? "/docs" : "/docs/sub") + "/" + char('b' + random() % 4);
    const unsigned what = random() % 100;
    if (what < 35) {
      tree.Put(path, std::to_string(step));
    } else if (what < 55) {
      if (tree.Find(path)) tree.RemovePath(path);
    } else if (what < 80) {
      user->tree()->expandAll();
    } else if (what < 98) {
      user->Start("docs", "Reload");
    } else {
      // Under an open dialog, or with requests on their way.
      const auto close = [&](QWidget*) { user->window()->close(); };
      what == 98 ? user->Start("docs", "Move", {close}) : close(nullptr);
      ASSERT_TRUE(user->IsClosed());
      user.emplace(record);
    }
    QApplication::processEvents();
  }

  tree.PutFolder("/last");
  ASSERT_TRUE(RunUntil([&] { return user->Rows("").contains("last"); }));
  user->Settle();
  user->Expand("docs");
  QStringList shown = user->Rows("docs").split(' '), stored;
  for (const fake::Item& item : tree.Children(tree.IdOf("/docs"))) stored << item.name.c_str();
  shown.sort();
  EXPECT_EQ(shown.join(' '), stored.join(' '));
}

TEST(Sizes, AreWrittenInTheLargestUnitThatFits) {
  EXPECT_EQ(FormatSizeForFB(-1) + FormatSizeForFB(1023) + FormatSizeForFB(1048575),
            "1023 B1024.0 KB");
  EXPECT_EQ(FormatSizeForFB(std::pow(1024, 6)), "1024.0 PB");
  EXPECT_EQ(FormatSize(100, 0, 1024) + FormatSize(1000, 1, 1000), "100byte(s)1.0KB");
}

TEST(Dark, Browser) { RepeatInTheDark("*Pictures*"); }

}  // namespace
}  // namespace test
