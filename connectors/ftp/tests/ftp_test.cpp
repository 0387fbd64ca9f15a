#include <arpa/inet.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utime.h>

#include <atomic>
#include <clocale>
#include <cstring>
#include <future>
#include <thread>

#include "common/learned_features.h"
#include "common/rfc3339.h"
#include "common/scope_exit.h"
#include "common/text.h"
#include "common/text_result.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/tests/fake/socket_server.h"
#include "platform/loopback.h"
#include "tests/support/support.h"
#include "tests/system/service.h"

CONNECTOR_CONFORMANCE(FtpRow("ProFtpd", ServerKind::kProFtpd),
                      FtpRow("ProFtpdListOverTls", ServerKind::kProFtpd,
                             {{"MLSD", "off"}, {"TLS", "required"}}),
                      FtpRow("VsftpdOverTls", ServerKind::kVsftpd, {{"TLS", "1"}}),
                      FtpRow("ProFtpdActive", ServerKind::kProFtpd, {{"ACTIVE", "1"}}),
                      FtpRow("VsftpdActive", ServerKind::kVsftpd, {{"ACTIVE", "1"}}));

namespace test {
namespace {

using namespace std::chrono_literals;
using Item = Connection::Item;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class Ftp : public testing::Test {
 protected:
  void Serve(const ServerOptions& options = {}, ServerKind kind = ServerKind::kProFtpd) {
    drive_.reset();
    storage_.emplace(kind, options);
  }
  AERROR Connect(const std::string& sign_in = "{}", const std::string& options = "") {
    DriveSpec spec = storage_->Drive();
    spec.sign_in = storage_->SignIn(sign_in);
    if (!options.empty()) spec.options = options;
    drive_.emplace(spec);
    root_ = drive_->Root();
    return drive_->Connect();
  }
  std::string Address(const std::string& url) { return R"({"url":")" + url + "\"}"; }
  std::string Commands() { return ReadFile(storage_->server().state() / "commands.log"); }
  size_t Count(const std::string& command) {
    return split("\n" + Commands(), "\n" + command).size() - 1;
  }

  // Runs `check` with a signed-in drive on each kind of listing.
  void OnEveryServer(const std::function<void()>& check) {
    const std::pair<ServerKind, const char*> servers[] = {
        {ServerKind::kProFtpd, "on"}, {ServerKind::kProFtpd, "off"}, {ServerKind::kVsftpd, "none"}};
    for (const auto& [kind, mlsd] : servers) {
      SCOPED_TRACE(std::string("MLSD ") + mlsd);
      Serve({{"MLSD", mlsd}, {"TZ", kind == ServerKind::kProFtpd ? "IST-5:30" : ""}}, kind);
      ASSERT_EQ(Connect(), AERROR::SUCCESS);
      check();
    }
  }

  std::optional<FtpStorage> storage_;
  std::optional<Connection> drive_;
  Item root_;
};

TEST_F(Ftp, SignsInPlainAndWithBothKindsOfTls) {
  // Asking an implicit server for TLS takes the whole time-out.
  const std::string impatient = FormValues(R"({"contimeout":"4"})");
  for (const ServerOptions& options :
       {ServerOptions{}, {{"TLS", "required"}}, {{"TLS", "implicit"}}}) {
    SCOPED_TRACE(testing::PrintToString(options));
    Serve(options);
    EXPECT_EQ(Connect(R"({"password":"wrong"})", impatient), AERROR::ACCESS_DENIED);
    ASSERT_EQ(Connect("{}", impatient), AERROR::SUCCESS);
    EXPECT_EQ(drive_->Content(drive_->Put(root_, "f", "data")), "data");
    std::string user;
    ReceiveText([&](char* buf, int* len) { return (*drive_)->GetUserInfo(buf, len); }, &user);
    EXPECT_EQ(user, storage_->server().Url(options.empty() ? "ftp" : "ftps") + "/");
  }
  EXPECT_EQ(Connect(Address("ftp://127.0.0.1:1")), AERROR::SERVER_NOT_FOUND);
}

TEST_F(Ftp, AMissingFolderInTheAddressFailsTheSignInAndAPasswordThereStaysOutOfTheLog) {
  Serve();
  const std::string port = std::to_string(storage_->server().port());
  EXPECT_EQ(Connect(Address("ftp://peer:peerpass@127.0.0.1:" + port + "/no/such")),
            AERROR::PATH_NOT_FOUND);
  EXPECT_THAT(drive_->log(), Not(HasSubstr(kServerPassword)));
}

TEST_F(Ftp, OnItsUsualPortImplicitTlsIsTriedFirst) {
  Serve({{"TLS", "implicit"}, {"PORT", "990"}});
  EXPECT_EQ(Connect(), AERROR::SUCCESS);
  EXPECT_THAT(drive_->log(), Not(HasSubstr("explicit")));
}

TEST_F(Ftp, ActiveModeWithTlsListsAndTransfers) {
  Serve({{"TLS", "required"}});
  ASSERT_EQ(Connect(R"({"active":true})"), AERROR::SUCCESS);
  drive_->Put(root_, "f", "data");
  EXPECT_EQ(drive_->Content(drive_->Child(root_, "f")), "data");
}

// In active mode the client opens a port for each transfer, which every user of its machine can
// see.
TEST_F(Ftp, InActiveModeNobodyElseGetsAnUploadOrGivesAFile) {
  Serve({{"ACTIVE", "1"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  std::atomic<int> met = 0;
  std::string stolen;
  std::jthread stranger([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      // Listening sockets come first, and reading on would take too long.
      char sockets[4096] = {};
      const int list = open("/proc/net/tcp", O_RDONLY | O_CLOEXEC);
      static_cast<void>(!read(list, sockets, sizeof sockets - 1));
      close(list);
      const char* const port = strstr(sockets, "0109090A:");
      if (!port) continue;
      const sockaddr_in address = {.sin_family = AF_INET,
                                   .sin_port = htons(strtol(port + 9, nullptr, 16)),
                                   .sin_addr = {inet_addr("10.9.9.1")}};
      const int guest = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
      if (connect(guest, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
        ++met;
        fake::WriteAll(guest, "forged");
        shutdown(guest, SHUT_WR);
        std::string line;
        fake::ReadLine(guest, line);
        stolen += line;
      }
      close(guest);
      std::this_thread::sleep_for(500ms);  // The next try is the server's.
    }
  });
  // Until he has been quick enough.
  const auto began = std::chrono::steady_clock::now();
  for (int i = 0; i < 8 || (met == 0 && std::chrono::steady_clock::now() - began < 60s); ++i)
    EXPECT_EQ(drive_->Content(drive_->Put(root_, std::to_string(i), "secret")), "secret");
  stranger.request_stop();
  stranger.join();
  EXPECT_GT(met, 0);
  EXPECT_EQ(stolen, "");
}

TEST_F(Ftp, AnHttpProxyIsAlwaysAskedForATunnel) {
  Serve();
  const Server proxy(ServerKind::kHttpProxy);
  const auto check = [&](const std::string& name, const std::string& options) {
    EXPECT_EQ(Connect(R"({"password":"wrong"})", options), AERROR::ACCESS_DENIED);
    ASSERT_EQ(Connect("{}", options), AERROR::SUCCESS);
    drive_->Put(drive_->MakeFolder(root_, name), "doc", "work");
    EXPECT_EQ(ReadFile(storage_->OnDisk("/" + name + "/doc")), "work");
  };
  const auto tunnels = [&] { return split(proxy.Log(), "CONNECT 127").size() - 1; };
  check("chosen",
        R"({"values":{"proxy":{"value":{"type":"HTTP without TUNNEL","host":"127.0.0.1","port":")" +
            std::to_string(proxy.port()) + R"("}}}})");
  const size_t for_chosen = tunnels();
  EXPECT_GT(for_chosen, 0u);

  setenv("ftp_proxy", proxy.Url("http").c_str(), 1);
  const ScopeExit restore([] { unsetenv("ftp_proxy"); });
  check("inherited", "");
  EXPECT_GT(tunnels(), for_chosen);
  EXPECT_THAT(proxy.Log(), Not(HasSubstr("ftp://")));
}

