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
  void ConnectTo(const Server& server) {
    Begin("dav");
    FillSignIn(Address(server));
    Submit();
  }
};

TEST_F(Trouble, AFailedTestSaysWhyAndKeepsWhatWasTyped) {
  const Server plain(ServerKind::kApache), secure(ServerKind::kApache, {{"TLS", "1"}});
  const struct {
    QString address, password;
    const char* text;
  } kCases[] = {
      {Address(plain), "wrong", "Could not connect. Access Denied."},
      {"127.0.0.1:1", kServerPassword, "Could not connect. Connection error."},
      {Address(plain, "/missing"), kServerPassword, "Could not connect. Path not found."},
      {"https://" + Address(secure), kServerPassword, "certificate could not be verified"}};
  Begin("dav");
  for (const auto& [address, password, text] : kCases) {
    FillSignIn(address, password);
    const ui::FormValues typed = state().values.auth;
    Submit();
    EXPECT_THAT(ui().Text("driveAdd.error").toStdString(), HasSubstr(text));
    EXPECT_EQ(state().values.auth, typed);
  }
  Picture("certificate");
  Press("driveAdd.connect");
  EXPECT_EQ(ui().Text(Field("password")), kServerPassword);
  ui().WaitUntil("the focus", [&] { return ui().FocusedKey() == Field("password"); });
  ui().Click(Field("ssl_no_verify"));
  Submit();
  AwaitConnected();
}

TEST_F(Trouble, CancelLeavesAFrozenServerAtOnceAndTheLateConnectionGoes) {
  Server server(ServerKind::kApache);
  server.Freeze();
  ConnectTo(server);
  ui().Type("driveAdd.name", "Still alive");
  ui().Click("driveAdd.cancel");
  ui().Wait("drives.page");
  EXPECT_FALSE(log_.Has("PROTOCOL_CREATE 실패"));
  server.Thaw();
  ui().WaitUntil("the late answer", [&] { return log_.Has("PROTOCOL_CREATE 성공"); });
  AwaitDestroyed(1);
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
  ConnectTo(server);
  ui().WaitText("driveAdd.error", "Could not connect.");
  server.Thaw();
  ui().WaitUntil("the late connection's end", [&] { return destroyed == 1; });
  AwaitDestroyed(1);

  int restarts = 0;
  Root().drives.links.restart_services = [&] {
    ++restarts;
    return ui::Ready(std::optional<ui::KillServicesResult>());
  };
  repository.probeLimit = 50ms;
  kill(system_.service.pid(), SIGSTOP);
  Press("driveAdd.connect");
  Submit();
  ui().Click("driveAdd.restartService");
  EXPECT_EQ(restarts, 1);
  Picture("service-unresponsive");
  kill(system_.service.pid(), SIGCONT);
  ui().WaitUntil("the late connection's end", [&] { return destroyed == 2; });
  AwaitDestroyed(2);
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
  ConnectTo(server);
  AwaitConnected();
  Press("driveAdd.browse");
  ui().WaitUntil("the listing", [&] { return ui().Keys("driveAdd.folder.toggle.").size() == 3; });
  const QStringList toggles = ui().Keys("driveAdd.folder.toggle.").mid(1);
  std::filesystem::rename(server.folder() / "a", server.folder() / "away");
  server.Freeze();
  for (const QString& key : toggles) ui().Click(key);
  server.Thaw();
  ui().WaitUntil("the listings", [&] { return ui().Keys("driveAdd.folder.spinner.").empty(); });
  EXPECT_EQ(most, 1);
  std::filesystem::rename(server.folder() / "away", server.folder() / "a");
  const QStringList left = ui().Keys("driveAdd.folder.toggle.").mid(1);
  ASSERT_EQ(left.size(), 1);
  ui().Click(left[0]);
  ui().WaitUntil("the second try", [&] { return ui().Keys("driveAdd.folder.row.").size() == 4; });

  Press("driveAdd.back");
  server.Restart({{"CONFIG", "<Location />\nRequire all denied\n</Location>"}});
  Press("driveAdd.browse");
  ui().Wait("driveAdd.folder.error");
  EXPECT_FALSE(ui().Enabled("driveAdd.submit"));
}

