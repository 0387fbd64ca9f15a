#include <linux/filter.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <cerrno>
#include <future>
#include <set>
#include <thread>

#include "common/http/tests/http_fixture.h"
#include "platform/tcp_state.h"
#include "platform/unique_fd.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

// A server whose connections the test serves, and ends, by itself.
class RawListener {
 public:
  RawListener() {
    socklen_t size = sizeof address_;
    auto* const any = reinterpret_cast<sockaddr*>(&address_);
    EXPECT_EQ(bind(socket_.get(), any, size), 0);
    EXPECT_EQ(listen(socket_.get(), 1), 0);
    EXPECT_EQ(getsockname(socket_.get(), any, &size), 0);
  }

  std::string Url() const { return "http://127.0.0.1:" + std::to_string(ntohs(address_.sin_port)); }
  platform::UniqueFd Accept() const {
    return platform::UniqueFd(accept(socket_.get(), nullptr, nullptr));
  }
  platform::UniqueFd Connect() const {
    platform::UniqueFd client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const auto* const address = reinterpret_cast<const sockaddr*>(&address_);
    EXPECT_EQ(connect(client.get(), address, sizeof address_), 0);
    return client;
  }

 private:
  const platform::UniqueFd socket_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  sockaddr_in address_ = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
};

class Transfers : public HttpTest {
 protected:
  _CURLRTN Download(const std::string& url, long long offset, long long length) {
    _RAWRITECTX range(handle_, &sink_, offset, length);
    curl_.Clear();
    curl_.SetURL(url);
    curl_.AddHeader("accept-ENCODING", "gzip");
    curl_.AddHeader("Range", "bytes=" + std::to_string(offset) + "-" +
                                 (length ? std::to_string(offset + length - 1) : ""));
    curl_.BindHandleForDownload(handle_);
    const _CURLRTN answer = curl_.PerformGet(range);
    read_result_ = ReadResult(range, answer.Succeeded() ? FlushRest(range) : AERROR::FAILED);
    return answer;
  }

  _CURLRTN Put(const std::string& url, _UPLOADCTX body) {
    curl_.SetURL(url);
    curl_.SetRequest("PUT");
    curl_.AddHeader("Expect", "");
    curl_.BindHandle(body.handle());
    return curl_.PerformPost(body);
  }

  CURLImpl curl_;
  PieceSink sink_;
  AERROR read_result_ = AERROR::SUCCESS;
};

TEST_F(Transfers, ARangeArrivesInPiecesWhateverTheServerMakesOfIt) {
  const std::string text = RandomBytes(16 << 20);
  const Server server(ServerKind::kApache,
                      OpenApache("<Files whole.txt>\nMaxRanges none\n</Files>\n"
                                 "Redirect /moved.txt /ranged.txt",
                                 {{"COMPRESS", "1"}}));
  WriteFile(server.folder() / "ranged.txt", text);
  WriteFile(server.folder() / "whole.txt", text);

  for (const auto& [name, status] :
       {std::pair{"/ranged.txt", 206}, {"/moved.txt", 206}, {"/whole.txt", 200}}) {
    SCOPED_TRACE(name);
    sink_ = {};
    const _CURLRTN answer = Download(server.Url("http") + name, 1'000'000, 2 * kFetchPieceSize + 1);
    EXPECT_EQ(answer.code, CURLE_OK);
    EXPECT_EQ(answer.status, status);
    EXPECT_THAT(sink_.pieces, ElementsAre(Pair(1'000'000, kFetchPieceSize),
                                          Pair(1'000'000 + kFetchPieceSize, kFetchPieceSize),
                                          Pair(1'000'000 + 2 * kFetchPieceSize, 1)));
    EXPECT_TRUE(sink_.data == text.substr(1'000'000, 2 * kFetchPieceSize + 1));
    curl_off_t fetched = 0;
    curl_easy_getinfo(curl_.GetCURL(), CURLINFO_SIZE_DOWNLOAD_T, &fetched);
    EXPECT_LT(fetched, 4 << 20) << "the rest of the file is not wanted";

    sink_ = {};
    Download(server.Url("http") + name, text.size() - 10, 0);
    EXPECT_EQ(sink_.data, text.substr(text.size() - 10));
  }
}

