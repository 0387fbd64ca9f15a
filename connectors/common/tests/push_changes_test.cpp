#include "connectors/common/push_changes.h"

#include <atomic>

#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/web_hooks.h"

namespace {

using namespace std::chrono_literals;

// Only its HTTP handles and its stored configuration are used.
class BareConnector final : public HttpConnector {
 public:
  explicit BareConnector(IProtocolManager* manager)
      : HttpConnector(manager, {"bare", "bare", kAuthOAuth2, 0}) {}

  AERROR GetUserInfo(char*, int*) override { return {}; }
  AERROR Connect(IProtocolAuth*, const char*) override { return {}; }
  AERROR GetFileList(const char*, IFileList*, char**) override { return {}; }
  AERROR GetFileInfo(const char*, _FS_FILE_V2*, char**) override { return {}; }
  AERROR Move(const char*, const char*, _FS_FILE_V2*, char**) override { return {}; }
  AERROR CreateDirectory(const char*, _FS_FILE_V2*, char**) override { return {}; }
  AERROR Delete(_FS_FILE_V2*, char**) override { return {}; }
  AERROR Read(const char*, long long, long long, std::shared_ptr<_FS_HANDLE>, IFetchCallback*,
              char**) override {
    return {};
  }
  AERROR Upload(const char*, std::shared_ptr<_FS_HANDLE>, ICacheIO*, _FS_FILE_V2*, UPLOAD_FLAG,
                char**) override {
    return {};
  }
};

class PushChangesTest : public testing::Test {
 protected:
  void Start(const std::string& client_id = "client-1") {
    fake::ShortenPauses();
    connector_.SetOpt("pid", "drive");
    connector_.set_sign_in_text(R"({"results":{"client_id":")" + client_id + "\"}}");
    tracker_.Poll(&changes_);
    push_.Start();
  }

  std::optional<std::chrono::seconds> Watch(const std::string& url) {
    EXPECT_EQ(url, hooks_.webhook_url());
    ++watches_;
    return watch_works_ ? std::optional(renew_after_.load()) : std::nullopt;
  }

  bool Polls() {
    const int before = passes_;
    return test::Eventually([&] { return passes_ >= before + 3; });
  }

  // No pass for the time of five polls.
  bool FallsQuiet() {
    return test::Eventually([&] {
      const int before = passes_;
      std::this_thread::sleep_for(300ms);
      return passes_ == before && hooks_.push().Listeners(hooks_.kChannel) == 1;
    });
  }

  fake::Running<fake::WebHooks> hooks_;
  test::Host host_{hooks_.Configuration()};
  BareConnector connector_{&host_};
  fake::RecordedChanges changes_;
  std::atomic<int> passes_ = 0, watches_ = 0;
  std::atomic<bool> watch_works_ = true;
  std::atomic<std::chrono::seconds> renew_after_{24h};
  ChangeTracker tracker_{[this](ChangeReport&) { return ++passes_, AERROR::SUCCESS; }};
  PushChanges push_{connector_, "gdrive", tracker_, [this](auto& url) { return Watch(url); }};
};

TEST_F(PushChangesTest, MessagesTakeThePlaceOfPollsWhileTheChannelIsOpen) {
  Start();
  ASSERT_TRUE(FallsQuiet());
  const int before = passes_;
  hooks_.Notify();
  EXPECT_TRUE(test::Eventually([&] { return passes_ > before; }));

  hooks_.push().Refuse(true);
  hooks_.push().DropConnections();
  EXPECT_TRUE(Polls());
  hooks_.push().Refuse(false);
  EXPECT_TRUE(FallsQuiet());
  EXPECT_EQ(watches_, 2);
}

TEST_F(PushChangesTest, AWatchIsRenewedAndItsFailureLeadsToPolling) {
  renew_after_ = 2s;
  Start();
  ASSERT_TRUE(test::Eventually([&] { return watches_ >= 3; }));
  renew_after_ = 24h;
  ASSERT_TRUE(FallsQuiet());
  watch_works_ = false;
  push_.WatchAgain();
  EXPECT_TRUE(Polls());
  watch_works_ = true;
  EXPECT_TRUE(FallsQuiet());
}

TEST_F(PushChangesTest, AForeignOAuthClientKeepsPolling) {
  Start("somebody's own");
  ASSERT_TRUE(test::Eventually([&] { return hooks_.Count() == 1; }));
  EXPECT_TRUE(Polls());
  EXPECT_EQ(hooks_.Count("POST"), 0u);
  EXPECT_EQ(watches_, 0);
}

}  // namespace
