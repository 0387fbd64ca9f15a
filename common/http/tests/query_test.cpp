#include "common/http/query.h"

#include <future>
#include <thread>

#include "common/http/curl_logger.h"
#include "common/http/host_call.h"
#include "common/http/query_logger.h"
#include "common/http/tests/http_fixture.h"
#include "common/log.h"
#include "common/scope_exit.h"
#include "platform/clock.h"
#include "tests/support/recording_log.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

class Queries : public HttpTest {
 protected:
  Queries() { WriteFile(server_.folder() / "f", R"({"access_token":"SECRET","size":7})"); }

  const Server server_{ServerKind::kApache, OpenApache("Header set Set-Cookie session=SECRET")};
  FaultProxy proxy_{server_.port()};
  const RequestBuilder get_ = Get(proxy_.Url("http") + "/f");
};

TEST_F(Queries, TheMostExactHandlerDecides) {
  const StatusHandlers classes = {{http::k4xx, AERROR::ACCESS_DENIED}};
  const StatusHandlers exact = {{http::kNotFound, AERROR::FILE_NOT_FOUND}};
  const StatusHandlers any = {{http::kAnyStatus, AERROR::PENDING}, *exact.begin()};
  const struct {
    const char* fault;
    StatusHandlers exact;
    AERROR result;
  } cases[] = {
      {"ok", exact, AERROR::SUCCESS},
      {"status 404", any, AERROR::FILE_NOT_FOUND},
      {"status 403", any, AERROR::PENDING},
      {"status 403", exact, AERROR::ACCESS_DENIED},
      {"status 503", exact, AERROR::FAILED},
      {"status 302", exact, AERROR::FAILED},
      {"ok", {{http::kOk, [](_CURLRTN&) -> AERROR { throw AERROR::JSON_ERROR; }}}, AERROR::FAILED},
  };
  for (const auto& c : cases) {
    proxy_.Script({c.fault});
    EXPECT_EQ(QueryWithBackoff(pool_, "Get", get_, classes, c.exact), c.result) << c.fault;
  }
  EXPECT_EQ(proxy_.Requests().size(), std::size(cases));
}

TEST_F(Queries, ARedirectToAServerThatIsAwayIsFollowedOnce) {
  const Server server(ServerKind::kApache, OpenApache("Redirect 307 /away http://127.0.0.1:1/f\n"));
  FaultProxy proxy(server.port());
  const auto put = [&](CURLImpl& curl) {
    curl.SetURL(proxy.Url("http") + "/away");
    curl.SetRequest("PUT");
    return curl.PerformPost("data");
  };
  EXPECT_EQ(QueryWithBackoff(pool_, "Put", put), AERROR::FAILED);
  EXPECT_EQ(proxy.Requests().size(), 1u);
}

TEST_F(Queries, PagesThatNeverEndAreAFailure) {
  WriteFile(server_.folder() / "f", std::string(kMostCollectedBytes, 'x'));
  const StatusHandlers next_page = {{http::k2xx, AERROR::RETRY}};
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", Get(server_.Url("http") + "/f"), next_page),
            AERROR::FAILED);
}

TEST_F(Queries, TooManyRequestsWaitsLongerEachTimeAndGivesUp) {
  proxy_.Script({"status 429", "status 429", "status 429", "status 429"});
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get_), AERROR::SUCCESS);
  EXPECT_GE(std::chrono::steady_clock::now() - begun, RetryPause(1s + 2s + 4s + 8s));

  proxy_.Script({"*status 429"});
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get_, {{http::k4xx, AERROR::SUCCESS}}), AERROR::FAILED);
  EXPECT_EQ(proxy_.Requests().size(), 10u);
  EXPECT_EQ(QueryWithBackoff<NoBackoff>(pool_, "Get", get_), AERROR::FAILED);
  EXPECT_EQ(proxy_.Requests().size(), 11u);
}

TEST_F(Queries, ACancelEndsTheBackoff) {
  setenv("TS_RETRY_SECOND_MS", "100000", true);
  proxy_.Script({"*status 429"});
  std::promise<void> refused;
  auto query = std::async(std::launch::async, [&] {
    const auto bound = [&](CURLImpl& curl) {
      curl.BindHandle(handle_);
      const _CURLRTN answer = get_(curl);
      if (answer.status == http::kTooManyRequests) refused.set_value();
      return answer;
    };
    return QueryWithBackoff(pool_, "Get", bound, {}, {},
                            {{CURLE_ABORTED_BY_CALLBACK, AERROR::UPLOAD_CANCELED}});
  });
  refused.get_future().wait();
  handle_->SetClose();
  ASSERT_EQ(query.wait_for(30s), std::future_status::ready);
  EXPECT_EQ(query.get(), AERROR::UPLOAD_CANCELED);
}

