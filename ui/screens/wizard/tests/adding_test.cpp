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
  ui().Click("drives.add");
  EXPECT_FALSE(ui().Enabled("driveAdd.connect"));
  Picture("empty");
  ui().Click("driveAdd.protocol");
  ui().Wait("driveAdd.protocol.dav");
  Picture("picker");
  ui().Press(Qt::Key_Escape);
  Choose("dav");
  FillSignIn(Address(server));
  Picture("sign-in-webdav");
  server.Freeze();
  Submit();
  ui().Wait("driveAdd.connecting");
  Picture("connecting");
  server.Thaw();
  AwaitConnected();
  EXPECT_EQ(ui().Text("driveAdd.name"), "WebDAV");
  EXPECT_EQ(log_.Count("PROTOCOL_CREATE 시작"), 1);

  // The root's id is empty, and it can be chosen all the same.
  Press("driveAdd.browse");
  EXPECT_FALSE(ui().Enabled("driveAdd.submit"));
  ui().Click("driveAdd.folder.row.");
  EXPECT_TRUE(ui().Enabled("driveAdd.submit"));
  ui().WaitUntil("the listing", [&] { return ui().Keys("driveAdd.folder.row.").size() == 3; });
  for (const QString& key : ui().Keys("driveAdd.folder.toggle.").mid(1)) ui().Click(key);
  ui().WaitUntil("the listings", [&] { return ui().Keys("driveAdd.folder.spinner.").empty(); });
  EXPECT_EQ(ui().Keys("driveAdd.folder.row.").size(), 4);
  EXPECT_EQ(ui().Keys("driveAdd.folder.toggle.").size(), 3);
  Picture("folders");
  Press("driveAdd.cancel");
  PickFolder("Docs ä");
  EXPECT_EQ(ui().Text("driveAdd.remotePath"), "/Docs ä");
  Picture("connected");
  ui().Click("driveAdd.color.green");
  ui().Click("driveAdd.advanced.as_hidden");
  ui().Wheel("driveAdd.main", 30);
  Picture("lower-half");
  ASSERT_TRUE(Holds(1));
  Save();
  AwaitDestroyed(1);

  EXPECT_EQ(Record("WebDAV").TextAt("color"), "green");
  EXPECT_TRUE(Record("WebDAV").BoolAt("mount_info/as_hidden"));
  const std::string path = Mount("WebDAV");
  EXPECT_TRUE(Exists(path + "/inside"));
  EXPECT_FALSE(Exists(path + "/outside"));
  Upload(path + "/new", "hello");
  EXPECT_EQ(ReadFile(server.folder() / "Docs ä/new"), "hello");
  EXPECT_THAT(log_.Text(), Not(HasSubstr(kServerPassword)));
}

TEST_F(Adding, SftpWithALockedKeyFromTheSystemsRoot) {
  const Server server(ServerKind::kOpenSsh, {{"USER_HOME", "/home"}});
  WriteFile(server.folder() / "home/own", "");
  Begin("sftp");
  Press("driveAdd.options");
  EXPECT_FALSE(ui().Enabled(Field("new_file_mode")));
  ui().Click(Field("usefilepermission"));
  EXPECT_TRUE(ui().Enabled(Field("new_file_mode")));
  ui().Type(Field("max_sessions"), "");  // The connector can't read that, and must go on.
  ui().Click(Field("mount_system"));
  Submit();
  FillSignIn(Address(server), "");
  desktop_.choice = QStringList((server.state() / "id_locked").c_str());
  ui().Click(Field("key_file.browse"));
  ui().WaitText(Field("key_file"), desktop_.choice[0]);
  ui().Type(Field("passphrase"), kSshKeyPassphrase);
  ui().Picture("wizard", "sign-in-sftp");
  ui().Press(Qt::Key_Return);
  AwaitConnected();
  Save();
  Upload(Mount("SFTP") + "/new", "hello");
  EXPECT_EQ(ReadFile(server.folder() / "new"), "hello");
}

