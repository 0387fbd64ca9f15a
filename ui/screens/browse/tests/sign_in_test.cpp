// What the page does when the storage wants a new sign-in. The test plays the ways to get one.
#include "common/json_of.h"
#include "connectors/box/tests/fake_box.h"
#include "connectors/tests/fake/cloud_test.h"
#include "ui/screens/browse/tests/page_fixture.h"

namespace ui {
namespace {

using Answer = std::optional<JsonObject>;

Task<Answer> UntilCancelled(Completer<> cancel) {
  co_await cancel.Wait();
  co_return Answer();
}

class BoxPage : public BrowsePageTest {
 protected:
  BoxPage() {
    box_.service().tree().Put("/a.txt", "");
    host_.signIn.usesOAuth = [](Drive) { return Ready(true); };
    host_.signIn.silentRefresh = [this](Drive, JsonObject) {
      ++refreshes_;
      return Ready(renewable_ ? FreshSignIn() : Answer());
    };
    OpenDrive(guid_);
  }
  Answer FreshSignIn() { return JsonObject(box_.service().SignInText()); }

  fake::FakeStorage<fake::Box> box_{"box", "box"};
  const QString guid_ = AddDrive("Box", box_.Drive());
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
    return Ready(Answer(JsonOf({{"password", password}})));
  };
  ui_.Click("browse.launcher.card." + AddDrive(record));
  EXPECT_TRUE(ui_.Text("browse.failed").contains("Could not sign in again."));
  password = remote.storage->Secret();
  ui_.Click("browse.retry");
  ui_.Wait("browse.emptyFolder");
}

TEST_F(BoxPage, AnExpiredTokenIsRenewedSilentlyButOnlyOnceAMinute) {
  box_.service().ExpireToken();
  Select("a.txt");
  ui_.Click("browse.toolbar.delete");
  ui_.Click("browse.delete.ok");
  EXPECT_TRUE(ui_.Text("browse.reauth.redo").contains("please do it again"));
  EXPECT_EQ(Record(guid_).TextAt("protocol_info/access_token"), box_.Secret());

  box_.service().ExpireToken();
  ui_.Click("browse.toolbar.refresh");
  ui_.Wait("browse.reauth.choice");
  EXPECT_EQ(refreshes_, 1);
  ui_.Click("browse.reauth.retry");
  AwaitListing();
  EXPECT_EQ(refreshes_, 2);
}

TEST_F(BoxPage, WithoutARefreshTokenTheUserSignsInInTheBrowser) {
  renewable_ = false;
  host_.signIn.signInInBrowser = [](Drive, Completer<> cancel) { return UntilCancelled(cancel); };
  host_.browser.controller.goHome();
  box_.service().ExpireToken();
  ui_.Click("browse.launcher.card." + guid_);
  ui_.Wait("browse.reauth.wait");
  Picture("sign-in-wait");
  ui_.Click("browse.reauth.wait.cancel");
  EXPECT_TRUE(ui_.Text("browse.failed").contains("Could not sign in again."));

  host_.signIn.signInInBrowser = [this](Drive, Completer<>) { return Ready(FreshSignIn()); };
  ui_.Click("browse.retry");
  ui_.Click("browse.reauth.login");
  ui_.Wait("browse.row.a.txt");
  EXPECT_EQ(Record(guid_).TextAt("connect_info/results/access_token"), box_.Secret());

  host_.signIn.signInInBrowser = [](Drive, Completer<> cancel) { return UntilCancelled(cancel); };
  box_.service().ExpireToken();
  Select("a.txt");
  ui_.Click("browse.toolbar.delete");
  ui_.Click("browse.delete.ok");
  ui_.Click("browse.reauth.login");
  ui_.Wait("browse.reauth.wait");
  EXPECT_FALSE(ui_.Enabled("browse.toolbar.newFolder"));
}

}  // namespace
}  // namespace ui
