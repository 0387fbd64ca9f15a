// Mounting, and mounts that outlive the agent or the service.
#include <filesystem>
#include <future>

#include "agent/tests/agent_test.h"
#include "common/keyed_database.h"
#include "common/passphrase.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "platform/profile.h"

namespace test {
namespace {

class Mounts : public AgentTest {
 protected:
  JsonObject AwaitAgentsEvent(const char* method, const std::string& path) {
    return agent.AwaitFsEvent(
        JsonOf({{"method", method}, {"drive", path}, {"origin", "agent_reconcile"}}));
  }

  // A mount of the drive that the agent has not asked for.
  Drive MountOf(const std::string& id, const std::string& name, const std::string& owner) {
    return Drive(name, folders_ / name)
        .With("protocol_info", "drive_guid", agent.Entry(token_, id).TextAt("guid"))
        .With("protocol_info", "user_token", owner);
  }

  void ExpectServes(const std::string& name) {
    WriteFile(MountPathOf(name) + "/proof", name);
    service.AwaitUpload(MountPathOf(name) + "/proof");
    EXPECT_EQ(ReadFile(folders_ / (name + "/proof")), name);
  }

  static JsonObject WithoutSavedPassword(JsonObject record) {
    SetValue(record, "saveuserpassword", JsonObject("false"));
    SetValue(record, "password", JsonObject(R"("")"));
    return record;
  }
  static JsonObject AtStart(JsonObject record, int auto_connect = 2) {
    record["mount_info"].Insert("auto_connect", auto_connect);
    return record;
  }