TEST_F(Adding, FtpWithATimeOffset) {
  const Server server(ServerKind::kProFtpd);
  Begin("ftp");
  Press("driveAdd.options");
  ui().Type(Field("server_time_offset.hours"), "1000a");
  EXPECT_EQ(ui().Text(Field("server_time_offset.hours")), "100");
  ui().Type(Field("server_time_offset.hours"), "-3");
  ui().Type(Field("server_time_offset.mins"), "60");
  EXPECT_EQ(ui().Text(Field("server_time_offset.mins")), "6");
  ui().Type(Field("server_time_offset.mins"), "30");
  ui().Type(Field("max_sessions"), "x");
  EXPECT_EQ(ui().Property(Field("max_sessions"), "error"), "Enter a whole number.");
  ui().Type(Field("max_sessions"), "0");
  EXPECT_EQ(ui().Property(Field("max_sessions"), "error"), "Enter 1 or more.");
  Picture("options-ftp");
  ui().Type(Field("max_sessions"), "4");
  Submit();
  FillSignIn(Address(server));
  EXPECT_EQ(ui().Text(Field("url.host")), "127.0.0.1");
  EXPECT_EQ(ui().Text(Field("url.port")), QString::number(server.port()));
  Submit();
  AwaitConnected();
  ui().Choose("driveAdd.location", "On this device only");
  Save();
  EXPECT_EQ(Record("FTP").GetObject("option_info/values/server_time_offset").ToText(),
            R"({"id":"server_time_offset","value_hours":"-3","value_mins":"30"})");
  EXPECT_TRUE(system_.server.Drives(Token()).empty());
  Upload(Mount("FTP") + "/new", "hello");
  EXPECT_EQ(ReadFile(server.folder() / "new"), "hello");
}

TEST_F(Adding, SwiftWithAContainerAsItsRoot) {
  SwiftStorage storage;
  Begin("swift");
  Press("driveAdd.connect");
  Paste(Field("url.host"), JsonObject(storage.Drive().sign_in).TextAt("values/url/value").c_str());
  ui().Type(Field("user"), kSwiftUser);
  ui().Type(Field("api_key"), kServerPassword);
  Submit();
  AwaitConnected();
  PickFolder("files");
  Save();
  Upload(Mount("Swift") + "/new", "hello");
  const Drive whole = system_.service.Mount(Drive("Whole", storage.Drive()));
  EXPECT_EQ(ReadFile(whole / "files/new"), "hello");
}

TEST_F(Adding, ALocalDiskNeedsAFolderAndAnotherStorageForgetsIt) {
  Begin("localdisk");
  EXPECT_FALSE(ui().Enabled("driveAdd.options"));
  Press("driveAdd.connect");
  AwaitConnected();
  PickFolder("tmp");
  Press("driveAdd.disconnect");
  AwaitDestroyed(1);
  Choose("dav");
  EXPECT_EQ(ui().Text("driveAdd.remotePath"), "/");
  EXPECT_EQ(state().values.remoteRoot, "");

  Choose("localdisk");
  Press("driveAdd.connect");
  AwaitConnected();
  Submit();
  ui().Wait("driveAdd.remotePathRequired");
  Root().shell.notices.Close();
  PickFolder("tmp");
  EXPECT_FALSE(ui().Has("driveAdd.remotePathRequired"));
  Save();
  const TempDir folder;
  Upload(Mount("Local Disk") + folder.path().substr(4) + "/new", "hello");
  EXPECT_EQ(ReadFile(folder / "new"), "hello");
}