TEST_F(Ftp, HiddenNamesAreListed) {
  const auto check = [&] {
    WriteFile(storage_->OnDisk("/[p]/.env"), "old");
    EXPECT_THAT(drive_->Names(drive_->Child(root_, "[p]")), ElementsAre(".env"));
  };
  OnEveryServer(check);
  Serve({}, ServerKind::kPureFtpd);
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  check();
}

TEST_F(Ftp, AServerThatRefusesTheOptionForHiddenNamesIsAskedWithout) {
  Serve({{"MLSD", "off"}, {"CONFIG", "<Limit LIST>\nDenyFilter -a\n</Limit>"}});
  WriteFile(storage_->OnDisk("/file"), "x");
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  EXPECT_THAT(drive_->Names(root_), ElementsAre("file"));
  EXPECT_THAT(drive_->Names(root_), ElementsAre("file"));
  EXPECT_EQ(Count("LIST -a"), 1u);
}

TEST_F(Ftp, AListingThatTheServerCutsShortFails) {
  Serve({{"MOST_LISTED", "5"}}, ServerKind::kPureFtpd);
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  for (const std::string folder : {"many", "[many]"}) {
    for (int i = 0; i < 9; ++i)
      WriteFile(storage_->OnDisk("/" + folder + "/" + std::to_string(i)), "");
    std::vector<Item> items;
    EXPECT_EQ(drive_->List(drive_->Child(root_, folder), &items), AERROR::FAILED);
    EXPECT_THAT(drive_->log(), HasSubstr(folder + "]: 226 Output truncated"));
  }
  std::filesystem::permissions(storage_->OnDisk("/many"), std::filesystem::perms::all);
  drive_->MakeFolder(drive_->Child(root_, "many"), "made all the same");
}

// A backup that follows the drive would lose its files.
TEST_F(Ftp, AFolderThatMayNotBeOpenedIsNoEmptyOne) {
  using std::filesystem::perms;
  constexpr perms kOnlyEntered = static_cast<perms>(0311), kOnlyRead = static_cast<perms>(0444);
  const std::tuple<const char*, ServerKind, ServerOptions> servers[] = {
      {"MLSD", ServerKind::kProFtpd, {}},
      {"LIST", ServerKind::kProFtpd, {{"MLSD", "off"}}},
      {"vsftpd", ServerKind::kVsftpd, {}},
      {"Pure-FTPd", ServerKind::kPureFtpd, {}},
      {"never lists the folder itself",
       ServerKind::kProFtpd,
       {{"MLSD", "off"}, {"CONFIG", "ListOptions -A strict"}}}};
  for (auto [name, kind, options] : servers) {
    SCOPED_TRACE(name);
    options["USER_ID"] = "1";
    Serve(options, kind);
    for (const auto& [folder, rights] :
         {std::pair{"empty", perms::all}, {"entered", kOnlyEntered}, {"read", kOnlyRead}}) {
      const std::string place = storage_->OnDisk(std::string("/") + folder);
      std::filesystem::create_directory(place);
      if (rights != perms::all) WriteFile(place + "/file", "x");
      std::filesystem::permissions(place, rights);
      ASSERT_EQ(chown(place.c_str(), 1, 1), 0);
    }
    const auto list = [&](const std::string& id) {
      std::vector<Item> items;
      const AERROR result = drive_->List({{.id = id, .attr = kAttrFolder}}, &items);
      EXPECT_THAT(items, testing::IsEmpty());
      return result;
    };
    const bool tells_none = options.contains("CONFIG");
    // As the first that is asked for, and as the drive's own folder, too.
    for (const std::string drive : {"", "/entered"}) {
      ASSERT_EQ(Connect(Address(storage_->Url() + drive)), AERROR::SUCCESS);
      EXPECT_EQ(list(drive.empty() ? "/entered" : "/"),
                tells_none ? AERROR::SUCCESS : AERROR::ACCESS_DENIED)
          << drive;
    }
    ASSERT_EQ(Connect(), AERROR::SUCCESS);
    EXPECT_EQ(list("/read"), AERROR::ACCESS_DENIED);
    EXPECT_EQ(list("/empty"), AERROR::SUCCESS);
  }
}

