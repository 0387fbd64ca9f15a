#include "connectors/ftpcore/pool.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/socket.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <future>
#include <semaphore>
#include <thread>
#include <utility>

#include "common/scope_exit.h"
#include "common/text.h"
#include "connectors/tests/fake/socket_server.h"
#include "tests/servers/fault_proxy.h"
#include "tests/servers/server.h"
#include "tests/support/support.h"

namespace _FTP {
namespace {

using namespace std::chrono_literals;

// Of a file of any size.
struct Source : ICacheIO {
  explicit Source(std::function<void()> meet) : meet(std::move(meet)) {}
  AERROR Read(_READDATA* request) override {
    meet();
    std::fill_n(request->buffer, request->length, 'x');
    request->done = request->length;
    return AERROR::SUCCESS;
  }
  AERROR Write(_WRITEDATA*) override { return AERROR::NOT_SUPPORTED; }
  std::function<void()> meet;
};

// Of the calling thread.
std::chrono::nanoseconds ProcessorTime() {
  timespec used;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return std::chrono::seconds(used.tv_sec) + std::chrono::nanoseconds(used.tv_nsec);
}

class Pool : public testing::TestWithParam<Settings::Type> {
 protected:
  Settings For(const test::Server& server, int max_sessions = kDefaultSessions) const {
    return {.type = GetParam(),
            .url = server.Url(sftp_ ? "sftp" : "ftp"),
            .user = test::kServerUser,
            .password = test::kServerPassword,
            .max_sessions = max_sessions};
  }

  const bool sftp_ = GetParam() == Settings::Type::kSftp;
  test::Server server_{sftp_ ? test::ServerKind::kOpenSsh : test::ServerKind::kProFtpd};
  pool pool_{For(server_, 1)};
  const Request listing_{.receive = [](std::string_view) { return true; }};
  const Request new_folder_{.commands = {sftp_ ? "mkdir /new" : "MKD new"}};

  // As behind a gateway that takes what is sent and has nobody to pass it on to.
  void HaveSessionForgotten(std::chrono::seconds rest) {
    ASSERT_TRUE(pool_.Run(listing_).ok());
    test::Shell(
        string_format("kill -STOP $(ss -tnpH state established sport = :%d |"
                      "grep -o 'pid=[0-9]*' | cut -d= -f2 | sort -u)",
                      server_.port()));
    std::this_thread::sleep_for(rest);
  }

  size_t CountSignIns() const {
    return split(server_.Log(), sftp_ ? "Accepted password" : "Login successful").size();
  }

  void InOwnNetwork(const std::function<void(const test::Server&, pool&)>& test) const {
    std::thread([&] {
      ASSERT_EQ(unshare(CLONE_NEWNET), 0);
      ASSERT_EQ(std::system("ip link set lo up"), 0);
      const test::Server server(sftp_ ? test::ServerKind::kOpenSsh : test::ServerKind::kProFtpd);
      pool pool(For(server));
      test(server, pool);
    }).join();
  }