// The service's answer is scripted: most of these storages are not here.
TEST_F(Adding, EveryOfferedStorageSurvivesSavingAndEditing) {
  wizard().repository.calls.create = [](auto) {
    return ui::Ready(ui::ProtocolCreateRaw{1000, R"({"pid":"p"})"});
  };
  ui().Click("drives.add");
  ui().Click("driveAdd.protocol");
  ui().Wait("driveAdd.protocol.dav");
  QStringList types = ui().Keys("driveAdd.protocol.").replaceInStrings("driveAdd.protocol.", "");
  types.removeOne("menu");
  EXPECT_EQ(types.size(), 19);
  EXPECT_FALSE(types.contains("s3") || types.contains("meganz"));
  EXPECT_THAT(ui().Text("driveAdd.protocol.menu").toStdString(), Not(HasSubstr("Other")));
  ui().Press(Qt::Key_Escape);
  ui().Click("driveAdd.cancel");

  const auto look_at_forms = [&] {
    for (const auto view : {ui::DriveAddView::auth, ui::DriveAddView::options}) {
      if (!(view == ui::DriveAddView::auth ? state().authForm : state().optionsForm)) continue;
      wizard().run()->setView(view);
      ui().WaitUntil("the fields", [&] { return !ui().Keys("driveForm.field.").empty(); });
      ui().Click("driveAdd.submit");
    }
  };
  for (const QString& type : types) {
    SCOPED_TRACE(type.toStdString());
    Begin(type);
    look_at_forms();
    Await(wizard().run()->connect(true));
    Await(wizard().run()->applyRemoteFolder("id", "/folder"));
    Save();
    const QString name = ui::providerLabel(type);
    JsonObject before = Record(name);
    Edit(name);
    AwaitConnected();
    look_at_forms();
    Save();
    JsonObject nodes = before["connect_info"]["values"];
    for (const std::string& key : nodes.GetKeys()) {
      if (nodes[key]["value"].ToText() == R"("")")
        nodes.Remove(key.c_str());  // An edit drops these.
    }
    EXPECT_EQ(Record(name).ToText(), before.ToText());
    Await(Root().drives.edits.remove(Row(name).section('.', 2)));
  }
}

TEST_F(Adding, APastedHttpsAddressIsNeverReachedInTheClear) {
  Server secure(ServerKind::kApache, {{"TLS", "1"}});
  Begin("dav");
  FillSignIn("");
  Paste(Field("url.host"), "https://127.0.0.1/");
  EXPECT_EQ(ui().Text(Field("url.scheme")), "https://");
  EXPECT_EQ(ui().Text(Field("url.port")), "443");
  EXPECT_EQ(ui().Property(Field("ssl"), "value"), true);
  ui().Click(Field("ssl"));
  EXPECT_EQ(ui().Text(Field("url.scheme")), "http://");
  Paste(Field("url.host"), "https://" + Address(secure, "/"));
  ui().Click(Field("ssl_no_verify"));
  Submit();
  AwaitConnected();
  EXPECT_THAT(ReadFile(secure.state() / "access.log"), Not(HasSubstr(" 400 ")));
}

TEST_F(Adding, APortInTheHostBoxCountsHoweverTheFormIsLeft) {
  Begin("dav");
  const auto url = [&] { return ui::textFormOf(state().values.auth.at("url")).toStdString(); };
  int port = 0;
  for (const char* way : {"driveAdd.back", "driveAdd.proxyLink", "driveAdd.submit"}) {
    Press("driveAdd.connect");
    Paste(Field("url.host"), "a-longer-name.example");
    const std::string address = "127.0.0.1:" + std::to_string(++port);
    QGuiApplication::clipboard()->setText(address.c_str());
    ui().Press(Qt::Key_A, Qt::ControlModifier);
    ui().Press(Qt::Key_V, Qt::ControlModifier);
    Press(way);
    EXPECT_EQ(url(), "http://" + address) << way;
    while (state().view != ui::DriveAddView::main) Press("driveAdd.back");
  }
  Press("driveAdd.connect");
  ui().Type(Field("url.host"), "[2001:db8::123]");
  EXPECT_EQ(url(), "http://[2001:db8::123]:3");
}

