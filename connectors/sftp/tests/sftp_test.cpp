#include <gmock/gmock.h>
#include <sys/stat.h>
#include <utime.h>

#include <thread>

#include "common/aside_name.h"
#include "common/places.h"
#include "common/rfc3339.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "tests/servers/fault_proxy.h"
#include "tests/support/support.h"

CONNECTOR_CONFORMANCE({.name = "OpenSsh",
                       .start = test::Starts<test::SftpStorage>,
                       .full_size = true,
                       .uploads_in_place = true});

namespace test {
namespace {

namespace fs = std::filesystem;
using Item = Connection::Item;
using Values = std::map<std::string, std::string>;
using testing::ElementsAre;
using testing::HasSubstr;

class Sftp : public testing::Test {
 protected:
  AERROR Connect(const Values& sign_in = {}, const std::string& options = "{}") {
    drive_.emplace(DriveSpec{"sftp", "sftp", storage_.SignIn(sign_in), FormValues(options)});
    root_ = drive_->Root();
    return drive_->Connect();
  }
  std::string Address(const std::string& path) { return storage_.server().Url("sftp") + path; }
  size_t SignIns() { return split(storage_.server().Log(), "Accepted ").size() - 1; }

  SftpStorage storage_;
  std::optional<Connection> drive_;
  Item root_;
};

TEST_F(Sftp, SignsInByPasswordOrKey) {
  const std::string key = storage_.server().state() / "id", locked = key + "_locked";
  const std::pair<Values, AERROR> cases[] = {
      {{}, AERROR::SUCCESS},
      {{{"password", "wrong"}}, AERROR::ACCESS_DENIED},
      {{{"password", ""}, {"key_file", key}}, AERROR::SUCCESS},
      {{{"password", ""}, {"key_file", locked}, {"passphrase", kSshKeyPassphrase}},
       AERROR::SUCCESS},
      {{{"key_file", locked}, {"passphrase", "wrong"}}, AERROR::ACCESS_DENIED},
      {{{"url", "127.0.0.1:" + std::to_string(storage_.server().port())}}, AERROR::SUCCESS},
      {{{"url", Address("/no/such")}}, AERROR::PATH_NOT_FOUND},
      {{{"url", "sftp://127.0.0.1:1"}}, AERROR::SERVER_NOT_FOUND},
      {{{"url", storage_.server().Url("http")}}, AERROR::FAILED}};
  for (const auto& [values, expected] : cases) {
    EXPECT_EQ(Connect(values), expected) << testing::PrintToString(values);
  }
  EXPECT_EQ((*drive_)->SetOpt("option_fields", "no JSON"), AERROR::FAILED);
}

TEST_F(Sftp, ARunningDriveTakesANewKey) {
  setenv("TS_RETRY_SECOND_MS", "1", /*replace=*/1);
  const ScopeExit restore([] { unsetenv("TS_RETRY_SECOND_MS"); });
  const std::string key = storage_.server().state() / "id";
  ASSERT_EQ(Connect({{"password", ""}, {"key_file", key}}), AERROR::SUCCESS);
  std::filesystem::remove(key + ".pub");
  storage_.server().Restart();
  std::vector<Item> items;
  EXPECT_EQ(drive_->List(root_, &items), AERROR::AUTH_FAILED);
  (*drive_)->SetOpt("passphrase", kSshKeyPassphrase);
  EXPECT_EQ(drive_->List(root_, &items), AERROR::AUTH_FAILED);
  (*drive_)->SetOpt("key_file", (key + "_locked").c_str());
  EXPECT_EQ(drive_->List(root_, &items), AERROR::SUCCESS);
}

TEST_F(Sftp, APasswordThatHasWorkedIsTriedOnceMoreWhenTheAccountsWereAway) {
  setenv("TS_RETRY_SECOND_MS", "50", /*replace=*/1);
  const ScopeExit restore([] { unsetenv("TS_RETRY_SECOND_MS"); });
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  storage_.server().Restart();
  const fs::path accounts = storage_.server().state() / "shadow";
  const std::string kept = ReadFile(accounts);
  WriteFile(accounts, "");
  std::vector<Item> items;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(drive_->List(root_, &items), AERROR::AUTH_RETRY);
  EXPECT_EQ(split(storage_.server().Log(), "Failed password").size(), 1u + 2u);
  WriteFile(accounts, kept);
  EXPECT_TRUE(Eventually([&] { return drive_->List(root_, &items) == AERROR::SUCCESS; }));
}

TEST_F(Sftp, ALineThatBreaksDuringTheSignInIsNoWrongPassword) {
  FaultProxy proxy(storage_.server().port());
  for (size_t turns = 1; turns <= 8; ++turns) {
    std::vector<std::string> faults(turns, "ok");
    faults.push_back("cut 0");
    proxy.Script(faults);
    EXPECT_NE(Connect({{"url", proxy.Url("sftp")}}), AERROR::ACCESS_DENIED) << turns;
  }
}

TEST_F(Sftp, TheLogTellsWhyAKeyDidNotServe) {
  const std::string state = storage_.server().state();
  const std::pair<Values, const char*> cases[] = {
      {{{"key_file", state + "/none"}}, "cannot read the key file"},
      {{{"key_file", state + "/id_locked"}, {"passphrase", "wrong"}},
       "was not taken: Unable to extract public key from private key file: Wrong passphrase"}};
  for (const auto& [values, told] : cases) {
    EXPECT_EQ(Connect(values), AERROR::ACCESS_DENIED);
    EXPECT_THAT(drive_->log(), HasSubstr(told));
  }
}

// These need the libssh2 that the set-up puts into the bundle.
TEST(SftpAlgorithms, RsaKeysAndStrictServersWork) {
  const ServerOptions servers[] = {
      {{"KEYS", "rsa"}},
      {{"CONFIG", "MACs hmac-sha2-256-etm@openssh.com\nCiphers aes256-ctr"}},
      {{"CONFIG", "Ciphers aes256-gcm@openssh.com"}},
      {{"CONFIG", "Ciphers chacha20-poly1305@openssh.com"}}};
  const std::string content = RandomBytes(1 << 20);
  for (const ServerOptions& options : servers) {
    SCOPED_TRACE(testing::PrintToString(options));
    SftpStorage storage(options);
    Connection drive({"sftp", "sftp",
                      storage.SignIn({{"key_file", storage.server().state() / "id_locked"},
                                      {"passphrase", kSshKeyPassphrase}})});
    ASSERT_EQ(drive.Connect(), AERROR::SUCCESS);
    EXPECT_TRUE(drive.Content(drive.Put(drive.Root(), "file", content)) == content);
  }
}

TEST(SftpListings, HideNoFileWhereTheServerWritesThemInItsOwnWay) {
  const time_t last_year = time(nullptr) - 300 * 24 * 3600;
  for (const std::string listing : {"", "iso", "names"}) {
    SCOPED_TRACE(listing);
    SftpStorage storage({{"LISTING", listing}}, ServerKind::kParamiko);
    WriteFile(storage.OnDisk("/my folder/a"), "12345");
    WriteFile(storage.OnDisk("/ old May 7 2020 x"), "1234567");
    const utimbuf times = {last_year, last_year};
    ASSERT_EQ(utime(storage.OnDisk("/ old May 7 2020 x").c_str(), &times), 0);
    fs::create_symlink("nothing", storage.OnDisk("/to nothing"));
    Connection drive(storage.Drive());
    ASSERT_EQ(drive.Connect(), AERROR::SUCCESS);
    EXPECT_THAT(drive.Names(drive.Root()),
                ElementsAre(" old May 7 2020 x", "my folder", "to nothing"));
    const Item old = drive.Child(drive.Root(), " old May 7 2020 x");
    EXPECT_EQ(old.size, 7);
    EXPECT_EQ(old.mtime.substr(0, 10), TimeToRFC3339(last_year).substr(0, 10));
    const Item folder = drive.Child(drive.Root(), "my folder");
    EXPECT_NE(folder.mtime, "");
    EXPECT_EQ(drive.Content(drive.Child(folder, "a")), "12345");
    drive.Put(folder, "b", "new");
    EXPECT_THAT(drive.Names(folder), ElementsAre("a", "b"));
  }
}

TEST_F(Sftp, AFileThatReplacesAnotherGetsItsModeWhereTheServerAllows) {
  for (const auto& [mode, refused] : {std::pair{0600, false}, {0755, false}, {0600, true}}) {
    storage_.server().Restart({{"ARGS", refused ? "-P setstat" : ""}});
    WriteFile(storage_.OnDisk("/doc"), "old");
    fs::permissions(storage_.OnDisk("/doc"), static_cast<fs::perms>(mode));
    ASSERT_EQ(Connect(), AERROR::SUCCESS);
    Item old = drive_->Child(root_, "doc"), saved = drive_->Put(root_, "doc.new", "new");
    ASSERT_EQ(drive_->Move(&old, root_, root_, MakeAsideName("doc")), AERROR::SUCCESS);
    ASSERT_EQ(drive_->Move(&saved, root_, root_, "doc"), AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(storage_.OnDisk("/doc")), "new");
    EXPECT_EQ(static_cast<int>(fs::status(storage_.OnDisk("/doc")).permissions()),
              refused ? 0644 : mode);
  }
}

TEST_F(Sftp, APrivateFileStaysPrivateWhenItsSaveHasToBeRepeated) {
  for (const char* name : {"/doc", "/other"}) WriteFile(storage_.OnDisk(name), "old");
  fs::permissions(storage_.OnDisk("/doc"), fs::perms(0600));
  ASSERT_EQ(Connect({}, R"({"max_sessions":"1"})"), AERROR::SUCCESS);
  Item old = drive_->Child(root_, "doc"), saved = drive_->Put(root_, "doc.new", "new");
  ASSERT_EQ(drive_->Move(&old, root_, root_, MakeAsideName("doc")), AERROR::SUCCESS);
  std::atomic<bool> reading = false;
  std::jthread reader([&, other = drive_->Child(root_, "other")] {
    const auto read_for_long = [&](long long) {
      reading = true;
      std::this_thread::sleep_for(std::chrono::seconds(4));
      return AERROR::SUCCESS;
    };
    std::string data;
    EXPECT_EQ(drive_->Read(other, 0, other.size, &data, {.on_piece = read_for_long}),
              AERROR::SUCCESS);
  });
  ASSERT_TRUE(Eventually([&] { return reading.load(); }));
  EXPECT_EQ(drive_->Move(&saved, root_, root_, "doc"), AERROR::PENDING);
  ASSERT_EQ(drive_->Move(&saved, root_, root_, "doc"), AERROR::SUCCESS);
  EXPECT_EQ(fs::status(storage_.OnDisk("/doc")).permissions(), fs::perms(0600));
}

TEST_F(Sftp, RefusesAChangedHostKeyButNotANeighbourOnAnotherPort) {
  SftpStorage neighbour;
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  EXPECT_EQ(Connection(neighbour.Drive()).Connect(), AERROR::SUCCESS);

  const std::string key = storage_.server().state() / "host";
  // Of the same algorithm it is surely another key; else there may be other reasons.
  for (const auto& [algorithm, result] :
       {std::pair{std::string("ed25519"), AERROR::CERT_NEED_CONFIRM}, {"ecdsa", AERROR::FAILED}}) {
    fs::remove(key);
    Shell("ssh-keygen -q -N '' -t " + algorithm + " -f " + key);
    storage_.server().Restart();
    Item file;
    file.name = "file";
    const bool is_sure = result == AERROR::CERT_NEED_CONFIRM;
    for (int i = 0; i < 4; ++i) {  // The password is never to blame.
      EXPECT_EQ(drive_->Upload(root_, &file, "x"), is_sure ? result : AERROR::TIMEDOUT)
          << algorithm << i;
    }
    EXPECT_EQ(drive_->message().empty(), is_sure) << drive_->message();
    Connection fresh(storage_.Drive());
    EXPECT_EQ(fresh.Connect(), result) << algorithm;
    EXPECT_THAT(fresh.log(), HasSubstr("remove [" + GetKnownHostsPath())) << algorithm;
  }
  EXPECT_EQ(SignIns(), 1u) << "the password must not reach a stranger";
}

TEST_F(Sftp, NamesThatLookLikeOthersAreListedAndDeletedAsThemselves) {
  std::vector<std::string> names = {" a",           "a",       "a\nb", "a\r", "a ", "a -> b",
                                    "a;1700000000", "q\"u\\o", "~"};
  for (const std::string& name : names) WriteFile(storage_.OnDisk("/" + name), name);
  storage_.server().Restart({{"USER_HOME", "/~home"}});
  names.push_back("~home");
  ASSERT_EQ(Connect({}, R"({"mount_point":"System root"})"), AERROR::SUCCESS);
  for (; !names.empty(); names.pop_back()) {
    ASSERT_EQ(drive_->Names(root_), names);
    const Item item = drive_->Child(root_, names.back());
    if (item.attr == kAttrFile) {
      EXPECT_EQ(drive_->Content(item), item.name);
    }
    ASSERT_EQ(drive_->Delete(root_, item), AERROR::SUCCESS) << item.name;
  }
}

TEST_F(Sftp, LinksShowAsTheirTargetsAndAreDeletedAlone) {
  WriteFile(storage_.OnDisk("/folder/file"), "12345");
  fs::create_symlink("folder", storage_.OnDisk("/to folder"));
  fs::create_symlink("folder/file", storage_.OnDisk("/to file"));
  fs::create_symlink("nothing", storage_.OnDisk("/to nothing"));
  const utimbuf saved = {1700000007, 1700000007};
  ASSERT_EQ(utime(storage_.OnDisk("/folder/file").c_str(), &saved), 0);
  ASSERT_EQ(Connect(), AERROR::SUCCESS);

  EXPECT_EQ(drive_->Content(drive_->Child(root_, "to file")), "12345");
  EXPECT_EQ(drive_->Child(root_, "to file").mtime, TimeToRFC3339(saved.modtime));
  EXPECT_EQ(drive_->Child(root_, "to nothing").size, 0);
  for (const std::string name : {"to folder", "to file", "to nothing"}) {
    const Item link = drive_->Child(root_, name);
    EXPECT_EQ(link.attr, name == "to folder" ? kAttrFolder : kAttrFile) << name;
    EXPECT_EQ(drive_->Delete(root_, link), AERROR::SUCCESS) << name;
  }
  EXPECT_EQ(drive_->Delete(root_, drive_->Child(root_, "folder")), AERROR::FAILED);
  Item file = drive_->Child(drive_->Child(root_, "folder"), "file");
  file.attr = kAttrFolder;  // as if it had replaced a folder since the last listing
  EXPECT_EQ(drive_->Delete(root_, file), AERROR::FAILED);
  EXPECT_THAT(drive_->Names(root_), ElementsAre("folder"));
  EXPECT_EQ(ReadFile(storage_.OnDisk("/folder/file")), "12345");
}

TEST_F(Sftp, AFolderThatIsGoneIsNotTakenForAFailure) {
  fs::create_directory(storage_.OnDisk("/folder"));
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const Item folder = drive_->Child(root_, "folder");
  fs::remove(storage_.OnDisk("/folder"));
  std::vector<Item> items;
  EXPECT_EQ(drive_->List(folder, &items), AERROR::FILE_NOT_FOUND);
}

// The question what it leads to is asked again once, and that session may end as well.
TEST_F(Sftp, ALinkToAFolderIsNoFileWhenTheLineBreaksTwice) {
  WriteFile(storage_.OnDisk("/d/folder/file"), "x");
  fs::create_symlink("folder", storage_.OnDisk("/d/link"));
  FaultProxy proxy(storage_.server().port());
  for (size_t between = 6; between <= 16; ++between) {
    proxy.Script({});
    ASSERT_EQ(Connect({{"url", proxy.Url("sftp")}}), AERROR::SUCCESS);
    const Item folder = drive_->Child(root_, "d");
    std::vector<std::string> faults(7, "ok");
    faults.push_back("cut 0");
    faults.insert(faults.end(), between, "ok");
    faults.push_back("cut 0");
    proxy.Script(faults);
    std::vector<Item> items;
    if (drive_->List(folder, &items) != AERROR::SUCCESS) continue;
    const auto link = std::ranges::find(items, "link", &Item::name);
    ASSERT_NE(link, items.end());
    EXPECT_EQ(link->attr, kAttrFolder) << between;
  }
}

TEST_F(Sftp, ALinkBackIntoItsOwnFolderGivesNoEndlessTree) {
  WriteFile(storage_.OnDisk("/a/file"), "x");
  fs::create_symlink("..", storage_.OnDisk("/a/up"));
  fs::create_symlink("../a", storage_.OnDisk("/a/round"));
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const Item folder = drive_->Child(root_, "a");
  Item up = drive_->Child(folder, "up");
  EXPECT_EQ(up.attr, kAttrFile);
  ASSERT_EQ(drive_->Info(&up), AERROR::SUCCESS);
  EXPECT_EQ(up.size, 0) << "or a copy of the tree fails where it reads the link";
  fs::remove(storage_.OnDisk("/a/up"));
  WriteFile(storage_.OnDisk("/a/up"), "a file by now");
  ASSERT_EQ(drive_->Info(&up), AERROR::SUCCESS);
  EXPECT_EQ(up.size, 13);
  EXPECT_EQ(drive_->Child(drive_->Child(folder, "round"), "round").attr, kAttrFile);
}

TEST_F(Sftp, ALookUpFindsOutTheKind) {
  WriteFile(storage_.OnDisk("/folder/file"), "x");
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const std::pair<const char*, unsigned> cases[] = {
      {"", kAttrFolder}, {"/folder", kAttrFolder}, {"folder/file", kAttrFile}, {"/no/file", 0}};
  for (const auto& [id, kind] : cases) {
    Item item;
    item.id = id;
    EXPECT_EQ(drive_->Info(&item), kind ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND) << id;
    EXPECT_EQ(item.attr, kind) << id;
  }
  EXPECT_EQ(SignIns(), 1u) << "a refusal must not cost the session";
}

TEST_F(Sftp, ALookUpTellsTheSizeThatAFileHasByNow) {
  WriteFile(storage_.OnDisk("/file"), "old");
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  Item file = drive_->Child(root_, "file");
  for (const char* content : {"", "longer", ""}) {
    WriteFile(storage_.OnDisk("/file"), content);
    EXPECT_EQ(drive_->Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(file.size, static_cast<long long>(strlen(content)));
  }
}

TEST_F(Sftp, HomeAndSystemRootReachTheSameFolder) {
  storage_.server().Restart({{"USER_HOME", "/home/peer"}});
  WriteFile(storage_.OnDisk("/home/peer/my docs/file"), "data");
  const std::pair<std::string, std::string> ways[] = {{"User home", "/my docs/"},
                                                      {"System root", "/home/peer/my docs/"}};
  for (const auto& [mount_point, path] : ways) {
    ASSERT_EQ(Connect({{"url", Address(path)}}, R"({"mount_point":")" + mount_point + "\"}"),
              AERROR::SUCCESS);
    Item file = drive_->Put(root_, "new", drive_->Content(drive_->Child(root_, "file")));
    EXPECT_EQ(drive_->Move(&file, root_, drive_->MakeFolder(root_, mount_point), "moved"),
              AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(storage_.OnDisk("/home/peer/my docs/" + mount_point + "/moved")), "data");
    std::string user;
    ReceiveText([&](char* buf, int* len) { return (*drive_)->GetUserInfo(buf, len); }, &user);
    EXPECT_EQ(user, Address(path));
  }
}

TEST_F(Sftp, ListedTimesAreTrueInAnyZoneOfTheServer) {
  // In the second the clocks change in every half year.
  for (const std::string zone : {"IST-5:30", "WIN-1SUM,M1.1.0,M7.1.0"}) {
    storage_.server().Restart({{"TZ", zone}});
    std::map<std::string, time_t> written;
    for (const int days : {0, 45, 90, 135, 180}) {
      const std::string name = "/file" + std::to_string(days);
      const time_t time = written[name] = ::time(nullptr) / 60 * 60 - 3600 - days * 24 * 3600;
      const utimbuf times = {time + 45, time + 45};
      WriteFile(storage_.OnDisk(name), "x");
      ASSERT_EQ(utime(storage_.OnDisk(name).c_str(), &times), 0);
    }
    ASSERT_EQ(Connect(), AERROR::SUCCESS);
    for (const auto& [name, time] : written)
      EXPECT_EQ(drive_->Child(root_, name.substr(1)).mtime, TimeToRFC3339(time)) << zone;
  }
}

TEST_F(Sftp, ParallelReadsShareTheAllowedSessions) {
  const std::string content = RandomBytes(2 << 20);
  WriteFile(storage_.OnDisk("/file"), content);
  ASSERT_EQ(Connect({}, R"({"max_sessions":"4"})"), AERROR::SUCCESS);
  const Item file = drive_->Child(root_, "file");
  // No read ends before four are under way.
  std::atomic<int> reading = 0;
  const Transfer meet{.on_piece = [&](long long offset) {
    reading += offset == 0;
    return Eventually([&] { return reading >= 4; }) ? AERROR::SUCCESS : AERROR::FAILED;
  }};
  std::vector<std::jthread> readers;
  for (int i = 0; i < 8; ++i) {
    readers.emplace_back([&] {
      std::string data;
      EXPECT_EQ(drive_->Read(file, 0, file.size, &data, {.on_piece = meet.on_piece}),
                AERROR::SUCCESS);
      EXPECT_TRUE(data == content);
    });
  }
  readers.clear();
  EXPECT_EQ(SignIns(), 4u);
}

TEST_F(Sftp, WorksOnAfterTheServerDroppedIdleSessions) {
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  storage_.server().Restart();
  drive_->MakeFolder(root_, "after a crash");
  // With a keep-alive request that libssh2 leaves unanswered, and a farewell.
  storage_.server().Restart({{"IDLE", "1"}});
  drive_->Names(root_);
  ASSERT_TRUE(
      Eventually([&] { return storage_.server().Log().find("Timeout") != std::string::npos; }));
  drive_->MakeFolder(root_, "after a time-out");
}

TEST_F(Sftp, AppliesPermissionsOnlyWhereTheyAreSwitchedOn) {
  const auto mode = [&](const Item& item) {
    return static_cast<int>(fs::status(storage_.OnDisk(item.id)).permissions());
  };
  for (const std::string on : {"true", "false"}) {
    ASSERT_EQ(Connect({}, R"({"new_file_mode":"600","new_folder_mode":"710","usefilepermission":)" +
                              on + R"(,"usefolderpermission":)" + on + "}"),
              AERROR::SUCCESS);
    EXPECT_EQ(mode(drive_->Put(root_, "file " + on, "x")), on == "true" ? 0600 : 0644);
    EXPECT_EQ(mode(drive_->MakeFolder(root_, "folder " + on)), on == "true" ? 0710 : 0755);
  }
}

TEST_F(Sftp, KeepsToTheSpeedLimitBothWays) {
  ASSERT_EQ(Connect({}, R"({"speedlimit":"512"})"), AERROR::SUCCESS);
  const auto began = std::chrono::steady_clock::now();
  const Item file = drive_->Put(root_, "file", RandomBytes(512 * 1024));
  const auto stored = std::chrono::steady_clock::now();
  drive_->Content(file);
  EXPECT_GT(stored - began, std::chrono::milliseconds(800));
  EXPECT_GT(std::chrono::steady_clock::now() - stored, std::chrono::milliseconds(800));
}

TEST_F(Sftp, RefusedChangesLeaveTheFile) {
  WriteFile(storage_.OnDisk("/file"), "old");
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  Item file = drive_->Child(root_, "file"), folder;
  const Transfer cancelled;
  cancelled.handle->SetClose();
  EXPECT_EQ(drive_->Upload(root_, &file, "new", cancelled), AERROR::FILE_WRITE_FAILED);

  storage_.server().Restart({{"ARGS", "-R"}});
  folder.name = "folder";
  EXPECT_EQ(drive_->Upload(root_, &file, "new"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive_->CreateFolder(root_, &folder), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive_->Move(&file, root_, root_, "other"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive_->Delete(root_, file), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive_->Content(file), "old");
}

// As with a full disk behind NFS, of which the server hears only then.
TEST_F(Sftp, AnUploadThatTheServerCannotCloseFails) {
  storage_.server().Restart({{"ARGS", "-P close"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  for (const std::string& content : {std::string(), RandomBytes(3 << 20)}) {
    Item file;
    file.name = "file";
    EXPECT_EQ(drive_->Upload(root_, &file, content), AERROR::FILE_WRITE_FAILED);
    EXPECT_EQ(drive_->Content(drive_->Child(root_, "file")).size(), content.size());
  }
}

// What has been sent then is nowhere. A server may take away all that arrives, as a printer does:
// so only what was replaced counts as a failure that passes.
TEST_F(Sftp, AnUploadWhoseFileSomebodyReplacesOrDeletesMeanwhileFails) {
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const fs::path place = storage_.OnDisk("/file"), theirs = storage_.OnDisk("/theirs");
  for (const bool replaces : {true, false}) {
    Transfer sent;
    sent.on_piece = [&](long long offset) {
      if (offset == 0) return AERROR::SUCCESS;
      WriteFile(theirs, "theirs");
      replaces ? fs::rename(theirs, place) : void(fs::remove(place));
      return AERROR::SUCCESS;
    };
    Item file;
    file.name = "file";
    const AERROR result = drive_->Upload(root_, &file, RandomBytes(3 << 20), sent);
    EXPECT_EQ(result, replaces ? AERROR::TIMEDOUT : AERROR::FILE_NOT_FOUND);
    EXPECT_EQ(fs::exists(place), replaces);
  }
}

TEST_F(Sftp, ARangeIsNeverServedFromTheWrongPlace) {
  // libcurl needs the file's size for a range, and without it reads from the start.
  WriteFile(storage_.OnDisk("/file"), "0123456789");
  storage_.server().Restart({{"ARGS", "-P stat"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const Item file = drive_->Child(root_, "file");
  std::string data;
  EXPECT_EQ(drive_->Read(file, 0, 3, &data), AERROR::SUCCESS);
  EXPECT_EQ(data, "012");
  EXPECT_EQ(drive_->Read(file, 4, 3, &data), AERROR::SUCCESS);
  EXPECT_EQ(data, "456");
}

}  // namespace
}  // namespace test
