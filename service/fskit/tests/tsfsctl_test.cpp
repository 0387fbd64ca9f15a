#include <gmock/gmock.h>

#include <deque>

#include "common/control/result_codes.h"
#include "common/json_of.h"
#include "platform/volume_attr.h"
#include "service/fskit/control_xattr_client.h"
#include "service/fskit/tsfsctl_serving.h"

namespace tsfsctl {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr char kPrefix[] = "com.orvel.tsfs.ctl.";

TEST(SlotNames, AreReadStrictly) {
  const std::pair<std::string, SlotInfo> cases[] = {
      {"events", {SlotKind::kEvents}},
      {"req.007", {SlotKind::kRequest, 7}},
      {"req.7.c0", {SlotKind::kRequestChunk, 7}},
      {"rep.18446744073709551615", {SlotKind::kReply, UINT64_MAX}},
      {"rep.1.c4294967295", {SlotKind::kReplyChunk, 1, UINT32_MAX}},
  };
  for (const auto& [tail, slot] : cases) EXPECT_EQ(ParseSlotName(kPrefix + tail), slot) << tail;
  for (const std::string tail : {"", "events.1", "req.", "req.-1", "req.1x", "req.rep.1", "rep.1.",
                                 "rep.1.c", "rep.1.d2", "rep.1.c2.c3", "rep.1.c4294967296",
                                 "req.18446744073709551616", "req.000000000000000000001"}) {
    EXPECT_EQ(ParseSlotName(kPrefix + tail), SlotInfo()) << tail;
  }
  EXPECT_EQ(ParseSlotName("user.req.1"), SlotInfo());
}

TEST(EventRing, DropsUnimportantEventsFirstAndAlwaysFitsTheSlot) {
  EventRing ring;
  ring.Push(R"({"n":"important"})", EventKind::kImportant);
  for (size_t n = 0; n < EventRing::kMostEvents; ++n) {
    ring.Push(JsonOf({{"n", n}}).ToText(), EventKind::kDroppable);
  }
  EXPECT_THAT(ring.Drain(),
              testing::AllOf(testing::StartsWith(R"({"events":[{"n":"important"},{"n":1},)"),
                             testing::EndsWith(R"({"n":511}],"dropped":1})")));
  EXPECT_EQ(ring.Drain(), R"({"events":[],"dropped":0})");

  for (int n = 0; n < 300; ++n)
    ring.Push('"' + std::string(1021, 'x') + '"', EventKind::kImportant);
  const std::string text = ring.Drain();
  EXPECT_LE(text.size(), kChunkSize);
  EXPECT_EQ(JsonObject(text).NumberAt("dropped"), 300 - 127);
}

TEST(RequestTable, WhenFullMakesRoomOnlyOfOldReplies) {
  RequestTable table;
  for (RequestId id = 1; id <= RequestTable::kMostRequests; ++id) {
    ASSERT_TRUE(table.Begin(id, platform::Now()));
  }
  table.Complete(5, "reply");
  EXPECT_FALSE(table.Begin(100, platform::Now() + 30s));
  EXPECT_EQ(*table.Take(5), "reply");
  EXPECT_TRUE(table.Begin(100, platform::Now() + 61s));
  EXPECT_FALSE(table.Exists(5));
  EXPECT_FALSE(table.Begin(101, platform::Now() + 1h));
}

// An extension that has these values in its slots, in turn; the last one stays.
class Client : public testing::Test {
 protected:
  static std::string Tail(const std::string& name) { return name.substr(strlen(kPrefix)); }

  int Get(const std::string& name, std::string& value) {
    std::deque<std::string>& values = slots_[Tail(name)];
    if (values.empty()) return get_error_;
    value = values.front();
    if (values.size() > 1) values.pop_front();
    return 0;
  }