// Or who waits for them would take a slow line for a silent one. A page that something has put in
// the file's place shows by its end.
TEST_F(Transfers, WhatComesSlowlyIsHandedOnAtOnceOrAtLeastToldOf) {
  enum class Bytes { kWanted, kMayBeOfAPage, kBeforeTheRange };
  for (const Bytes bytes : {Bytes::kWanted, Bytes::kMayBeOfAPage, Bytes::kBeforeTheRange}) {
    sink_ = {};
    _RAWRITECTX range(handle_, &sink_, 1000, 1000);
    if (bytes == Bytes::kMayBeOfAPage) range.HoldBack();
    EXPECT_TRUE(range.BeginAt(bytes == Bytes::kBeforeTheRange ? 0 : 1000));
    const auto end = std::chrono::steady_clock::now() + 400ms;
    for (; std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(10ms))
      ASSERT_TRUE(range.Write("x", 1));
    EXPECT_EQ(sink_.pieces.empty(), bytes != Bytes::kWanted);
    EXPECT_EQ(sink_.signs > 0, bytes != Bytes::kWanted);
    EXPECT_EQ(range.Flush(), AERROR::SUCCESS);
    EXPECT_EQ(std::ssize(sink_.data), range.delivered());
  }
}

TEST_F(Transfers, TheSinkIsToldOfWhichVersionTheBytesAre) {
  const Server server(ServerKind::kApache, OpenApache("<Files whole>\nMaxRanges none\n</Files>\n"
                                                      "Redirect /moved /ranged"));
  std::set<std::string> tags;
  for (const std::string name : {"ranged", "whole", "moved"}) {
    for (const long long size : {1000, 150, 0}) {
      WriteFile(server.folder() / (name == "moved" ? "ranged" : name), RandomBytes(size));
      sink_ = {};
      Download(server.Url("http") + "/" + name, 100, 100);
      EXPECT_EQ(sink_.size, size) << name;
      if (size > 0) tags.insert(sink_.tag);
    }
  }
  EXPECT_EQ(tags.size(), 6);
}

TEST_F(Transfers, WhatIsNotTheRangeNeverReachesTheSink) {
  const Server server(ServerKind::kApache,
                      OpenApache("<Files late>\nRequestHeader set Range bytes=500-599\n</Files>\n"
                                 "<Files early>\nRequestHeader set Range bytes=0-599\n</Files>"));
  const std::string content = RandomBytes(1000);
  WriteFile(server.folder() / "late", content);
  WriteFile(server.folder() / "early", content);

  const _CURLRTN missing = Download(server.Url("http") + "/missing", 0, 100);
  EXPECT_EQ(missing.status, 404);
  EXPECT_THAT(std::string(missing.Body()), HasSubstr("Not Found"));
  EXPECT_EQ(Download(server.Url("http") + "/late", 100, 100).code, CURLE_RANGE_ERROR);
  EXPECT_EQ(sink_.data, "");

  Download(server.Url("http") + "/early", 100, 100);
  EXPECT_EQ(sink_.data, content.substr(100, 100));
}

TEST_F(Transfers, AFailingSinkIsTheReadsResult) {
  const Server server(ServerKind::kApache, OpenApache());
  WriteFile(server.folder() / "f", RandomBytes(2 << 20));
  sink_.result = AERROR::CACHE_WRITE_FAILED;
  for (const long long offset : {0, (2 << 20) - 10}) {  // At a full piece, and at the rest.
    Download(server.Url("http") + "/f", offset, 1 << 20);
    EXPECT_EQ(read_result_, AERROR::CACHE_WRITE_FAILED);
  }
}