  const JsonObject typed_password_ =
      JsonOf({{"userpassword", JsonOf({{"save", false}, {"password", kServerPassword}})}});
};

TEST_F(Mounts, AFileReachesTheStorageAndNoSecretReachesTheDisk) {
  ASSERT_EQ(agent.Ask("set_settings", "",
                      JsonOf({{"loglevel", "VERBOSE"}, {"cache_path", folders_ / "cache"}})),
            0);
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Dav", storage.Drive()));

  storage.Freeze();
  auto slow = std::async(std::launch::async, [&] { return agent.Connect(token_, id); });
  agent.AwaitState(token_, id, 1);
  EXPECT_EQ(agent.Connect(token_, id), agent_code::kInTransition);
  storage.Thaw();
  ASSERT_EQ(slow.get(), 0);
  EXPECT_EQ(agent.Connect(token_, id), agent_code::kAlreadyMounted);
  EXPECT_EQ(AskAbout("delete_drive", id), agent_code::kInTransition);
  EXPECT_EQ(agent.Entries(token_).at(0).TextAt("mounted"), MountPathOf("Dav"));
  EXPECT_TRUE(Exists(folders_ / "cache"));

  // A cache on a drive would wait for that drive.
  std::filesystem::create_directory_symlink(MountPathOf("Dav"), folders_ / "link");
  EXPECT_EQ(agent.Ask("set_settings", "", JsonOf({{"cache_path", folders_ / "link/cache"}})),
            agent_code::kBadRequest);
  WriteFile(MountPathOf("Dav") + "/a.txt", "hello");
  agent.Unmount(token_, id);
  EXPECT_EQ(ReadFile(storage.folder() / "a.txt"), "hello");
  EXPECT_FALSE(platform::IsMounted(MountPathOf("Dav")));
  EXPECT_FALSE(agent.Entry(token_, id).Find("state"));
  EXPECT_EQ(agent.Disconnect(token_, id), 0);
  EXPECT_EQ(FilesWith(token_) + FilesWith(kServerPassword), "");
  EXPECT_THAT(agent.Events(JsonOf({{"cmd", "fs_event"}})), IsEmpty());
}

TEST_F(Mounts, OneTimeValuesServeOneMountAndAreNotStored) {
  ApacheStorage storage;
  const std::string dav =
      agent.AddDrive(token_, WithoutSavedPassword(StorageRecord("Dav", storage.Drive())));
  const Server ssh(ServerKind::kOpenSsh);
  const JsonObject sign_in = JsonOf({{"url", ssh.Url("sftp") + "/"},
                                     {"user", kServerUser},
                                     {"key_file", (ssh.state() / "id_locked").native()},
                                     {"passphrase", "the saved one"}});
  JsonObject ssh_record =
      StorageRecord("Ssh", {.type = "sftp", .sign_in = FormValues(sign_in.ToText())});
  const std::string sftp = agent.AddDrive(token_, ssh_record);
  const auto stored = [&] {
    return agent.Record(token_, dav).ToText() + agent.Record(token_, sftp).ToText();
  };
  const std::string before = stored();

  EXPECT_NE(agent.Connect(token_, dav), 0);
  EXPECT_EQ(agent.Connect(token_, dav, typed_password_), 0);
  const JsonObject code = JsonOf({{"save", false}, {"passphrase", kSshKeyPassphrase}});
  EXPECT_EQ(agent.Connect(token_, sftp, JsonOf({{"keyfile_passphrase", code}})), 0);
  agent.Unmount(token_, sftp);
  EXPECT_EQ(stored(), before);

  // One that comes with the record waits here, through refreshes, for its mount.
  ssh_record["connect_info"]["values"].Insert(
      "passphrase",
      JsonOf({{"id", "passphrase"}, {"value", kSshKeyPassphrase}, {"will_delete", true}}));
  ASSERT_EQ(agent.EditDrive(token_, sftp, ssh_record), 0);
  AwaitPush(token_);
  EXPECT_FALSE(server.Drives(token_).at(1).Find("info/connect_info/values/passphrase"));
  EXPECT_EQ(agent.Connect(token_, sftp), 0);
  EXPECT_FALSE(agent.Record(token_, sftp).Find("connect_info/values/passphrase"));
}

TEST_F(Mounts, ANewPasswordReachesAMountThatCouldNotTakeItAtOnce) {
  ApacheStorage storage;
  JsonObject record = StorageRecord("Dav", storage.Drive());
  const std::string id = agent.AddDrive(token_, record);
  storage.Freeze();
  auto slow = std::async(std::launch::async, [&] { return agent.Connect(token_, id); });
  agent.AwaitState(token_, id, 1);
  SetValue(record, "password", JsonObject(R"("second")"));
  ASSERT_EQ(agent.EditDrive(token_, id, record), 0);
  storage.Thaw();
  ASSERT_EQ(slow.get(), 0);
  agent.AwaitEvent(JsonOf({{"op", "item_updated"}, {"from", "agent"}, {"item_pk", id}}));
  Shell("echo \"peer:$(openssl passwd -apr1 second)\" > '" +
        (storage.folder() / "../../state/basic").native() + "'");
  WriteFile(MountPathOf("Dav") + "/a.txt", "hello");
  service.AwaitUpload(MountPathOf("Dav") + "/a.txt");
  EXPECT_EQ(ReadFile(storage.folder() / "a.txt"), "hello");
}

TEST_F(Mounts, AMountThatHasHadAKeySignsInWithAPassword) {
  Server ssh(ServerKind::kOpenSsh);
  const std::string key = ssh.state() / "id";
  const auto sign_in = [&](const char* name, const std::string& value) {
    return JsonOf({{"url", ssh.Url("sftp") + "/"}, {"user", kServerUser}, {name, value}}).ToText();
  };
  JsonObject record =
      StorageRecord("Ssh", {.type = "sftp", .sign_in = FormValues(sign_in("key_file", key))});
  const std::string id = agent.AddDrive(token_, record);
  const std::string file = agent.Mount(token_, id) + "/a.txt";
  std::filesystem::remove(key + ".pub");  // From now on the server refuses it.
  ssh.Restart();
  record.Insert("connect_info", JsonObject(FormValues(sign_in("password", kServerPassword))));
  ASSERT_EQ(agent.EditDrive(token_, id, record), 0);
  agent.AwaitEvent(JsonOf({{"op", "item_updated"}, {"from", "agent"}, {"item_pk", id}}));
  WriteFile(file, "hello");
  service.AwaitUpload(file);
  EXPECT_EQ(ReadFile(ssh.folder() / "a.txt"), "hello");
}

TEST_F(Mounts, AKilledAgentKnowsItsAccountAtOnceAndAdoptsOnlyItsMounts) {
  const std::string id = AddFolder("Work"), other = AddFolder("Other");
  const std::string path = agent.Mount(token_, id);
  // Of an account that the agent has not remembered.
  const Drive foreign = service.Mount(MountOf(other, "Foreign", "another's"));
  const Drive of_nobody = service.Mount(Drive("Nobody", folders_ / "Other"));
  agent.Stop(SIGKILL);
  ExpectServes("Work");

  kill(service.pid(), SIGSTOP);  // So that the test listens before the event comes.
  agent.Start();
  EXPECT_THAT(agent.Names(token_), ElementsAre("Work", "Other"));
  EXPECT_EQ(agent.Connect(token_, id), agent_code::kInTransition);
  kill(service.pid(), SIGCONT);

  const JsonObject event = AwaitAgentsEvent("connected", path);
  EXPECT_EQ(event.TextAt("name"), "Work");
  // An event of the foreign mounts may come before the first look.
  EXPECT_THAT(event.TextAt("reason"), testing::AnyOf("startup", "service_event"));
  EXPECT_EQ(agent.State(token_, id), 2);
  EXPECT_EQ(agent.State(token_, other), 0);
  EXPECT_TRUE(Eventually([&] { return !foreign.IsMounted(); }));
  EXPECT_TRUE(of_nobody.IsMounted());
  // One that was still mounting then.
  const Drive late = service.Mount(MountOf(other, "Late", "another's"));
  EXPECT_TRUE(Eventually([&] { return !late.IsMounted(); }));
  agent.Unmount(token_, id);
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST_F(Mounts, AfterAKilledServiceThoseThatCanComeBackDo) {
  const std::string id = AddFolder("Work"), dropped = AddFolder("Dropped"),
                    typed = AddFolder("Typed");
  agent.Mount(token_, id);
  agent.Mount(token_, dropped);
  ASSERT_EQ(agent.Connect(token_, typed, typed_password_), 0);

  // Before the machine was restarted, a service with this process id has ended in good order.
  ASSERT_TRUE(WritePrivateProfileString("NET", "ENDED", "boot " + std::to_string(service.pid()),
                                        GetSettingsPath("ts3svc.ini")));
  service.Stop(SIGKILL);
  agent.AwaitState(token_, id, 1);
  EXPECT_EQ(agent.Connect(token_, id), agent_code::kInTransition);
  EXPECT_EQ(agent.Disconnect(token_, dropped), 0);
  ASSERT_TRUE(Eventually([] { return !platform::IsMounted(MountPathOf("Work")); }));
  service.Start();

  agent.AwaitState(token_, id, 2);
  ExpectServes("Work");
  EXPECT_EQ(AwaitAgentsEvent("disconnected", MountPathOf("Typed")).TextAt("reason"), "restore");
  EXPECT_EQ(agent.State(token_, typed), 0);
  EXPECT_EQ(agent.State(token_, dropped), 0);
}

TEST_F(Mounts, WhenServiceAndAgentDieTogetherTheirDrivesComeBack) {
  const std::string id = AddFolder("Work");
  agent.Mount(token_, id);
  KeyedDatabase stored(GetSettingsPath("drives.dat"), *GetPassphrase("drives"));
  EXPECT_TRUE(Eventually([&] { return stored.Query("SELECT * FROM mounts").size() == 1; }));
  agent.Stop(SIGKILL);
  service.Stop(SIGKILL);
  service.Start();
  agent.Start();
  agent.AwaitState(token_, id, 2);
  ExpectServes("Work");

  // But not after an end in good order.
  agent.Stop(SIGTERM);
  service.Stop(SIGTERM);
  service.Start();
  agent.Start();
  agent.AwaitReady();
  EXPECT_EQ(agent.State(token_, id), 0);
}

TEST_F(Mounts, ASignOutWaitsForASilentService) {
  const std::string id = AddFolder("Work"), path = agent.Mount(token_, id);
  kill(service.pid(), SIGSTOP);
  agent.AwaitState(token_, id, 1);
  auto logout = std::async(std::launch::async, [&] { return AskAs("logout_tscore", getpid()); });
  EXPECT_EQ(logout.wait_for(std::chrono::seconds(2)), std::future_status::timeout);
  kill(service.pid(), SIGCONT);
  EXPECT_EQ(logout.get(), 0);
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST_F(Mounts, AServiceThatWasOnlySilentKeepsItsMountsAndCanEndThem) {
  const std::string kept = AddFolder("Kept"), ended = AddFolder("Ended");
  const std::string kept_path = agent.Mount(token_, kept), ended_path = agent.Mount(token_, ended);
  kill(service.pid(), SIGSTOP);
  agent.AwaitState(token_, ended, 1);
  auto unmount = std::async(std::launch::async, [&] { return agent.Disconnect(token_, ended); });
  agent.AwaitState(token_, ended, 3);
  kill(service.pid(), SIGCONT);

  EXPECT_EQ(unmount.get(), 0);
  EXPECT_FALSE(platform::IsMounted(ended_path));
  EXPECT_EQ(AwaitAgentsEvent("connected", kept_path).TextAt("reason"), "restore");
  EXPECT_EQ(service.Events(JsonOf({{"data", JsonOf({{"method", "connect"}})}})).size(), 2u);
}

TEST_F(Mounts, WhatWasEndedOnPurposeStaysOff) {
  const std::string by_hand = AddFolder("Hand"), with_service = AddFolder("Service");
  ASSERT_EQ(Shell("umount '" + agent.Mount(token_, by_hand) + "'").status, 0);
  agent.AwaitState(token_, by_hand, 0);

  agent.Mount(token_, with_service);
  service.Stop(SIGTERM);
  agent.AwaitState(token_, with_service, 0);
  service.Start();
  // Once it has adopted this, the agent has compared its table with the new service's list.
  const std::string witness = AddFolder("Witness");
  service.Mount(MountOf(witness, "Witness", token_));
  agent.AwaitState(token_, witness, 2);
  EXPECT_EQ(agent.State(token_, by_hand) + agent.State(token_, with_service), 0);
}

TEST_F(Mounts, AnEjectedOneIsUnmountingWhileItsUploadsGoOn) {
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Dav", storage.Drive()));
  const std::string path = agent.Mount(token_, id);
  service.WriteUnsent(storage, path + "/a.txt", "hello");
  ASSERT_EQ(Shell("umount '" + path + "'").status, 0);
  // The interfaces hear of it, though the service is silent until the uploads have ended.
  agent.AwaitEvent(JsonOf({{"cmd", "protocol_msg"}, {"item_pk", id}, {"ovuser_token", token_}}));
  EXPECT_EQ(agent.State(token_, id), 3);
  storage.Thaw();
  agent.AwaitState(token_, id, 0);
  EXPECT_EQ(ReadFile(storage.folder() / "a.txt"), "hello");
}

TEST_F(Mounts, TheLastInterfaceToQuitUnmountsAfterTheUploads) {
  ApacheStorage storage;
  const std::string id = agent.AddDrive(token_, StorageRecord("Dav", storage.Drive()));
  const std::string path = agent.Mount(token_, id);
  ASSERT_EQ(agent.Ask("query_tscore", token_, {}, JsonOf({{"process_id", service.pid()}})), 0);
  EXPECT_EQ(AskAs("quit_ui", service.pid()), 0);
  EXPECT_EQ(agent.State(token_, id), 2);

  service.WriteUnsent(storage, path + "/a.txt", "hello");
  auto quit = std::async(std::launch::async, [&] { return AskAs("quit_ui", getpid()); });
  service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
  storage.Thaw();

  EXPECT_EQ(quit.get(), 0);
  EXPECT_FALSE(platform::IsMounted(path));
  EXPECT_EQ(ReadFile(storage.folder() / "a.txt"), "hello");
  EXPECT_TRUE(IsSignedIn(token_));
}

TEST_F(Mounts, AnInterfaceThatComesBackDuringAQuitHasItsDrives) {
  ApacheStorage storage;
  const std::string busy = agent.AddDrive(token_, AtStart(StorageRecord("Dav", storage.Drive()))),
                    idle = agent.AddDrive(token_, AtStart(Folder("Idle")));
  const std::string path = agent.Mount(token_, busy);
  agent.Mount(token_, idle);
  service.WriteUnsent(storage, path + "/a.txt", "hello");
  auto quit = std::async(std::launch::async, [&] { return AskAs("quit_ui", getpid()); });
  service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
  ASSERT_EQ(agent.Ask("mount_at_start", token_, JsonOf({})), 0);
  EXPECT_EQ(quit.get(), 0);
  storage.Thaw();
  agent.AwaitState(token_, idle, 2);
  EXPECT_EQ(agent.State(token_, busy), 2);
}

TEST_F(Mounts, OneThatGetsAnotherStorageElsewhereStaysOffWhenTheUserTakesItOffOrQuits) {
  for (const bool by_hand : {true, false}) {
    ApacheStorage storage;
    const std::string name = by_hand ? "Hand" : "Quit";
    const std::string id = agent.AddDrive(token_, StorageRecord(name, storage.Drive()));
    const std::string path = agent.Mount(token_, id);
    AwaitPush(token_);
    service.WriteUnsent(storage, path + "/a.txt", "hello");
    server.Call("PUT", "/api/v1/drives/" + id + "/", token_, JsonOf({{"info", Folder(name)}}));
    service.AwaitFsEvent(JsonOf({{"method", "failed_to_disconnect"}}));
    agent.AwaitState(token_, id, 2);
    auto off = std::async(std::launch::async, [&] {
      return by_hand ? agent.Disconnect(token_, id, /*force=*/true) : AskAs("quit_ui", getpid());
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    storage.Thaw();
    EXPECT_EQ(off.get(), 0);
    agent.AwaitEvent(JsonOf({{"op", "item_updated"}, {"item_pk", std::stoi(id)}}));
    EXPECT_EQ(agent.State(token_, id), 0) << name;
  }
}

TEST_F(Mounts, AtStartOnlyTheChosenOnesAreMountedAndHangingOnesBlockNobody) {
  ApacheStorage storage;
  JsonObject climber = AtStart(Folder("x"));
  climber["mount_info"].Insert("name", "../x");
  for (const JsonObject& skipped : {Folder("Never"), AtStart(Folder("Boot"), 1), climber,
                                    WithoutSavedPassword(AtStart(Folder("Typed")))}) {
    agent.AddDrive(token_, skipped, kLocally);
  }
  std::vector<std::string> slow;
  for (const char* name : {"a", "b", "c", "d", "e", "f"}) {
    slow.push_back(agent.AddDrive(token_, AtStart(StorageRecord(name, storage.Drive()))));
  }
  const std::string by_hand = AddFolder("Hand");

  const std::string healthy = agent.AddDrive(token_, AtStart(Folder("Healthy")));

  storage.Freeze();
  ASSERT_EQ(agent.Ask("mount_at_start", token_, JsonOf({})), 0);
  agent.AwaitState(token_, healthy, 2);
  for (const std::string& id : slow) agent.AwaitState(token_, id, 1);
  EXPECT_EQ(agent.Ask("get_agent_status"), AGENT_READY);
  agent.Mount(token_, by_hand);
  storage.Thaw();

  for (const std::string& id : slow) agent.AwaitState(token_, id, 2);
  const JsonObject attempt = JsonOf({{"data", JsonOf({{"method", "connect"}})}});
  EXPECT_EQ(service.Events(attempt).size(), slow.size() + 2);
}

}  // namespace
}  // namespace test
