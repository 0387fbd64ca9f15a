#include <gmock/gmock.h>
#include <unistd.h>

#include "ui/desktop/tests/fake_desktop.h"
#include "ui/drives/drives_visit.h"
#include "ui/drives/mount_targets.h"
#include "ui/drives/tests/scripted_drives.h"
#include "ui/l10n/localization_scope.h"
#include "ui/log/log_path.h"
#include "ui/prefs/tests/fresh_prefs.h"
#include "ui/shell/shell.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"

namespace ui {
namespace {

using namespace std::chrono_literals;
using enum DriveState;
using test::await;
using test::settle;

constexpr auto kStale = FskitMountFailureReason::staleMountRecord;

class Flows : public testing::Test {
 protected:
  Flows() {
    script_.list("1", "Work");
    drives_.links.clearToken = [this](bool by_user) { ends_ << (by_user ? "user" : "forced"); };
    drives_.links.restartSignIn = [this] { shell_.signedIn.set(false); };
  }

  void show() {
    shell_.signedIn.set(true);
    visit_.emplace(drives_);
    settle();
  }
  void press(DriveAction action) {
    spawn(visit_->run("1", action));
    settle();
  }
  QString openDialog() {
    settle();
    return shell_.dialogs.topAlert() ? shell_.dialogs.topAlert()->alert().key : "none";
  }
  void reply(const QString& answer) {
    ASSERT_TRUE(shell_.dialogs.top()) << answer.toStdString();
    shell_.dialogs.top()->close(answer);
    settle();
  }
  Drive work() const { return controller_.find("1").value(); }
  MountFailure failure() const { return drives_.errors.of("1").value(); }
  size_t count(const std::string& command) const { return script_.sent(command).size(); }

