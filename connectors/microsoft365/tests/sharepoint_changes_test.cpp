#include <future>

#include "connectors/microsoft365/sharepoint.h"
#include "connectors/microsoft365/tests/graph_test.h"
#include "connectors/tests/fake/web_hooks.h"

namespace {

using namespace std::chrono_literals;
using fake::Fault;
using fake::Graph;
using testing::ElementsAre;

class SharePointChangesTest : public test::GraphTest<test::SharePointStorage> {
 protected:
  void TearDown() override { connection_.reset(); }

  static std::string IdOf(const fake::Item& item) {
    return SHAREPOINT::DriveItemId{Graph::kMain, item.id}.Text();
  }

  void Follow() { ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS); }

  // No thread runs passes: only Changes() does.
  void FollowByHand() {
    Reconnect(R"({"use_get_changes":false})");
    Follow();
  }

  void ConnectWithWebHooks() {
    test::DriveSpec spec = storage_.Drive();
    spec.stored = hooks_.Configuration();
    Connect(spec);
  }

  [[nodiscard]] bool AwaitSubscriptions(size_t count) {
    return test::Eventually([&] { return service().subscriptions().size() == count; });
  }

  // Until no delta request has come for the time of five polls.
  [[nodiscard]] bool AwaitEndOfPolling() {
    return test::Eventually([&] {
      service().ForgetRequests();
      return !test::Eventually([&] { return service().Count("GET", "/delta") > 0; }, 300ms);
    });
  }

  fake::Running<fake::WebHooks> hooks_;
};

TEST_F(SharePointChangesTest, EachListedSiteIsReadWhateverTheOthersDo) {
  const fake::Item old = tree().Put("old", "");
  Reconnect(R"({"use_get_changes":false,"manual_server_url":"teams/hr"})");
  Follow();
  drive().Names(Open({"Sites", "team", "Sites", "sub"}));  // has no library
  const Item people = Open({"Custom Sites", "hr", "Drives", "People"}), library = Top();
  drive().Names(library);

  service().SetPageSize(1);
  service().drive(Graph::kPeople).Put("list", "");
  tree().Remove(old.id);
  tree().Put("new", "data");
  service().Script({.path = "hr/drive/root/delta"}, Fault::Status(400));
  EXPECT_THAT(Changes(), ElementsAre("Removed " + library.id + " " + IdOf(old),
                                     "Added " + library.id + " new", "Refresh " + library.id));
  EXPECT_EQ(drive().Content(changes_.last_added()), "data");
  EXPECT_THAT(Changes(), ElementsAre("Added " + people.id + " list"));
}

TEST_F(SharePointChangesTest, ALibraryShownWithoutItsRootGetsItsChanges) {
  FollowByHand();
  service().Script({.path = "b!main/root", .times = 1}, Fault::Status(400));
  const Item library = Top();
  ASSERT_EQ(library.id, R"({"id":"b!main","type":"drive"})");
  drive().Names(library);
  const std::string folder = IdOf(tree().PutFolder("folder"));
  tree().Put("folder/deep", "");
  EXPECT_THAT(Changes(),
              ElementsAre("Added " + library.id + " folder", "Added " + folder + " deep"));
}

TEST_F(SharePointChangesTest, AMissingOrExpiredLinkIsReplacedAndTheGapListed) {
  FollowByHand();
  service().Script({.path = "/delta"}, Fault::Status(400));
  const Item library = Top();
  drive().Names(library);
  for (const std::string name : {"after a missing link", "after an expired link"}) {
    EXPECT_THAT(Changes(), ElementsAre("Refresh " + library.id));
    tree().Put(name, "");
    EXPECT_THAT(Changes(), ElementsAre("Added " + library.id + " " + name));
    service().ExpireDeltaLinks();
  }
}

// A host that holds a folder's lock while it lists, and wants that lock for every report.
TEST_F(SharePointChangesTest, ASiteIsListedWhileAPassWaitsForTheHost) {
  struct BlockedSink : IFileChanges {
    AERROR Added(const char*, const _FS_FILE_V2*) override {
      entered.set_value();
      unlocked.get_future().wait();
      return AERROR::SUCCESS;
    }
    AERROR Removed(const char*, const char*, char, const char*, const char*) override { return {}; }
    AERROR Changed(const char*, const _FS_FILE_V2*) override { return {}; }
    AERROR Refresh(const char*) override { return {}; }
    std::promise<void> entered, unlocked;
  } sink;
  Top();
  ASSERT_EQ(drive()->SetChangesCallback(&sink), AERROR::SUCCESS);
  tree().Put("new", "");
  EXPECT_EQ(sink.entered.get_future().wait_for(30s), std::future_status::ready);
  auto listing = std::async(std::launch::async, [&] {
    Open({"Sites", "team", "Sites", "sub", "Drives"});
    Top();
  });
  EXPECT_EQ(listing.wait_for(30s), std::future_status::ready);
  sink.unlocked.set_value();
  listing.get();
  connection_.reset();
}