TEST_F(Transfers, AnUploadIsSentAgainAfterARedirectOrAChallenge) {
  const Server server(
      ServerKind::kApache,
      {{"AUTH", "both"}, {"MODULES", "alias"}, {"CONFIG", "Redirect 301 /old /new"}});
  TextSource source(RandomBytes(3 << 20));
  curl_easy_setopt(curl_.GetCURL(), CURLOPT_HTTPAUTH, CURLAUTH_ANY);
  curl_easy_setopt(curl_.GetCURL(), CURLOPT_USERPWD, "peer:peerpass");
  for (const long long length : {1000, 2 << 20}) {
    const _CURLRTN answer = Put(server.Url("http") + "/old", {handle_, &source, 77, length});
    EXPECT_TRUE(answer.Succeeded()) << answer.status << answer.error;
    EXPECT_TRUE(ReadFile(server.folder() / "new") == source.data.substr(77, length));
  }
}

TEST_F(Transfers, ASourceThatEndsEarlyStoresNothing) {
  const Server server(ServerKind::kApache, OpenApache());
  TextSource source("short");
  EXPECT_EQ(Put(server.Url("http") + "/f", {handle_, &source, 0, 100}).code,
            CURLE_ABORTED_BY_CALLBACK);
  EXPECT_FALSE(Exists(server.folder() / "f"));
  EXPECT_FALSE(curl_.reusable());
}

TEST_F(Transfers, ProgressOfAPartCountsTowardsTheWhole) {
  const Server server(ServerKind::kApache, OpenApache());
  TextSource source(RandomBytes(3000));
  std::pair<long long, long long> last;
  handle_->progress_context = &last;
  handle_->progress = [](long long total, long long done, double, void* context) {
    *static_cast<decltype(last)*>(context) = {done, total};
  };
  curl_.SetProgressRange(1000, 3000);
  EXPECT_TRUE(Put(server.Url("http") + "/f", {handle_, &source, 1000, 500}).Succeeded());
  EXPECT_THAT(last, Pair(1500, 3000));
  EXPECT_EQ(handle_->position, 1500);
}

TEST_F(Transfers, ASilentServerIsLeftOnCancel) {
  const Server server(ServerKind::kApache, OpenApache());
  FaultProxy proxy(server.port());
  proxy.Script({"*hang"});
  TextSource source("data");

  auto read = std::async(std::launch::async, [&] { return Download(proxy.Url("http"), 0, 4); });
  ASSERT_TRUE(Eventually([&] { return proxy.Requests().size() == 1; }));
  handle_->SetClose();
  ASSERT_EQ(read.wait_for(20s), std::future_status::ready);
  EXPECT_EQ(read.get().code, CURLE_WRITE_ERROR);

  EXPECT_EQ(Put(proxy.Url("http") + "/f", {handle_, &source, 0, 4}).code,
            CURLE_ABORTED_BY_CALLBACK);
  EXPECT_EQ(proxy.Requests().size(), 1u) << "a closed handle sends nothing";
}

TEST_F(Transfers, AStandstillHasNoSpeed) {
  const RawListener listener;
  TextSource source(RandomBytes(32 << 20));
  std::atomic<double> speed = 0;
  handle_->progress_context = &speed;
  handle_->progress = [](long long, long long, double now, void* context) {
    *static_cast<decltype(speed)*>(context) = now;
  };
  auto upload = std::async(std::launch::async, [&] {
    return Put(listener.Url() + "/f", {handle_, &source, 0, std::ssize(source.data)});
  });
  const platform::UniqueFd server = listener.Accept();
  EXPECT_TRUE(Eventually([&] { return speed > 0; }));
  EXPECT_TRUE(Eventually([&] { return speed == 0; }));
  handle_->SetClose();
  upload.wait();
}

