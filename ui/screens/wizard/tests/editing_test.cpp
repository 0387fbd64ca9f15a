#include <fstream>

#include "connectors/webdav/tests/apache_storage.h"
#include "ui/browse/browse_host.h"
#include "ui/screens/wizard/tests/wizard_test.h"

namespace test {
namespace {

using testing::HasSubstr;
using testing::Not;

class Editing : public WizardTest {
 protected:
  QString StorageAddress() {
    return JsonObject(storage_.Drive().sign_in).TextAt("values/url/value").c_str();
  }

  ApacheStorage storage_;
};

TEST_F(Editing, AnUnmountedDriveConnectsByItselfAndItsChangesHold) {
  JsonObject record = StorageRecord("Work", storage_.Drive());
  record["mount_info"].Insert("mount_type", "local drive");
  system_.agent.AddDrive(Token(), record);
  system_.agent.AddDrive(Token(), StorageRecord("Other", storage_.Drive()));
  Edit("Work");
  AwaitConnected();
  EXPECT_EQ(ui().Text("driveAdd.mountType"), "Network drive");
  ui().Type("driveAdd.name", "Other");
  Submit();
  ui().Wait("driveAdd.name.error");
  ui().Type("driveAdd.name", "Archive");
  ui().Click("driveAdd.access.readonly");
  ui().Choose("driveAdd.location", "On this device only");
  Save();
  AwaitDestroyed(1);
  EXPECT_TRUE(Row("Archive").endsWith("_local"));
  EXPECT_FALSE(std::ofstream(Mount("Archive") + "/new"));
  EXPECT_EQ(errno, EROFS);
}

TEST_F(Editing, AMountedDrivesStorageIsLockedUntilItIsUnmounted) {
  system_.agent.AddDrive(Token(), StorageRecord("Work", storage_.Drive()));
  Mount("Work");
  Edit("Work");
  ui().Wait("driveEdit.lockBanner");
  EXPECT_TRUE(ui().Has("driveEdit.applyLater"));
  EXPECT_FALSE(ui().Enabled("driveAdd.connect"));
  EXPECT_FALSE(ui().Enabled("driveAdd.options"));
  EXPECT_FALSE(log_.Has("PROTOCOL_CREATE"));
  Picture("locked");
  ui().Click("driveEdit.disconnect");
  ui().Click("drives.unmount.ok");
  ui().WaitGone("driveEdit.lockBanner");
  EXPECT_TRUE(ui().Enabled("driveAdd.connect"));
  EXPECT_FALSE(ui().Enabled("driveAdd.protocol"));

  // Cancel in a form takes back what was typed, also in the box that has the focus.
  const ui::DriveFormValues before = state().values;
  Press("driveAdd.connect");
  ui().Type(Field("url.host"), "elsewhere:81");
  Press("driveAdd.cancel");
  EXPECT_EQ(state().values, before);
  ui().Click("driveAdd.cancel");
  ui().Wait("drives.page");
  EXPECT_FALSE(log_.Has("cmd=edit_drive"));
}

TEST_F(Editing, AnUnsavedPasswordIsAskedForAndIsInNoFile) {
  Begin("dav");
  FillSignIn(StorageAddress());
  ui().Click(Field("saveuserpassword"));
  Submit();
  AwaitConnected();
  Save();
  EXPECT_THAT(Record("WebDAV")["connect_info"].ToText(), Not(HasSubstr(kServerUser)));

  const QString row = Row("WebDAV");
  ui().Click(row + ".action.connect");
  ui().Click("drives.credentials.cancel");
  ui().WaitGone("drives.credentials.dialog");
  EXPECT_FALSE(log_.Has("send cmd=connect"));
  ui().Click(row + ".action.connect");
  EXPECT_EQ(ui().Text(Field("url.host")).left(9), "127.0.0.1");
  for (const char* key : {"url.host", "ssl", "saveuserpassword"}) {
    EXPECT_FALSE(ui().Enabled(Field(key))) << key;
  }
  ui().WaitUntil("the focus", [&] { return ui().FocusedKey() == Field("user"); });
  ui().TypeText(kServerUser);
  ui().Type(Field("password"), kServerPassword);
  Picture("credentials");
  ui().Click("drives.credentials.ok");
  ui().WaitText(row + ".status", "Mounted");
  Upload(MountPathOf("WebDAV") + "/new", "hello");

  EXPECT_THAT(Record("WebDAV").ToText(), Not(HasSubstr(kServerPassword)));
  EXPECT_THAT(log_.Text(), Not(HasSubstr(kServerPassword)));
  EXPECT_EQ(Shell(std::string("grep -rlsa ") + kServerPassword + " ~/Library || true").output, "");
}

// The drive may be a team's, and the passphrase its maintainer's.
TEST_F(Editing, WhoIsAskedForAPasswordCannotReadASavedPassphrase) {
  JsonObject record = StorageRecord("Work", storage_.Drive());
  record.Insert("type", "sftp");
  record.Insert("connect_info", JsonObject(R"({"values": {
    "saveuserpassword": {"value": false}, "passphrase": {"value": "her-word"}}})"));
  system_.agent.AddDrive(Token(), record);
  ui().Click(Row("Work") + ".action.connect");
  EXPECT_EQ(ui().Property(Field("passphrase"), "text"), "her-word");
  EXPECT_FALSE(ui().Has(Field("passphrase.reveal")));
  EXPECT_TRUE(ui().Has(Field("password.reveal")));
}

TEST_F(Editing, TheBrowserAsksAfterARejectionAndFollowsANewRoot) {
  WriteFile(storage_.folder() / "docs/a.txt", "text");
  DriveSpec wrong = storage_.Drive();
  wrong.sign_in = storage_.WrongSignIn();
  system_.agent.AddDrive(Token(), StorageRecord("Work", wrong));
  OpenInBrowser("Work");
  EXPECT_THAT(ui().Text("drives.credentials.dialog").toStdString(), HasSubstr("was rejected"));
  EXPECT_EQ(ui().Text(Field("password")), "");
  ui().Type(Field("password"), kServerPassword);
  ui().Press(Qt::Key_Return);
  ui().Wait("browse.row.docs");

  ui().Click("shell.nav.drives");
  Edit("Work");
  ui().Wait("driveAdd.error");
  FillSignIn(StorageAddress());
  Submit();
  AwaitConnected();
  PickFolder("docs");
  Save();
  ui().Click("shell.nav.browse");
  ui().Wait("browse.row.a.txt");

  // The former root has a folder of this name too.
  const TempDir local;
  WriteFile(local / "docs/new.txt", "new");
  Await(Root().browse.commands.runUploadPaths("Work", {(local / "docs").c_str()}));
  ui().WaitGone("browse.table.transfers");
  EXPECT_EQ(ReadFile(storage_.folder() / "docs/docs/new.txt"), "new");
}

TEST_F(Editing, TheBrowserAsksForAnUnsavedPasswordAndStoresNone) {
  WriteFile(storage_.folder() / "a.txt", "text");
  Begin("dav");
  FillSignIn(StorageAddress());
  ui().Click(Field("saveuserpassword"));
  Submit();
  AwaitConnected();
  Save();
  OpenInBrowser("WebDAV");
  ui().Click("drives.credentials.cancel");
  ui().Click("browse.retry");
  ui().Type(Field("user"), kServerUser);
  ui().Type(Field("password"), kServerPassword);
  ui().Click("drives.credentials.ok");
  ui().Wait("browse.row.a.txt");
  Quit();
  EXPECT_THAT(log_.Text(), Not(HasSubstr(kServerPassword)));
  EXPECT_EQ(Shell(std::string("grep -rlsa ") + kServerPassword + " ~/Library || true").output, "");
}

TEST_F(Editing, ATeamsMemberChangesOnlyTheAccountAndCannotReadTheSavedPassword) {
  const std::string alice = system_.NewUser("alice@example.org");
  const std::string bob = system_.NewUser("bob@example.org");
  system_.server.JoinTeam("alice@example.org", "Sales", /*maintainer=*/true);
  system_.server.JoinTeam("bob@example.org", "Sales");
  StartAs(alice);
  ui().Click("drives.add");
  ui().Wait("driveAdd.type.dialog");
  Picture("type");
  ui().Click("driveAdd.type.team");
  Choose("dav");
  FillSignIn(StorageAddress());
  Submit();
  AwaitConnected();
  EXPECT_FALSE(ui().Has("driveAdd.location"));
  ui().Click("driveAdd.teamLogin.admin");
  Picture("team");
  Save();
  EXPECT_EQ(Record("TEAM_WebDAV").TextAt("color"), "purple");
  system_.server.Publish(alice, Row("TEAM_WebDAV").section('.', 2).toInt());
  StartAgain();

  StartAs(bob);
  Edit("TEAM_WebDAV");
  AwaitConnected();
  for (const char* key : {"driveAdd.name", "driveAdd.color.blue", "driveAdd.browse"}) {
    EXPECT_FALSE(ui().Enabled(key)) << key;
  }
  EXPECT_FALSE(ui().Has("driveAdd.teamLogin"));
  Press("driveAdd.disconnect");
  Press("driveAdd.connect");
  EXPECT_FALSE(ui().Enabled(Field("url.host")));
  EXPECT_TRUE(ui().Enabled(Field("ssl_no_verify")));
  EXPECT_TRUE(ui().Has("driveForm.group.server.lock"));
  EXPECT_FALSE(ui().Has(Field("password.reveal")));
  Picture("member");
  ui().Type(Field("password"), "");
  ui().Press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(ui().Property(Field("password"), "text"), "") << "the maintainer's password is back";
  ui().TypeText(kServerPassword);
  EXPECT_TRUE(ui().Has(Field("password.reveal")));
  Submit();
  AwaitConnected();
  Save();
  EXPECT_TRUE(Record("TEAM_WebDAV").BoolAt("team_drive_modified_by_member"));
  EXPECT_TRUE(Record("TEAM_WebDAV").BoolAt("is_published"));
  Upload(Mount("TEAM_WebDAV") + "/new", "hello");
}

TEST_F(Editing, ATeamsDriveOpensInTheBrowserOnceItsMemberHasSignedIn) {
  const std::string alice = system_.NewUser("alice@example.org");
  const std::string bob = system_.NewUser("bob@example.org");
  system_.server.JoinTeam("alice@example.org", "Sales", /*maintainer=*/true);
  system_.server.JoinTeam("bob@example.org", "Sales");
  StartAs(alice);
  JsonObject record = StorageRecord("TEAM_Work", storage_.Drive());
  record.Insert("item_type", "team");
  system_.agent.AddDrive(alice, record);
  system_.server.Publish(alice, Row("TEAM_Work").section('.', 2).toInt());
  StartAgain();

  StartAs(bob);
  OpenInBrowser("TEAM_Work");
  EXPECT_THAT(ui().Text("browse.failed").toStdString(), HasSubstr("isn’t set up yet"));
  ui().Click("shell.nav.drives");
  Edit("TEAM_Work");
  Press("driveAdd.connect");
  ui().Type(Field("user"), kServerUser);
  ui().Type(Field("password"), kServerPassword);
  Submit();
  AwaitConnected();
  Save();
  ui().Click("shell.nav.browse");
  ui().Wait("browse.emptyFolder");
}

// Such a drive comes from another device.
TEST_F(Editing, ATeamsDriveOfAStorageWithoutALibraryKeepsItsSharedSignIn) {
  const std::string alice = system_.NewUser("alice@example.org");
  system_.server.JoinTeam("alice@example.org", "Sales", /*maintainer=*/true);
  StartAs(alice);
  JsonObject record = StorageRecord("TEAM_Work", storage_.Drive());
  record.Insert("type", "s3");
  record.Insert("item_type", "team");
  record.Insert("team_drive_preserve_connection_info", true);
  record["mount_info"].Insert("remote_root", "");
  system_.agent.AddDrive(alice, record);
  Edit("TEAM_Work");
  ui().Type("driveAdd.name", "Archive");
  Save();
  const JsonObject saved = Record("TEAM_Archive");
  EXPECT_TRUE(saved.BoolAt("team_drive_preserve_connection_info"));
  EXPECT_EQ(saved.TextAt("mount_info/remote_root", "none"), "");
}

}  // namespace
}  // namespace test