  // As a real line, it holds little: the rest stays with this machine's system.
  void OverSlowLine(const std::function<void(const test::Server&, pool&)>& test) const {
    InOwnNetwork([&](const test::Server& server, pool&) {
      ASSERT_EQ(std::system("cd /proc/sys/net/ipv4 && echo 4096 65536 65536 > tcp_rmem &&"
                            "echo 4096 1500000 1500000 > tcp_wmem"),
                0);
      test::FaultProxy proxy(server.port());
      pool pool(For(proxy));
      ASSERT_TRUE(pool.Run(listing_).ok());
      proxy.Script({"*take 500"});
      test(server, pool);
    });
  }
};

// libcurl's own limit on slowness does not cover the steps before a file flows.
TEST_P(Pool, ASilentServerTimesEveryKindOfRequestOut) {
  for (Request request : {listing_, new_folder_, Request{.path = "/file"}}) {
    ASSERT_TRUE(pool_.Run(listing_).ok());
    server_.Freeze();
    request.stall_limit = 1s;
    const auto began = std::chrono::steady_clock::now();
    EXPECT_EQ(pool_.Run(request).code, CURLE_OPERATION_TIMEDOUT);
    EXPECT_LT(std::chrono::steady_clock::now() - began, 30s);
    server_.Thaw();
  }
}

// The limit is that of a single answer, with which a distant server takes its time.
TEST_P(Pool, ASignInMayTakeLongAsLongAsTheServerGoesOnAnswering) {
  test::FaultProxy proxy(server_.port());
  Settings settings = For(proxy);
  settings.connect_timeout = 1;
  const auto sign_in = [&](const std::vector<std::string>& faults) {
    proxy.Script(faults);
    return pool(settings).TestConnect();
  };
  EXPECT_EQ(sign_in({"*late 0.5"}), AERROR::SUCCESS);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(sign_in({"ok", "ok", "hang"}), AERROR::FAILED);
  EXPECT_LT(std::chrono::steady_clock::now() - began, 5s);
}

TEST_P(Pool, AChangeIsInDoubtWhenTheServerEndsBeforeItsAnswer) {
  ASSERT_TRUE(pool_.Run(listing_).ok());
  server_.Freeze();
  const std::jthread end([this] {
    std::this_thread::sleep_for(300ms);
    server_.Stop();
  });
  EXPECT_TRUE(pool_.Run(new_folder_).IsUnanswered());
}

TEST_P(Pool, AQuestionIsAskedAgainWhenItsSessionEndsBeforeTheAnswer) {
  test::WriteFile(server_.folder() / "file", "data");
  test::FaultProxy proxy(server_.port());
  pool pool(For(proxy));
  for (const Request& question : {listing_, Request{.path = "/file", .want_time = true}}) {
    ASSERT_TRUE(pool.Run(listing_).ok());
    proxy.Script({"cut 0"});
    EXPECT_EQ(pool.Run(question).code, CURLE_OK) << question.path;
  }
}

TEST_P(Pool, ASilentServerIsNotWaitedForAtEachSignIn) {
  const auto now = std::chrono::steady_clock::now();
  server_.Freeze();
  pool_.line().NoteSilence(now - 1min);
  EXPECT_FALSE(pool_.Run(listing_).ok());
  EXPECT_LT(std::chrono::steady_clock::now() - now, 20s);
  server_.Thaw();
}

// As after a suspend, when a router on the way has forgotten the connection.
TEST_P(Pool, AQuestionThatWentAstrayIsAskedAgainAndAChangeIsInDoubt) {
  InOwnNetwork([this](const test::Server& server, pool& pool) {
    ASSERT_EQ(std::system("ip rule add priority 1 table local && ip rule del priority 0"), 0);
    // No other connection may get one of these ports.
    const std::string forget = string_format(
        "reserved=/proc/sys/net/ipv4/ip_local_reserved_ports;"
        "for port in $(ss -tnH state established dport = :%d | awk '{sub(/.*:/, \"\", $3); print "
        "$3}');"
        "do ip rule add priority 0 ipproto tcp dport $port blackhole;"
        "echo $(cat $reserved) $port | tr ' ' , > $reserved; done",
        server.port());
    const auto use_sessions = [&](int count) {
      std::atomic<int> listing = 0;
      const auto meet = [&](std::string_view) {
        ++listing;
        return test::Eventually([&] { return listing >= count; });
      };
      std::vector<std::jthread> users;
      for (int i = 0; i < count; ++i)
        users.emplace_back([&] { EXPECT_TRUE(pool.Run({.receive = meet}).ok()); });
    };
    test::WriteFile(server.folder() / "file", "");  // Or an FTP listing gives nothing.
    ASSERT_TRUE(pool.Run(listing_).ok());
    use_sessions(3);
    ASSERT_EQ(std::system(forget.c_str()), 0);
    const auto began = std::chrono::steady_clock::now();
    use_sessions(2);
    EXPECT_LT(std::chrono::steady_clock::now() - began, 30s);
    ASSERT_EQ(std::system(forget.c_str()), 0);
    EXPECT_TRUE(pool.Run(listing_).ok());
    ASSERT_EQ(std::system(forget.c_str()), 0);
    EXPECT_TRUE(pool.Run(new_folder_).IsUnanswered());
    EXPECT_EQ(pool.Run(new_folder_).code, CURLE_QUOTE_ERROR) << "only the answer was lost";
  });
}

TEST_P(Pool, ASessionThatHasBeenForgottenInItsRestCostsNothingButTime) {
  HaveSessionForgotten(11s);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_TRUE(pool_.Run(new_folder_).ok());
  EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
}

// The file may be somebody else's by then.
TEST_P(Pool, ADeleteThatHasWaitedForTheServerIsNotSent) {
  test::WriteFile(server_.folder() / "file", "data");
  const Request remove{.commands = {sftp_ ? "rm /file" : "DELE file"}, .only_soon = true};
  HaveSessionForgotten(2s);
  EXPECT_EQ(pool_.Run(remove).code, Reply::kTooLate);
  EXPECT_TRUE(pool_.Run(remove).ok());
}

// Large files may keep every session busy for minutes. Who has looked again comes before the next.
TEST_P(Pool, ADeleteThatHasWaitedForOthersIsNotSentUntilSomebodyHasLooked) {
  test::WriteFile(server_.folder() / "file", "data");
  test::WriteFile(server_.folder() / "other", "");
  const Request remove{.commands = {sftp_ ? "rm /other" : "DELE other"}, .only_soon = true};
  std::atomic<int> read = 0;
  const auto read_for_long = [&] {
    const auto receive = [](std::string_view) {
      std::this_thread::sleep_for(4s);
      return true;
    };
    EXPECT_TRUE(pool_.Run({.path = "/file", .receive = receive}).ok());
    ++read;
  };
  const std::jthread first(read_for_long);
  std::this_thread::sleep_for(500ms);
  EXPECT_EQ(pool_.Run(remove).code, Reply::kTooLate);
  std::jthread next(read_for_long);
  std::this_thread::sleep_for(500ms);
  EXPECT_TRUE(pool_.Run(listing_).ok());
  EXPECT_EQ(read, 1);
  EXPECT_TRUE(pool_.Run(remove).ok());
  const auto began = std::chrono::steady_clock::now();
  next.join();
  EXPECT_LT(std::chrono::steady_clock::now() - began, 7s) << "nobody had to look any more";
}

// Or a drive that many programs use would never delete anything.
TEST_P(Pool, ADeleteThatHasBeenLookedAtGoesBeforeAllThatWait) {
  test::WriteFile(server_.folder() / "file", "data");
  const Request remove{.commands = {sftp_ ? "rm /file" : "DELE file"}, .only_soon = true};
  std::atomic<bool> is_done = false;
  const auto list_slowly = [&] {
    while (!is_done) {
      bool has_begun = false;
      const auto receive = [&](std::string_view) {
        if (!std::exchange(has_begun, true)) std::this_thread::sleep_for(1s);
        return true;
      };
      EXPECT_TRUE(pool_.Run({.receive = receive}).ok());
    }
  };
  std::vector<std::jthread> others;
  for (int i = 0; i < 5; ++i) others.emplace_back(list_slowly);
  std::this_thread::sleep_for(500ms);
  const auto began = std::chrono::steady_clock::now();
  EXPECT_EQ(pool_.Run(remove).code, Reply::kTooLate);
  EXPECT_LT(std::chrono::steady_clock::now() - began, 4s) << "it can look before its turn comes";
  EXPECT_TRUE(pool_.Run(listing_).ok());
  EXPECT_TRUE(pool_.Run(remove).ok());
  is_done = true;
}

TEST_P(Pool, UploadsLeaveASessionToAllElse) {
  const auto upload_two = [&](const test::Server& server, int max_sessions) {
    pool pool(For(server, max_sessions));
    std::atomic<int> running = 0;
    Source source([&] {
      EXPECT_EQ(++running, 1);
      EXPECT_TRUE(pool.Run(listing_).ok());
      std::this_thread::sleep_for(500ms);
      --running;
    });
    std::vector<std::jthread> uploads;
    for (const char* path : {"/one", "/two"}) {
      uploads.emplace_back([&, path] {
        _UPLOADCTX body(nullptr, &source, 0, 1);
        EXPECT_TRUE(pool.Run({.path = path, .upload = &body}).ok());
      });
    }
  };
  upload_two(server_, 2);
  // Nobody knows yet how many this one takes.
  if (!sftp_) upload_two(test::Server(test::ServerKind::kProFtpd, {{"CLIENTS", "2"}}), 5);
}

// On a slow line each of their parts takes long.
TEST_P(Pool, CopiesOfLargeFilesLeaveASessionToSmallOnes) {
  test::WriteFile(server_.folder() / "file", "data");
  pool pool(For(server_));
  ASSERT_EQ(pool.TestConnect(), AERROR::SUCCESS);
  std::atomic<int> running = 0, read = 0;
  std::atomic<bool> is_small_read = false;
  std::vector<std::jthread> copies;
  for (int i = 0; i < kDefaultSessions + 1; ++i) {
    copies.emplace_back([&] {
      const auto receive = [&](std::string_view) {
        ++running;
        return test::Eventually([&] { return is_small_read.load(); });
      };
      if (pool.Run({.path = "/file", .receive = receive, .length = 1 << 20}).ok()) ++read;
    });
  }
  EXPECT_TRUE(test::Eventually([&] { return running == kDefaultSessions - 1; }));
  EXPECT_TRUE(pool.Run({.path = "/file", .receive = listing_.receive, .length = 4}).ok());
  is_small_read = true;
  copies.clear();
  EXPECT_EQ(read, kDefaultSessions + 1);
}

TEST_P(Pool, NothingIsReplacedAfterAWaitForOtherUploads) {
  test::WriteFile(server_.folder() / "read", "data");
  pool pool(For(server_, 2));
  std::binary_semaphore has_begun{0};
  Source slow([&] {
    has_begun.release();
    std::this_thread::sleep_for(4s);
  });
  const std::jthread other([&] {
    _UPLOADCTX body(nullptr, &slow, 0, 1);
    EXPECT_TRUE(pool.Run({.path = "/other", .upload = &body}).ok());
  });
  has_begun.acquire();
  Source ours([] {});
  _UPLOADCTX body(nullptr, &ours, 0, 1);
  const Request save{.path = "/file", .upload = &body, .only_soon = true};
  EXPECT_EQ(pool.Run(save).code, Reply::kTooLate) << "somebody may have saved it meanwhile";

  Source next([&] {
    const auto began = std::chrono::steady_clock::now();
    EXPECT_TRUE(pool.Run({.path = "/read", .receive = listing_.receive}).ok());
    EXPECT_LT(std::chrono::steady_clock::now() - began, 5s) << "programs wait for no upload";
  });
  _UPLOADCTX next_body(nullptr, &next, 0, 1);
  EXPECT_TRUE(pool.Run({.path = "/next", .upload = &next_body}).ok());
  EXPECT_TRUE(pool.Run(save).ok());
}

TEST_P(Pool, NothingIsDeletedOrReplacedAfterALongSignIn) {
  test::WriteFile(server_.folder() / "file", "data");
  _UPLOADCTX body(nullptr, nullptr, 0, 0);
  const std::vector<std::string> remove = {sftp_ ? "rm /file" : "DELE file"};
  for (const Request& change : {Request{.path = "/file", .upload = &body, .only_soon = true},
                                Request{.commands = remove, .only_soon = true}}) {
    const Request broken_off{.receive = [](std::string_view) { return false; }};
    ASSERT_EQ(pool_.Run(broken_off).code, CURLE_WRITE_ERROR);
    server_.Freeze();
    const std::jthread thaw([this] {
      std::this_thread::sleep_for(4s);
      server_.Thaw();
    });
    const size_t sign_ins = CountSignIns();
    EXPECT_EQ(pool_.Run(change).code, Reply::kTooLate);
    EXPECT_EQ(test::ReadFile(server_.folder() / "file"), "data");
    EXPECT_TRUE(pool_.Run(listing_).ok());
    EXPECT_EQ(CountSignIns(), sign_ins + 1) << "the session that was waited for is of use";
  }
}

TEST_P(Pool, AChangeOfNetworkBetweenTwoRequestsCostsNeitherOfThem) {
  InOwnNetwork([this](const test::Server&, pool& pool) {
    ASSERT_EQ(std::system("ip address add 10.9.9.1/32 dev lo;"
                          "ip route replace local 127.0.0.1 dev lo src 10.9.9.1 table local"),
              0);
    ASSERT_TRUE(pool.Run(listing_).ok());
    ASSERT_EQ(std::system("ss -tn src 10.9.9.1 | grep -q ESTAB &&"
                          "ip route delete local 127.0.0.1 dev lo table local &&"
                          "ip address delete 10.9.9.1/32 dev lo"),
              0);
    const auto began = std::chrono::steady_clock::now();
    const Reply reply = pool.Run(new_folder_);
    EXPECT_TRUE(reply.ok()) << reply.code << reply.words;
    EXPECT_LT(std::chrono::steady_clock::now() - began, 8s);
  });
}

// A server may store a whole file only when it has all of it.
TEST_P(Pool, AnUploadThatHasArrivedMayBeAnsweredLate) {
  struct Source : ICacheIO {
    explicit Source(test::Server& server) : server(server) {}
    AERROR Read(_READDATA* request) override {
      request->buffer[0] = 'x';
      request->done = 1;
      server.Freeze();
      thaw = std::jthread([this] {
        std::this_thread::sleep_for(4s);
        server.Thaw();
      });
      return AERROR::SUCCESS;
    }
    AERROR Write(_WRITEDATA*) override { return AERROR::NOT_SUPPORTED; }
    test::Server& server;
    std::jthread thaw;
  };
  ASSERT_TRUE(pool_.Run(listing_).ok());
  Source source(server_);
  _UPLOADCTX body(nullptr, &source, 0, 1);
  EXPECT_TRUE(pool_.Run({.path = "/late", .upload = &body, .stall_limit = 2s}).ok());
}

TEST_P(Pool, WaitingForAnAnswerCostsNoProcessorTime) {
  ASSERT_TRUE(pool_.Run(listing_).ok());
  server_.Freeze();
  const std::jthread thaw([&] {
    std::this_thread::sleep_for(1s);
    server_.Thaw();
  });
  const auto before = ProcessorTime();
  EXPECT_TRUE(pool_.Run(new_folder_).ok());
  EXPECT_LT(ProcessorTime() - before, 100ms);
}

TEST_P(Pool, NorDoesWaitingForTheLine) {
  OverSlowLine([](const test::Server&, pool& pool) {
    Source source([] {});
    _UPLOADCTX body(nullptr, &source, 0, 1900000);
    const auto before = ProcessorTime();
    EXPECT_TRUE(pool.Run({.path = "/file", .upload = &body}).ok());
    EXPECT_LT(ProcessorTime() - before, 200ms);
  });
}

TEST_P(Pool, AnUploadIsToldToBeAsFarAsItIs) {
  OverSlowLine([](const test::Server& server, pool& pool) {
    struct Progress {
      std::filesystem::path file;
      long long size = 0, most_behind = 0;
    } progress{server.folder() / "file"};
    const auto handle = std::make_shared<_FS_HANDLE>();
    handle->progress_context = &progress;
    handle->progress = [](long long, long long done, double, void* context) {
      auto& [file, size, most_behind] = *static_cast<Progress*>(context);
      most_behind = std::max(most_behind, size - done);
      if (std::filesystem::exists(file)) size = std::filesystem::file_size(file);
    };
    Source source([] {});
    _UPLOADCTX body(nullptr, &source, 0, 1900000);
    EXPECT_TRUE(pool.Run({.path = "/file", .upload = &body, .handle = handle}).ok());
    EXPECT_LT(progress.most_behind, 500'000);
  });
}

// Else a drive stands still for minutes once its server is back.
TEST_P(Pool, ASignInWithoutAnAnswerSaysNothingOfThePassword) {
  setenv("TS_RETRY_SECOND_MS", "50", /*replace=*/1);
  const ScopeExit restore([] { unsetenv("TS_RETRY_SECOND_MS"); });
  Settings settings = For(server_);
  settings.connect_timeout = 1;
  pool pool(settings);
  ASSERT_TRUE(pool.Run(listing_).ok());
  const std::string accounts = server_.state() / (sftp_ ? "shadow" : "passwd");
  const std::string kept = test::ReadFile(accounts);
  server_.Restart();
  test::WriteFile(accounts, "");
  EXPECT_EQ(pool.Run(listing_).sign_in, AERROR::AUTH_RETRY);
  test::WriteFile(accounts, kept);
  server_.Freeze();
  EXPECT_TRUE(test::Eventually([&] { return pool.Run(listing_).sign_in != AERROR::AUTH_RETRY; }));
  server_.Thaw();
  EXPECT_TRUE(pool.Run(listing_).ok());
}

// Else it would get a wrong one again at once, each time, until it locks the account.
TEST_P(Pool, AServerThatAsksForThePasswordAndFallsSilentMayHaveRefusedIt) {
  setenv("TS_RETRY_SECOND_MS", "100", /*replace=*/1);
  const ScopeExit restore([] { unsetenv("TS_RETRY_SECOND_MS"); });
  test::FaultProxy proxy(server_.port());
  Settings settings = For(proxy);
  settings.connect_timeout = 1;
  pool pool(settings);
  ASSERT_TRUE(pool.Run(listing_).ok());
  server_.Restart();
  std::vector<std::string> faults;
  for (int sign_ins = 0; sign_ins < 30; ++sign_ins) {
    faults.insert(faults.end(), sftp_ ? 5 : 1, "ok");  // What comes before the password.
    faults.push_back("hang");
  }
  proxy.Script(faults);
  EXPECT_TRUE(test::Eventually([&] { return pool.Run(listing_).sign_in == AERROR::AUTH_RETRY; }));
  proxy.Script({});
  EXPECT_TRUE(test::Eventually([&] { return pool.Run(listing_).ok(); }));
}

TEST_P(Pool, WhoHasGivenUpWaitingCostsNoSession) {
  const auto given_up = std::make_shared<_FS_HANDLE>();
  ASSERT_TRUE(pool_.Run(listing_).ok());
  given_up->SetClose();
  EXPECT_EQ(pool_.Run({.handle = given_up}).code, CURLE_ABORTED_BY_CALLBACK);
  EXPECT_TRUE(pool_.Run(listing_).ok());
  EXPECT_EQ(CountSignIns(), 1u + 1u);
}

TEST_P(Pool, FailedSignInsGiveTheirPlacesBack) {
  server_.Stop();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(pool_.Run(listing_).code, Reply::kNoSession);
  server_.Start();
  EXPECT_TRUE(pool_.Run(listing_).ok());
}

// A wrong answer would be kept, and lead commands to other files.
TEST(FtpPool, ABusyServerHasNotToldWhetherItReadsTelnet) {
  bool busy = true;
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      std::string answer = "250 done";
      if (line.starts_with("USER")) answer = "331 password";
      if (line.starts_with("PASS")) answer = "230 welcome";
      if (line == "PWD") answer = "257 \"/\"";
      if (line.starts_with("CWD .") && std::exchange(busy, false)) answer = "450 busy";
      fake::WriteAll(socket, answer + "\r\n");
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port())});
  EXPECT_EQ(pool.ReadsTelnet(), std::nullopt);
  EXPECT_EQ(pool.ReadsTelnet(), true);
}