  ControlXattrClient::Reply Request(const std::string& payload = "{}",
                                    std::chrono::milliseconds limit = 1min) {
    written_.clear();
    removed_.clear();
    const XattrBackend backend = {
        [this](auto&, const std::string& name, std::string_view value) {
          written_.emplace_back(Tail(name), value);
          return set_error_;
        },
        [this](auto&, const std::string& name, std::string& value) { return Get(name, value); },
        [this](auto&, const std::string& name) { return removed_.push_back(Tail(name)), 0; },
        [this](std::chrono::milliseconds pause) { pauses_.push_back(pause); }};
    return ControlXattrClient("/Volumes/X", backend).Request(payload, limit);
  }

  const std::string running_{kRunningReply};
  std::map<std::string, std::deque<std::string>> slots_;
  int set_error_ = 0, get_error_ = platform::kNoSuchAttr;
  std::vector<std::pair<std::string, std::string>> written_;
  std::vector<std::string> removed_;
  std::vector<std::chrono::milliseconds> pauses_;
};

TEST_F(Client, CutsOnlyARequestThatIsTooLongForItsSlot) {
  using testing::Pair;
  const std::string full(kChunkSize, 'x');
  Request(full);
  EXPECT_THAT(written_, ElementsAre(Pair("req.1", full)));
  Request(full + "y");
  EXPECT_THAT(written_, ElementsAre(Pair("req.1.c0", full), Pair("req.1.c1", "y"),
                                    Pair("req.1", R"({"chunks":2,"bytes":131073})")));
}

TEST_F(Client, WaitsEverLongerForTheReplyButNotPastItsDeadline) {
  slots_["rep.1"] = {running_, running_, running_, running_, running_, "yes"};
  EXPECT_EQ(Request().text, "yes");
  EXPECT_THAT(pauses_, ElementsAre(50ms, 100ms, 200ms, 250ms, 250ms));
  EXPECT_THAT(removed_, ElementsAre("rep.1", "req.1"));

  slots_["rep.1"] = {running_};
  EXPECT_EQ(Request("{}", 0ms).result, ret_code::kTimedOut);
  EXPECT_THAT(removed_, ElementsAre("rep.1"));
}

TEST_F(Client, TellsTheFailuresApart) {
  for (const auto& [set_error, get_error, result] :
       {std::tuple{EAGAIN, 0, ret_code::kExtensionBusy},
        {ENOTCONN, 0, ret_code::kNoSession},
        {0, platform::kNoSuchAttr, ret_code::kNoSession},
        {0, ENOTSUP, ret_code::kNoSession},
        {0, EIO, ret_code::kNoAnswer}}) {
    set_error_ = set_error;
    get_error_ = get_error;
    EXPECT_EQ(Request().result, result) << set_error << " " << get_error;
    EXPECT_THAT(removed_, IsEmpty());
  }
}

TEST_F(Client, BelievesAManifestOnlyAsFarAsItsChunksGo) {
  slots_["rep.1.c0"] = {"ab"};
  slots_["rep.1.c1"] = {"c"};
  slots_["rep.1"] = {R"({"state":"done","chunks":2,"bytes":3})"};
  EXPECT_EQ(Request().text, "abc");
  EXPECT_THAT(removed_, ElementsAre("rep.1.c0", "rep.1.c1", "rep.1", "req.1"));

  for (const std::string claim :
       {R"("chunks":2,"bytes":4})", R"("chunks":4294967295,"bytes":3})"}) {
    slots_["rep.1"] = {R"({"state":"done",)" + claim};
    EXPECT_EQ(Request().result, ret_code::kNoAnswer) << claim;
    EXPECT_THAT(removed_, ElementsAre("rep.1.c0", "rep.1.c1", "rep.1")) << claim;
  }
  slots_["rep.1"] = {R"({"state":"done","chunks":0,"bytes":0})"};
  EXPECT_EQ(Request().result, ret_code::kNoAnswer);

  get_error_ = 0;  // Now every chunk is there, without end.
  slots_["rep.1"] = {R"({"state":"done","chunks":4294967295,"bytes":3})"};
  EXPECT_EQ(Request().result, ret_code::kNoAnswer);
}

}  // namespace
}  // namespace tsfsctl