// Or the server could store it over a later one: the system sends the rest for minutes.
TEST_F(Transfers, WhatAnUploadThatIsGivenUpHasNotSentNeverArrives) {
  const RawListener listener;
  TextSource source(RandomBytes(32 << 20));
  auto upload = std::async(std::launch::async, [&] {
    return Put(listener.Url() + "/f", {handle_, &source, 0, std::ssize(source.data)});
  });
  const platform::UniqueFd server = listener.Accept();
  std::string received(1 << 20, '\0');
  ASSERT_GT(recv(server.get(), received.data(), 1, 0), 0);
  handle_->SetCloseUnlessSent();
  EXPECT_EQ(upload.get().code, CURLE_ABORTED_BY_CALLBACK);
  ssize_t last = 0;
  while ((last = recv(server.get(), received.data(), received.size(), 0)) > 0) {
  }
  EXPECT_EQ(last, -1) << "the end of what was sent looks like that of the request";
  EXPECT_EQ(errno, ECONNRESET);
}

TEST_F(Transfers, AnUploadThatIsAllSentGoesOnToTheAnswerUnlessItIsCancelled) {
  const RawListener listener;
  TextSource source("content");
  for (const bool cancelled : {false, true}) {
    const auto handle = std::make_shared<_FS_HANDLE>();
    auto upload = std::async(std::launch::async, [&] {
      return Put(listener.Url() + "/f", {handle, &source, 0, std::ssize(source.data)});
    });
    const platform::UniqueFd server = listener.Accept();
    std::string received;
    for (char next; !received.ends_with(source.data) && recv(server.get(), &next, 1, 0) == 1;)
      received += next;
    handle->SetCloseUnlessSent();
    EXPECT_TRUE(Eventually([&] { return handle->IsHeardOut(); }));
    if (cancelled) {
      handle->SetClose();
      EXPECT_EQ(upload.get().code, CURLE_ABORTED_BY_CALLBACK);
    } else {
      constexpr std::string_view kAnswer = "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n";
      send(server.get(), kAnswer.data(), kAnswer.size(), 0);
      EXPECT_EQ(upload.get().status, 201);
    }
  }
}

// libcurl closes it without a word, and the system gives its number to others.
TEST_F(Transfers, ASocketWhoseConnectionNeverCameIsForgotten) {
  const RawListener full, other;
  const platform::UniqueFd waiting[] = {full.Connect(), full.Connect()};
  curl_.SetURL(full.Url());
  curl_.SetConnectionTimeout(1);
  EXPECT_EQ(curl_.PerformGet().code, CURLE_OPERATION_TIMEDOUT);
  std::vector<platform::UniqueFd> strangers;
  strangers.push_back(other.Connect());
  for (int i = 0; i < 20; ++i) strangers.emplace_back(dup(strangers[0].get()));
  const std::string unread(32 << 20, 'x');
  EXPECT_GT(send(strangers[0].get(), unread.data(), unread.size(), MSG_DONTWAIT), 0);
  EXPECT_GT(platform::UnacknowledgedBytes(strangers[0].get()), 0);
  EXPECT_EQ(curl_.sockets().UnderWay(), 0);
}

// After a loss of power nothing more comes from it, unless it is asked.
TEST_F(Transfers, AServerThatHasStartedAnewIsNotWaitedForOnItsOldConnection) {
  const RawListener listener;
  auto read = std::async(std::launch::async, [&] { return Get(listener.Url())(curl_); });
  platform::UniqueFd server = listener.Accept();
  char begin;
  ASSERT_EQ(recv(server.get(), &begin, 1, 0), 1);
  const int on = 1;  // Then it closes without a word.
  ASSERT_EQ(setsockopt(server.get(), IPPROTO_TCP, TCP_REPAIR, &on, sizeof on), 0);
  server.reset();
  ASSERT_EQ(read.wait_for(12s), std::future_status::ready);
  EXPECT_EQ(read.get().code, CURLE_RECV_ERROR);
}