// Signing in takes a distant server longer than most requests.
TEST(FtpPool, ARequestWaitsForNoSignInWhenAnotherSessionIsFree) {
  std::atomic<int> connections = 0, waiting = 0;
  std::atomic<bool> signs_in = false;
  const auto await = [](auto condition) { EXPECT_TRUE(test::Eventually(condition)); };
  const fake::SocketServer server([&](int socket) {
    if (connections++ > 0) await([&] { return signs_in.load(); });
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      // The first until another request has begun to sign in, the next two for each other.
      if (line == "SITE WAIT" && ++waiting == 1) {
        await([&] { return connections == 2; });
      } else if (line == "SITE WAIT") {
        await([&] { return waiting == 3; });
      }
      fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "230 done\r\n");
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port()), .max_sessions = 2});
  const Request wait{.commands = {"SITE WAIT"}}, other{.commands = {"NOOP"}};
  ASSERT_TRUE(pool.Run(other).ok());
  std::jthread first([&] { EXPECT_TRUE(pool.Run(wait).ok()); });
  await([&] { return waiting == 1; });
  EXPECT_TRUE(pool.Run(other).ok());
  first.join();
  EXPECT_FALSE(signs_in.exchange(true));

  // The session that nobody has waited for serves the next who need it.
  first = std::jthread([&] { EXPECT_TRUE(pool.Run(wait).ok()); });
  EXPECT_TRUE(pool.Run(wait).ok());
  first.join();
  EXPECT_EQ(connections, 2);
}

