#include "connectors/microsoft365/onedrive_old.h"

#include <thread>

#include "common/file_list.h"
#include "common/learned_features.h"
#include "common/scope_exit.h"
#include "connectors/microsoft365/tests/graph_test.h"

namespace {

using namespace std::chrono_literals;
using fake::Fault;
using testing::IsEmpty;
using testing::SizeIs;

using OlderOneDriveTest = test::GraphTest<test::OlderOneDriveStorage>;
using OlderOneDriveBusinessTest = test::GraphTest<test::OlderOneDriveBusinessStorage>;

TEST_F(OlderOneDriveTest, SessionsBeginAt100MiB) {
  EXPECT_EQ(Account(), "Tess 1000/1099511627776");
  const std::string content(100 << 20, 'x');
  drive().Put(root_, "small", content.substr(0, 11 << 20));
  EXPECT_THAT(Pieces(), IsEmpty());
  EXPECT_EQ(drive().Put(root_, "a b", content).size, 100 << 20);
  EXPECT_THAT(Pieces(), SizeIs(10));
  EXPECT_EQ(service().Requests("POST", ":/upload.createSession").at(0).body,
            R"({"item":{"@name.conflictBehavior":"fail","name":"a b"}})");
}

TEST_F(OlderOneDriveTest, ARefusedAccountIsToldFromARefusedSignIn) {
  service().Script({"GET", "/v1.0/drive"}, Fault::Status(401));
  EXPECT_EQ(test::Connection(storage_.Drive()).Connect(), AERROR::ACCESS_VIOLATION);
  test::DriveSpec refused = storage_.Drive();
  refused.renew = nullptr;
  EXPECT_EQ(test::Connection(refused).Connect(), AERROR::AUTH_FAILED);
}

template <class Storage>
class OlderSignInTest : public test::GraphTest<Storage> {};
using OlderStorages =
    testing::Types<test::OlderOneDriveStorage, test::OlderOneDriveBusinessStorage>;
TYPED_TEST_SUITE(OlderSignInTest, OlderStorages);

TYPED_TEST(OlderSignInTest, IsRenewedTwiceWhenItIsRefusedAndWaitsForTheNext) {
  std::atomic<int> refusals = 0;
  std::atomic<bool> is_refused = false;
  test::DriveSpec spec = this->storage_.Drive();
  spec.renew = [&](const std::string& sign_in) -> std::string {
    if (!is_refused) return this->service().Renew(sign_in);
    ++refusals;
    return R"({"error":"invalid_grant"})";
  };
  this->Connect(spec);
  is_refused = true;
  this->service().ExpireToken();
  std::vector<_FS_FILE_V2> items;
  EXPECT_TRUE(test::Eventually([&] {
    EXPECT_NE(this->drive().List(this->root_, &items), AERROR::SUCCESS);
    return (this->drive()->GetFeature() & kFeatureSignInRefused) != 0;
  }));
  EXPECT_EQ(refusals, 2);
  is_refused = false;
  this->drive()->SetOpt("refresh_token", this->service().refresh_token().c_str());
  EXPECT_TRUE(
      test::Eventually([&] { return this->drive().List(this->root_, &items) == AERROR::SUCCESS; }));
}

TYPED_TEST(OlderSignInTest, ANewOneIsTakenOnlyForTheSameAccount) {
  _FS_FILE_V2 file = this->drive().Put(this->root_, "f", "first");
  const auto sign_in_anew = [&] {
    this->service().ForgetRequests();
    this->drive()->SetOpt("refresh_token", this->service().refresh_token().c_str());
    return this->drive().Upload(this->root_, &file, "second");
  };
  this->drive().host().renew = [](const std::string&) { return R"({"error":"invalid_grant"})"; };
  this->service().ExpireToken();
  EXPECT_TRUE(test::Eventually(
      [&] { return this->drive().Upload(this->root_, &file, "second") == AERROR::AUTH_FAILED; }));
  this->drive().host().renew = [this](const std::string& sign_in) {
    return this->service().Renew(sign_in);
  };
  const auto is_question = [](const fake::Request& request) {
    return request.path.ends_with("/drive");
  };
  this->service().Script({.where = is_question}, test::EditJson([](fake::Value& drive) {
                           drive["id"] = "b!somebody-elses";
                         }));
  EXPECT_EQ(sign_in_anew(), AERROR::AUTH_FAILED);
  EXPECT_EQ(this->drive().Upload(this->root_, &file, "second"), AERROR::AUTH_FAILED);
  EXPECT_EQ(this->tree().ContentOf("f"), "first");
  EXPECT_EQ(this->service().Count("PUT"), 0u);

  EXPECT_EQ(sign_in_anew(), AERROR::SUCCESS);
  EXPECT_EQ(this->tree().ContentOf("f"), "second");
  // The old token would have spoken for the old account.
  EXPECT_THAT(this->service().Requests().at(0).Header("Authorization"),
              testing::StartsWith("Bearer " + this->service().access_token()));
}

TEST_F(OlderOneDriveBusinessTest, FilesAreFoundByDiscoveryAndReadWithTheirOwnToken) {
  EXPECT_EQ(Account(), "Tess 1234/1099511627776");
  Item theirs;
  theirs.id = "b!colleague/" + service().drive("b!colleague").Put("memo", "their memo").id;
  ASSERT_EQ(drive().Info(&theirs), AERROR::SUCCESS);
  EXPECT_EQ(drive().Content(theirs), "their memo");
  EXPECT_EQ(service().Count("GET", "/my/_api/v2.0/drive"), 4u);

  service().Script({.path = "/discovery"}, Fault::Answer({200, {}, R"({"value":[]})"}));
  EXPECT_EQ(test::Connection(storage_.Drive()).Connect(), AERROR::AUTH_FAILED);
}

TEST_F(OlderOneDriveBusinessTest, TheStoredTokenOutlivesAFailedSignInAndTheGivenOne) {
  test::DriveSpec spec = storage_.Drive();
  service().ExpireToken();
  service().ExpireToken();
  spec.stored["refresh_token"] = "refresh-2";

  test::Connection offline(spec);
  offline.host().renew = nullptr;
  EXPECT_EQ(offline.Connect(), AERROR::AUTH_FAILED);
  EXPECT_EQ(offline.host().Stored("refresh_token"), "refresh-2");

  Connect(spec);
  EXPECT_EQ(drive().host().Stored("refresh_token"), "refresh-3");
}

TEST_F(OlderOneDriveBusinessTest, RequestsShareOneRefreshAndTheNextWaits31Minutes) {
  const test::DriveSpec spec = storage_.Drive();
  test::Host host;
  host.renew = spec.renew;
  // Not the plug-in, whose clock is out of reach.
  const auto connector = ShareRefObject<IProtocol_V2>(new OneDriveBiz(&host));
  ASSERT_EQ(connector->Connect(&host, spec.sign_in.c_str()), AERROR::SUCCESS);
  const auto list = [&] {
    FileList items;
    return connector->GetFileList("root", &items, nullptr);
  };

  service().ExpireToken();
  service().Script({.path = "/children"}, Fault::Late(200ms));  // refused when all is over
  std::vector<std::jthread> callers;
  for (int n = 0; n < 4; ++n) callers.emplace_back([&] { EXPECT_EQ(list(), AERROR::SUCCESS); });
  callers.clear();

  service().ExpireToken();
  EXPECT_EQ(list(), AERROR::FAILED);
  platform::AdvanceClockForTest(31min);
  EXPECT_EQ(list(), AERROR::SUCCESS);
  EXPECT_EQ(host.Stored("refresh_token"), "refresh-3");
}

// Its hourly renewals go on, and must not ask.
TEST_F(OlderOneDriveBusinessTest, NobodyIsAskedToRenewARefusedSignIn) {
  struct Connector : OneDriveBiz {
    using OneDriveBiz::OneDriveBiz;
    using OneDriveBiz::RefreshAuth;
  };
  const test::DriveSpec spec = storage_.Drive();
  test::Host host;
  host.renew = spec.renew;
  const auto connector = ShareRefObject(new Connector(&host));
  ASSERT_EQ(connector->Connect(&host, spec.sign_in.c_str()), AERROR::SUCCESS);
  int refusals = 0;
  host.renew = [&](const std::string&) {
    ++refusals;
    return R"({"error":"invalid_grant"})";
  };
  EXPECT_TRUE(test::Eventually([&] { return connector->RefreshAuth() == AERROR::AUTH_FAILED; }));
  std::this_thread::sleep_for(2 * RetryPause(5s));
  EXPECT_EQ(connector->RefreshAuth(), AERROR::AUTH_FAILED);
  EXPECT_EQ(refusals, 2);
}

TEST_F(OlderOneDriveBusinessTest, TokensAreRenewedEveryHourUnasked) {
  std::atomic<int> renewals = 0;
  test::DriveSpec spec = storage_.Drive();
  spec.renew = [&](const std::string& sign_in) {
    ++renewals;
    return service().Renew(sign_in);
  };
  connection_.reset();
  setenv("TS_RETRY_SECOND_MS", "1", /*replace=*/1);
  const ScopeExit restore([&] {
    connection_.reset();
    unsetenv("TS_RETRY_SECOND_MS");
  });
  Connect(spec);
  // Each time one token for the sign-in, and one for the server with the files.
  EXPECT_TRUE(test::Eventually([&] { return renewals == 4; }));
}

}  // namespace