TEST_F(Transfers, AWaitEndsForLackOfProgressNotForItsLength) {
  const Server server(ServerKind::kApache, OpenApache());
  FaultProxy proxy(server.port());
  const std::string url = proxy.Url("http") + "/f";
  TextSource source(RandomBytes(1 << 20));
  proxy.Script({"late 4", "rate 200", "late 4"});
  curl_.SetLowSpeedTimeout(3);
  EXPECT_EQ(Put(url, {handle_, &source, 0, 1 << 20}).status, 201) << "it has the file to store";
  curl_.Clear();
  curl_.SetURL(url);
  curl_.SetLowSpeedTimeout(3);
  EXPECT_TRUE(curl_.PerformGet().Body() == source.data) << "for as long as bytes come";
  EXPECT_EQ(curl_.PerformGet().code, CURLE_OPERATION_TIMEDOUT);
}

TEST_F(Transfers, WhoHasWaitedInVainEndsTheWaitsOfOthers) {
  const Server server(ServerKind::kApache, OpenApache());
  FaultProxy proxy(server.port());
  const auto wait = [&] {
    const auto begun = std::chrono::steady_clock::now();
    QueryWithBackoff(pool_, "Get", [&](CURLImpl& curl) {
      curl.SetLowSpeedTimeout(4);
      return Get(proxy.Url("http"))(curl);
    });
    return std::chrono::steady_clock::now() - begun;
  };
  proxy.Script({"hang", "hang", "ok", "hang"});
  EXPECT_GE(wait(), 4s);
  EXPECT_LT(wait(), 3s);
  wait();
  EXPECT_GE(wait(), 4s) << "the server has been heard since";
}

TEST_F(Transfers, ASilentServerIsNotWaitedForAtEachSignIn) {
  const Server server(ServerKind::kApache, OpenApache());
  FaultProxy proxy(server.port());
  proxy.Script({"*hang"});  // also the first words of TLS
  const auto wait = [&] {
    const auto begun = std::chrono::steady_clock::now();
    QueryWithBackoff(pool_, "Get", [&](CURLImpl& curl) {
      curl.SetConnectionTimeout(5);
      curl.SetLowSpeedTimeout(6);
      return Get(proxy.Url("https"))(curl);
    });
    return std::chrono::steady_clock::now() - begun;
  };
  EXPECT_GE(wait(), 4s);
  EXPECT_LT(wait(), 4s);
}

TEST_F(Transfers, AServerIsFoundUnderItsNewAddress) {
  const Server server(ServerKind::kApache,
                      OpenApache("Listen 127.0.0.2:4000\nListen 127.0.0.3:4000\n"));
  WriteFile(server.folder() / "f", "data");
  ASSERT_EQ(Shell("ip rule add priority 2 table local && ip rule del priority 0").status, 0);
  const auto move = [](const std::string& from, const std::string& to) {
    WriteFile("/etc/hosts", to + " moving");
    ASSERT_EQ(
        Shell("ip rule del priority 1 || true; ip rule add priority 1 from " + from + " blackhole")
            .status,
        0);
  };
  const auto get = [&] { return QueryWithBackoff(pool_, "Get", Get("http://moving:4000/f")); };
  pool_.SetConnectTimeout(2);
  move("127.0.0.3", "127.0.0.2");
  ASSERT_EQ(get(), AERROR::SUCCESS);
  move("127.0.0.2", "127.0.0.3");
  EXPECT_EQ(get(), AERROR::SUCCESS) << "with a connection to the old one";
  for (int i = 0; i < 2; ++i) {  // Only then is the new address kept, too.
    ASSERT_EQ(get(), AERROR::SUCCESS);
    pool_.Release();
  }
  move("127.0.0.3", "127.0.0.2");
  EXPECT_EQ(get(), AERROR::SUCCESS) << "without one";
}