TEST(FtpPool, AQuestionIsAskedAgainWhenTheServerHangsUpBeforeItsAnswer) {
  std::atomic<int> asked = 0;
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      if (line.starts_with("SIZE") && asked++ == 0) return;
      fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "213 5\r\n");
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port())});
  EXPECT_EQ(pool.Run({.path = "/f"}).size, 5);
  EXPECT_EQ(asked, 2);
}

// As behind a gateway that has lost its way to the server for a moment.
TEST(FtpPool, AQuestionIsAskedAgainWhenItsDataConnectionBreaksBeforeItReachesTheServer) {
  std::atomic<int> connections = 0, asked = 0;
  const fake::SocketServer data([&](int socket) {
    const bool is_first = connections++ == 0;
    EXPECT_TRUE(test::Eventually([&] { return asked >= connections; }));
    const linger reset = {.l_onoff = 1, .l_linger = 0};
    if (is_first)
      setsockopt(socket, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    else
      fake::WriteAll(socket, "type=file;size=5; f\r\n");
  });
  const fake::SocketServer server([&](int socket) {
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      if (line == "EPSV") {
        fake::WriteAll(socket, "229 (|||" + std::to_string(data.port()) + "|)\r\n");
      } else if (line == "MLSD") {
        if (++asked > 1) fake::WriteAll(socket, "150 here\r\n226 done\r\n");
      } else {
        fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "230 done\r\n");
      }
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port())});
  std::string listing;
  const auto began = std::chrono::steady_clock::now();
  const Reply reply = pool.Run({.list_command = "MLSD", .receive = [&](std::string_view bytes) {
                                  listing += bytes;
                                  return true;
                                }});
  EXPECT_TRUE(reply.ok()) << reply.code;
  EXPECT_EQ(listing, "type=file;size=5; f\n");
  EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
}