TEST_F(SharePointChangesTest, WithoutAnApiServerItPolls) {
  Follow();
  const Item library = Top();
  tree().Put("new", "");
  EXPECT_TRUE(changes_.Await("Added " + library.id + " new"));
  EXPECT_EQ(service().Count("POST", "/subscriptions"), 0u);
}

TEST_F(SharePointChangesTest, WithAnApiServerPushMessagesBringTheChanges) {
  ConnectWithWebHooks();
  const Item library = Top();  // before there is a web hook to subscribe with
  Follow();
  ASSERT_TRUE(AwaitSubscriptions(2));
  for (const auto& [id, subscription] : service().subscriptions()) {
    EXPECT_EQ(subscription["notificationUrl"], hooks_.webhook_url());
    EXPECT_THAT(subscription["resource"].asString(),
                testing::AnyOf("/drives/b!main/root", "/drives/b!archive/root"));
  }

  ASSERT_TRUE(AwaitEndOfPolling());
  tree().Put("told", "");
  hooks_.Notify();
  EXPECT_TRUE(changes_.Await("Added " + library.id + " told"));

  ASSERT_TRUE(AwaitEndOfPolling());
  tree().Put("untold", "");
  hooks_.push().DropConnections();
  EXPECT_TRUE(changes_.Await("Added " + library.id + " untold"));

  connection_.reset();
  EXPECT_THAT(service().subscriptions(), testing::IsEmpty());
}

TEST_F(SharePointChangesTest, ItPollsUntilARefusedSubscriptionSucceeds) {
  ConnectWithWebHooks();
  Follow();
  ASSERT_TRUE(test::Eventually([&] { return hooks_.push().Listeners(hooks_.kChannel) == 1; }));
  service().Script({"POST", "/subscriptions", 1, fake::kAlways}, Fault::Status(400));
  const Item library = Top();
  ASSERT_TRUE(test::Eventually([&] { return service().Count("POST", "/subscriptions") > 3; }));
  tree().Put("new", "");
  EXPECT_TRUE(changes_.Await("Added " + library.id + " new"));

  service().ClearScript();
  EXPECT_TRUE(AwaitSubscriptions(2));
  EXPECT_TRUE(AwaitEndOfPolling());
}

TEST_F(SharePointChangesTest, SubscriptionsAreRenewedDailyAndReplacedWhenGone) {
  // Not the plug-in, whose clock is out of reach.
  test::Host host;
  auto* const connector = new SHAREPOINT::SharePoint(&host);
  const auto owner = ShareRefObject<IProtocol_V2>(connector);
  ASSERT_EQ(connector->Connect(&host, service().SignInText().c_str()), AERROR::SUCCESS);
  SHAREPOINT::Subscriptions subscriptions(*connector, service().url() + "/v1.0/subscriptions");
  const auto keep_after = [&](std::chrono::hours time) {
    platform::AdvanceClockForTest(time);
    service().ForgetRequests();
    EXPECT_TRUE(subscriptions.Keep({Graph::kMain}, hooks_.webhook_url()));
  };
  constexpr std::time_t kDay = 86400;
  const std::time_t granted = std::time(nullptr) + 15 * kDay;
  service().Script({"POST"}, test::EditJson([&](fake::Value& subscription) {
                     subscription["expirationDateTime"] = fake::IsoTime(granted);
                   }));
  keep_after(0h);
  keep_after(24h);
  EXPECT_EQ(service().Count(), 0u);

  keep_after(1h);  // too far ahead for Graph, which leaves the subscription as it is
  ASSERT_EQ(service().Count(), 1u);
  const fake::Value renewal = service().Requests("PATCH").at(0).BodyJson();
  EXPECT_EQ(fake::ParseIsoTime(renewal["expirationDateTime"].asString()), granted + 20 * kDay);

  service().Script({"PATCH"}, Fault::Status(404));
  keep_after(25h);
  EXPECT_EQ(service().Count("POST"), 1u);
}

}  // namespace