TEST_F(Trouble, TenThousandFoldersOpen) {
  const Server server(ServerKind::kApache);
  for (int i = 0; i < 10000; ++i) {
    std::filesystem::create_directory(server.folder() /
                                      ("a rather long name " + std::to_string(i)));
  }
  ConnectTo(server);
  AwaitConnected();
  ui().Click("driveAdd.browse");
  ui().WaitUntil("the rows",
                 [&] { return ui().Property("driveAdd.folder.tree", "count") == 10001; });
}

TEST_F(Trouble, ADriveWhoseRecordIsGoneIsNotOpened) {
  ui().Wait("drives.page");
  ui::Drive gone;
  gone.id = "4711";
  Root().drives.links.start_edit_drive(gone);
  EXPECT_THAT(ui().Text("drives.infoFailed.dialog").toStdString(),
              HasSubstr("Could not open the drive settings"));
  Picture("info-failed");
  ui().Click("drives.infoFailed.ok");
  ui().WaitGone("drives.infoFailed.dialog");
  EXPECT_FALSE(ui().Has("driveAdd.page"));
}

TEST_F(Trouble, ASaveForAnAccountThatTheAgentHasForgottenLeadsToSigningIn) {
  const TempDir folder;
  system_.agent.AddDrive(Token(), FolderRecord("Work", folder.path()));
  Edit("Work");
  AwaitConnected();
  Root().sign_in.account.tokens.writeToken("forgotten");
  ui().Click("driveAdd.submit");
  ui().WaitGone("shell");
  EXPECT_TRUE(log_.Has("edit_drive 가 -1002"));
  EXPECT_FALSE(Root().shell.drive_editor_open.state());
  AwaitDestroyed(1);
}

TEST_F(Trouble, SlowFormsDoNotLandOnALaterChoice) {
  const ui::Completer<ui::ProtocolSchemas> slow;
  wizard().loadSchemas = [slow, real = wizard().loadSchemas](QString type) {
    if (type == "swift") throw ui::ProtocolLoadException(type, "gone");
    return type == "ftp" ? slow.Wait() : real(type);
  };
  Begin("dav");
  Await(wizard().run()->selectProtocol("swift"));
  ui().WaitText("driveAdd.error", "Could not load the settings for this storage.");
  ui::Spawn(wizard().run()->selectProtocol("ftp"));
  EXPECT_FALSE(ui().Enabled("driveAdd.connect"));
  Choose("sftp");
  slow.Complete({});
  Settle();
  EXPECT_TRUE(state().authForm);
}

// No storage that is here asks for a code, and the bridge library is not here at all.
TEST_F(Trouble, ABridgedStorageGetsItsSessionItsCodeAndAListing) {
  JsonObject record = FolderRecord("Cloud", "/tmp");
  record.Insert("type", "koofr");
  record.Insert("protocol_info", JsonObject(R"({"rclone_session": "kept"})"));
  system_.agent.AddDrive(Token(), record);
  std::vector<ui::ProtocolCreateRequest> requests;
  int destroyed = 0;
  ui::ProtocolCalls& calls = wizard().repository.calls;
  calls.create = [&](auto request) {
    requests.push_back(request);
    return ui::Ready(ui::ProtocolCreateRaw{requests.size() % 2 ? -16 : 7});
  };
  calls.command = [](int, ui::ProtocolCommand command) {
    return ui::Ready(ui::ProtocolCommandRaw{command.cmd == "list" ? -1 : 0, "rclone says no"});
  };
  calls.destroy = [&](int id) { return ui::Ready(destroyed = id); };
  Edit("Cloud");
  ui().Type("drives.tfa.field", "123 456");
  ui().Click("drives.tfa.ok");
  ui().WaitText("driveAdd.error", "Could not connect. Tessara3 says no");
  EXPECT_EQ(ui().Text("driveAdd.protocol"), "Koofr");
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
  ui().WaitGone("drives.tfa.dialog");
  Press("driveAdd.connect");
  ui().Click("drives.tfa.cancel");
  ui().Wait("driveAdd.error");
  ASSERT_EQ(requests.size(), 3);
  EXPECT_FALSE(JsonObject(requests[2].protocolInfo).HasObject("rclone_session"));
}

}  // namespace
}  // namespace test