// An unmount would wait for it.
TEST(FtpPool, EndsWithoutTheSignInsThatNobodyNeeds) {
  std::atomic<int> connections = 0;
  std::atomic<bool> waiting = false, silent = false;
  const fake::SocketServer server([&](int socket) {
    const bool falls_silent = connections++ > 0;
    fake::WriteAll(socket, "220 ready\r\n");
    for (std::string line; fake::ReadLine(socket, line);) {
      if (line == "SITE WAIT") {
        waiting = true;
        EXPECT_TRUE(test::Eventually([&] { return silent.load(); }));
      }
      if (falls_silent && line.starts_with("OPTS")) silent = true;
      if (!falls_silent || !silent)
        fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "230 done\r\n");
    }
  });
  std::optional<pool> pool;
  pool.emplace(Settings{.url = "ftp://127.0.0.1:" + std::to_string(server.port()),
                        .charset = Settings::Charset::kAuto});
  ASSERT_TRUE(pool->Run({.commands = {"NOOP"}}).ok());
  std::jthread busy([&] { EXPECT_TRUE(pool->Run({.commands = {"SITE WAIT"}}).ok()); });
  ASSERT_TRUE(test::Eventually([&] { return waiting.load(); }));
  EXPECT_TRUE(pool->Run({.commands = {"NOOP"}}).ok());
  busy.join();
  const auto began = std::chrono::steady_clock::now();
  pool.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - began, 3s);
}

