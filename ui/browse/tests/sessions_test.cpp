// Signing in to a storage, and what is stored of it.
#include "common/json_of.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "tests/servers/fault_proxy.h"
#include "ui/browse/tests/browser_fixture.h"
#include "ui/log/tests/log_capture.h"

namespace ui {
namespace {

using ::test::await;
using ::test::RunUntil;
using testing::ElementsAre;
using testing::IsEmpty;

class BoxDrive : public BrowserTest {
 protected:
  BoxDrive() { addDrive("Box", box_.Drive()); }

  void signInAgain() {
    await(browser_->controller.reconnectWith(
        {.connectInfo = JsonObject(box_.service().SignInText())}));
  }
  // A connector that is refused once while it signs in writes its tokens back.
  void openWithWriteBack() {
    box_.service().Script({}, fake::Fault::Status(401));
    open("Box");
  }
  std::string stored(const char* key) { return records_["Box"]["protocol_info"].TextAt(key); }

  fake::FakeStorage<fake::Box> box_{"box", "box"};
  fake::Tree& tree_ = box_.service().tree();
};

TEST_F(BrowserTest, APasswordThatIsNotSavedIsAskedForAndStaysUnsaved) {
  const Remote remote(Remote::Kind::kWebDav);
  ::test::WriteFile(remote / "file", "");
  addDrive("Work", remote.storage->Drive());
  JsonObject values = records_["Work"]["connect_info"]["values"];
  values.Remove("password");
  values.Insert("saveuserpassword", JsonOf({{"value", false}}));
  await(browser_->controller.openDrive("Work"));
  const auto asked = errorAs<ReauthRequiredException>(browser_->controller.state().error);
  ASSERT_TRUE(asked && asked->requirement == BrowseAuthRequirement::password);

  const std::string password = remote.storage->Secret();
  await(browser_->controller.reconnectWith({.credentials = JsonOf({{"password", password}})}));
  EXPECT_THAT(names(), ElementsAre("file"));

  // Nor is it asked for again after an error that passes.
  remote.storage->Stop();
  await(browser_->controller.refresh());
  EXPECT_TRUE(shown().error);
  remote.storage->Start();
  await(browser_->controller.reconnectOnceBack());
  EXPECT_FALSE(shown().error || browser_->controller.state().error);
  restart();
  EXPECT_EQ(records_["Work"].ToText().find(password), std::string::npos);
}

// The server may have come back in that moment.
TEST_F(BrowserTest, AFolderThatOneSessionCannotListIsListedInTheNext) {
  const ::test::Server server(::test::ServerKind::kApache);
  ::test::WriteFile(server.folder() / "file", "");
  ::test::FaultProxy proxy(server.port());
  addDrive("Work", ::test::WebDavDrive(proxy.Url("http")));
  open("Work");
  proxy.Script({"status 302"});
  await(browser_->controller.refresh());
  EXPECT_FALSE(shown().error);
  EXPECT_THAT(names(), ElementsAre("file"));
}

TEST_F(BoxDrive, OnlyWhatTheSessionChangedIsSavedAndThatAtTheLatestAtShutdown) {
  records_["Box"]["protocol_info"].Insert("renewed_by_mounts", "old");
  openWithWriteBack();
  records_["Box"]["protocol_info"].Insert("renewed_by_mounts", "new");
  restart();
  EXPECT_EQ(saves_, 1);
  EXPECT_EQ(stored("access_token"), box_.Secret());
  EXPECT_EQ(stored("renewed_by_mounts"), "new");

  openWithWriteBack();
  records_["Box"]["protocol_info"].Insert("access_token", "a mount's");
  restart();
  EXPECT_EQ(stored("access_token"), "a mount's");
}

TEST_F(BoxDrive, ASignOutSavesNothingAndARefusedSaveIsLogged) {
  openWithWriteBack();
  await(browser_->resetForSignOut());
  EXPECT_TRUE(shown().driveGuid.isEmpty() && browser_->recent.state().empty());
  restart();
  EXPECT_EQ(saves_, 0);

  const LogCapture log;
  save_code_ = -1;
  openWithWriteBack();
  EXPECT_TRUE(RunUntil([&] { return log.has("write-back 을 저장하지 못했다"); }));
}

TEST_F(BoxDrive, WithoutSaveAuthNoTokenIsStored) {
  records_["Box"].Insert("connect_info", JsonOf({{"save_auth", false}}));
  await(browser_->controller.openDrive("Box"));
  signInAgain();
  EXPECT_FALSE(shown().error || browser_->controller.state().error);
  restart();
  EXPECT_EQ(records_["Box"].ToText().find("token"), std::string::npos);
}

TEST_F(BoxDrive, AnExpiredTokenHoldsTheQueueUntilTheNewSignIn) {
  DiskTree files;
  for (int i = 0; i < 8; ++i) tree_.Put(std::to_string(i), files[std::to_string(i)] = "text");
  open("Box");
  box_.service().ExpireToken();
  download(names());
  ASSERT_TRUE(RunUntil([&] { return failedRows().size() == 3; }));
  ASSERT_TRUE(RunUntil([&] { return isReauthRequired(browser_->controller.state().error); }));
  EXPECT_EQ(browser_->transfers.state().activeCount, 5);

  signInAgain();
  awaitTransfers();
  EXPECT_THAT(failedRows(), IsEmpty());
  EXPECT_EQ(treeOf(downloads_.path()), files);
  EXPECT_EQ(stored("access_token"), box_.Secret());
}

TEST_F(BoxDrive, ABatchThatAnExpiredTokenCutsShortSaysHowFarItGot) {
  for (const char* name : {"a", "b", "c"}) tree_.Put(name, "");
  open("Box");
  box_.service().Script({.method = "DELETE", .skip = 1},
                        fake::Fault::Before([&] { box_.service().ExpireToken(); }));
  try {
    await(browser_->controller.deleteSelected(select(names())));
  } catch (const ReauthRequiredException&) {
    browser_->controller.reportError(std::current_exception());
  }
  EXPECT_THAT(shown().selectedPaths.paths(), ElementsAre("b", "c"));
  const auto work = browser_->controller.takeInterruptedWork();
  EXPECT_TRUE(work && work->done == 1 && work->total == 3 && !shown().busy);
}

}  // namespace
}  // namespace ui