TEST_F(Adding, LocalDiskIsNotOfferedUnderFskit) {
  const TempDir folder;
  system_.agent.AddDrive(Token(), FolderRecord("Old", folder.path()));
  Row("Old");
  Root().drives.probes.fskit_status = [] {
    return ui::Ready(ui::FskitStatusResult{.effective = ui::FskitEffective::fskit});
  };
  ui().Click("drives.add");
  ui().Click("driveAdd.protocol");
  ui().Wait("driveAdd.protocol.swift");
  EXPECT_FALSE(ui().Has("driveAdd.protocol.localdisk"));
  ui().Press(Qt::Key_Escape);
  ui().Click("driveAdd.cancel");
  Edit("Old");
  EXPECT_EQ(ui().Text("driveAdd.protocol"), "Local Disk");
  AwaitConnected();  // A connection test must not outlive the application's clock.
}

// Its library is not here, so it borrows another's forms.
TEST_F(Adding, OnlyPikPaksSignInHasANotice) {
  wizard().loadSchemas = [real = wizard().loadSchemas](QString) { return real("dav"); };
  Begin("dav");
  Press("driveAdd.connect");
  EXPECT_FALSE(ui().Has("driveAdd.protocolNotice"));
  Press("driveAdd.cancel");
  Await(wizard().run()->selectProtocol("pikpak"));
  Press("driveAdd.connect");
  EXPECT_THAT(ui().Text("driveAdd.protocolNotice").toStdString(),
              HasSubstr("first set a password"));
  Picture("notice");
}

TEST_F(Adding, AnEmptiedTimeOutDoesNotCostTheProxy) {
  const Server server(ServerKind::kApache);
  Server proxy(ServerKind::kHttpProxy, {{"AUTH", "1"}});
  Begin("dav");
  Press("driveAdd.options");
  ui().Type(Field("contimeout"), "");
  Press("driveAdd.proxyLink");
  EXPECT_FALSE(ui().Enabled("driveAdd.proxy.host"));
  ui().Click("driveAdd.proxy.socks5");
  ui().Type("driveAdd.proxy.host", "forgotten");
  Press("driveAdd.cancel");
  Press("driveAdd.proxyLink");
  EXPECT_EQ(ui().Text("driveAdd.proxy.host"), "");
  ui().Click("driveAdd.proxy.system");
  EXPECT_FALSE(ui().Enabled("driveAdd.proxy.http"));
  ui().Click("driveAdd.proxy.system");
  ui().Click("driveAdd.proxy.http");
  ui().Type("driveAdd.proxy.host", "127.0.0.1");
  ui().Type("driveAdd.proxy.port", QString::number(proxy.port()));
  ui().Type("driveAdd.proxy.user", kServerUser);
  ui().Type("driveAdd.proxy.password", kServerPassword);
  Picture("proxy");
  Submit();
  Submit();
  FillSignIn(Address(server));
  EXPECT_THAT(state().values.toString().toStdString(), Not(HasSubstr(kServerPassword)));
  Submit();
  AwaitConnected();
  EXPECT_THAT(proxy.Log(), HasSubstr(Address(server).toStdString()));
  Save();
  EXPECT_EQ(Record("WebDAV").TextAt("option_info/values/contimeout/value"), "10");
  proxy.Stop();
  ui().Click(Row("WebDAV") + ".action.connect");
  ui().WaitText(Row("WebDAV") + ".status", "Failed");
  EXPECT_THAT(log_.Text(), Not(HasSubstr(kServerPassword)));
}