// Two requests at once, beside `busy` sessions that are free only afterwards. `admits` gets the
// number of each connection.
void RunTwoBeside(int busy, const std::function<bool(int number)>& admits) {
  std::atomic<int> connections = 0, waiting = 0, done = 0;
  const auto await = [](auto condition) { EXPECT_TRUE(test::Eventually(condition)); };
  const fake::SocketServer server([&](int socket) {
    const bool is_admitted = admits(connections++);
    fake::WriteAll(socket, is_admitted ? "220 ready\r\n" : "421 too many\r\n");
    for (std::string line; is_admitted && fake::ReadLine(socket, line);) {
      if (line == "SITE WAIT") {
        ++waiting;
        await([&] { return done == 2; });
      }
      fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "230 done\r\n");
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port())});
  std::vector<std::jthread> requests;
  for (int i = 0; i < busy; ++i) {
    requests.emplace_back([&] { EXPECT_TRUE(pool.Run({.commands = {"SITE WAIT"}}).ok()); });
    await([&] { return waiting > i; });
  }
  for (int i = 0; i < 2; ++i) {
    requests.emplace_back([&] {
      EXPECT_TRUE(pool.Run({.commands = {"NOOP"}}).ok());
      ++done;
    });
  }
}

// When many programs begin at once, a refusal may come before others have signed in.
TEST(FtpPool, ASessionThatIsTakenAfterARefusalOfAnotherIsOfUse) {
  std::atomic<bool> refused = false;
  RunTwoBeside(1, [&](int number) {
    if (number == 2) refused = true;
    if (number == 1) {
      EXPECT_TRUE(test::Eventually([&] { return refused.load(); }));
      std::this_thread::sleep_for(300ms);  // until the refusal has been read
    }
    return number != 2;
  });
}