// Or it would never be stored, only sent again and again.
TEST_F(Transfers, ALargeFileMayBeStoredForLongThoughTheServerAnswersNothingElse) {
  const auto now = TransferProgress::Clock::now();
  for (const auto& [sent_for, ends] : {std::pair{1min, true}, {20min, false}}) {
    TransferProgress progress{.curl = curl_.GetCURL(), .line = std::make_shared<ServerLine>()};
    progress.line->NoteSilence(now - 1min);
    progress.may_answer_late = progress.source_ended = true;
    progress.last_moved = now - 4min;
    progress.begun = progress.last_moved - sent_for;
    EXPECT_EQ(_CURL_PROGRESS(&progress, 0, 0, 0, 0) != 0, ends) << sent_for.count();
  }
}

TEST_F(Transfers, AnUploadThatHasArrivedInPartOutlastsAShortSilence) {
  const auto now = TransferProgress::Clock::now();
  for (const long long sent : {0, 1}) {
    TransferProgress progress{.curl = curl_.GetCURL(), .line = std::make_shared<ServerLine>()};
    progress.line->NoteSilence(now - 1min);
    progress.begun = progress.last_moved = now - 20s;
    progress.last_count = sent;
    EXPECT_EQ(_CURL_PROGRESS(&progress, 0, 0, 2, sent) != 0, sent == 0);
  }
}

// What the server has got of it would be lost with the line, and a new one led nowhere either.
TEST_F(Transfers, AnUploadGoesOnAfterAnOutageUnlessOnlyItsOwnLineIsDead) {
  struct Outcome {
    bool operator==(const Outcome&) const = default;
    bool succeeded, was_cut;
  };
  const auto upload_over = [this](bool comes_back) {
    constexpr size_t kHalf = 25 << 20;
    const RawListener listener;
    const auto line = std::make_shared<ServerLine>();
    auto upload = std::async(std::launch::async, [&] {
      TextSource source(std::string(2 * kHalf, 'x'));
      CURLImpl curl;
      curl.AttachLine(line);
      curl.SetURL(listener.Url());
      curl.SetRequest("PUT");
      curl.AddHeader("Expect", "");
      _UPLOADCTX body(handle_, &source, 0, source.data.size());
      const bool succeeded = curl.PerformPost(body).Succeeded();
      return Outcome{succeeded, curl.progress().line_cut};
    });
    const platform::UniqueFd connection = listener.Accept();
    std::string half(kHalf, '\0');
    recv(connection.get(), half.data(), kHalf, MSG_WAITALL);
    sock_filter drop = {.code = BPF_RET | BPF_K};
    const sock_fprog all = {.len = 1, .filter = &drop};
    EXPECT_EQ(setsockopt(connection.get(), SOL_SOCKET, SO_ATTACH_FILTER, &all, sizeof all), 0);
    std::future<void> rest;
    if (comes_back) {
      std::this_thread::sleep_for(14s);
      setsockopt(connection.get(), SOL_SOCKET, SO_DETACH_FILTER, &all, sizeof all);
      rest = std::async(std::launch::async, [&] {
        recv(connection.get(), half.data(), kHalf, MSG_WAITALL);
        const std::string_view answer = "HTTP/1.1 201 Created\r\nContent-Length: 0\r\n\r\n";
        send(connection.get(), answer.data(), answer.size(), MSG_NOSIGNAL);
      });
    }
    while (upload.wait_for(100ms) != std::future_status::ready) line->NoteHeard();
    return upload.get();
  };
  auto on_dead_line = std::async(std::launch::async, upload_over, false);
  EXPECT_EQ(upload_over(true), (Outcome{.succeeded = true, .was_cut = false}));
  EXPECT_EQ(on_dead_line.get(), (Outcome{.succeeded = false, .was_cut = true}));
}