TEST_F(Ftp, AListingInAnUnknownFormatIsNoEmptyFolder) {
  const std::pair<const char*, AERROR> listings[] = {
      {"", AERROR::SUCCESS},
      {"total 0\r\n", AERROR::SUCCESS},
      {"1 file, 5 bytes\r\n-rw-r--r-- 1 o g 5 Jan 5 12:30 f\r\n", AERROR::SUCCESS},
      {"total 4\r\n-rw-r--r-- 1 o g 5 2026-01-05 12:30 f\r\n", AERROR::FILE_READ_FAILED}};
  std::string listed;
  const fake::SocketServer listing([&](int socket) { fake::WriteAll(socket, listed); });
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      fake::WriteAll(socket, line == "PWD"              ? "257 \"/\"\r\n"
                             : line == "MLST"           ? "500 unknown\r\n"
                             : line.starts_with("STOR") ? "550 read-only\r\n"
                             : line.starts_with("LIST") ? "150 here\r\n226 done\r\n"
                             : line == "EPSV"
                                 ? "229 (|||" + std::to_string(listing.port()) + "|)\r\n"
                                 : "230 done\r\n");
    }
  });
  Serve();
  ASSERT_EQ(Connect(Address("ftp://127.0.0.1:" + std::to_string(server.port()))), AERROR::SUCCESS);
  for (const auto& [text, result] : listings) {
    listed = text;
    std::vector<Item> items;
    EXPECT_EQ(drive_->List(root_, &items), result) << text;
  }
}

TEST_F(Ftp, AFileThatIsCalledLikeAnOptionHidesNoOther) {
  OnEveryServer([&] {
    for (const char* name : {"/-a", "/.hidden", "/file", "/folder/-a"})
      WriteFile(storage_->OnDisk(name), "x");
    drive_->Names(root_);  // Once the option is known to work, too.
    EXPECT_THAT(drive_->Names(root_), ElementsAre("-a", ".hidden", "file", "folder"));
    EXPECT_THAT(drive_->Names(drive_->Child(root_, "folder")), ElementsAre("-a"));
  });
}

TEST_F(Ftp, LinksShowAsTheirTargetsAndAreDeletedAlone) {
  const auto check = [&] {
    WriteFile(storage_->OnDisk("/folder/file"), "12345");
    std::filesystem::create_symlink("folder", storage_->OnDisk("/to folder"));
    std::filesystem::create_symlink("folder/file", storage_->OnDisk("/to file"));
    EXPECT_EQ(drive_->Content(drive_->Child(root_, "to file")), "12345");
    for (const std::string name : {"to folder", "to file"}) {
      const Item link = drive_->Child(root_, name);
      EXPECT_EQ(link.attr, name == "to folder" ? kAttrFolder : kAttrFile) << name;
      EXPECT_EQ(drive_->Delete(root_, link), AERROR::SUCCESS) << name;
    }
    EXPECT_THAT(drive_->Names(root_), ElementsAre("folder"));
    EXPECT_EQ(ReadFile(storage_->OnDisk("/folder/file")), "12345");
  };
  OnEveryServer(check);
  Serve({}, ServerKind::kPureFtpd);
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  check();
}

TEST_F(Ftp, ALinkBackIntoItsOwnFolderGivesNoEndlessTree) {
  const auto check = [&](int most) {
    WriteFile(storage_->OnDisk("/a/b/file"), "x");
    std::filesystem::permissions(storage_->OnDisk("/a/b"), std::filesystem::perms::all);
    std::filesystem::create_symlink("../../a", storage_->OnDisk("/a/b/loop"));
    Item item = drive_->Child(root_, "a");
    int passed = 0;
    while (item.attr == kAttrFolder && ++passed < 9) {
      const Item folder = drive_->Child(item, "b");
      if (drive_->Names(folder) == std::vector<std::string>{"file"}) return;  // ProFTPD's LIST
      item = drive_->Child(folder, "loop");
    }
    EXPECT_LE(passed, most);
    EXPECT_EQ(drive_->Delete(drive_->Child(drive_->Child(root_, "a"), "b"), item), AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(storage_->OnDisk("/a/b/file")), "x");
  };
  OnEveryServer([&] { check(2); });
  // These tell which folder it is.
  for (const auto& [kind, config] :
       {std::pair{ServerKind::kProFtpd, "ShowSymlinks off"}, {ServerKind::kPureFtpd, ""}}) {
    Serve({{"CONFIG", config}}, kind);
    ASSERT_EQ(Connect(), AERROR::SUCCESS);
    check(1);
  }
}

// They may be large.
TEST_F(Ftp, AFolderFullOfLinksIsListedWithoutTheFoldersBehindThem) {
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  for (int i = 0; i < 9; ++i) {
    const std::string number = std::to_string(i);
    WriteFile(storage_->OnDisk("/large" + number + "/file"), "x");
    std::filesystem::create_symlink("large" + number, storage_->OnDisk("/link" + number));
  }
  const size_t before = Count("MLSD");
  for (const char* link : {"link0", "link8"}) {
    EXPECT_EQ(drive_->Child(root_, link).attr & kAttrFolder, kAttrFolder);
  }
  EXPECT_LE(Count("MLSD") - before, 3u);
}

TEST_F(Ftp, RequestsWaitTheirTurnOnAServerThatLimitsSessions) {
  const std::string content = RandomBytes(4 << 20);
  const std::pair<ServerKind, ServerOptions> servers[] = {
      {ServerKind::kVsftpd, {{"CLIENTS", "1"}}},
      {ServerKind::kVsftpd, {{"CLIENTS", "3"}}},
      {ServerKind::kProFtpd, {{"CLIENTS", "2"}}},
      {ServerKind::kProFtpd, {{"CONFIG", "MaxConnectionsPerHost 2 \"Nur zu zweit\""}}},
      {ServerKind::kProFtpd, {{"CONFIG", "MaxClientsPerUser 2 \"Nur zu zweit\""}}}};
  for (const auto& [kind, options] : servers) {
    SCOPED_TRACE(testing::PrintToString(options));
    Serve(options, kind);
    WriteFile(storage_->OnDisk("/file"), content);
    // The server may still count the connection that found it listening.
    ASSERT_TRUE(Eventually([&] { return Connect() == AERROR::SUCCESS; }));
    const Item file = drive_->Child(root_, "file");
    std::vector<std::jthread> users;
    for (int user = 0; user < 5; ++user) {
      users.emplace_back([&, user] {
        for (const long long offset : {0, 1 << 20, 2 << 20}) {  // each is broken off
          std::string data;
          EXPECT_EQ(drive_->Read(file, offset, 1000, &data), AERROR::SUCCESS);
          EXPECT_TRUE(data == content.substr(offset, 1000));
        }
        drive_->Put(root_, std::to_string(user), "work");
      });
    }
  }
}