// A server that has room for one more counts both.
TEST(FtpPool, OfTwoSignInsThatAreRefusedSideBySideOneIsRepeatedAtOnce) {
  for (const int busy : {0, 1}) {
    std::atomic<int> newcomers = 0;
    RunTwoBeside(busy, [&](int number) {
      if (number < busy) return true;
      const bool is_another_try = ++newcomers > 2;
      EXPECT_TRUE(test::Eventually([&] { return newcomers >= 2; }));
      return is_another_try;
    });
  }
}

// As after a read that was broken off: the server takes a moment to notice.
TEST(FtpPool, ASessionThatHasJustEndedLeavesRoomForTheNext) {
  std::atomic<int> connections = 0;
  std::atomic<bool> waiting = false, done = false;
  const fake::SocketServer server([&](int socket) {
    const int number = connections++;
    const bool still_counts_the_second = number == 2 || number == 3;
    fake::WriteAll(socket, still_counts_the_second ? "421 too many\r\n" : "220 ready\r\n");
    for (std::string line; !still_counts_the_second && fake::ReadLine(socket, line);) {
      if (line == "SITE END") return;
      if (line == "SITE WAIT") {
        waiting = true;
        EXPECT_TRUE(test::Eventually([&] { return done.load(); }));
      }
      fake::WriteAll(socket, line == "PWD" ? "257 \"/\"\r\n" : "230 done\r\n");
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port())});
  const std::jthread busy([&] { EXPECT_TRUE(pool.Run({.commands = {"SITE WAIT"}}).ok()); });
  ASSERT_TRUE(test::Eventually([&] { return waiting.load(); }));
  EXPECT_FALSE(pool.Run({.commands = {"SITE END"}}).ok());
  EXPECT_TRUE(pool.Run({.commands = {"NOOP"}}).ok());
  done = true;
}