TEST_F(Adding, TheEnvironmentsProxyCountsUntilNoneIsChosen) {
  const Server server(ServerKind::kApache);
  Begin("dav");
  FillSignIn(Address(server));
  const auto saved = [&] {
    return Record("WebDAV").BoolAt("option_info/values/proxy/value/direct");
  };
  Submit();
  AwaitConnected();
  Save();
  EXPECT_FALSE(saved());
  const auto look_at_proxy = [&](const char* leave) {
    Edit("WebDAV");
    AwaitConnected();
    Press("driveAdd.proxyLink");
    Press(leave);
    AwaitConnected();
    Save();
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
  Begin("dav");
  FillSignIn(Address(server));
  Press("driveAdd.proxyLink");
  Press("driveAdd.back");
  Submit();
  AwaitConnected();
}

TEST_F(Adding, IsRefusedWithoutATestOrAFreeName) {
  const TempDir folder;
  system_.agent.AddDrive(Token(), FolderRecord("Local Disk", folder.path()));
  Row("Local Disk");
  Begin("localdisk");
  ui().Type("driveAdd.name", "  ");
  EXPECT_FALSE(ui().Enabled("driveAdd.submit"));
  ui().Type("driveAdd.name", "Mine");
  for (int press = 0; press < 2; ++press) {
    Submit();
    ui().Wait("driveAdd.connectFirst");
    EXPECT_TRUE(Root().shell.notices.state());
    if (press == 0) Picture("connect-first");
    Root().shell.notices.Close();
  }
  ui().Type("driveAdd.name", "");
  Press("driveAdd.connect");
  AwaitConnected();
  EXPECT_FALSE(ui().Has("driveAdd.connectFirst"));
  EXPECT_EQ(ui().Text("driveAdd.name"), "Local Disk(1)");
  PickFolder("tmp");
  ui().Type("driveAdd.name", "Local Disk");
  Submit();
  ui().Wait("driveAdd.name.error");
  Picture("name-error");

  ui().Type("driveAdd.name", "2026/Photos");  // No volume can be called so.
  EXPECT_FALSE(ui().Has("driveAdd.name.error"));
  Submit();
  EXPECT_EQ(ui().Text("driveAdd.name.error"), "A name cannot contain “/”.");

  // One that only the agent knows to be taken.
  ui().Type("driveAdd.name", "Late");
  EXPECT_FALSE(ui().Has("driveAdd.name.error"));
  system_.agent.AddDrive(Token(), FolderRecord("Late", folder.path()), Agent::Kept::kLocally);
  Await(wizard().run()->save());
  ui().Wait("driveAdd.name.error");
  ui().Type("driveAdd.name", "Free");
  system_.server.Stop();
  Submit();
  ui().Wait("driveAdd.saveError");
  Picture("save-error");
  system_.server.Start();
  Save();
  Row("Free");
}

TEST_F(Adding, LeavingWithChangesAsksAndLeavesNoConnection) {
  ui().Click("drives.add");
  ui().Click("driveAdd.back");
  Begin("localdisk");
  Press("driveAdd.connect");
  AwaitConnected();
  ui().Click("shell.nav.uploading");
  ui().Wait("driveAdd.discard.dialog");
  Picture("discard");
  ui().Click("driveAdd.discard.keep");
  EXPECT_EQ(ui().Text("driveAdd.name"), "Local Disk");
  EXPECT_TRUE(Holds(1));
  ui().WaitGone("driveAdd.discard.dialog");
  ui().Click("driveAdd.back");
  ui().Click("driveAdd.discard.ok");
  AwaitDestroyed(1);

  for (const int connection : {2, 3}) {
    ui().WaitGone("driveAdd.discard.dialog");
    Begin("localdisk");
    EXPECT_EQ(ui().Text("driveAdd.name"), "");
    Press("driveAdd.connect");
    AwaitConnected();
    connection == 2 ? ui().Click("driveAdd.cancel")
                    : Await(Root().drives.controller.clearSession());
    ui().WaitGone("driveAdd.page");
    AwaitDestroyed(connection);
  }
}

TEST_F(Adding, LooksRightInTheDarkInOtherLanguagesAndInASmallWindow) {
  for (const auto& [name, language, theme] :
       {std::tuple("dark", "en", "dark"), {"hebrew", "he", "light"}, {"small", "de", "light"}}) {
    StartAgain();
    ui::writeUiPref("ui.locale", language);
    ui::writeUiPref("ui.themeMode", theme);
    if (name == std::string("small")) ui().Resize(900, 600);
    Begin("ftp");
    FillSignIn("127.0.0.1:1");
    Picture(name + QString("-sign-in"));
    Submit();
    ui().Wait("driveAdd.error");
    Picture(name);
  }
}

}  // namespace
}  // namespace test
