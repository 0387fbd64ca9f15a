#include <fstream>

#include "common/files.h"
#include "connectors/b2/tests/fake_b2.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "ui/browse/browse_host.h"
#include "ui/screens/wizard/tests/wizard_test.h"

namespace test {
namespace {

using testing::HasSubstr;
using testing::Not;

// Before the programs, which inherit it: a refused password is tried again before the user is
// asked.
struct ShortPauses {
  ShortPauses() { setenv("TS_RETRY_SECOND_MS", "20", 1); }
};

class Editing : ShortPauses, public WizardTest {
 protected:
  QString storageAddress() {
    return JsonObject(storage_.Drive().sign_in).TextAt("values/url/value").c_str();
  }

  void changePassword(const std::string& word) {
    Shell("echo \"peer:$(openssl passwd -apr1 " + word + ")\" > '" +
          (storage_.folder() / "../../state/basic").native() + "'");
  }

  ApacheStorage storage_;
};

TEST_F(Editing, AnUnmountedDriveConnectsByItselfAndItsChangesHold) {
  JsonObject record = StorageRecord("Work", storage_.Drive());
  record["mount_info"].Insert("mount_type", "local drive");
  system_.agent.AddDrive(token(), record);
  system_.agent.AddDrive(token(), StorageRecord("Other", storage_.Drive()));
  edit("Work");
  awaitConnected();
  EXPECT_EQ(ui().text("driveAdd.mountType"), "Network drive");
  ui().type("driveAdd.name", "Other");
  submit();
  ui().wait("driveAdd.name.error");
  ui().type("driveAdd.name", "Archive");
  ui().click("driveAdd.access.readonly");
  ui().choose("driveAdd.location", "On this device only");
  save();
  awaitDestroyed(1);
  EXPECT_TRUE(rowKeyOf("Archive").endsWith("_local"));
  EXPECT_FALSE(std::ofstream(mount("Archive") + "/new"));
  EXPECT_EQ(errno, EROFS);
}

TEST_F(Editing, AMountedDrivesStorageIsLockedUntilItIsUnmounted) {
  system_.agent.AddDrive(token(), StorageRecord("Work", storage_.Drive()));
  mount("Work");
  edit("Work");
  ui().wait("driveEdit.lockBanner");
  EXPECT_TRUE(ui().has("driveEdit.applyLater"));
  EXPECT_FALSE(ui().enabled("driveAdd.connect"));
  EXPECT_FALSE(ui().enabled("driveAdd.options"));
  EXPECT_FALSE(log_.has("PROTOCOL_CREATE"));
  picture("locked");
  ui().click("driveEdit.disconnect");
  ui().click("drives.unmount.ok");
  ui().waitGone("driveEdit.lockBanner");
  EXPECT_TRUE(ui().enabled("driveAdd.connect"));
  EXPECT_FALSE(ui().enabled("driveAdd.protocol"));

  // Cancel in a form takes back what was typed, also in the box that has the focus.
  const ui::DriveFormValues before = state().values;
  press("driveAdd.connect");
  ui().type(field("url.host"), "elsewhere:81");
  press("driveAdd.cancel");
  EXPECT_EQ(state().values, before);
  ui().click("driveAdd.cancel");
  ui().wait("drives.page");
  EXPECT_FALSE(log_.has("cmd=edit_drive"));
}

TEST_F(Editing, ANewPasswordLetsAMountedDrivesFilesGo) {
  system_.agent.AddDrive(token(), StorageRecord("Work", storage_.Drive()));
  const std::string file = mount("Work") + "/plan.txt";
  upload(file, "first");
  for (const std::string word : {"second", "third"}) {
    changePassword(word);
    WriteFile(file, word);
    ui().wait(rowKeyOf("Work") + ".error");
    edit("Work");
    EXPECT_THAT(ui().text("driveAdd.error").toStdString(), HasSubstr("rejected the sign-in"));
    press("driveAdd.connect");
    for (const char* key : {"url.host", "ssl", "user"}) EXPECT_FALSE(ui().enabled(field(key)));
    ui().type(field("password"), word.c_str());
    submit();
    awaitConnected();
    save();
    ui().waitUntil("the upload",
                   [&] { return ReadWholeFile(storage_.folder() / "plan.txt") == word; });
    ui().waitGone(rowKeyOf("Work") + ".error");
  }
}

TEST_F(Editing, AMountedDriveTakesANewPasswordThatNobodyKeeps) {
  JsonObject record = StorageRecord("Work", storage_.Drive());
  record["connect_info"]["values"].Insert("saveuserpassword", JsonOf({{"value", false}}));
  for (const char* key : {"user", "password"}) record["connect_info"]["values"].Remove(key);
  system_.agent.AddDrive(token(), record);
  ui().click(rowKeyOf("Work") + ".action.connect");
  ui().type(field("user"), kServerUser);
  ui().type(field("password"), kServerPassword);
  ui().click("drives.credentials.ok");
  ui().waitText(rowKeyOf("Work") + ".status", "Mounted");
  const std::string file = MountPathOf("Work") + "/plan.txt";
  changePassword("another");
  WriteFile(file, "text");
  ui().wait(rowKeyOf("Work") + ".error");
  edit("Work");
  press("driveAdd.connect");
  ui().type(field("user"), kServerUser);
  ui().type(field("password"), "another");
  submit();
  awaitConnected();
  save();
  ui().waitUntil("the upload",
                 [&] { return ReadWholeFile(storage_.folder() / "plan.txt") == "text"; });
  EXPECT_THAT(recordOf("Work").ToText(), Not(HasSubstr("another")));
}

TEST_F(Editing, AMountedDriveTakesANewKey) {
  Server ssh(ServerKind::kOpenSsh);
  const std::string key = ssh.state() / "id";
  const JsonObject sign_in =
      JsonOf({{"url", ssh.Url("sftp") + "/"}, {"user", kServerUser}, {"key_file", key}});
  system_.agent.AddDrive(
      token(), StorageRecord("Work", {.type = "sftp", .sign_in = FormValues(sign_in.ToText())}));
  const std::string path = mount("Work");
  std::filesystem::remove(key + ".pub");  // From now on it takes only the other.
  ssh.Restart();
  WriteFile(path + "/plan.txt", "text");
  ui().wait(rowKeyOf("Work") + ".error");
  edit("Work");
  press("driveAdd.connect");
  EXPECT_FALSE(ui().enabled(field("user")));
  ui().type(field("key_file"), (key + "_locked").c_str());
  ui().type(field("passphrase"), kSshKeyPassphrase);
  submit();
  awaitConnected();
  save();
  ui().waitUntil("the upload", [&] { return ReadWholeFile(ssh.folder() / "plan.txt") == "text"; });
}

// Before the service, which inherits the fake's address.
struct CloudOfB2 {
  fake::Running<fake::B2> b2_;
};

class EditingB2 : public CloudOfB2, public WizardTest {};

TEST_F(EditingB2, AMountedDriveTakesANewKeyWithItsId) {
  const fake::B2::Key fresh = b2_.MakeKey({"box"});
  const JsonObject sign_in =
      JsonOf({{"account_id", b2_.key().id}, {"application_key", b2_.key().secret}});
  system_.agent.AddDrive(token(), StorageRecord("Work", {.type = "backblazeb2",
                                                         .sign_in = FormValues(sign_in.ToText())}));
  const std::string file = mount("Work") + "/box/plan.txt";
  upload(file, "first");
  b2_.ExpireTokens();
  b2_.Script({.path = "authorize"}, fake::Fault::Answer(fake::Response::Json(
                                        fake::Object({{"code", "bad_auth_token"}}), 401)));
  WriteFile(file, "second");
  ui().wait(rowKeyOf("Work") + ".error");
  edit("Work");
  press("driveAdd.connect");
  ui().type(field("account_id"), fresh.id.c_str());
  ui().type(field("application_key"), fresh.secret.c_str());
  submit();
  awaitConnected();
  save();
  ui().waitUntil("the upload", [&] { return b2_.Contents("plan.txt").size() == 2; });
}

TEST_F(Editing, AnUnsavedPasswordIsAskedForAndIsInNoFile) {
  begin("dav");
  fillSignIn(storageAddress());
  ui().click(field("saveuserpassword"));
  submit();
  awaitConnected();
  save();
  EXPECT_THAT(recordOf("WebDAV")["connect_info"].ToText(), Not(HasSubstr(kServerUser)));

  const QString row = rowKeyOf("WebDAV");
  ui().click(row + ".action.connect");
  ui().click("drives.credentials.cancel");
  ui().waitGone("drives.credentials.dialog");
  EXPECT_FALSE(log_.has("send cmd=connect"));
  ui().click(row + ".action.connect");
  EXPECT_EQ(ui().text(field("url.host")).left(9), "127.0.0.1");
  for (const char* key : {"url.host", "ssl", "saveuserpassword"}) {
    EXPECT_FALSE(ui().enabled(field(key))) << key;
  }
  ui().waitUntil("the focus", [&] { return ui().focusedKey() == field("user"); });
  ui().typeText(kServerUser);
  ui().type(field("password"), kServerPassword);
  picture("credentials");
  ui().click("drives.credentials.ok");
  ui().waitText(row + ".status", "Mounted");
  upload(MountPathOf("WebDAV") + "/new", "hello");

  EXPECT_THAT(recordOf("WebDAV").ToText(), Not(HasSubstr(kServerPassword)));
  EXPECT_THAT(log_.text(), Not(HasSubstr(kServerPassword)));
  EXPECT_EQ(Shell(std::string("grep -rlsa ") + kServerPassword + " ~/Library || true").output, "");
}

// The drive may be a team's, and the passphrase its maintainer's.
TEST_F(Editing, WhoIsAskedForAPasswordCannotReadASavedPassphrase) {
  JsonObject record = StorageRecord("Work", storage_.Drive());
  record.Insert("type", "sftp");
  record.Insert("connect_info", JsonObject(R"({"values": {
    "saveuserpassword": {"value": false}, "passphrase": {"value": "her-word"}}})"));
  system_.agent.AddDrive(token(), record);
  ui().click(rowKeyOf("Work") + ".action.connect");
  EXPECT_EQ(ui().property(field("passphrase"), "text"), "her-word");
  EXPECT_FALSE(ui().has(field("passphrase.reveal")));
  EXPECT_TRUE(ui().has(field("password.reveal")));
}

TEST_F(Editing, TheBrowserAsksAfterARejectionAndFollowsANewRoot) {
  WriteFile(storage_.folder() / "docs/a.txt", "text");
  DriveSpec wrong = storage_.Drive();
  wrong.sign_in = storage_.WrongSignIn();
  system_.agent.AddDrive(token(), StorageRecord("Work", wrong));
  openInBrowser("Work");
  EXPECT_THAT(ui().text("drives.credentials.dialog").toStdString(), HasSubstr("was rejected"));
  EXPECT_EQ(ui().text(field("password")), "");
  ui().type(field("password"), kServerPassword);
  ui().press(Qt::Key_Return);
  ui().wait("browse.row.docs");

  ui().click("shell.nav.drives");
  edit("Work");
  ui().wait("driveAdd.error");
  fillSignIn(storageAddress());
  submit();
  awaitConnected();
  pickFolder("docs");
  save();
  ui().click("shell.nav.browse");
  ui().wait("browse.row.a.txt");

  // The former root has a folder of this name too.
  const TempDir local;
  WriteFile(local / "docs/new.txt", "new");
  await(root().browse.commands.runUploadPaths("Work", {(local / "docs").c_str()}));
  ui().waitGone("browse.table.transfers");
  EXPECT_EQ(ReadFile(storage_.folder() / "docs/docs/new.txt"), "new");
}

TEST_F(Editing, TheBrowserAsksForAnUnsavedPasswordAndStoresNone) {
  WriteFile(storage_.folder() / "a.txt", "text");
  begin("dav");
  fillSignIn(storageAddress());
  ui().click(field("saveuserpassword"));
  ui().type(field("password"), kServerPassword);  // The test of the connection needs it.
  submit();
  awaitConnected();
  save();
  openInBrowser("WebDAV");
  ui().click("drives.credentials.cancel");
  ui().click("browse.retry");
  ui().type(field("user"), kServerUser);
  ui().type(field("password"), kServerPassword);
  ui().click("drives.credentials.ok");
  ui().wait("browse.row.a.txt");
  quit();
  EXPECT_THAT(log_.text(), Not(HasSubstr(kServerPassword)));
  EXPECT_EQ(Shell(std::string("grep -rlsa ") + kServerPassword + " ~/Library || true").output, "");
}

TEST_F(Editing, ATeamsMemberChangesOnlyTheAccountAndCannotReadTheSavedPassword) {
  const std::string alice = system_.NewUser("alice@example.org");
  const std::string bob = system_.NewUser("bob@example.org");
  system_.server.JoinTeam("alice@example.org", "Sales", /*maintainer=*/true);
  system_.server.JoinTeam("bob@example.org", "Sales");
  startAs(alice);
  ui().click("drives.add");
  ui().wait("driveAdd.type.dialog");
  picture("type");
  ui().click("driveAdd.type.team");
  choose("dav");
  fillSignIn(storageAddress());
  submit();
  awaitConnected();
  EXPECT_FALSE(ui().has("driveAdd.location"));
  ui().click("driveAdd.teamLogin.admin");
  picture("team");
  save();
  EXPECT_EQ(recordOf("TEAM_WebDAV").TextAt("color"), "purple");
  system_.server.Publish(alice, rowKeyOf("TEAM_WebDAV").section('.', 2).toInt());
  startAgain();

  startAs(bob);
  edit("TEAM_WebDAV");
  awaitConnected();
  for (const char* key : {"driveAdd.name", "driveAdd.color.blue", "driveAdd.browse"}) {
    EXPECT_FALSE(ui().enabled(key)) << key;
  }
  EXPECT_FALSE(ui().has("driveAdd.teamLogin"));
  press("driveAdd.disconnect");
  press("driveAdd.connect");
  EXPECT_FALSE(ui().enabled(field("url.host")));
  EXPECT_TRUE(ui().enabled(field("ssl_no_verify")));
  EXPECT_TRUE(ui().has("driveForm.group.server.lock"));
  EXPECT_FALSE(ui().has(field("password.reveal")));
  picture("member");
  ui().type(field("password"), "");
  ui().press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(ui().property(field("password"), "text"), "") << "the maintainer's password is back";
  ui().typeText(kServerPassword);
  EXPECT_TRUE(ui().has(field("password.reveal")));
  submit();
  awaitConnected();
  save();
  EXPECT_TRUE(recordOf("TEAM_WebDAV").BoolAt("team_drive_modified_by_member"));
  EXPECT_TRUE(recordOf("TEAM_WebDAV").BoolAt("is_published"));
  upload(mount("TEAM_WebDAV") + "/new", "hello");
}

TEST_F(Editing, ATeamsDriveOpensInTheBrowserOnceItsMemberHasSignedIn) {
  const std::string alice = system_.NewUser("alice@example.org");
  const std::string bob = system_.NewUser("bob@example.org");
  system_.server.JoinTeam("alice@example.org", "Sales", /*maintainer=*/true);
  system_.server.JoinTeam("bob@example.org", "Sales");
  startAs(alice);
  JsonObject record = StorageRecord("TEAM_Work", storage_.Drive());
  record.Insert("item_type", "team");
  system_.agent.AddDrive(alice, record);
  system_.server.Publish(alice, rowKeyOf("TEAM_Work").section('.', 2).toInt());
  startAgain();

  startAs(bob);
  openInBrowser("TEAM_Work");
  EXPECT_THAT(ui().text("browse.failed").toStdString(), HasSubstr("isn’t set up yet"));
  ui().click("shell.nav.drives");
  edit("TEAM_Work");
  press("driveAdd.connect");
  ui().type(field("user"), kServerUser);
  ui().type(field("password"), kServerPassword);
  submit();
  awaitConnected();
  save();
  ui().click("shell.nav.browse");
  ui().wait("browse.emptyFolder");
}

// Such a drive comes from another device.
TEST_F(Editing, ATeamsDriveOfAStorageWithoutALibraryKeepsItsSharedSignIn) {
  const std::string alice = system_.NewUser("alice@example.org");
  system_.server.JoinTeam("alice@example.org", "Sales", /*maintainer=*/true);
  startAs(alice);
  JsonObject record = StorageRecord("TEAM_Work", storage_.Drive());
  record.Insert("type", "s3");
  record.Insert("item_type", "team");
  record.Insert("team_drive_preserve_connection_info", true);
  record["mount_info"].Insert("remote_root", "");
  system_.agent.AddDrive(alice, record);
  edit("TEAM_Work");
  ui().type("driveAdd.name", "Archive");
  save();
  const JsonObject saved = recordOf("TEAM_Archive");
  EXPECT_TRUE(saved.BoolAt("team_drive_preserve_connection_info"));
  EXPECT_EQ(saved.TextAt("mount_info/remote_root", "none"), "");
}

}  // namespace
}  // namespace test