TEST_F(Queries, PagesRepeatWithoutLimitButRefusedTokensDoNot) {
  int pages = 0;
  const auto next_page = [&](_CURLRTN&) { return ++pages < 20 ? AERROR::RETRY : AERROR::SUCCESS; };
  EXPECT_EQ(QueryWithBackoff(pool_, "List", get_, {{http::k2xx, next_page}}), AERROR::SUCCESS);

  proxy_.Script({"*status 401"});
  EXPECT_EQ(QueryWithBackoff(pool_, "List", get_, {}, {{http::kUnauthorized, AERROR::RETRY}}),
            AERROR::FAILED);
  EXPECT_EQ(proxy_.Requests().size(), 20u + 5u);
}

TEST_F(Queries, ATransportFailureIsMappedAndNeverRepeated) {
  const TransportErrors errors = {{CURLE_OPERATION_TIMEDOUT, AERROR::TIMEDOUT}};
  const auto impatient = [&](CURLImpl& curl) {
    curl.SetOperationTimeout(1);
    return get_(curl);
  };
  proxy_.Script({"hang", "cut 100"});
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", impatient, {}, {}, errors), AERROR::TIMEDOUT);
  EXPECT_EQ(QueryWithBackoff(pool_, "Get", get_, {}, {}, errors), AERROR::FAILED);
  EXPECT_EQ(proxy_.Requests().size(), 2u);
}

// libcurl sends a request again when a kept connection ends without an answer to it.
TEST_F(Queries, ARefusalOfAChangeThatWentOutTwiceSaysNothing) {
  const StatusHandlers refusals = {{http::k4xx, AERROR::ALREADY_EXISTS}};
  const auto ask = [&](const char* method, const char* path) {
    proxy_.Script({"ok", "cut 0"});
    QueryWithBackoff(pool_, "Get", get_);
    const auto send = [&](CURLImpl& curl) {
      curl.SetRequest(method);
      return Get(proxy_.Url("http") + path)(curl);
    };
    return QueryWithBackoff(pool_, method, send, refusals);
  };
  EXPECT_EQ(ask("MKCOL", "/new"), AERROR::TIMEDOUT);
  EXPECT_TRUE(Exists(server_.folder() / "new"));
  EXPECT_EQ(ask("GET", "/none"), AERROR::ALREADY_EXISTS);
  EXPECT_EQ(proxy_.Requests().size(), 6u);
}

TEST_F(Queries, AChangeThatOnlyTheCallerMayRepeatGoesOutOnce) {
  for (const char* method : {"MOVE", "DELETE", "PUT"}) {
    const size_t before = proxy_.Requests().size();
    proxy_.Script({"ok", "cut 0"});
    QueryWithBackoff(pool_, "Get", get_);
    const auto send = [&](CURLImpl& curl) {
      curl.LeaveRepeatingToCaller();
      curl.SetRequest(method);
      return get_(curl);
    };
    EXPECT_EQ(QueryWithBackoff(pool_, method, send), AERROR::RETRY) << method;
    EXPECT_EQ(proxy_.Requests().size(), before + 2) << method;
  }
}

// After a pause nobody knows whose the file is that the next request deletes.
TEST_F(Queries, UntilSomethingIsChangedNotEvenAQuestionPauses) {
  const auto ask = [&](const char* method, bool only_asks = false) {
    return QueryWithBackoff(pool_, method, [&](CURLImpl& curl) {
      if (only_asks) curl.OnlyAsk();
      curl.SetRequest(method);
      return get_(curl);
    });
  };
  const HostCall host({.has_looked = true});
  proxy_.Script({"page", "status 429", "page", "status 429", "page", "status 429"});
  EXPECT_EQ(ask("GET"), AERROR::SUCCESS);
  EXPECT_EQ(ask("GET"), AERROR::RETRY);
  EXPECT_EQ(ask("POST", /*only_asks=*/true), AERROR::SUCCESS);
  EXPECT_EQ(ask("GET"), AERROR::RETRY);
  EXPECT_EQ(ask("POST"), AERROR::SUCCESS);
  EXPECT_EQ(ask("GET"), AERROR::SUCCESS) << "what follows the change is done at all costs";
}

TEST_F(Queries, AChangeWhoseQuestionsTookLongIsLeftToTheCallerOnce) {
  const auto ask = [&](const char* method) {
    return QueryWithBackoff(pool_, method, [&](CURLImpl& curl) {
      curl.SetRequest(method);
      return get_(curl);
    });
  };
  const auto change = [&](std::chrono::seconds time) {
    const HostCall host({.has_looked = true});
    proxy_.Script({"page", "page"});
    EXPECT_EQ(ask("GET"), AERROR::SUCCESS);
    platform::AdvanceClockForTest(time);
    const AERROR result = ask("DELETE");
    proxy_.Script({});
    return result;
  };
  EXPECT_EQ(change(3s), AERROR::RETRY);
  EXPECT_EQ(change(3s), AERROR::SUCCESS);
  EXPECT_EQ(change(0s), AERROR::SUCCESS);
  EXPECT_EQ(proxy_.Requests().size(), 5u);

  // A server may be slow for some items only.
  EXPECT_EQ(change(3s), AERROR::RETRY);
  std::thread([&] { EXPECT_EQ(change(0s), AERROR::SUCCESS); }).join();
  EXPECT_EQ(change(3s), AERROR::SUCCESS);
}