// Each holds open files, of which a process may have few.
TEST(FtpPool, ReadingPartsOfFilesWhileUploadsWaitLeavesNoSessionsBehind) {
  const test::Server server(test::ServerKind::kProFtpd);
  test::WriteFile(server.folder() / "file", "data");
  pool pool({.url = server.Url("ftp"),
             .user = test::kServerUser,
             .password = test::kServerPassword,
             .max_sessions = 3});
  std::atomic<bool> has_read = false;
  Source source([&] { EXPECT_TRUE(test::Eventually([&] { return has_read.load(); })); });
  std::vector<std::jthread> uploads;
  for (const char* path : {"/one", "/two", "/three"}) {
    uploads.emplace_back([&, path] {
      _UPLOADCTX body(nullptr, &source, 0, 1);
      EXPECT_TRUE(pool.Run({.path = path, .upload = &body}).ok());
    });
  }
  const auto count_after_reads = [&](int reads) {
    for (; reads > 0; --reads) {
      std::this_thread::sleep_for(100ms);
      pool.Run({.path = "/file", .receive = [](std::string_view) { return false; }});
    }
    const std::filesystem::directory_iterator open_files("/proc/self/fd");
    return std::distance(begin(open_files), end(open_files));
  };
  const auto before = count_after_reads(5);
  EXPECT_LT(count_after_reads(10), before + 15);
  has_read = true;
}

TEST(SftpPool, ASessionThatIsSignedInIsTakenBeforeOneThatWasBrokenOff) {
  const test::Server server(test::ServerKind::kOpenSsh);
  pool pool({.type = Settings::Type::kSftp,
             .url = server.Url("sftp"),
             .user = test::kServerUser,
             .password = test::kServerPassword});
  const Request listing{.receive = [](std::string_view) { return true; }};
  const Request broken_off{.receive = [&](std::string_view) {
    EXPECT_TRUE(pool.Run(listing).ok());  // on a second session
    return false;
  }};
  EXPECT_EQ(pool.Run(broken_off).code, CURLE_WRITE_ERROR);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(pool.Run(listing).ok());
  EXPECT_EQ(split(server.Log(), "Accepted password").size(), 1 + 2);
}

INSTANTIATE_TEST_SUITE_P(, Pool, testing::Values(Settings::Type::kFtp, Settings::Type::kSftp));

// Each read of a part of a file ends its session, which a server may count a moment longer. But
// here somebody else has taken the other one.
TEST(FtpPool, WhoReadsPartsKeepsNobodyWaitingForRoomThatIsNotThere) {
  std::atomic<int> limit = 2, sessions = 0, leaving = 0;
  const fake::SocketServer download([](int socket) {
    while (fake::WriteAll(socket, "x")) std::this_thread::sleep_for(50ms);
  });
  const fake::SocketServer server([&](int socket) {
    const ScopeExit leave([&] { --sessions; });
    const bool is_admitted = ++sessions <= limit;
    fake::WriteAll(socket, is_admitted ? "220 ready\r\n" : "421 too many\r\n");
    for (std::string line; is_admitted && fake::ReadLine(socket, line);) {
      if (line == "SITE LEAVE") {
        ++leaving;
        EXPECT_TRUE(test::Eventually([&] { return leaving == 2; }));
        return;
      }
      fake::WriteAll(socket, line == "PWD"              ? "257 \"/\"\r\n"
                             : line.starts_with("SIZE") ? "213 1000\r\n"
                             : line.starts_with("RETR") ? "150 here it comes\r\n"
                             : line == "EPSV"
                                 ? "229 (|||" + std::to_string(download.port()) + "|)\r\n"
                                 : "230 done\r\n");
    }
  });
  pool pool({.url = "ftp://127.0.0.1:" + std::to_string(server.port())});
  const auto leave = [&] { pool.Run({.commands = {"SITE LEAVE"}}); };
  {
    const std::jthread other(leave);
    leave();
  }
  limit = 1;
  std::atomic<int> parts = 0;
  std::jthread reader([&](const std::stop_token& stop) {
    const auto receive = [received = 0](std::string_view) mutable { return ++received % 40 != 0; };
    for (; !stop.stop_requested(); ++parts) pool.Run({.path = "/f", .receive = receive});
  });
  EXPECT_TRUE(test::Eventually([&] { return parts > 0; }));
  auto other = std::async([&] { return pool.Run({.commands = {"NOOP"}}).ok(); });
  EXPECT_EQ(other.wait_for(10s), std::future_status::ready);
  reader.request_stop();
}

}  // namespace
}  // namespace _FTP