  test::FreshPrefs prefs_;
  test::ManualClock clock_;
  test::FakeDesktop desktop_;
  Shell shell_{clock_};
  LocalizationScope l10n_{std::vector{Locale{"en"}}};
  test::ScriptedDrives script_{clock_, shell_, l10n_, desktop_};
  Drives& drives_ = script_.drives;
  DrivesController& controller_ = drives_.controller;
  std::optional<DrivesVisit> visit_;
  QStringList ends_;
};

TEST_F(Flows, ABurstOfEventsCostsOneReadAndOthersNone) {
  show();
  const auto push = [&](const char* owner, const char* guid) {
    script_.agent.publish(JsonOf({{"cmd", "push_msg"},
                                  {"op", "item_updated"},
                                  {"ovuser_token", owner},
                                  {"item_guid", guid}}));
  };
  push("another's", "g");
  push("token", "ORDER_DRIVE");
  EXPECT_EQ(clock_.pending(), 0);
  for (int i = 0; i < 5; ++i) {
    push("token", "g");
    script_.pushMountResult("Work", 0);
    clock_.advance(199ms);
  }
  EXPECT_EQ(count("get_drives_list"), 1u);
  clock_.advance(1ms);
  EXPECT_EQ(count("get_drives_list"), 2u);
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(Flows, AnOvertakenReadDoesNotBringBackTheOldList) {
  show();
  const auto slow = script_.answerLater("get_drives_list");
  spawn(controller_.refresh());
  await(controller_.refresh());
  slow.complete(
      test::reply(0, JsonOf({{"body", JsonOf({{"list", JsonObject::GetEmptyArray()}})}})));
  settle();
  EXPECT_EQ(shell_.driveCount.state(), 1);
  EXPECT_FALSE(controller_.state().loading);
}

TEST_F(Flows, ARestartOfTheServicesKeepsTheListAndReadsItWhenTheGateIsThrough) {
  int asked = 0;
  drives_.links.mountAtStart = [&] { return ++asked, readyTask(); };
  show();
  const auto reply = script_.answerLater("connect");
  press(DriveAction::connect);
  script_.gate.set({BootstrapStage::connectingAgent});
  reply.complete(test::reply(-5));
  await(controller_.refresh());
  EXPECT_EQ(count("get_drives_list"), 1u);
  EXPECT_EQ(shell_.driveCount.state(), 1);
  script_.gate.set({BootstrapStage::ready});
  settle();
  EXPECT_EQ(work().state, disconnected);
  EXPECT_FALSE(drives_.errors.of("1"));
  EXPECT_EQ(asked, 1);
}

TEST_F(Flows, OnlyTheOwnLogoutEndsTheSessionAndOnce) {
  show();
  const auto logout = [&](const char* owner, int process) {
    script_.agent.publish(JsonOf(
        {{"cmd", "push_msg"}, {"op", "logout"}, {"ovuser_token", owner}, {"to_process", process}}));
    settle();
  };
  logout("another's", 0);
  logout("token", getpid() + 1);
  script_.answer("logout_tscore", -1);
  EXPECT_FALSE(await(controller_.logout()));
  EXPECT_TRUE(shell_.signedIn.state());
  logout("token", 0);
  logout("token", 0);
  EXPECT_FALSE(shell_.driveCount.state());

  shell_.signedIn.set(true);
  EXPECT_TRUE(await(controller_.logout()));
  script_.answer("get_drives_list", -1002);
  shell_.signedIn.set(true);
  settle();
  EXPECT_EQ(ends_.join(' '), "forced user forced");
  EXPECT_THROW(await(controller_.whenLoaded()), DrivesAuthException);
}

TEST_F(Flows, ASignOutThatAReadIsTheFirstToFindEndsWithTheAgentsAnswer) {
  script_.setState("1", connected);
  show();
  const auto reply = script_.answerLater("logout_tscore");
  spawn(controller_.logout());
  script_.answer("get_drives_list", -1002);
  await(controller_.refresh());
  EXPECT_EQ(ends_.join(' '), "");
  // It may wait for uploads for long.
  EXPECT_EQ(work().state, disconnecting);
  EXPECT_FALSE(controller_.state().error);
  // A restart of the services, which is offered for a slow unmount, would cut them.
  clock_.advance(1min);
  EXPECT_TRUE(drives_.slowUnmounts.state().empty());
  reply.complete(test::reply(0));
  settle();
  EXPECT_EQ(ends_.join(' '), "user");
}

TEST_F(Flows, AnUnmountOfTheAgentsOwnAccordOffersNoRestartAndItsFailureShows) {
  script_.setState("1", disconnecting);
  show();
  clock_.advance(1min);
  EXPECT_TRUE(drives_.slowUnmounts.state().empty());
  script_.setState("1", connected);
  script_.service.publish(
      JsonOf({{"cmd", "fs_event"}, {"data", JsonOf({{"method", "failed_to_disconnect"}})}}));
  clock_.advance(200ms);
  EXPECT_EQ(work().state, connected);
}

TEST_F(Flows, EachReplyToAMountLeavesItsRecord) {
  using enum MountFailureKind;
  show();
  const std::pair<int, std::optional<MountFailureKind>> cases[] = {
      {-1007, busy}, {-1006, std::nullopt}, {-3, backend}, {1, transport}, {0, mountMissing}};
  for (const auto& [code, kind] : cases) {
    script_.mountsAreReal = false;
    if (code == 1) script_.lose("connect");
    if (code < 0) script_.answer("connect", code);
    press(DriveAction::connect);
    const auto failure = drives_.errors.of("1");
    EXPECT_EQ(failure ? std::optional(failure->kind) : std::nullopt, kind) << code;
    EXPECT_EQ(work().state, code == 0 ? connected : disconnected) << code;
  }
  script_.mountsAreReal = true;
  await(controller_.refresh());
  EXPECT_FALSE(drives_.errors.of("1"));
}

// An edit that is saved meanwhile may move the drive into the account, or out of it.
TEST_F(Flows, AMountOrUnmountEndsAlsoUnderTheDrivesNewId) {
  show();
  for (const bool mount : {true, false}) {
    const QString old_id = mount ? "1" : "2", new_id = mount ? "2" : "3";
    const auto reply = script_.answerLater(mount ? "connect" : "disconnect");
    const Drive drive = controller_.find(old_id).value();
    mount ? spawn(controller_.connectDrive(drive))
          : spawn(controller_.disconnectDrive(drive, false));
    settle();
    script_.list(new_id.toStdString(), "Work", mount ? connected : disconnected);
    controller_.adoptNewDriveId(old_id, new_id);
    await(controller_.refresh());
    EXPECT_EQ(controller_.find(new_id)->state, mount ? connecting : disconnecting);
    reply.complete(test::reply(0));
    settle();
    EXPECT_EQ(controller_.find(new_id)->state, mount ? connected : disconnected);
  }
}

TEST_F(Flows, AnEjectIsNoFailureAlsoWhenACheckSeesItFirst) {
  script_.setState("1", connected);
  script_.mountsAreReal = false;
  show();
  const JsonObject data =
      JsonOf({{"method", "disconnected"}, {"drive", work().mountPath->toStdString()}});
  script_.service.publish(JsonOf({{"cmd", "fs_event"}, {"data", data}}));
  await(controller_.refresh());  // The agent has not heard of it yet.
  script_.setState("1", disconnected);
  clock_.advance(200ms);
  EXPECT_FALSE(drives_.errors.of("1"));
}

TEST_F(Flows, ARefusedSignInIsToldOnceAndStaysUntilThereIsANewOne) {
  const RefusedSignIns& refusals = drives_.refusedSignIns;
  QStringList told;
  QObject::connect(&refusals, &RefusedSignIns::refused, [&](const QString& name) { told << name; });
  script_.list("2", "Home", connected);
  script_.setState("1", connected);
  show();
  const auto repeat = [&](const char* result) {
    for (const char* id : {"1", "1", "2"}) {
      const std::string volume = controller_.find(id)->mountPath->toStdString();
      script_.service.publish(
          JsonOf({{"cmd", "fs_event"},
                  {"data", JsonOf({{"method", "error"}, {"path", volume}, {"message", result}})}}));
    }
  };
  const auto is_refused = [&] { return refusals.state().contains(work().guid); };
  repeat("AERROR::TIMEDOUT");
  EXPECT_FALSE(is_refused());
  repeat("AERROR::AUTH_FAILED");
  EXPECT_TRUE(is_refused());
  EXPECT_EQ(told.join(' '), "Work Home");

  // What else fails, and then doesn't, is no new sign-in.
  drives_.errors.record("1", MountFailure::of(MountFailureKind::openFailed));
  drives_.errors.clear("1");
  await(controller_.refresh());
  EXPECT_TRUE(is_refused());

  script_.agent.publish(JsonOf({{"cmd", "protocol_msg"}, {"op", "item_updated"}, {"item_pk", 1}}));
  EXPECT_FALSE(is_refused());
  repeat("AERROR::AUTH_FAILED");
  EXPECT_EQ(told.join(' '), "Work Home Work");
  script_.setState("1", disconnected);
  await(controller_.refresh());
  EXPECT_FALSE(is_refused());
}

TEST_F(Flows, ANameThatIsNoFolderSendsNothing) {
  script_.list("1", "../etc");
  show();
  press(DriveAction::connect);
  EXPECT_EQ(failure().error, MountError::wrongParam);
  EXPECT_EQ(count("connect"), 0u);
}

TEST_F(Flows, APushedReasonReachesTheRecordInAnyOrder) {
  show();
  for (const int moment : {0, 1, 2}) {
    const auto reply = script_.answerLater("connect"),
               list = script_.answerLater("get_drives_list");
    press(DriveAction::connect);
    if (moment == 0) script_.pushMountResult("Work", -5, "stale_mount_record");
    reply.complete(test::reply(-5));
    settle();
    if (moment == 1) script_.pushMountResult("Work", -5, "stale_mount_record");
    list.complete(test::reply(-1));
    settle();
    if (moment == 2) script_.pushMountResult("Work", -5, "stale_mount_record");
    EXPECT_EQ(failure().reason, kStale) << moment;
  }
}

TEST_F(Flows, OtherNamesAreTriedWhileTheyAreBlockedToo) {
  script_.list("2", "work 2");
  show();
  const auto mount = [&] {
    spawn(visit_->connectUnderOtherName("1"));
    settle();
    EXPECT_TRUE(shell_.dialogs.topAlert()->alert().texts[0].text.contains("/Volumes/Work 3_"));
    reply("drives.mountOtherName.ok");
  };
  for (const char* name : {"Work 3", "Work 4", "Work 5"}) {
    script_.answer("connect", -5, JsonOf({{"mount_name_override", name}}));
  }
  mount();
  for (int i = 0; i < 3; ++i) {
    script_.pushMountResult("Work", -5, "stale_mount_record");
    settle();
  }
  EXPECT_EQ(script_.sent("connect").at(2).TextAt("data/mount_name_override"), "Work 5");
  EXPECT_TRUE(failure().otherNameExhausted);

  script_.answer("connect", -5);  // An agent that doesn't know other names.
  mount();
  clock_.advance(2s);
  EXPECT_EQ(count("connect"), 4u);
  EXPECT_TRUE(failure().otherNameExhausted);
}

TEST_F(Flows, ATwoFactorCodeIsAskedForUntilItFitsOrTheUserGivesUp) {
  script_.list("1", "Work", disconnected,
               JsonObject(R"({"connect_info":{"values":{"saveuserpassword":{"value":false}}}})"));
  drives_.links.askCredentials = [](Drive, QPointer<QObject>) {
    return readyTask(std::optional(JsonOf({{"password", "secret"}})));
  };
  show();
  for (int i = 0; i < 3; ++i) script_.answer("connect", -16);
  press(DriveAction::connect);
  reply("");
  EXPECT_FALSE(drives_.errors.of("1"));
  press(DriveAction::connect);
  reply("111");
  reply("222");
  EXPECT_EQ(work().state, connected);
  const JsonObject request = script_.sent("connect").back();
  EXPECT_EQ(request["data"]["keyfile_passphrase"].ToText(), R"({"passphrase":"222","save":false})");
  EXPECT_EQ(request["data"]["userpassword"].ToText(), R"({"password":"secret","save":false})");
}

TEST_F(Flows, EachGateStopsTheMountWithItsDialog) {
  const auto status = [](const char* json) { return parseFskitStatus(json); };
  const struct {
    const char* info;
    FskitStatusResult status;
    const char* dialog;
  } cases[] = {
      {R"({"item_type":"team"})", {}, "drives.teamSetup.dialog"},
      {R"({"mount_info":{"mount_type":"local drive"}})", status(R"({"effective":"fskit"})"),
       "drives.localConvert.dialog"},
      {R"({"type":"localdisk"})", status(R"({"effective":"fskit"})"),
       "drives.localDiskUnsupported.dialog"},
      {"{}", status(R"({"effective":"unavailable"})"), "drives.fskitEnable.dialog"},
      {"{}", status(R"({"effective":"unavailable","onboarding":"not_registered"})"),
       "drives.fskitNotRegistered.dialog"},
  };
  drives_.links.role.set({.multiUser = true});
  show();
  for (const auto& one : cases) {
    script_.list("1", "Work", disconnected, JsonObject(one.info));
    script_.status = one.status;
    await(controller_.refresh());
    press(DriveAction::connect);
    press(DriveAction::connect);
    EXPECT_EQ(openDialog(), one.dialog);
    reply("");
    EXPECT_EQ(openDialog(), "none");
  }
  EXPECT_EQ(count("connect"), 0u);
}

TEST_F(Flows, ALocalDriveIsConvertedOnlyWhereItCannotMountAndMountedOnceThatIsSaved) {
  script_.list("1", "Work", disconnected,
               JsonObject(R"({"mount_info":{"mount_type":"local drive"}})"));
  show();
  press(DriveAction::connect);
  EXPECT_EQ(count("edit_drive"), 0u);
  EXPECT_EQ(work().state, connected);

  script_.list("1", "Work", disconnected,
               JsonObject(R"({"mount_info":{"mount_type":"local drive"}})"));
  script_.status = parseFskitStatus(R"({"effective":"fskit"})");
  await(controller_.refresh());
  script_.answer("edit_drive", -1);
  press(DriveAction::connect);
  reply("drives.localConvert.ok");
  EXPECT_EQ(failure().message, l10n_.texts().localConvertFailed());
  EXPECT_EQ(count("connect"), 1u);
  press(DriveAction::retry);
  reply("drives.localConvert.ok");
  EXPECT_EQ(script_.sent("edit_drive").back().TextAt("data/info/mount_info/mount_type"),
            "network drive");
  EXPECT_EQ(work().state, connected);
}

TEST_F(Flows, TheOnboardingComesOnceButAgainAfterAFailedQuery) {
  script_.status = FskitStatusResult::failed("timeout");
  show();
  script_.status =
      parseFskitStatus(R"({"effective":"unavailable","onboarding":"enable_extension"})");
  show();
  EXPECT_EQ(openDialog(), "drives.fskitEnable.dialog");
  auto closed = drives_.guidance.whenClosed();
  press(DriveAction::connect);
  EXPECT_EQ(shell_.dialogs.state().size(), 1u);
  EXPECT_FALSE(closed.isReady());
  desktop_.opens = false;
  reply("drives.fskitEnable.open");
  EXPECT_TRUE(closed.isReady());
  EXPECT_EQ(desktop_.addresses.size(), 3);
  show();
  EXPECT_EQ(openDialog(), "none");
}

TEST_F(Flows, AfterAnUpdateAMountWaitsForTheRestOf30Seconds) {
  script_.status = parseFskitStatus(R"({"effective":"fskit","onboarding":"none"})");
  drives_.probes.installTime = [installed = clock_.now() - 10s] { return installed; };
  show();
  press(DriveAction::connect);
  clock_.advance(19999ms);
  EXPECT_TRUE(drives_.settling.state());
  EXPECT_EQ(count("connect"), 0u);
  clock_.advance(1ms);
  EXPECT_EQ(work().state, connected);
  EXPECT_FALSE(drives_.settling.state());
  EXPECT_EQ(fskitInstallSettleWait(clock_.now() + 1h, clock_.now()), 30s);
}

TEST_F(Flows, TheSpaceIsReadAgainUntilItChangesAndThenNoTimerRuns) {
  drives_.links.openExplorer = [] { return readyTask(true); };
  script_.space = {100, 100};
  show();
  press(DriveAction::connect);
  EXPECT_EQ(desktop_.opened, QStringList(*mountTargetOf(work())));
  clock_.advance(12s);
  script_.space = {40, 100};
  EXPECT_EQ(work().usage->freeBytes, 100);
  clock_.advance(1s);
  EXPECT_EQ(work().usage->freeBytes, 40);
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(Flows, TheSpaceOfTheFolderBelowADriveIsNotTheDrives) {
  script_.setState("1", connected);
  script_.space = {100, 100};
  show();
  script_.mountsAreReal = false;
  spawn(drives_.controller.refreshUsage(work()));
  clock_.advance(2s);
  EXPECT_FALSE(work().usage);
  script_.mountsAreReal = true;
  spawn(drives_.controller.refreshUsage(work()));
  EXPECT_EQ(work().usage->freeBytes, 100);
}

TEST_F(Flows, TheSpaceIsThereAfterARestartOfTheServicesAndWhenALostMountIsBack) {
  script_.setState("1", connected);
  script_.space = {100, 100};
  show();
  const auto restart = [&] {
    script_.gate.set({BootstrapStage::connectingAgent});
    script_.gate.set({BootstrapStage::ready});
    settle();
  };
  restart();
  EXPECT_TRUE(work().usage);
  script_.mountsAreReal = false;
  restart();
  EXPECT_FALSE(work().usage);
  script_.mountsAreReal = true;
  script_.pushMountResult("Work", 0);
  settle();
  EXPECT_TRUE(work().usage);
}

TEST_F(Flows, FailedUploadsAskAlsoWhenTheUserWantsNoQuestions) {
  script_.setState("1", connected);
  drives_.skipUnmountConfirm.set();
  drives_.links.failedUploadsOn = [](const QString&, const QString&) { return 3; };
  show();
  press(DriveAction::disconnect);
  EXPECT_TRUE(
      shell_.dialogs.topAlert()->alert().texts.at(1).text.startsWith("Files not uploaded: 3."));
  reply("drives.unmount.cancel");
  EXPECT_EQ(count("disconnect"), 0u);

  script_.status.effective = FskitEffective::fskit;  // There they survive.
  script_.answer("disconnect", -11);
  press(DriveAction::disconnect);
  EXPECT_EQ(shell_.dialogs.topAlert()->alert().title, "Files are open");
  reply("drives.unmountForce.ok");
  EXPECT_TRUE(script_.sent("disconnect").back().BoolAt("force"));
}

TEST_F(Flows, AnUnansweredUnmountIsToldUntilTheListShowsItDone) {
  script_.setState("1", connected);
  drives_.skipUnmountConfirm.set();
  show();
  script_.lose("disconnect");
  press(DriveAction::disconnect);
  EXPECT_EQ(failure().kind, MountFailureKind::unmountNoResponse);
  script_.setState("1", disconnected);
  await(controller_.refresh());
  EXPECT_FALSE(drives_.errors.of("1"));

  script_.setState("1", connected);
  await(controller_.refresh());
  const auto reply = script_.answerLater("disconnect");
  press(DriveAction::disconnect);
  script_.setState("1", disconnected);
  reply.complete(test::reply(-8));  // The service has died, and its volumes with it.
  settle();
  EXPECT_FALSE(drives_.errors.of("1"));
}

TEST_F(Flows, AnOrphanIsAFailureWhileItStaysMounted) {
  script_.volumes = {"Work_" + currentOsUser()};
  drives_.probes.cleanup = [](QString) { return readyTask(CleanupResult::failed); };
  drives_.skipUnmountConfirm.set();
  show();
  press(DriveAction::disconnect);
  await(controller_.refresh());
  EXPECT_EQ(work().state, connected);
  EXPECT_TRUE(failure().ofUnmount);
  script_.volumes = {};  // Its last file was closed, and somebody else has taken it off.
  await(controller_.refresh());
  settle();
  EXPECT_EQ(work().state, disconnected);
  EXPECT_FALSE(drives_.errors.of("1"));
}

TEST_F(Flows, ACommandRunsOnceAndTellsItsFailure) {
  script_.list("1", "Work", disconnected,
               JsonObject(R"({"protocol_info":{"pid":"p","drive_id":1,"k":2}})"));
  show();
  const auto reply = script_.answerLater("delete_drive");
  spawn(controller_.deleteDrive(work()));
  await(controller_.deleteDrive(work()));
  EXPECT_TRUE(controller_.isBusy("1"));
  reply.complete(test::reply(-1001));
  settle();
  EXPECT_EQ(count("delete_drive"), 1u);
  EXPECT_EQ(mountFailureText(l10n_.texts(), failure()), "Could not delete the drive. (code -1001)");

  script_.lose("unpublish");
  await(controller_.setPublished(work(), false));
  EXPECT_EQ(failure().kind, MountFailureKind::transport);

  script_.answer("add_drive", -1002);
  await(controller_.duplicateDrive(work(), "Copy"));
  EXPECT_EQ(script_.sent("add_drive").at(0)["data"]["info"].ToText(),
            R"({"mount_info":{"name":"Copy"},"protocol_info":{"k":2},"type":"dav"})");
  EXPECT_EQ(ends_.join(' '), "forced");
}

TEST_F(Flows, ACommandThatSucceedsTakesOnlyACommandsFailureOffTheRow) {
  show();
  const auto publish = [&] { await(controller_.setPublished(work(), true)); };
  script_.answer("publish", -1001);
  publish();
  EXPECT_EQ(failure().kind, MountFailureKind::command);
  script_.answer("publish", 0);
  publish();
  EXPECT_FALSE(drives_.errors.of("1"));

  drives_.errors.record("1", MountFailure::backend(-2));
  publish();
  EXPECT_EQ(failure().kind, MountFailureKind::backend);
}

// Each renewal of its sign-in would end the other's.
TEST_F(Flows, TheCopyOfABoxDriveComesWithoutTheSignInAndIsOpenedForOne) {
  script_.list("1", "Work", disconnected,
               JsonObject(R"({"type":"box","connect_info":{"results":{"refresh_token":"first"}},
                              "protocol_info":{"access_token":"a","refresh_token":"b","k":2}})"));
  QString edited;
  drives_.links.startEditDrive = [&](const Drive& drive) { edited = drive.name; };
  show();
  spawn(visit_->run("1", DriveMenuAction::duplicate));
  script_.list("2", "Work(1)", disconnected);
  reply("drives.duplicate.ok");
  const JsonObject sent = script_.sent("add_drive").at(0);
  EXPECT_EQ(sent["data"]["info"]["connect_info"].ToText(), "{}");
  EXPECT_EQ(sent["data"]["info"]["protocol_info"].ToText(), R"({"k":2})");
  EXPECT_EQ(edited, "Work(1)");
}

TEST_F(Flows, WithoutAFileManagerOnlyALogThatIsThereIsNamed) {
  show();
  desktop_.opens = false;
  press(DriveAction::log);
  ASSERT_EQ(openDialog(), "unopenedPlace");
  EXPECT_EQ(shell_.dialogs.topAlert()->alert().texts.back().text + "/ts3svc_Work.log",
            ts3svcLogFile("Work"));
}

TEST_F(Flows, TheFiveLastMountedDrivesAreRemembered) {
  for (const char* id : {"1", "2", "3", "4", "5", "6", "3"}) drives_.recent.record({.id = id});
  drives_.recent.forget("#5");
  drives_.recent.replaceKey("#4", "a, \"b\"");
  EXPECT_EQ(RecentDrives().state().join('|'), "#3|#6|a, \"b\"|#2");
}

}  // namespace
}  // namespace ui