// Somebody may have saved the file while the server was out of reach. But it may always be that
// slow.
TEST_F(Queries, AChangeThatWaitsLongForItsConnectionIsLeftToTheCallerOnce) {
  const auto change = [&](const char* id, bool is_late = true) {
    _FS_FILE_V2 file;
    file.id = id;
    const HostCall host({.file = &file});
    return HostCall::OrGoneBack(QueryWithBackoff(pool_, "Delete", [&](CURLImpl& curl) {
      const curl_sockopt_callback connect = [](void* late, curl_socket_t, curlsocktype) -> int {
        if (late) platform::AdvanceClockForTest(3s);
        return CURL_SOCKOPT_OK;
      };
      curl_easy_setopt(curl.GetCURL(), CURLOPT_SOCKOPTFUNCTION, connect);
      curl_easy_setopt(curl.GetCURL(), CURLOPT_SOCKOPTDATA, is_late ? &file : nullptr);
      curl.LeaveRepeatingToCaller();
      curl.SetRequest("DELETE");
      return get_(curl);
    }));
  };
  proxy_.Script({"*page"});
  EXPECT_EQ(change("one"), AERROR::PENDING);
  EXPECT_EQ(change("two"), AERROR::PENDING);
  EXPECT_EQ(proxy_.Requests().size(), 0u);
  EXPECT_EQ(change("two"), AERROR::SUCCESS);
  EXPECT_EQ(change("two"), AERROR::PENDING);
  EXPECT_EQ(change("two", /*is_late=*/false), AERROR::SUCCESS);
}

TEST_F(Queries, ARefusalOfAChangeThatAnEarlierPassMayHaveCarriedOutSaysNothing) {
  const struct {
    const char* method;
    std::vector<std::string> answers;
    AERROR result;
  } cases[] = {
      {"POST", {"status 500", "status 409"}, AERROR::TIMEDOUT},
      {"POST", {"status 502", "status 409"}, AERROR::TIMEDOUT},
      {"POST", {"status 503", "status 429", "status 409"}, AERROR::TIMEDOUT},
      {"POST", {"status 504", "status 409"}, AERROR::TIMEDOUT},
      {"POST", {"status 503 1", "status 409"}, AERROR::ALREADY_EXISTS},  // It has not taken that.
      {"POST", {"status 429", "status 409"}, AERROR::ALREADY_EXISTS},
      {"POST", {"status 503", "page", "status 409"}, AERROR::ALREADY_EXISTS},  // Of the next part.
      {"DELETE", {"status 503", "status 409"}, AERROR::ALREADY_EXISTS},
      {"GET", {"status 503", "status 409"}, AERROR::ALREADY_EXISTS},
  };
  for (const auto& [method, answers, result] : cases) {
    proxy_.Script(answers);
    const auto send = [&](CURLImpl& curl) {
      curl.SetRequest(method);
      return get_(curl);
    };
    _CURLRTN last;
    EXPECT_EQ((QueryWithBackoff<BackoffOn<429, 500, 502, 503, 504>>(
                  pool_, method, send, {{http::k2xx, AERROR::RETRY}},
                  {{http::kConflict, AERROR::ALREADY_EXISTS}}, {}, &last)),
              result)
        << method << " " << answers[0];
    EXPECT_EQ(last.repeated, result == AERROR::TIMEDOUT);
  }
}

TEST_F(Queries, TheFullestLogHoldsNoSecret) {
  RecordingLog log;
  BindModuleLogger(&log);
  const ScopeExit unbind(UnbindModuleLogger);
  CURLQueue<CURLLogger> pool;
  const auto body_log = std::make_shared<BodyLog>();
  BindQueryLogger(body_log);
  const auto post = [&](CURLImpl& curl) {
    curl_easy_setopt(curl.GetCURL(), CURLOPT_VERBOSE, 1L);
    curl_easy_setopt(curl.GetCURL(), CURLOPT_DEBUGFUNCTION, CURLDebug);
    curl.SetURL(server_.Url("http") + "/f");
    curl.AddQuery("sig", "SECRET");
    curl.AddHeader("Authorization", "Bearer SECRET");
    return curl.PerformPost(R"({"password":"SECRET","name":"plain"})");
  };
  EXPECT_EQ(QueryWithBackoff(pool, "Post", post), AERROR::SUCCESS);
  EXPECT_THAT(log.Text(), HasSubstr(R"("name":"plain")"));
  EXPECT_THAT(log.Text(), HasSubstr(R"("size":7)"));
  EXPECT_THAT(log.Text(), Not(HasSubstr("SECRET")));
  EXPECT_EQ(GetQueryLogger(), nullptr);
}

}  // namespace
}  // namespace test
