#include <QClipboard>
#include <QGuiApplication>

#include "connectors/swift/tests/swift_storage.h"
#include "ui/drives/drives.h"
#include "ui/drives/provider_icons.h"
#include "ui/prefs/ui_prefs.h"
#include "ui/screens/wizard/tests/wizard_test.h"

namespace test {
namespace {

using testing::HasSubstr;
using testing::Not;

class Adding : public WizardTest {};

TEST_F(Adding, AWebDavFolderBecomesAMountedDrive) {
  Server server(ServerKind::kApache);
  for (const char* file : {"Docs ä/2026/plan", "Docs ä/inside", "<b>Photos/x", "outside"}) {
    WriteFile(server.folder() / file, "text");
  }
  ui().click("drives.add");
  EXPECT_FALSE(ui().enabled("driveAdd.connect"));
  picture("empty");
  ui().click("driveAdd.protocol");
  ui().wait("driveAdd.protocol.dav");
  picture("picker");
  ui().press(Qt::Key_Escape);
  choose("dav");
  fillSignIn(addressOf(server));
  picture("sign-in-webdav");
  server.Freeze();
  submit();
  ui().wait("driveAdd.connecting");
  picture("connecting");
  server.Thaw();
  awaitConnected();
  EXPECT_EQ(ui().text("driveAdd.name"), "WebDAV");
  EXPECT_EQ(log_.count("PROTOCOL_CREATE 시작"), 1);

  // The root's id is empty, and it can be chosen all the same.
  press("driveAdd.browse");
  EXPECT_FALSE(ui().enabled("driveAdd.submit"));
  ui().click("driveAdd.folder.row.");
  EXPECT_TRUE(ui().enabled("driveAdd.submit"));
  ui().waitUntil("the listing", [&] { return ui().keys("driveAdd.folder.row.").size() == 3; });
  for (const QString& key : ui().keys("driveAdd.folder.toggle.").mid(1)) ui().click(key);
  ui().waitUntil("the listings", [&] { return ui().keys("driveAdd.folder.spinner.").empty(); });
  EXPECT_EQ(ui().keys("driveAdd.folder.row.").size(), 4);
  EXPECT_EQ(ui().keys("driveAdd.folder.toggle.").size(), 3);
  picture("folders");
  press("driveAdd.cancel");
  pickFolder("Docs ä");
  EXPECT_EQ(ui().text("driveAdd.remotePath"), "/Docs ä");
  picture("connected");
  ui().click("driveAdd.color.green");
  ui().click("driveAdd.advanced.as_hidden");
  ui().wheel("driveAdd.main", 30);
  picture("lower-half");
  ASSERT_TRUE(holds(1));
  save();
  awaitDestroyed(1);

  EXPECT_EQ(recordOf("WebDAV").TextAt("color"), "green");
  EXPECT_TRUE(recordOf("WebDAV").BoolAt("mount_info/as_hidden"));
  const std::string path = mount("WebDAV");
  EXPECT_TRUE(Exists(path + "/inside"));
  EXPECT_FALSE(Exists(path + "/outside"));
  upload(path + "/new", "hello");
  EXPECT_EQ(ReadFile(server.folder() / "Docs ä/new"), "hello");
  EXPECT_THAT(log_.text(), Not(HasSubstr(kServerPassword)));
}

TEST_F(Adding, SftpWithALockedKeyFromTheSystemsRoot) {
  const Server server(ServerKind::kOpenSsh, {{"USER_HOME", "/home"}});
  WriteFile(server.folder() / "home/own", "");
  begin("sftp");
  press("driveAdd.options");
  EXPECT_FALSE(ui().enabled(field("new_file_mode")));
  ui().click(field("usefilepermission"));
  EXPECT_TRUE(ui().enabled(field("new_file_mode")));
  ui().type(field("max_sessions"), "");  // The connector can't read that, and must go on.
  ui().click(field("mount_system"));
  submit();
  fillSignIn(addressOf(server), "");
  desktop_.choice = QStringList((server.state() / "id_locked").c_str());
  ui().click(field("key_file.browse"));
  ui().waitText(field("key_file"), desktop_.choice[0]);
  ui().type(field("passphrase"), kSshKeyPassphrase);
  ui().picture("wizard", "sign-in-sftp");
  ui().press(Qt::Key_Return);
  awaitConnected();
  save();
  upload(mount("SFTP") + "/new", "hello");
  EXPECT_EQ(ReadFile(server.folder() / "new"), "hello");
}

TEST_F(Adding, FtpWithATimeOffset) {
  const Server server(ServerKind::kProFtpd);
  begin("ftp");
  press("driveAdd.options");
  ui().type(field("server_time_offset.hours"), "1000a");
  EXPECT_EQ(ui().text(field("server_time_offset.hours")), "100");
  ui().type(field("server_time_offset.hours"), "-3");
  ui().type(field("server_time_offset.mins"), "60");
  EXPECT_EQ(ui().text(field("server_time_offset.mins")), "6");
  ui().type(field("server_time_offset.mins"), "30");
  ui().type(field("max_sessions"), "x");
  EXPECT_EQ(ui().property(field("max_sessions"), "error"), "Enter a whole number.");
  ui().type(field("max_sessions"), "0");
  EXPECT_EQ(ui().property(field("max_sessions"), "error"), "Enter 1 or more.");
  picture("options-ftp");
  ui().type(field("max_sessions"), "4");
  submit();
  fillSignIn(addressOf(server));
  EXPECT_EQ(ui().text(field("url.host")), "127.0.0.1");
  EXPECT_EQ(ui().text(field("url.port")), QString::number(server.port()));
  submit();
  awaitConnected();
  ui().choose("driveAdd.location", "On this device only");
  save();
  EXPECT_EQ(recordOf("FTP").GetObject("option_info/values/server_time_offset").ToText(),
            R"({"id":"server_time_offset","value_hours":"-3","value_mins":"30"})");
  EXPECT_TRUE(system_.server.Drives(token()).empty());
  upload(mount("FTP") + "/new", "hello");
  EXPECT_EQ(ReadFile(server.folder() / "new"), "hello");
}

TEST_F(Adding, SwiftWithAContainerAsItsRoot) {
  SwiftStorage storage;
  begin("swift");
  press("driveAdd.connect");
  paste(field("url.host"), JsonObject(storage.Drive().sign_in).TextAt("values/url/value").c_str());
  ui().type(field("user"), kSwiftUser);
  ui().type(field("api_key"), kServerPassword);
  submit();
  awaitConnected();
  pickFolder("files");
  save();
  upload(mount("Swift") + "/new", "hello");
  const Drive whole = system_.service.Mount(Drive("Whole", storage.Drive()));
  EXPECT_EQ(ReadFile(whole / "files/new"), "hello");
}

TEST_F(Adding, ALocalDiskNeedsAFolderAndAnotherStorageForgetsIt) {
  begin("localdisk");
  EXPECT_FALSE(ui().enabled("driveAdd.options"));
  press("driveAdd.connect");
  awaitConnected();
  pickFolder("tmp");
  press("driveAdd.disconnect");
  awaitDestroyed(1);
  choose("dav");
  EXPECT_EQ(ui().text("driveAdd.remotePath"), "/");
  EXPECT_EQ(state().values.remoteRoot, "");

  choose("localdisk");
  press("driveAdd.connect");
  awaitConnected();
  submit();
  ui().wait("driveAdd.remotePathRequired");
  root().shell.notices.close();
  pickFolder("tmp");
  EXPECT_FALSE(ui().has("driveAdd.remotePathRequired"));
  save();
  const TempDir folder;
  upload(mount("Local Disk") + folder.path().substr(4) + "/new", "hello");
  EXPECT_EQ(ReadFile(folder / "new"), "hello");
}

// The service's answer is scripted: most of these storages are not here.
TEST_F(Adding, EveryOfferedStorageSurvivesSavingAndEditing) {
  wizard().repository.calls.create = [](auto) {
    return ui::readyTask(ui::ProtocolCreateRaw{1000, R"({"pid":"p"})"});
  };
  ui().click("drives.add");
  ui().click("driveAdd.protocol");
  ui().wait("driveAdd.protocol.dav");
  QStringList types = ui().keys("driveAdd.protocol.").replaceInStrings("driveAdd.protocol.", "");
  types.removeOne("menu");
  EXPECT_GE(types.size(), 19);
  EXPECT_FALSE(types.contains("s3") || types.contains("meganz"));
  EXPECT_THAT(ui().text("driveAdd.protocol.menu").toStdString(), Not(HasSubstr("Other")));
  ui().press(Qt::Key_Escape);
  ui().click("driveAdd.cancel");

  const auto look_at_forms = [&] {
    for (const auto view : {ui::DriveAddView::auth, ui::DriveAddView::options}) {
      if (!(view == ui::DriveAddView::auth ? state().authForm : state().optionsForm)) continue;
      wizard().run()->setView(view);
      ui().waitUntil("the fields", [&] { return !ui().keys("driveForm.field.").empty(); });
      ui().click("driveAdd.submit");
    }
  };
  for (const QString& type : types) {
    SCOPED_TRACE(type.toStdString());
    begin(type);
    look_at_forms();
    await(wizard().run()->connect(true));
    await(wizard().run()->applyRemoteFolder("id", "/folder"));
    save();
    const QString name = ui::providerLabel(type);
    JsonObject before = recordOf(name);
    edit(name);
    awaitConnected();
    look_at_forms();
    save();
    JsonObject nodes = before["connect_info"]["values"];
    for (const std::string& key : nodes.GetKeys()) {
      if (nodes[key]["value"].ToText() == R"("")")
        nodes.Remove(key.c_str());  // An edit drops these.
    }
    EXPECT_EQ(recordOf(name).ToText(), before.ToText());
    await(root().drives.edits.remove(rowKeyOf(name).section('.', 2)));
  }
}

TEST_F(Adding, APastedHttpsAddressIsNeverReachedInTheClear) {
  Server secure(ServerKind::kApache, {{"TLS", "1"}});
  begin("dav");
  fillSignIn("");
  paste(field("url.host"), "https://127.0.0.1/");
  EXPECT_EQ(ui().text(field("url.scheme")), "https://");
  EXPECT_EQ(ui().text(field("url.port")), "443");
  EXPECT_EQ(ui().property(field("ssl"), "value"), true);
  ui().click(field("ssl"));
  EXPECT_EQ(ui().text(field("url.scheme")), "http://");
  paste(field("url.host"), "https://" + addressOf(secure, "/"));
  ui().click(field("ssl_no_verify"));
  submit();
  awaitConnected();
  EXPECT_THAT(ReadFile(secure.state() / "access.log"), Not(HasSubstr(" 400 ")));
}

TEST_F(Adding, APortInTheHostBoxCountsHoweverTheFormIsLeft) {
  begin("dav");
  const auto url = [&] { return ui::textFormOf(state().values.auth.at("url")).toStdString(); };
  int port = 0;
  for (const char* way : {"driveAdd.back", "driveAdd.proxyLink", "driveAdd.submit"}) {
    press("driveAdd.connect");
    paste(field("url.host"), "a-longer-name.example");
    const std::string address = "127.0.0.1:" + std::to_string(++port);
    QGuiApplication::clipboard()->setText(address.c_str());
    ui().press(Qt::Key_A, Qt::ControlModifier);
    ui().press(Qt::Key_V, Qt::ControlModifier);
    press(way);
    EXPECT_EQ(url(), "http://" + address) << way;
    while (state().view != ui::DriveAddView::main) press("driveAdd.back");
  }
  press("driveAdd.connect");
  ui().type(field("url.host"), "[2001:db8::123]");
  EXPECT_EQ(url(), "http://[2001:db8::123]:3");
}

TEST_F(Adding, LocalDiskIsNotOfferedUnderFskit) {
  const TempDir folder;
  system_.agent.AddDrive(token(), FolderRecord("Old", folder.path()));
  rowKeyOf("Old");
  root().drives.probes.fskitStatus = [] {
    return ui::readyTask(ui::FskitStatusResult{.effective = ui::FskitEffective::fskit});
  };
  ui().click("drives.add");
  ui().click("driveAdd.protocol");
  ui().wait("driveAdd.protocol.swift");
  EXPECT_FALSE(ui().has("driveAdd.protocol.localdisk"));
  ui().press(Qt::Key_Escape);
  ui().click("driveAdd.cancel");
  edit("Old");
  EXPECT_EQ(ui().text("driveAdd.protocol"), "Local Disk");
  awaitConnected();  // A connection test must not outlive the application's clock.
}

// Its library is not here, so it borrows another's forms.
TEST_F(Adding, OnlyPikPaksSignInHasANotice) {
  wizard().loadSchemas = [real = wizard().loadSchemas](QString) { return real("dav"); };
  begin("dav");
  press("driveAdd.connect");
  EXPECT_FALSE(ui().has("driveAdd.protocolNotice"));
  press("driveAdd.cancel");
  await(wizard().run()->selectProtocol("pikpak"));
  press("driveAdd.connect");
  EXPECT_THAT(ui().text("driveAdd.protocolNotice").toStdString(),
              HasSubstr("first set a password"));
  picture("notice");
}

TEST_F(Adding, AnEmptiedTimeOutDoesNotCostTheProxy) {
  const Server server(ServerKind::kApache);
  Server proxy(ServerKind::kHttpProxy, {{"AUTH", "1"}});
  begin("dav");
  press("driveAdd.options");
  ui().type(field("contimeout"), "");
  press("driveAdd.proxyLink");
  EXPECT_FALSE(ui().enabled("driveAdd.proxy.host"));
  ui().click("driveAdd.proxy.socks5");
  ui().type("driveAdd.proxy.host", "forgotten");
  press("driveAdd.cancel");
  press("driveAdd.proxyLink");
  EXPECT_EQ(ui().text("driveAdd.proxy.host"), "");
  ui().click("driveAdd.proxy.system");
  EXPECT_FALSE(ui().enabled("driveAdd.proxy.http"));
  ui().click("driveAdd.proxy.system");
  ui().click("driveAdd.proxy.http");
  ui().type("driveAdd.proxy.host", "127.0.0.1");
  ui().type("driveAdd.proxy.port", QString::number(proxy.port()));
  ui().type("driveAdd.proxy.user", kServerUser);
  ui().type("driveAdd.proxy.password", kServerPassword);
  picture("proxy");
  submit();
  submit();
  fillSignIn(addressOf(server));
  EXPECT_THAT(state().values.toString().toStdString(), Not(HasSubstr(kServerPassword)));
  submit();
  awaitConnected();
  EXPECT_THAT(proxy.Log(), HasSubstr(addressOf(server).toStdString()));
  save();
  EXPECT_EQ(recordOf("WebDAV").TextAt("option_info/values/contimeout/value"), "10");
  proxy.Stop();
  ui().click(rowKeyOf("WebDAV") + ".action.connect");
  ui().waitText(rowKeyOf("WebDAV") + ".status", "Failed");
  EXPECT_THAT(log_.text(), Not(HasSubstr(kServerPassword)));
}

TEST_F(Adding, TheEnvironmentsProxyCountsUntilNoneIsChosen) {
  const Server server(ServerKind::kApache);
  begin("dav");
  fillSignIn(addressOf(server));
  const auto saved = [&] {
    return recordOf("WebDAV").BoolAt("option_info/values/proxy/value/direct");
  };
  submit();
  awaitConnected();
  save();
  EXPECT_FALSE(saved());
  const auto look_at_proxy = [&](const char* leave) {
    edit("WebDAV");
    awaitConnected();
    press("driveAdd.proxyLink");
    press(leave);
    awaitConnected();
    save();
  };
  look_at_proxy("driveAdd.back");
  EXPECT_FALSE(saved());
  look_at_proxy("driveAdd.submit");
  EXPECT_TRUE(saved());
  look_at_proxy("driveAdd.back");
  EXPECT_TRUE(saved());
}

TEST_F(Adding, ALookAtTheProxyDoesNotKeepTheSignInFromConnecting) {
  const Server server(ServerKind::kApache);
  begin("dav");
  fillSignIn(addressOf(server));
  press("driveAdd.proxyLink");
  press("driveAdd.back");
  submit();
  awaitConnected();
}

TEST_F(Adding, IsRefusedWithoutATestOrAFreeName) {
  const TempDir folder;
  system_.agent.AddDrive(token(), FolderRecord("Local Disk", folder.path()));
  rowKeyOf("Local Disk");
  begin("localdisk");
  ui().type("driveAdd.name", "  ");
  EXPECT_FALSE(ui().enabled("driveAdd.submit"));
  ui().type("driveAdd.name", "Mine");
  for (int press = 0; press < 2; ++press) {
    submit();
    ui().wait("driveAdd.connectFirst");
    EXPECT_TRUE(root().shell.notices.state());
    if (press == 0) picture("connect-first");
    root().shell.notices.close();
  }
  ui().type("driveAdd.name", "");
  press("driveAdd.connect");
  awaitConnected();
  EXPECT_FALSE(ui().has("driveAdd.connectFirst"));
  EXPECT_EQ(ui().text("driveAdd.name"), "Local Disk(1)");
  pickFolder("tmp");
  ui().type("driveAdd.name", "Local Disk");
  submit();
  ui().wait("driveAdd.name.error");
  picture("name-error");

  ui().type("driveAdd.name", "2026/Photos");  // No volume can be called so.
  EXPECT_FALSE(ui().has("driveAdd.name.error"));
  submit();
  EXPECT_EQ(ui().text("driveAdd.name.error"), "A name cannot contain “/”.");

  // One that only the agent knows to be taken.
  ui().type("driveAdd.name", "Late");
  EXPECT_FALSE(ui().has("driveAdd.name.error"));
  system_.agent.AddDrive(token(), FolderRecord("Late", folder.path()), Agent::Kept::kLocally);
  await(wizard().run()->save());
  ui().wait("driveAdd.name.error");
  ui().type("driveAdd.name", "Free");
  system_.server.Stop();
  submit();
  ui().wait("driveAdd.saveError");
  picture("save-error");
  system_.server.Start();
  save();
  rowKeyOf("Free");
}

TEST_F(Adding, LeavingWithChangesAsksAndLeavesNoConnection) {
  ui().click("drives.add");
  ui().click("driveAdd.back");
  begin("localdisk");
  press("driveAdd.connect");
  awaitConnected();
  ui().click("shell.nav.uploading");
  ui().wait("driveAdd.discard.dialog");
  picture("discard");
  ui().click("driveAdd.discard.keep");
  EXPECT_EQ(ui().text("driveAdd.name"), "Local Disk");
  EXPECT_TRUE(holds(1));
  ui().waitGone("driveAdd.discard.dialog");
  ui().click("driveAdd.back");
  ui().click("driveAdd.discard.ok");
  awaitDestroyed(1);

  for (const int connection : {2, 3}) {
    ui().waitGone("driveAdd.discard.dialog");
    begin("localdisk");
    EXPECT_EQ(ui().text("driveAdd.name"), "");
    press("driveAdd.connect");
    awaitConnected();
    connection == 2 ? ui().click("driveAdd.cancel")
                    : await(root().drives.controller.clearSession());
    ui().waitGone("driveAdd.page");
    awaitDestroyed(connection);
  }
}

TEST_F(Adding, LooksRightInTheDarkInOtherLanguagesAndInASmallWindow) {
  for (const auto& [name, language, theme] :
       {std::tuple("dark", "en", "dark"), {"hebrew", "he", "light"}, {"small", "de", "light"}}) {
    startAgain();
    ui::writeUiPref("ui.locale", language);
    ui::writeUiPref("ui.themeMode", theme);
    if (name == std::string("small")) ui().resize(900, 600);
    begin("ftp");
    fillSignIn("127.0.0.1:1");
    picture(name + QString("-sign-in"));
    submit();
    ui().wait("driveAdd.error");
    picture(name);
  }
}

}  // namespace
}  // namespace test