TEST_F(Ftp, OneAllowedSessionIsOne) {
  Serve();
  ASSERT_EQ(Connect("{}", FormValues(R"({"max_sessions":"1"})")), AERROR::SUCCESS);
  std::vector<std::jthread> users;
  for (int user = 0; user < 5; ++user) users.emplace_back([&] { drive_->Names(root_); });
  users.clear();
  EXPECT_EQ(Count("PASS"), 1u);
}

TEST_F(Ftp, TransfersFollowEachOtherOnAServerThatSpeaksOnlyTls13) {
  Serve({{"TLS", "1.3"}}, ServerKind::kVsftpd);
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  drive_->Put(root_, "a", "first");
  EXPECT_EQ(drive_->Content(drive_->Put(root_, "b", "second")), "second");
}

TEST_F(Ftp, NoPasswordGoesToAServerWithoutTlsOrWithAStrangeCertificate) {
  Serve();
  const std::string secure = Address(storage_->server().Url("ftps"));
  EXPECT_EQ(Connect(secure), AERROR::SOCK_SSL_HANDSHAKE_FAILED);
  storage_->server().Restart({{"TLS", "1"}});
  EXPECT_EQ(Connect(secure), AERROR::CERT_INVALID);
  storage_->server().TrustCertificate();
  const std::string port = std::to_string(storage_->server().port());
  EXPECT_NE(Connect(Address("ftps://other.localhost:" + port)), AERROR::SUCCESS);
  EXPECT_EQ(Count("PASS"), 0u);
  EXPECT_EQ(Connect(secure), AERROR::SUCCESS);
  EXPECT_EQ(Count("PASS"), 1u);
}

TEST_F(Ftp, NorToAnotherUserWhoHasTakenThePort) {
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  storage_->Stop();
  setfsuid(4711);
  const platform::UniqueFd stranger = platform::ListenOnLoopback(storage_->server().port());
  setfsuid(0);
  ASSERT_TRUE(stranger);
  EXPECT_EQ(Connect(), AERROR::SERVER_NOT_FOUND);
  EXPECT_FALSE(platform::AcceptConnection(stranger.get()));
}