TEST_F(Transfers, ALineMovesWhileAnyOfItsTransfersDoes) {
  const auto line = std::make_shared<ServerLine>();
  TransferProgress question{.curl = curl_.GetCURL(), .line = line}, upload = question;
  question.Begin();
  upload.Begin();
  _CURL_PROGRESS(&question, 0, 0, 0, 0);
  EXPECT_FALSE(line->HasJustMoved());
  _CURL_PROGRESS(&upload, 0, 0, 2, 1);
  EXPECT_TRUE(line->HasJustMoved());
}

TEST_F(Transfers, NobodyWaitsForAnAbandonedServer) {
  const Server server(ServerKind::kApache, OpenApache());
  WriteFile(server.folder() / "f", RandomBytes(100'000));
  FaultProxy proxy(server.port());
  proxy.Script({"rate 1"});
  auto read = std::async(std::launch::async, [&] {
    return QueryWithBackoff(pool_, "Get", Get(proxy.Url("http") + "/f"));
  });
  ASSERT_TRUE(Eventually([&] { return proxy.Requests().size() == 1; }));
  pool_.line().Abandon(true);
  EXPECT_EQ(read.wait_for(20s), std::future_status::ready);
}

// The server may be copying, or deleting a large folder.
TEST_F(Transfers, AnAbandonedChangeGoesOnUntilAQuestionStaysUnanswered) {
  TransferProgress change{.curl = curl_.GetCURL(), .line = std::make_shared<ServerLine>()};
  change.Begin();
  TransferProgress question = change;
  question.only_asks = true;
  change.line->Abandon(true);
  std::this_thread::sleep_for(5s);
  EXPECT_EQ(_CURL_PROGRESS(&change, 0, 0, 0, 0), 0);
  EXPECT_NE(_CURL_PROGRESS(&question, 0, 0, 0, 0), 0);
  TransferProgress of_server_that_speaks = change;
  EXPECT_NE(_CURL_PROGRESS(&change, 0, 0, 0, 0), 0);
  change.line->NoteHeard();
  EXPECT_EQ(_CURL_PROGRESS(&of_server_that_speaks, 0, 0, 0, 0), 0);
}

TEST_F(Transfers, TheSpeedLimitHoldsBothWays) {
  constexpr long long kSize = 300'000;
  const Server server(ServerKind::kApache, OpenApache());
  TextSource source(RandomBytes(kSize));
  curl_.SetSpeedLimit(kSize);
  EXPECT_LT(Put(server.Url("http") + "/f", {handle_, &source, 0, kSize}).upload_speed, 2 * kSize);
  curl_.SetRequest("GET");
  const _CURLRTN answer = curl_.PerformGet();
  EXPECT_TRUE(answer.Body() == source.data);
  EXPECT_LT(answer.download_speed, 2 * kSize);
}

TEST_F(Transfers, OneSpeedLimitHoldsForAllTogether) {
  constexpr long long kSize = 100'000;
  const Server server(ServerKind::kApache, OpenApache());
  WriteFile(server.folder() / "f", RandomBytes(kSize));
  TextSource source(RandomBytes(kSize));
  for (const std::string method : {"GET", "PUT"}) {
    const auto transfer = [&](CURLImpl& curl) {
      curl.SetURL(server.Url("http") + "/f");
      curl.SetSpeedLimit(2 * kSize);
      curl.SetRequest(method);
      _UPLOADCTX body(handle_, &source, 0, kSize);
      return method == "PUT" ? curl.PerformPost(body) : curl.PerformGet();
    };
    const auto begun = std::chrono::steady_clock::now();
    std::vector<std::future<AERROR>> transfers;
    for (int i = 0; i < 4; ++i) {
      transfers.push_back(std::async(
          std::launch::async, [&] { return QueryWithBackoff(pool_, "Transfer", transfer); }));
    }
    for (auto& one : transfers) EXPECT_EQ(one.get(), AERROR::SUCCESS);
    EXPECT_GT(std::chrono::steady_clock::now() - begun, 1500ms) << method;
  }
}

}  // namespace
}  // namespace test
