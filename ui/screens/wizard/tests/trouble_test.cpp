// Storages that refuse, and servers and services that stand still.
#include <signal.h>

#include "ui/auth/account.h"
#include "ui/drives/drives.h"
#include "ui/screens/wizard/tests/wizard_test.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class Trouble : public WizardTest {
 protected:
  void connectTo(const Server& server) {
    begin("dav");
    fillSignIn(addressOf(server));
    submit();
  }
};

TEST_F(Trouble, AFailedTestSaysWhyAndKeepsWhatWasTyped) {
  const Server plain(ServerKind::kApache), secure(ServerKind::kApache, {{"TLS", "1"}});
  const struct {
    QString address, password;
    const char* text;
  } kCases[] = {
      {addressOf(plain), "wrong", "Could not connect. Access Denied."},
      {"127.0.0.1:1", kServerPassword, "Could not connect. Connection error."},
      {addressOf(plain, "/missing"), kServerPassword, "Could not connect. Path not found."},
      {"https://" + addressOf(secure), kServerPassword, "certificate could not be verified"}};
  begin("dav");
  for (const auto& [address, password, text] : kCases) {
    fillSignIn(address, password);
    const ui::FormValues typed = state().values.auth;
    submit();
    EXPECT_THAT(ui().text("driveAdd.error").toStdString(), HasSubstr(text));
    EXPECT_EQ(state().values.auth, typed);
  }
  picture("certificate");
  press("driveAdd.connect");
  EXPECT_EQ(ui().text(field("password")), kServerPassword);
  ui().waitUntil("the focus", [&] { return ui().focusedKey() == field("password"); });
  ui().click(field("ssl_no_verify"));
  submit();
  awaitConnected();
}

TEST_F(Trouble, CancelLeavesAFrozenServerAtOnceAndTheLateConnectionGoes) {
  Server server(ServerKind::kApache);
  server.Freeze();
  connectTo(server);
  ui().type("driveAdd.name", "Still alive");
  ui().click("driveAdd.cancel");
  ui().wait("drives.page");
  EXPECT_FALSE(log_.has("PROTOCOL_CREATE 실패"));
  server.Thaw();
  ui().waitUntil("the late answer", [&] { return log_.has("PROTOCOL_CREATE 성공"); });
  awaitDestroyed(1);
}

TEST_F(Trouble, ASilentServerIsToldFromASilentService) {
  Server server(ServerKind::kApache);
  ui::DriveAddRepository& repository = wizard().repository;
  int destroyed = 0;
  repository.calls.destroy = [&destroyed, real = repository.calls.destroy](int id) {
    ++destroyed;
    return real(id);
  };
  repository.callLimit = 300ms;
  server.Freeze();
  connectTo(server);
  ui().waitText("driveAdd.error", "Could not connect.");
  server.Thaw();
  ui().waitUntil("the late connection's end", [&] { return destroyed == 1; });
  awaitDestroyed(1);

  int restarts = 0;
  root().drives.links.restartServices = [&] {
    ++restarts;
    return ui::readyTask(std::optional<ui::KillServicesResult>());
  };
  repository.probeLimit = 50ms;
  kill(system_.service.pid(), SIGSTOP);
  press("driveAdd.connect");
  submit();
  ui().click("driveAdd.restartService");
  EXPECT_EQ(restarts, 1);
  picture("service-unresponsive");
  kill(system_.service.pid(), SIGCONT);
  ui().waitUntil("the late connection's end", [&] { return destroyed == 2; });
  awaitDestroyed(2);
}

TEST_F(Trouble, AFailedListingIsNotAnEmptyFolder) {
  Server server(ServerKind::kApache);
  for (const char* file : {"a/inner/x", "b/x"}) WriteFile(server.folder() / file, "");
  int running = 0, most = 0;
  ui::ProtocolCalls& calls = wizard().repository.calls;
  calls.command = [&, real = calls.command](int id, ui::ProtocolCommand command) {
    most = std::max(most, ++running);
    return real(id, command).then([&](ui::ProtocolCommandRaw answer) {
      --running;
      return answer;
    });
  };
  connectTo(server);
  awaitConnected();
  press("driveAdd.browse");
  ui().waitUntil("the listing", [&] { return ui().keys("driveAdd.folder.toggle.").size() == 3; });
  const QStringList toggles = ui().keys("driveAdd.folder.toggle.").mid(1);
  std::filesystem::rename(server.folder() / "a", server.folder() / "away");
  server.Freeze();
  for (const QString& key : toggles) ui().click(key);
  server.Thaw();
  ui().waitUntil("the listings", [&] { return ui().keys("driveAdd.folder.spinner.").empty(); });
  EXPECT_EQ(most, 1);
  std::filesystem::rename(server.folder() / "away", server.folder() / "a");
  const QStringList left = ui().keys("driveAdd.folder.toggle.").mid(1);
  ASSERT_EQ(left.size(), 1);
  ui().click(left[0]);
  ui().waitUntil("the second try", [&] { return ui().keys("driveAdd.folder.row.").size() == 4; });

  press("driveAdd.back");
  server.Restart({{"CONFIG", "<Location />\nRequire all denied\n</Location>"}});
  press("driveAdd.browse");
  ui().wait("driveAdd.folder.error");
  EXPECT_FALSE(ui().enabled("driveAdd.submit"));
}