TEST_F(Ftp, EveryListingTellsTheSameWhateverTheServersZone) {
  const time_t written = time(nullptr) / 60 * 60 - 86400;
  OnEveryServer([&] {
    EXPECT_TRUE((*drive_)->GetFeature() & kFeatureTrueTimes);
    WriteFile(storage_->OnDisk("/a b"), "12345");
    const utimbuf times = {written, written};
    ASSERT_EQ(utime(storage_->OnDisk("/a b").c_str(), &times), 0);
    EXPECT_THAT(drive_->Names(root_), ElementsAre("a b"));  // and no probe file
    Item file = drive_->Child(root_, "a b");
    EXPECT_EQ(file.size, 5);
    EXPECT_EQ(file.mtime, TimeToRFC3339(written));
    EXPECT_EQ(drive_->Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(file.mtime, TimeToRFC3339(written));

    const char* const adjusted =
        R"({"values":{"server_time_offset":{"value_hours":"-2","value_mins":"30"}}})";
    (*drive_)->SetOpt("option_fields", adjusted);
    EXPECT_EQ(drive_->Child(root_, "a b").mtime, TimeToRFC3339(written - 90 * 60));
    ASSERT_EQ(Connect("{}", adjusted), AERROR::SUCCESS);
    file = drive_->Child(root_, "a b");
    EXPECT_EQ(file.mtime, TimeToRFC3339(written - 90 * 60));
    EXPECT_EQ(drive_->Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(file.mtime, TimeToRFC3339(written - 90 * 60));
  });
}

// Else nobody would notice that a colleague has changed a digit in it.
TEST_F(Ftp, AFileHasItsListedTimeWhereTheServerTellsNoOther) {
  Serve({{"MLSD", "off"}, {"CONFIG", "<Limit MDTM>\nDenyAll\n</Limit>\n"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  Item file = drive_->Put(root_, "f", "old");
  EXPECT_EQ(file.mtime, drive_->Child(root_, "f").mtime);
  const utimbuf times = {86400, 86400};
  ASSERT_EQ(utime(storage_->OnDisk("/f").c_str(), &times), 0);
  EXPECT_EQ(drive_->Info(&file), AERROR::SUCCESS);
  EXPECT_THAT(file.mtime, testing::StartsWith("1970-01-0"));
}

TEST_F(Ftp, ALookUpTellsMissingFromPresent) {
  OnEveryServer([&] {
    WriteFile(storage_->OnDisk("/folder/.hidden/file"), "x");
    const std::tuple<const char*, unsigned, unsigned> cases[] = {
        {"/", 0, kAttrFolder},
        {"/folder", 0, kAttrFolder},
        {"/folder/.hidden", kAttrFolder, kAttrFolder},
        {"folder/.hidden/file", 0, kAttrFile},
        {"/folder/.no", kAttrFolder, 0},
        {"/no/such/folder", kAttrFolder, 0},
        {"/no/such/file", kAttrFile, 0}};
    for (const auto& [id, given, found] : cases) {
      Item item;
      item.id = id;
      item.attr = given;
      EXPECT_EQ(drive_->Info(&item), found ? AERROR::SUCCESS : AERROR::FILE_NOT_FOUND) << id;
      EXPECT_EQ(item.attr, found ? found : given) << id;
    }
  });
}

TEST_F(Ftp, AFolderThatIsGoneIsNotTakenForAFailure) {
  OnEveryServer([&] {
    std::filesystem::create_directory(storage_->OnDisk("/gone"));
    const Item folder = drive_->Child(root_, "gone");
    Item below = folder;
    below.id += "/below";
    std::filesystem::remove(storage_->OnDisk("/gone"));
    for (const Item& gone : {folder, below}) {
      std::vector<Item> items;
      EXPECT_EQ(drive_->List(gone, &items), AERROR::FILE_NOT_FOUND) << gone.id;
    }
  });
}

// As when a new version of it is put in its place.
TEST_F(Ftp, AFolderThatHasTakenAnothersNameIsListedAsItIs) {
  OnEveryServer([&] {
    for (const char* start : {"/a", "//b"}) {  // From the user's folder, and from the top.
      SCOPED_TRACE(start);
      const std::string base = storage_->OnDisk(start);
      WriteFile(base + "/site/old", "x");
      WriteFile(base + "/made/new", "x");
      ASSERT_EQ(Connect(Address(storage_->Url() + start)), AERROR::SUCCESS);
      const Item site = drive_->Child(root_, "site");
      EXPECT_THAT(drive_->Names(site), ElementsAre("old"));
      EXPECT_EQ(drive_->Content(drive_->Child(site, "old")), "x");
      std::filesystem::rename(base + "/site", base + "/kept");
      std::filesystem::rename(base + "/made", base + "/site");
      for (int times = 0; times < 2; ++times) EXPECT_THAT(drive_->Names(site), ElementsAre("new"));
      std::filesystem::remove_all(base + "/site");
      std::vector<Item> items;
      EXPECT_EQ(drive_->List(site, &items), AERROR::FILE_NOT_FOUND);
    }
  });
}

TEST_F(Ftp, NamesThatServersLikeToReadOtherwiseStayThemselves) {
  OnEveryServer([&] {
    drive_->Put(root_, "a", "neighbour");
    for (const std::string name : {" a", "a ", "~", "-a", "[a]"}) {
      SCOPED_TRACE(name);
      const Item file = drive_->Put(root_, name, "data");
      EXPECT_EQ(ReadFile(storage_->OnDisk("/" + name)), "data");
      EXPECT_EQ(drive_->Delete(root_, drive_->Child(root_, name)), AERROR::SUCCESS);
      const Item folder = drive_->MakeFolder(root_, name);
      WriteFile(storage_->OnDisk("/" + name + "/inner"), "x");
      EXPECT_EQ(drive_->Delete(folder, drive_->Child(folder, "inner")), AERROR::SUCCESS);
      EXPECT_EQ(drive_->Delete(root_, folder), AERROR::SUCCESS);
      EXPECT_EQ(ReadFile(storage_->OnDisk("/a")), "neighbour");
    }
  });
}

// "Five" in the Russian character set of Windows. A server that reads Telnet commands leaves two of
// its bytes out, and that is another file's name.
TEST_F(Ftp, ABytePairThatIsATelnetCommandStaysInTheName) {
  const std::string five = "\xEF\xFF\xF2\xFC", rest = "\xEF\xFC";
  for (const ServerKind kind : {ServerKind::kProFtpd, ServerKind::kVsftpd, ServerKind::kPureFtpd}) {
    SCOPED_TRACE(static_cast<int>(kind));
    Serve({}, kind);
    ASSERT_EQ(Connect(), AERROR::SUCCESS);
    for (const std::string& name : {rest, five}) {
      drive_->Put(drive_->MakeFolder(root_, name), name, name);
      EXPECT_EQ(ReadFile(storage_->OnDisk("/" + name + "/" + name)), name);
    }
    const Item folder = {{.id = "/" + five, .attr = kAttrFolder}};
    Item file = {{.id = folder.id + "/" + five, .attr = kAttrFile, .size = 4}};
    EXPECT_EQ(drive_->Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(drive_->Content(file), five);
    EXPECT_EQ(drive_->Delete(folder, file), AERROR::SUCCESS);
    EXPECT_THAT(drive_->Names(folder), ElementsAre());
    EXPECT_EQ(drive_->Delete(root_, folder), AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(storage_->OnDisk("/" + rest + "/" + rest)), rest);
  }
}

TEST_F(Ftp, TheBoxForAnonymousCountsAndNotTheTypedName) {
  Serve();
  EXPECT_EQ(Connect(R"({"anonymous":true})"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(Count("USER anonymous"), 1u);
  EXPECT_EQ(Count("USER peer"), 0u);
}

// Servers lock out who keeps trying.
TEST_F(Ftp, ASignInThatARunningDriveIsRefusedIsSoonNotTriedAgain) {
  setenv("TS_RETRY_SECOND_MS", "1", /*replace=*/1);
  const ScopeExit restore([] { unsetenv("TS_RETRY_SECOND_MS"); });
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  Item file = drive_->Put(root_, "f", RandomBytes(10 << 20));
  const std::string accounts = storage_->server().state() / "passwd";
  Shell("sed -i \"s|:[^:]*|:$(openssl passwd -6 changed)|\" " + accounts);
  std::string data;
  EXPECT_EQ(drive_->Read(file, 10, 10, &data), AERROR::SUCCESS);  // breaks the session off
  std::vector<Item> items;
  // With the first the server has let us in before, so it might only have had no room.
  for (const auto& [typed, tries] : {std::pair{"", 3}, {"wrong", 1}}) {
    SCOPED_TRACE(typed);
    if (*typed) (*drive_)->SetOpt("password", typed);
    const size_t signed_in = Count("PASS");
    for (const AERROR result :
         {drive_->List(root_, &items), drive_->Info(&file), drive_->Upload(root_, &file, "new"),
          drive_->Delete(root_, file), drive_->Read(file, 0, 10, &data)}) {
      EXPECT_EQ(result, AERROR::AUTH_FAILED);
    }
    EXPECT_EQ(Count("PASS"), signed_in + tries);
    EXPECT_TRUE((*drive_)->GetFeature() & kFeatureSignInRefused);
  }
  (*drive_)->SetOpt("password", "changed");
  EXPECT_EQ(drive_->List(root_, &items), AERROR::SUCCESS);
}

TEST_F(Ftp, AMissingRightIsToldFromAFailure) {
  Serve({{"CONFIG", "<Limit RETR DELE>\nDenyAll\n</Limit>"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const Item file = drive_->Put(root_, "f", "data");
  std::string data;
  EXPECT_EQ(drive_->Read(file, 0, 4, &data), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive_->Delete(root_, file), AERROR::ACCESS_DENIED);

  Serve({}, ServerKind::kPureFtpd);
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  std::filesystem::create_directory(storage_->OnDisk("/roots"));
  Item moved = drive_->Put(root_, "f", "data");
  EXPECT_EQ(drive_->Move(&moved, root_, drive_->Child(root_, "roots"), "f"), AERROR::ACCESS_DENIED);
}

// A disk may be read-only for a moment, and then takes all that was saved meanwhile.
TEST_F(Ftp, ARefusalThatNamesNoMissingRightIsAFailedWrite) {
  OnEveryServer([&] {
    std::filesystem::create_directory(storage_->OnDisk("/f"));
    Item file;
    file.name = "f";
    EXPECT_EQ(drive_->Upload(root_, &file, "data"), AERROR::FILE_WRITE_FAILED);
    EXPECT_THAT(drive_->message(), testing::StartsWith("55"));
  });
}

TEST_F(Ftp, AFullDiskIsAFailedWriteAndTheServerSaysWhy) {
  const std::tuple<ServerKind, const char*, const char*> cases[] = {
      {ServerKind::kProFtpd, "proftpd", "Transfer aborted. "},
      {ServerKind::kVsftpd, "vsftpd", "451 Failure writing to local file."},
      {ServerKind::kPureFtpd, "pure-ftpd", "451 Error during write to file"}};
  for (const auto& [kind, name, reason] : cases) {
    SCOPED_TRACE(name);
    Serve({}, kind);
    const std::string disk = storage_->OnDisk("/disk");
    Shell("mkdir " + disk + " && mount -t tmpfs -o size=1m none " + disk);
    const ScopeExit unmount([&] { Shell("umount -l " + disk); });
    storage_->server().Restart();  // It has mounts of its own.
    ASSERT_EQ(Connect(), AERROR::SUCCESS);
    for (const size_t size : {20 << 20, 5000}) {
      Item file;
      file.name = std::to_string(size);
      EXPECT_EQ(drive_->Upload(drive_->Child(root_, "disk"), &file, RandomBytes(size)),
                AERROR::FILE_WRITE_FAILED);
      EXPECT_THAT(drive_->message(), HasSubstr(reason));
    }
  }
}

TEST_F(Ftp, ALineBreakInANameSendsNothing) {
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  Item victim = drive_->Put(root_, "victim", "data");
  for (const std::string name : {"x\r\nDELE victim", "x\nDELE victim", "x\rDELE victim"}) {
    Item evil;
    evil.id = "/" + (evil.name = name);
    evil.size = 1;
    std::string data;
    std::vector<Item> items;
    for (const AERROR result :
         {drive_->List(evil, &items), drive_->Info(&evil), drive_->Read(evil, 0, 1, &data),
          drive_->Delete(root_, evil), drive_->Move(&evil, root_, root_, "y"),
          drive_->Move(&victim, root_, root_, name), drive_->Move(&victim, root_, evil, "y"),
          drive_->Upload(root_, &evil, "x"), drive_->CreateFolder(root_, &evil)}) {
      EXPECT_EQ(result, AERROR::INVALID_NAME);
    }
  }
  EXPECT_THAT(drive_->Names(root_), ElementsAre("victim"));
  EXPECT_THAT(Commands(), Not(HasSubstr("DELE")));
}

TEST_F(Ftp, StaysBelowThePathOfItsAddress) {
  OnEveryServer([&] {
    WriteFile(storage_->OnDisk("/my data/up/file"), "data");
    ASSERT_EQ(Connect(Address(storage_->Url() + "/my data/up/")), AERROR::SUCCESS);
    Item file = drive_->Child(root_, "file"), folder = drive_->MakeFolder(root_, "folder");
    EXPECT_EQ(drive_->Move(&file, root_, folder, "moved"), AERROR::SUCCESS);
    EXPECT_EQ(drive_->Move(&folder, root_, root_, "renamed"), AERROR::SUCCESS);
    EXPECT_EQ(ReadFile(storage_->OnDisk("/my data/up/renamed/moved")), "data");
    EXPECT_EQ(drive_->Delete(root_, folder), AERROR::FAILED);
    EXPECT_EQ(drive_->Delete(folder, drive_->Child(folder, "moved")), AERROR::SUCCESS);
    EXPECT_EQ(drive_->Delete(root_, folder), AERROR::SUCCESS);
    EXPECT_TRUE(std::filesystem::is_empty(storage_->OnDisk("/my data/up")));
  });
}

TEST_F(Ftp, TheRootIsTheFolderInWhichASessionStarts) {
  Serve({{"USER_HOME", "/home"}});
  WriteFile(storage_->OnDisk("/home/mine"), "data");
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  EXPECT_EQ(drive_->Content(drive_->Child(root_, "mine")), "data");
}

TEST_F(Ftp, NamesInTheLocalCharacterSetAreConvertedAndIdsAreNot) {
  const TempDir locales;
  Shell("localedef -i en_US -f ISO-8859-1 " + locales / "latin1");
  setenv("LOCPATH", locales.path().c_str(), 1);
  ASSERT_TRUE(std::setlocale(LC_CTYPE, "latin1"));
  const ScopeExit restore([] {
    unsetenv("LOCPATH");
    std::setlocale(LC_CTYPE, "C");
  });
  Serve();
  WriteFile(storage_->OnDisk("/gr\xfc\xdf"
                             "e"),
            "data");
  ASSERT_EQ(Connect("{}", FormValues(R"({"charset":"Local charset"})")), AERROR::SUCCESS);

  const Item file = drive_->Child(root_, "grüße");
  EXPECT_EQ(drive_->Content(file), "data");
  EXPECT_EQ(drive_->Delete(root_, file), AERROR::SUCCESS);
  drive_->Put(drive_->MakeFolder(root_, "ä"), "ö", "new");
  EXPECT_EQ(ReadFile(storage_->OnDisk("/\xe4/\xf6")), "new");
  EXPECT_THAT(drive_->Names(root_), ElementsAre("ä"));
}

TEST_F(Ftp, OneSessionServesWholeFilesAndEveryNewOneIsSetUp) {
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const Item file = drive_->Put(root_, "f", RandomBytes(10 << 20));
  std::string data;
  drive_->Content(file);
  EXPECT_EQ(drive_->Read(file, file.size - 10, 10, &data), AERROR::SUCCESS);
  drive_->Names(root_);
  EXPECT_EQ(Count("PASS"), 1u);

  EXPECT_EQ(drive_->Read(file, 10, 10, &data), AERROR::SUCCESS);  // breaks the transfer off
  drive_->Names(root_);
  EXPECT_EQ(Count("OPTS UTF8 ON"), Count("PASS"));
}

TEST_F(Ftp, WorksOnAfterTheServerDroppedIdleSessions) {
  Serve({{"IDLE", "2"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  ASSERT_TRUE(Eventually(
      [&] { return storage_->server().Log().find("idle timeout") != std::string::npos; }));
  drive_->MakeFolder(root_, "after a time-out");
}

// Somebody else's file may have it.
TEST_F(Ftp, NothingIsRenamedUntilTheServerSaysThatTheNameIsFree) {
  std::atomic<bool> asked = false, renamed = false;
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      if (line.starts_with("RNFR")) renamed = true;
      if (line.starts_with("SIZE")) {
        asked = true;
        return;
      }
      fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "230 done\r\n");
    }
  });
  Serve();
  ASSERT_EQ(Connect(Address("ftp://127.0.0.1:" + std::to_string(server.port()))), AERROR::SUCCESS);
  Item file;
  file.id = "/f";
  file.attr = kAttrFile;
  EXPECT_EQ(drive_->Move(&file, root_, root_, "g"), AERROR::TIMEDOUT);
  EXPECT_TRUE(asked && !renamed);
}

// Somebody saves the file between the question for its size and the download.
TEST_F(Ftp, ADownloadTellsHowLongTheFileIsByThen) {
  const std::string content = "longer than that";
  const fake::SocketServer download([&](int socket) { fake::WriteAll(socket, content); });
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      fake::WriteAll(socket, line == "PWD"              ? "257 \"/\"\r\n"
                             : line.starts_with("SIZE") ? "213 5\r\n"
                             : line.starts_with("RETR")
                                 ? "150 Opening data connection for f (16 bytes).\r\n226 done\r\n"
                             : line == "EPSV"
                                 ? "229 (|||" + std::to_string(download.port()) + "|)\r\n"
                                 : "230 done\r\n");
    }
  });
  Serve();
  ASSERT_EQ(Connect(Address("ftp://127.0.0.1:" + std::to_string(server.port()))), AERROR::SUCCESS);
  Item file;
  file.id = "/f";
  file.attr = kAttrFile;
  file.size = std::ssize(content);  // The drive looks again at a file that tells another size.
  std::string data;
  EXPECT_EQ(drive_->Read(file, 0, 5, &data), AERROR::SUCCESS);
  EXPECT_EQ(data, "longe");
}

TEST_F(Ftp, ANameIsAskedForAgainWhenTheAnswerHasComeLate) {
  std::atomic<int> asked = 0, renamed = 0;
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      if (line.starts_with("RNTO")) ++renamed;
      const bool is_free = line.starts_with("SIZE") && ++asked == 1;
      if (is_free) std::this_thread::sleep_for(3s);  // In which somebody saves the file.
      fake::WriteAll(socket, line == "PWD"              ? "257 \"/\"\r\n"
                             : is_free                  ? "550 No such file\r\n"
                             : line.starts_with("SIZE") ? "213 5\r\n"
                                                        : "230 done\r\n");
    }
  });
  Serve();
  ASSERT_EQ(Connect(Address("ftp://127.0.0.1:" + std::to_string(server.port()))), AERROR::SUCCESS);
  Item file;
  file.id = "/folder/f";
  file.attr = kAttrFile;
  EXPECT_EQ(drive_->Move(&file, root_, root_, "g"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(renamed, 0);
}

// It says the same of a free name and of a taken one. The listing tells them apart.
TEST_F(Ftp, ARenamedFileSparesWhatHasItsNameWhereTheServerTellsNoSizes) {
  std::atomic<int> renamed = 0;
  const fake::SocketServer listing([&](int socket) {
    const std::string free = renamed ? "type=file;size=5; free\r\n" : "";
    fake::WriteAll(socket, "type=file;size=5; taken\r\n" + free);
  });
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      if (line.starts_with("RNTO")) ++renamed;
      fake::WriteAll(socket, line == "PWD"              ? "257 \"/\"\r\n"
                             : line.starts_with("SIZE") ? "500 unknown\r\n"
                             : line.starts_with("MLSD") ? "150 here\r\n226 done\r\n"
                             : line == "EPSV"
                                 ? "229 (|||" + std::to_string(listing.port()) + "|)\r\n"
                                 : "230 done\r\n");
    }
  });
  Serve();
  ASSERT_EQ(Connect(Address("ftp://127.0.0.1:" + std::to_string(server.port()))), AERROR::SUCCESS);
  Item file;
  file.id = "/f";
  file.attr = kAttrFile;
  EXPECT_EQ(drive_->Move(&file, root_, root_, "taken"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(renamed, 0);
  EXPECT_EQ(drive_->Move(&file, root_, root_, "free"), AERROR::SUCCESS);
  EXPECT_EQ(renamed, 1);
}

// It says the same of every name, so the listing must tell. Not all show hidden files, and then the
// content must.
TEST_F(Ftp, ALookUpWhereTheServerTellsNeitherSizesNorTimesKnowsTheListing) {
  const std::string listed = "type=file;size=5; there\r\n";  // And what the hidden file holds.
  const fake::SocketServer content([&](int socket) { fake::WriteAll(socket, listed); });
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      const bool is_unknown = line.starts_with("SIZE") || line.starts_with("MDTM");
      fake::WriteAll(
          socket, line == "PWD"                                        ? "257 \"/\"\r\n"
                  : is_unknown                                         ? "500 unknown\r\n"
                  : line.starts_with("CWD .")                          ? "550 no folder\r\n"
                  : line == "RETR .gone"                               ? "550 no file\r\n"
                  : line == "RETR .closed"                             ? "550 Permission denied\r\n"
                  : line.starts_with("MLSD") || line == "RETR .hidden" ? "150 here\r\n226 done\r\n"
                  : line == "EPSV" ? "229 (|||" + std::to_string(content.port()) + "|)\r\n"
                                   : "230 done\r\n");
    }
  });
  Serve();
  ASSERT_EQ(Connect(Address("ftp://127.0.0.1:" + std::to_string(server.port()))), AERROR::SUCCESS);
  const std::tuple<const char*, AERROR, long long> cases[] = {
      {"/there", AERROR::SUCCESS, 5},
      {"/gone", AERROR::FILE_NOT_FOUND, 0},
      {"/.hidden", AERROR::SUCCESS, std::ssize(listed)},
      {"/.gone", AERROR::FILE_NOT_FOUND, 0},
      {"/.closed", AERROR::ACCESS_DENIED, 0}};
  for (const auto& [id, result, size] : cases) {
    Item known;
    known.id = id;
    known.attr = kAttrFile;
    known.size = 3;
    known.mtime = "2026-01-01T00:00:00.000Z";
    EXPECT_EQ(drive_->Info(&known), result) << id;
    if (result != AERROR::SUCCESS) continue;
    EXPECT_EQ(known.size, size) << id;
    EXPECT_EQ(known.mtime, "") << id;
  }
  Item file = {{.id = "/there", .attr = kAttrFile}};
  EXPECT_EQ(drive_->Move(&file, root_, root_, ".hidden"), AERROR::ALREADY_EXISTS);
}

TEST_F(Ftp, AnUploadThatTheServerDoesNotKeepFails) {
  Serve({{"QUOTA", "1000"}});
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  for (const size_t size : {1001, 20 << 20}) {  // Of the second it breaks off the connection.
    Item file;
    file.name = "f";
    EXPECT_EQ(drive_->Upload(root_, &file, RandomBytes(size)), AERROR::FILE_WRITE_FAILED);
    EXPECT_THAT(drive_->message(), testing::StartsWith("552 "));
    EXPECT_EQ(file.id, "/f");
  }
}

// What has been sent then is nowhere. But a server that takes away what arrives, as a printer does,
// would get it again and again: so only what was replaced counts as a failure that passes.
TEST_F(Ftp, AnUploadWhoseFileSomebodyReplacesOrDeletesMeanwhileFails) {
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  const std::string place = storage_->OnDisk("/f"), theirs = storage_->OnDisk("/theirs");
  constexpr size_t kSize = 3 << 20;
  for (const size_t their_size : {kSize - 1, kSize + 1, size_t{0}}) {
    Transfer sent;
    sent.on_piece = [&](long long offset) {
      if (offset == 0) return AERROR::SUCCESS;
      if (their_size > 0) WriteFile(theirs, std::string(their_size, 't'));
      their_size > 0 ? rename(theirs.c_str(), place.c_str()) : remove(place.c_str());
      return AERROR::SUCCESS;
    };
    Item file;
    file.name = "f";
    const AERROR result = drive_->Upload(root_, &file, RandomBytes(kSize), sent);
    EXPECT_EQ(result, their_size > 0 ? AERROR::TIMEDOUT : AERROR::FILE_NOT_FOUND) << their_size;
    EXPECT_EQ(file.id, "") << "the host would delete it as a part of ours";
  }
  EXPECT_THAT(drive_->message(), testing::HasSubstr("no longer on the server"));
}

TEST_F(Ftp, EndsWithoutWaitingForASilentServer) {
  Serve();
  ASSERT_EQ(Connect(), AERROR::SUCCESS);
  storage_->Freeze();
  auto ended = std::async(std::launch::async, [&] { drive_.reset(); });
  EXPECT_EQ(ended.wait_for(30s), std::future_status::ready);
  storage_->Thaw();
}

// Only the first finds out that no download tells whether the file is still that of the listing.
TEST(MountedFtp, EachSmallFileComesOnceFromAServerThatTellsNoTimes) {
  FtpStorage storage(ServerKind::kProFtpd,
                     {{"MLSD", "off"}, {"CONFIG", "<Limit MDTM>\nDenyAll\n</Limit>\n"}});
  for (int i = 0; i < 5; ++i) WriteFile(storage.OnDisk("/" + std::to_string(i)), "data");
  Service service;
  const Drive drive = service.Mount(Drive("Office", storage.Drive()));
  EXPECT_EQ(Shell("cd '" + drive.path() + "'; ls > /dev/null; sleep 3.5; cat *").output,
            "datadatadatadatadata");
  const std::string commands = ReadFile(storage.server().state() / "commands.log");
  EXPECT_EQ(split(commands, "\nRETR").size() - 1, 6u) << commands;
}

TEST(MountedFtp, AFolderThatMayNotBeListedTakesFilesAllTheSame) {
  FtpStorage storage(ServerKind::kVsftpd, {{"USER_ID", "1"}});
  const std::string box = storage.OnDisk("/box");
  WriteFile(box + "/theirs", "old");
  for (const std::string& path : {box, box + "/theirs"}) ASSERT_EQ(chown(path.c_str(), 1, 1), 0);
  std::filesystem::permissions(box, static_cast<std::filesystem::perms>(0333));
  Service service;
  const Drive drive = service.Mount(Drive("Office", storage.Drive()));
  EXPECT_THAT(Shell("ls '" + (drive / "box") + "'").output, HasSubstr("Permission denied"));
  WriteFile(drive / "box/mine", "new");
  EXPECT_EQ(ReadFile(drive / "box/theirs"), "old");
  service.Unmount(drive);
  EXPECT_EQ(ReadFile(box + "/mine"), "new");
}

}  // namespace
}  // namespace test
