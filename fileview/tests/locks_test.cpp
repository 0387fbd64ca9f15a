// Two members' locks in one browser, through the real mount service and account server.
#include <QApplication>
#include <QTableView>
#include <QTreeWidget>
#include <deque>

#include "browse/tests/folder_storage.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "fileview/tests/browser_user.h"
#include "standins/server/tests/account_server.h"
#include "tests/system/service.h"

namespace test {
namespace {

using User = BrowserUser;

class Locks : public HostTest {
 protected:
  Locks() {
    server.AddAccount("bob@example.org");
    server.JoinTeam("ann@example.org", "team", true);
    server.JoinTeam("bob@example.org", "team");
    bob = server.SignIn("bob@example.org", "laptop");
    drive = server.AddTeamDrive(ann, "Work");
    record.Insert("id", std::to_string(drive));
    record.Insert("owner", ann);
    record["data"]["info"].Insert("item_type", "team");
    for (const char* file : {"Plans/Cafe\u0301.txt", "Plans/free.txt", "Photos/a.jpg", "budget.ods",
                             "notes.txt", "report.pdf"})
      WriteFile(storage.folder() / file, std::string(40'000, 'x'));
  }

  void BobLocks(const char* path) {
    ASSERT_EQ(server.Lock(bob, drive, storage.folder() / path, "laptop"), 0);
  }

  static bool Shows(User& user, const QString& path, const QString& mark) {
    return RunUntil(
        [&] { return user.IndexOf(path).data(Qt::AccessibleDescriptionRole).toString() == mark; });
  }

  static QTableView* ListWith(User& user, int rows) {
    // What the list says may come before the browser is idle again.
    user.boxes = user.Do("notes.txt", "Locked files list").split('\n', Qt::SkipEmptyParts);
    auto* table = Find<QTableView>(user.window());
    EXPECT_TRUE(RunUntil([&] { return table->model()->rowCount() == rows; }));
    return table;
  }

  AccountServer server;
  const std::string ann = server.NewUser("ann@example.org");
  std::string bob;
  int drive = 0;
  FolderStorage storage;
  JsonObject record = BrowserRecord(storage.Drive());
};

TEST_F(Locks, MarksFollowTheEventsAndProtectTheirFiles) {
  Service service;
  BobLocks("plans/Caf\u00e9.txt");
  User user(record);
  ASSERT_TRUE(Shows(user, "Plans", "Holds locked files"));
  user.Expand("Plans");
  EXPECT_EQ(user.IndexOf("Plans/Cafe\u0301.txt").data(Qt::AccessibleDescriptionRole), "Locked");
  EXPECT_EQ(user.Do("notes.txt", "Lock"), "");
  ASSERT_TRUE(Shows(user, "notes.txt", "Locked by you"));

  // Another account's channel fails, and a second window comes and goes.
  service.Ask(JsonOf({{"cmd", "tfls_create_session"},
                      {"data", JsonOf({{"channel", "void/filelock"}, {"user_token", "void"}})}}));
  ASSERT_TRUE(service.AwaitEvent(JsonOf({{"op", "channel_closed"}})).IsValid());
  User{record};
  BobLocks("report.pdf");
  ASSERT_TRUE(Shows(user, "report.pdf", "Locked"));

  const QString advice = ". Unlock the file and try again.";
  EXPECT_EQ(user.Do("notes.txt", "Rename"),
            "Rename: Rename failed because the file is locked" + advice);
  EXPECT_EQ(user.Do("report.pdf", "Move"), "Move: Move failed because the file is locked" + advice);
  EXPECT_EQ(user.Do("Plans", "Delete", {User::Press("Yes")}),
            "Delete: Delete failed because the locked file is in the folder" + advice);

  user.Start("report.pdf", "Unlock");
  ASSERT_TRUE(RunUntil([&] { return !user.boxes.isEmpty(); }));
  EXPECT_EQ(user.Settle(), "Unlock File: Failed to unlock the file.");
  user.Do("Plans/Cafe\u0301.txt", "Force unlock");
  EXPECT_TRUE(Shows(user, "Plans", ""));

  // A new service knows nothing of the session.
  service.Stop(SIGKILL);
  service.Start();
  BobLocks("budget.ods");
  EXPECT_TRUE(RunUntil([&] {
    user.Do("Photos", "Reload");
    return user.IndexOf("budget.ods").data(Qt::AccessibleDescriptionRole) == "Locked";
  }));
}

TEST_F(Locks, AnUploadReplacesOnlyWhatNobodyElseHasLocked) {
  Service service;
  BobLocks("Photos/a.jpg");
  User user(record);
  ASSERT_TRUE(Shows(user, "Photos", "Holds locked files"));
  const TempDir local;
  const auto upload = [&](const char* folder, const char* name, std::deque<User::Answer> answers) {
    WriteFile(local / name, "mine");
    answers.push_front(User::Files(local / name));
    const QString said = user.Do(folder, "Upload file", answers);
    const bool replaced = ReadFile(storage.folder() / folder + "/" + name) == "mine";
    EXPECT_NE(replaced, said.contains("Upload failed because the file is locked."));
    return replaced;
  };
  EXPECT_FALSE(upload("Photos", "a.jpg", {}));  // It has no row yet.

  user.Expand("Plans");
  const auto too_late = [&](QWidget* question) {
    BobLocks("Plans/free.txt");
    EXPECT_TRUE(Shows(user, "Plans/free.txt", "Locked"));
    ClickButton(question, "Yes");
  };
  EXPECT_FALSE(upload("Plans", "free.txt", {too_late}));

  user.Do("Plans/free.txt", "Force unlock");
  ASSERT_TRUE(Shows(user, "Plans/free.txt", ""));
  user.Do("Plans/free.txt", "Lock");
  ASSERT_TRUE(Shows(user, "Plans/free.txt", "Locked by you"));
  EXPECT_TRUE(upload("Plans", "free.txt", {User::Press("Yes")}));

  user.Expand("Photos");
  user.Do("Photos/a.jpg", "Force unlock");
  user.Do("Plans/free.txt", "Unlock");
  EXPECT_TRUE(Shows(user, "Plans/free.txt", "") && Shows(user, "Plans", ""));
}

TEST_F(Locks, PicturesAndAnUnlockThatLeavesExactlyTheRefusedRows) {
  Service service;
  BobLocks("gone.txt");
  BobLocks("Plans/free.txt");
  User user(record);
  ASSERT_TRUE(Shows(user, "Plans", "Holds locked files"));
  user.Expand("Plans");
  for (const char* mine : {"budget.ods", "report.pdf"}) {
    user.Do(mine, "Lock");
    ASSERT_TRUE(Shows(user, mine, "Locked by you"));
  }
  Photograph(user.window(), "browser", "locks");
  const auto picture = [](const char* state) {
    return [state](QWidget* open) {
      Photograph(open, "browser", state);
      open->close();
    };
  };
  user.OpenMenu("Plans", picture("folder-menu"));
  user.OpenMenu("report.pdf", picture("file-menu"));
  user.Do("notes.txt", "Rename", {picture("rename")});
  user.Do("notes.txt", "Delete", {picture("delete")});
  user.Do("notes.txt", "Move", {[&](QWidget* picker) {
            auto* folders = Find<QTreeWidget>(picker);
            EXPECT_TRUE(RunUntil([&] {
              return folders->topLevelItem(0) && !folders->findChild<QWidget*>("spinner");
            }));
            picture("folder-picker")(picker);
          }});

  QTableView* table = ListWith(user, 4);
  Photograph(table->window(), "browser", "locked-files");
  const auto cell = [&](int row, int column) {
    return table->model()->index(row, column).data().toString();
  };
  for (int row = 0; row < 4; ++row) {
    if (cell(row, 1) == "ann@example.org") {
      EXPECT_EQ(cell(row, 3), "");
    }
    if (cell(row, 0).endsWith("gone.txt")) {
      EXPECT_EQ(cell(row, 3), "Missing");
    }
  }

  table->selectAll();
  user.answers = {User::Entry("Unlock")};
  emit table->customContextMenuRequested({5, 5});
  ASSERT_TRUE(RunUntil([&] { return user.boxes.size() == 2 && table->model()->rowCount() == 2; }));
  EXPECT_EQ(user.boxes.filter("The file is locked by another user.").size(), 2);
  EXPECT_EQ(cell(0, 1) + cell(1, 1), "bob@example.orgbob@example.org");
  EXPECT_EQ(server.LockedPaths(bob, drive).size(), 2u);
  EXPECT_TRUE(Shows(user, "report.pdf", ""));
}

TEST_F(Locks, AnEmptyListIsToldAndARefusedOneIsNot) {
  Service service;
  User user(record);
  ASSERT_TRUE(service.AwaitEvent(JsonOf({{"op", "channel_opened"}})).IsValid());
  ListWith(user, 0);
  ASSERT_TRUE(RunUntil([&] { return !user.boxes.isEmpty(); }));
  EXPECT_EQ(user.Settle(), "Locked Files List: There is no locked file.");

  record["data"]["info"].Remove("item_type");
  record.Insert("id", "999");
  User stranger(record);
  ASSERT_TRUE(service.AwaitEvent(JsonOf({{"op", "channel_opened"}, {"channel", ann + "/filelock"}}))
                  .IsValid());
  QWidget* list = ListWith(stranger, 0)->window();
  EXPECT_TRUE(RunUntil([&] {
    QApplication::sendPostedEvents();
    return !Find(list, "spinner")->isVisible();
  }));
  EXPECT_EQ(stranger.Settle(), "");
}

TEST_F(Locks, WithoutTheServiceTheWindowsCloseAndNoChannelIsLeft) {
  {
    User user(record);
    ListWith(user, 0);
    user.window()->close();
    EXPECT_TRUE(user.IsClosed());
  }
  // The library can be opened again, and the channel is joined and left once.
  Service service;
  const JsonObject channel =
      JsonOf({{"channel", ann + "/filelock/team/" + std::to_string(drive)}, {"user_token", ann}});
  const auto ask = [&](const char* cmd) {
    return service.Ask(JsonOf({{"cmd", cmd}, {"data", channel}}));
  };
  ASSERT_EQ(ask("tfls_create_session"), 0);
  BobLocks("notes.txt");
  {
    User user(record);
    ASSERT_TRUE(Shows(user, "notes.txt", "Locked"));
  }
  EXPECT_EQ(ask("tfls_is_connected_channel"), 0);
  ask("tfls_destroy_session");
  EXPECT_TRUE(Eventually([&] { return ask("tfls_is_connected_channel") != 0; }));
}

// The list asks the storage whether each file still exists.
TEST_F(Locks, WithoutAnAnswerNoFileIsMissingAndTheListClosesAtOnce) {
  Service service;
  ASSERT_EQ(server.Lock(bob, drive, "/notes.txt", "laptop"), 0);
  Server apache(ServerKind::kApache);
  WriteFile(apache.folder() / "notes.txt", "text");
  FaultProxy proxy(apache.port());
  record.Insert("data", BrowserRecord(WebDavDrive(proxy.Url("http")))["data"]);
  record["data"]["info"].Insert("item_type", "team");
  User user(record);
  ASSERT_TRUE(Shows(user, "notes.txt", "Locked"));
  proxy.Script({"*status 503"});
  EXPECT_EQ(ListWith(user, 1)->model()->index(0, 3).data().toString(), "");
  user.CloseWhileSilent(proxy, "notes.txt", "Locked files list");
}

}  // namespace
}  // namespace test