TEST_F(Trouble, TenThousandFoldersOpen) {
  const Server server(ServerKind::kApache);
  for (int i = 0; i < 10000; ++i) {
    std::filesystem::create_directory(server.folder() /
                                      ("a rather long name " + std::to_string(i)));
  }
  connectTo(server);
  awaitConnected();
  ui().click("driveAdd.browse");
  ui().waitUntil("the rows",
                 [&] { return ui().property("driveAdd.folder.tree", "count") == 10001; });
}

TEST_F(Trouble, ADriveWhoseRecordIsGoneIsNotOpened) {
  ui().wait("drives.page");
  ui::Drive gone;
  gone.id = "4711";
  root().drives.links.startEditDrive(gone);
  EXPECT_THAT(ui().text("drives.infoFailed.dialog").toStdString(),
              HasSubstr("Could not open the drive settings"));
  picture("info-failed");
  ui().click("drives.infoFailed.ok");
  ui().waitGone("drives.infoFailed.dialog");
  EXPECT_FALSE(ui().has("driveAdd.page"));
}

TEST_F(Trouble, ASaveForAnAccountThatTheAgentHasForgottenLeadsToSigningIn) {
  const TempDir folder;
  system_.agent.AddDrive(token(), FolderRecord("Work", folder.path()));
  edit("Work");
  awaitConnected();
  root().signIn.account.tokens.writeToken("forgotten");
  ui().click("driveAdd.submit");
  // The form shows only for a moment: the account that the agent has left signs in again.
  ui().waitUntil("the session's end", [this] { return log_.has("세션을 비웠다"); });
  EXPECT_TRUE(log_.has("edit_drive 가 -1002"));
  EXPECT_FALSE(root().shell.driveEditorOpen.state());
  awaitDestroyed(1);
}

TEST_F(Trouble, SlowFormsDoNotLandOnALaterChoice) {
  const ui::Completer<ui::ProtocolSchemas> slow;
  wizard().loadSchemas = [slow, real = wizard().loadSchemas](QString type) {
    if (type == "swift") throw ui::ProtocolLoadException(type, "gone");
    return type == "ftp" ? slow.wait() : real(type);
  };
  begin("dav");
  await(wizard().run()->selectProtocol("swift"));
  ui().waitText("driveAdd.error", "Could not load the settings for this storage.");
  ui::spawn(wizard().run()->selectProtocol("ftp"));
  EXPECT_FALSE(ui().enabled("driveAdd.connect"));
  choose("sftp");
  slow.complete({});
  settle();
  EXPECT_TRUE(state().authForm);
}

// No storage that is here asks for a code, and the bridge library is not here at all.
TEST_F(Trouble, ABridgedStorageGetsItsSessionItsCodeAndAListing) {
  JsonObject record = FolderRecord("Cloud", "/tmp");
  record.Insert("type", "koofr");
  record.Insert("protocol_info", JsonObject(R"({"rclone_session": "kept"})"));
  system_.agent.AddDrive(token(), record);
  std::vector<ui::ProtocolCreateRequest> requests;
  int destroyed = 0;
  ui::ProtocolCalls& calls = wizard().repository.calls;
  calls.create = [&](auto request) {
    requests.push_back(request);
    return ui::readyTask(ui::ProtocolCreateRaw{requests.size() % 2 ? -16 : 7});
  };
  calls.command = [](int, ui::ProtocolCommand command) {
    return ui::readyTask(ui::ProtocolCommandRaw{command.cmd == "list" ? -1 : 0, "rclone says no"});
  };
  calls.destroy = [&](int id) { return ui::readyTask(destroyed = id); };
  edit("Cloud");
  ui().type("drives.tfa.field", "123 456");
  ui().click("drives.tfa.ok");
  ui().waitText("driveAdd.error", "Could not connect. Tessara3 says no");
  EXPECT_EQ(ui().text("driveAdd.protocol"), "Koofr");
  EXPECT_EQ(destroyed, 7);
  ASSERT_EQ(requests.size(), 2);
  const JsonObject connection(requests[1].connectInfo);
  EXPECT_EQ(connection.GetObject("values/passphrase").ToText(),
            R"({"id":"passphrase","value":"123456","will_delete":true})");
  EXPECT_EQ(connection.TextAt("args/guid"), "ts_conntest_koofr");
  EXPECT_EQ(JsonObject(requests[1].protocolInfo).TextAt("rclone_session"), "kept");

  ui::DriveFormValues values = state().values;
  values.auth["user"] = "another";
  wizard().run()->setValues(values);
  ui().waitGone("drives.tfa.dialog");
  press("driveAdd.connect");
  ui().click("drives.tfa.cancel");
  ui().wait("driveAdd.error");
  ASSERT_EQ(requests.size(), 3);
  EXPECT_FALSE(JsonObject(requests[2].protocolInfo).HasObject("rclone_session"));
}

}  // namespace
}  // namespace test
