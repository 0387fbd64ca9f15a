// What comes from a mounted volume: its events, its tokens, and its end.
#include <gmock/gmock.h>

#include "common/json_of.h"
#include "common/stop_signal.h"
#include "service/fskit/ctl_event_poller.h"
#include "service/fskit/token_write_back.h"
#include "service/fskit/volume_watcher.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(CtlEvents, NameTheMountPointInPlaceOfTheLabel) {
  std::string label;
  const auto split = [&](const std::string& data) {
    const auto result = SplitCtlEvents(R"({"events":[{"data":)" + data + "}]}", "/V/W_me", label);
    return result.value().events.at(0).Copy()["data"].ToText();
  };
  const std::pair<std::string, std::string> cases[] = {
      {R"({"path":"W/a"})", R"({"path":"W/a"})"},
      {R"({"mount_point":"W","path":"W/a/b"})",
       R"({"mount_point":"/V/W_me","path":"/V/W_me/a/b"})"},
      {R"({"drive_label":"X","path":"X/a"})", R"({"drive_label":"X","path":"/V/W_me/a"})"},
      {R"({"path":"W/a"})", R"({"path":"/V/W_me/a"})"},
      {R"({"path":"W2/a"})", R"({"path":"W2/a"})"},
      {"[1]", "[1]"}};
  for (const auto& [data, expected] : cases) EXPECT_EQ(split(data), expected);
  for (const char* text : {"", "[]", "{}", R"({"events":)"}) {
    EXPECT_FALSE(SplitCtlEvents(text, "/V/W_me", label)) << text;
  }
}

TEST(CtlEventPoller, KeepsWhatIsForTheServiceAndOutlivesAFailingHook) {
  const auto seen = std::make_shared<std::vector<std::string>>();
  const auto done = std::make_shared<StopSignal>();
  const auto drain = [=](std::string& text) {
    text = R"({"events": [{"cmd": "protocol_info_changed"}, 5,
      {"cmd": "fs_event", "data": {"method": "fs_file_unlock", "path": "/a"}},
      {"cmd": "fs_event", "data": {"method": "fs_file_unlock", "path": "/b", "file_id": ""}},
      {"cmd": "protocol_info_changed", "force": true}, {"cmd": "last"}]})";
    return done->IsStopped() ? -1 : 0;
  };
  const auto publish = [=](const std::string& event) {
    seen->push_back(event);
    if (event != "5") done->Stop();
  };
  const auto changed = [=](bool force) {
    seen->push_back(force ? "forced" : "changed");
    throw std::runtime_error("failed");
  };
  const CtlEventPoller poller(
      "/V", {drain, publish, [=](auto& path, auto&) { seen->push_back(path); }, changed});
  ASSERT_TRUE(done->WaitFor(30s));
  EXPECT_THAT(*seen, ElementsAre("changed", "5", "/b", "forced", R"({"cmd":"last"})"));
}

TEST(CtlEventPoller, DoesNotWaitForEverForAStuckVolume) {
  const auto entered = std::make_shared<StopSignal>(), released = std::make_shared<StopSignal>();
  {
    CtlEventPoller poller("/V", {.drain = [=](std::string&) {
                            entered->Stop();
                            return released->WaitFor(1h) ? -1 : 0;
                          }});
    ASSERT_TRUE(entered->WaitFor(30s));
    poller.Stop(Deadline(10ms));
  }
  released->Stop();
}

TEST(ProtocolInfo, OnlyValuesThatDifferAreChanges) {
  const JsonObject base(
      R"({"n": 5, "on": true, "o": {"a": 1, "b": 2}, "same": "x", "token": "1"})");
  const MergedProtocolInfo merged = MergeProtocolInfo(base, JsonObject(R"(
    {"n": "5", "on": true, "o": "{\"b\": 2, \"a\": 1}", "same": "x", "token": "2", "new": 7})"));
  EXPECT_EQ(merged.info.ToText(),
            R"({"n":5,"new":"7","o":{"a":1,"b":2},"on":true,"same":"x","token":"2"})");
  EXPECT_EQ(merged.changed, 2u);
  EXPECT_THROW(MergeProtocolInfo(base, JsonObject(R"({"token": {}})")), AERROR);
}

TEST(TokenWriteBack, IsThrottledButAForcedOneOvertakes) {
  std::string token = "old";
  const auto succeed = [](auto&&...) { return 0; };
  const auto answer = [&](auto&, auto&, std::string& reply) {
    const JsonObject live = JsonOf({{"values", JsonOf({{"token", token}})}});
    reply = JsonOf({{"result", live.ToText()}}).ToText();
    return 0;
  };
  std::vector<std::string> written;
  TokenWriteBack write_back(
      CtlChannel("/V", {succeed, answer, succeed}), JsonOf({{"pid", "p"}, {"token", "old"}}),
      [&](const JsonObject& message) { written.push_back(message.TextAt("data/token")); });
  const auto renew = [&](const char* renewed, bool force) {
    token = renewed;
    write_back(force);
  };
  renew("old", true);
  renew("1", false);
  renew("2", false);
  renew("3", true);
  renew("4", true);
  platform::AdvanceClockForTest(2s);
  renew("5", false);
  EXPECT_THAT(written, ElementsAre("1", "3", "5"));
}

TEST(CtlChannel, MakesOnlyPathsOnTheVolumeRelative) {
  const auto rewritten = [](const char* method, const char* path) {
    const JsonObject request = JsonOf({{"cmd", method}, {"data", JsonOf({{"path", path}})}});
    return RewritePathForExtension("/V/Caf\u00e9", request).TextAt("data/path");
  };
  EXPECT_EQ(rewritten("refresh_path", "/V/Caf\u00e9"), "/");
  EXPECT_EQ(rewritten("exists_path", "/V/Cafe\u0301/a/b"), "/a/b");
  EXPECT_EQ(rewritten("get_file_id", "/V/Caf\u00e92/a"), "/V/Caf\u00e92/a");
  EXPECT_EQ(rewritten("upload_api_command", "/V/Caf\u00e9/a"), "/V/Caf\u00e9/a");
}

TEST(UnmountRequests, CountOnceAndOnlyForAWhile) {
  UnmountRequests requests;
  requests.Record("/Volumes/Cafe\u0301/");
  requests.Record("/Volumes/Late");
  EXPECT_TRUE(requests.Take("/Volumes/Caf\u00e9"));
  EXPECT_FALSE(requests.Take("/Volumes/Caf\u00e9"));
  platform::AdvanceClockForTest(200s);
  EXPECT_FALSE(requests.Take("/Volumes/Late"));
}

}  // namespace
