// What the page does when the storage wants a new sign-in. The test plays the ways to get one.
#include "common/json_of.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "ui/screens/browse/tests/page_fixture.h"

namespace ui {
namespace {

using Answer = std::optional<JsonObject>;

Task<Answer> untilCancelled(Completer<> cancel) {
  co_await cancel.wait();
  co_return Answer();
}

class BoxPage : public BrowsePageTest {
 protected:
  BoxPage() {
    box_.service().tree().Put("/a.txt", "");
    host_.signIn.usesOAuth = [](Drive) { return readyTask(true); };
    host_.signIn.silentRefresh = [this](Drive, JsonObject) {
      ++refreshes_;
      return readyTask(renewable_ ? freshSignIn() : Answer());
    };
    openDrive(guid_);
  }
  Answer freshSignIn() { return JsonObject(box_.service().SignInText()); }

  fake::FakeStorage<fake::Box> box_{"box", "box"};
  const QString guid_ = addDrive("Box", box_.Drive());
  bool renewable_ = true;
  int refreshes_ = 0;
};

TEST_F(BrowsePageTest, AnUnsavedPasswordIsAskedForUntilItIsRight) {
  const Remote remote(Remote::Kind::kWebDav);
  JsonObject record = ::test::StorageRecord("Work", remote.storage->Drive());
  record["connect_info"]["values"].Remove("password");
  record["connect_info"]["values"].Insert("saveuserpassword", JsonOf({{"value", false}}));
  std::string password = "wrong";
  host_.signIn.askCredentials = [&](Drive, bool) {
    return readyTask(Answer(JsonOf({{"password", password}})));
  };
  ui_.click("browse.launcher.card." + addDrive(record));
  EXPECT_TRUE(ui_.text("browse.failed").contains("Could not sign in again."));
  password = remote.storage->Secret();
  ui_.click("browse.retry");
  ui_.wait("browse.emptyFolder");
}

TEST_F(BoxPage, AnExpiredTokenIsRenewedSilentlyButOnlyOnceAMinute) {
  box_.service().ExpireToken();
  select("a.txt");
  ui_.click("browse.toolbar.delete");
  ui_.click("browse.delete.ok");
  EXPECT_TRUE(ui_.text("browse.reauth.redo").contains("please do it again"));
  EXPECT_EQ(record(guid_).TextAt("protocol_info/access_token"), box_.Secret());

  box_.service().ExpireToken();
  ui_.click("browse.toolbar.refresh");
  ui_.wait("browse.reauth.choice");
  EXPECT_EQ(refreshes_, 1);
  ui_.click("browse.reauth.retry");
  awaitListing();
  EXPECT_EQ(refreshes_, 2);
}

TEST_F(BoxPage, WithoutARefreshTokenTheUserSignsInInTheBrowser) {
  renewable_ = false;
  host_.signIn.signInInBrowser = [](Drive, Completer<> cancel) { return untilCancelled(cancel); };
  host_.browser.controller.goHome();
  box_.service().ExpireToken();
  ui_.click("browse.launcher.card." + guid_);
  ui_.wait("browse.reauth.wait");
  picture("sign-in-wait");
  ui_.click("browse.reauth.wait.cancel");
  EXPECT_TRUE(ui_.text("browse.failed").contains("Could not sign in again."));

  host_.signIn.signInInBrowser = [this](Drive, Completer<>) { return readyTask(freshSignIn()); };
  ui_.click("browse.retry");
  ui_.click("browse.reauth.login");
  ui_.wait("browse.row.a.txt");
  EXPECT_EQ(record(guid_).TextAt("connect_info/results/access_token"), box_.Secret());

  host_.signIn.signInInBrowser = [](Drive, Completer<> cancel) { return untilCancelled(cancel); };
  box_.service().ExpireToken();
  select("a.txt");
  ui_.click("browse.toolbar.delete");
  ui_.click("browse.delete.ok");
  ui_.click("browse.reauth.login");
  ui_.wait("browse.reauth.wait");
  EXPECT_FALSE(ui_.enabled("browse.toolbar.newFolder"));
}

}  // namespace
}  // namespace ui
