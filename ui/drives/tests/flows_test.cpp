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
using test::Await;
using test::Settle;

constexpr auto kStale = FskitMountFailureReason::staleMountRecord;

class Flows : public testing::Test {
 protected:
  Flows() {
    script_.List("1", "Work");
    drives_.links.clear_token = [this](bool by_user) { ends_ << (by_user ? "user" : "forced"); };
    drives_.links.restart_sign_in = [this] { shell_.signed_in.Set(false); };
  }

  void Show() {
    shell_.signed_in.Set(true);
    visit_.emplace(drives_);
    Settle();
  }
  void Press(DriveAction action) {
    Spawn(visit_->run("1", action));
    Settle();
  }
  QString OpenDialog() {
    Settle();
    return shell_.dialogs.top_alert() ? shell_.dialogs.top_alert()->alert().key : "none";
  }
  void Reply(const QString& answer) {
    ASSERT_TRUE(shell_.dialogs.top()) << answer.toStdString();
    shell_.dialogs.top()->close(answer);
    Settle();
  }
  Drive Work() const { return controller_.find("1").value(); }
  MountFailure Failure() const { return drives_.errors.of("1").value(); }
  size_t Count(const std::string& command) const { return script_.Sent(command).size(); }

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
  Show();
  const auto push = [&](const char* owner, const char* guid) {
    script_.agent.Publish(JsonOf({{"cmd", "push_msg"},
                                  {"op", "item_updated"},
                                  {"ovuser_token", owner},
                                  {"item_guid", guid}}));
  };
  push("another's", "g");
  push("token", "ORDER_DRIVE");
  EXPECT_EQ(clock_.pending(), 0);
  for (int i = 0; i < 5; ++i) {
    push("token", "g");
    script_.PushMountResult("Work", 0);
    clock_.Advance(199ms);
  }
  EXPECT_EQ(Count("get_drives_list"), 1u);
  clock_.Advance(1ms);
  EXPECT_EQ(Count("get_drives_list"), 2u);
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(Flows, AnOvertakenReadDoesNotBringBackTheOldList) {
  Show();
  const auto slow = script_.AnswerLater("get_drives_list");
  Spawn(controller_.refresh());
  Await(controller_.refresh());
  slow.Complete(
      test::Reply(0, JsonOf({{"body", JsonOf({{"list", JsonObject::GetEmptyArray()}})}})));
  Settle();
  EXPECT_EQ(shell_.drive_count.state(), 1);
  EXPECT_FALSE(controller_.state().loading);
}

TEST_F(Flows, ARestartOfTheServicesKeepsTheListAndReadsItWhenTheGateIsThrough) {
  int asked = 0;
  drives_.links.mount_at_start = [&] { return ++asked, Ready(); };
  Show();
  const auto reply = script_.AnswerLater("connect");
  Press(DriveAction::connect);
  script_.gate.Set({BootstrapStage::connectingAgent});
  reply.Complete(test::Reply(-5));
  Await(controller_.refresh());
  EXPECT_EQ(Count("get_drives_list"), 1u);
  EXPECT_EQ(shell_.drive_count.state(), 1);
  script_.gate.Set({BootstrapStage::ready});
  Settle();
  EXPECT_EQ(Work().state, disconnected);
  EXPECT_FALSE(drives_.errors.of("1"));
  EXPECT_EQ(asked, 1);
}

TEST_F(Flows, OnlyTheOwnLogoutEndsTheSessionAndOnce) {
  Show();
  const auto logout = [&](const char* owner, int process) {
    script_.agent.Publish(JsonOf(
        {{"cmd", "push_msg"}, {"op", "logout"}, {"ovuser_token", owner}, {"to_process", process}}));
    Settle();
  };
  logout("another's", 0);
  logout("token", getpid() + 1);
  script_.Answer("logout_tscore", -1);
  EXPECT_FALSE(Await(controller_.logout()));
  EXPECT_TRUE(shell_.signed_in.state());
  logout("token", 0);
  logout("token", 0);
  EXPECT_FALSE(shell_.drive_count.state());

  shell_.signed_in.Set(true);
  EXPECT_TRUE(Await(controller_.logout()));
  script_.Answer("get_drives_list", -1002);
  shell_.signed_in.Set(true);
  Settle();
  EXPECT_EQ(ends_.join(' '), "forced user forced");
  EXPECT_THROW(Await(controller_.whenLoaded()), DrivesAuthException);
}

TEST_F(Flows, ASignOutThatAReadIsTheFirstToFindEndsWithTheAgentsAnswer) {
  script_.SetState("1", connected);
  Show();
  const auto reply = script_.AnswerLater("logout_tscore");
  Spawn(controller_.logout());
  script_.Answer("get_drives_list", -1002);
  Await(controller_.refresh());
  EXPECT_EQ(ends_.join(' '), "");
  // It may wait for uploads for long.
  EXPECT_EQ(Work().state, disconnecting);
  EXPECT_FALSE(controller_.state().error);
  // A restart of the services, which is offered for a slow unmount, would cut them.
  clock_.Advance(1min);
  EXPECT_TRUE(drives_.slowUnmounts.state().empty());
  reply.Complete(test::Reply(0));
  Settle();
  EXPECT_EQ(ends_.join(' '), "user");
}

TEST_F(Flows, AnUnmountOfTheAgentsOwnAccordOffersNoRestartAndItsFailureShows) {
  script_.SetState("1", disconnecting);
  Show();
  clock_.Advance(1min);
  EXPECT_TRUE(drives_.slowUnmounts.state().empty());
  script_.SetState("1", connected);
  script_.service.Publish(
      JsonOf({{"cmd", "fs_event"}, {"data", JsonOf({{"method", "failed_to_disconnect"}})}}));
  clock_.Advance(200ms);
  EXPECT_EQ(Work().state, connected);
}

TEST_F(Flows, EachReplyToAMountLeavesItsRecord) {
  using enum MountFailureKind;
  Show();
  const std::pair<int, std::optional<MountFailureKind>> cases[] = {
      {-1007, busy}, {-1006, std::nullopt}, {-3, backend}, {1, transport}, {0, mountMissing}};
  for (const auto& [code, kind] : cases) {
    script_.mounts_are_real = false;
    if (code == 1) script_.Lose("connect");
    if (code < 0) script_.Answer("connect", code);
    Press(DriveAction::connect);
    const auto failure = drives_.errors.of("1");
    EXPECT_EQ(failure ? std::optional(failure->kind) : std::nullopt, kind) << code;
    EXPECT_EQ(Work().state, code == 0 ? connected : disconnected) << code;
  }
  script_.mounts_are_real = true;
  Await(controller_.refresh());
  EXPECT_FALSE(drives_.errors.of("1"));
}

// An edit that is saved meanwhile may move the drive into the account, or out of it.
TEST_F(Flows, AMountOrUnmountEndsAlsoUnderTheDrivesNewId) {
  Show();
  for (const bool mount : {true, false}) {
    const QString old_id = mount ? "1" : "2", new_id = mount ? "2" : "3";
    const auto reply = script_.AnswerLater(mount ? "connect" : "disconnect");
    const Drive drive = controller_.find(old_id).value();
    mount ? Spawn(controller_.connectDrive(drive))
          : Spawn(controller_.disconnectDrive(drive, false));
    Settle();
    script_.List(new_id.toStdString(), "Work", mount ? connected : disconnected);
    controller_.adoptNewDriveId(old_id, new_id);
    Await(controller_.refresh());
    EXPECT_EQ(controller_.find(new_id)->state, mount ? connecting : disconnecting);
    reply.Complete(test::Reply(0));
    Settle();
    EXPECT_EQ(controller_.find(new_id)->state, mount ? connected : disconnected);
  }
}

TEST_F(Flows, AnEjectIsNoFailureAlsoWhenACheckSeesItFirst) {
  script_.SetState("1", connected);
  script_.mounts_are_real = false;
  Show();
  const JsonObject data =
      JsonOf({{"method", "disconnected"}, {"drive", Work().mountPath->toStdString()}});
  script_.service.Publish(JsonOf({{"cmd", "fs_event"}, {"data", data}}));
  Await(controller_.refresh());  // The agent has not heard of it yet.
  script_.SetState("1", disconnected);
  clock_.Advance(200ms);
  EXPECT_FALSE(drives_.errors.of("1"));
}

TEST_F(Flows, ANameThatIsNoFolderSendsNothing) {
  script_.List("1", "../etc");
  Show();
  Press(DriveAction::connect);
  EXPECT_EQ(Failure().error, MountError::wrongParam);
  EXPECT_EQ(Count("connect"), 0u);
}

TEST_F(Flows, APushedReasonReachesTheRecordInAnyOrder) {
  Show();
  for (const int moment : {0, 1, 2}) {
    const auto reply = script_.AnswerLater("connect"),
               list = script_.AnswerLater("get_drives_list");
    Press(DriveAction::connect);
    if (moment == 0) script_.PushMountResult("Work", -5, "stale_mount_record");
    reply.Complete(test::Reply(-5));
    Settle();
    if (moment == 1) script_.PushMountResult("Work", -5, "stale_mount_record");
    list.Complete(test::Reply(-1));
    Settle();
    if (moment == 2) script_.PushMountResult("Work", -5, "stale_mount_record");
    EXPECT_EQ(Failure().reason, kStale) << moment;
  }
}

TEST_F(Flows, OtherNamesAreTriedWhileTheyAreBlockedToo) {
  script_.List("2", "work 2");
  Show();
  const auto mount = [&] {
    Spawn(visit_->connectUnderOtherName("1"));
    Settle();
    EXPECT_TRUE(shell_.dialogs.top_alert()->alert().texts[0].text.contains("/Volumes/Work 3_"));
    Reply("drives.mountOtherName.ok");
  };
  for (const char* name : {"Work 3", "Work 4", "Work 5"}) {
    script_.Answer("connect", -5, JsonOf({{"mount_name_override", name}}));
  }
  mount();
  for (int i = 0; i < 3; ++i) {
    script_.PushMountResult("Work", -5, "stale_mount_record");
    Settle();
  }
  EXPECT_EQ(script_.Sent("connect").at(2).TextAt("data/mount_name_override"), "Work 5");
  EXPECT_TRUE(Failure().otherNameExhausted);

  script_.Answer("connect", -5);  // An agent that doesn't know other names.
  mount();
  clock_.Advance(2s);
  EXPECT_EQ(Count("connect"), 4u);
  EXPECT_TRUE(Failure().otherNameExhausted);
}

TEST_F(Flows, ATwoFactorCodeIsAskedForUntilItFitsOrTheUserGivesUp) {
  script_.List("1", "Work", disconnected,
               JsonObject(R"({"connect_info":{"values":{"saveuserpassword":{"value":false}}}})"));
  drives_.links.ask_credentials = [](Drive, QPointer<QObject>) {
    return Ready(std::optional(JsonOf({{"password", "secret"}})));
  };
  Show();
  for (int i = 0; i < 3; ++i) script_.Answer("connect", -16);
  Press(DriveAction::connect);
  Reply("");
  EXPECT_FALSE(drives_.errors.of("1"));
  Press(DriveAction::connect);
  Reply("111");
  Reply("222");
  EXPECT_EQ(Work().state, connected);
  const JsonObject request = script_.Sent("connect").back();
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
  drives_.links.role.Set({.multiUser = true});
  Show();
  for (const auto& one : cases) {
    script_.List("1", "Work", disconnected, JsonObject(one.info));
    script_.status = one.status;
    Await(controller_.refresh());
    Press(DriveAction::connect);
    Press(DriveAction::connect);
    EXPECT_EQ(OpenDialog(), one.dialog);
    Reply("");
    EXPECT_EQ(OpenDialog(), "none");
  }
  EXPECT_EQ(Count("connect"), 0u);
}

TEST_F(Flows, ALocalDriveIsConvertedOnlyWhereItCannotMountAndMountedOnceThatIsSaved) {
  script_.List("1", "Work", disconnected,
               JsonObject(R"({"mount_info":{"mount_type":"local drive"}})"));
  Show();
  Press(DriveAction::connect);
  EXPECT_EQ(Count("edit_drive"), 0u);
  EXPECT_EQ(Work().state, connected);

  script_.List("1", "Work", disconnected,
               JsonObject(R"({"mount_info":{"mount_type":"local drive"}})"));
  script_.status = parseFskitStatus(R"({"effective":"fskit"})");
  Await(controller_.refresh());
  script_.Answer("edit_drive", -1);
  Press(DriveAction::connect);
  Reply("drives.localConvert.ok");
  EXPECT_EQ(Failure().message, l10n_.texts().localConvertFailed());
  EXPECT_EQ(Count("connect"), 1u);
  Press(DriveAction::retry);
  Reply("drives.localConvert.ok");
  EXPECT_EQ(script_.Sent("edit_drive").back().TextAt("data/info/mount_info/mount_type"),
            "network drive");
  EXPECT_EQ(Work().state, connected);
}

TEST_F(Flows, TheOnboardingComesOnceButAgainAfterAFailedQuery) {
  script_.status = FskitStatusResult::Failed("timeout");
  Show();
  script_.status =
      parseFskitStatus(R"({"effective":"unavailable","onboarding":"enable_extension"})");
  Show();
  EXPECT_EQ(OpenDialog(), "drives.fskitEnable.dialog");
  auto closed = drives_.guidance.whenClosed();
  Press(DriveAction::connect);
  EXPECT_EQ(shell_.dialogs.state().size(), 1u);
  EXPECT_FALSE(closed.isReady());
  desktop_.opens = false;
  Reply("drives.fskitEnable.open");
  EXPECT_TRUE(closed.isReady());
  EXPECT_EQ(desktop_.addresses.size(), 3);
  Show();
  EXPECT_EQ(OpenDialog(), "none");
}

TEST_F(Flows, AfterAnUpdateAMountWaitsForTheRestOf30Seconds) {
  script_.status = parseFskitStatus(R"({"effective":"fskit","onboarding":"none"})");
  drives_.probes.install_time = [installed = clock_.Now() - 10s] { return installed; };
  Show();
  Press(DriveAction::connect);
  clock_.Advance(19999ms);
  EXPECT_TRUE(drives_.settling.state());
  EXPECT_EQ(Count("connect"), 0u);
  clock_.Advance(1ms);
  EXPECT_EQ(Work().state, connected);
  EXPECT_FALSE(drives_.settling.state());
  EXPECT_EQ(fskitInstallSettleWait(clock_.Now() + 1h, clock_.Now()), 30s);
}

TEST_F(Flows, TheSpaceIsReadAgainUntilItChangesAndThenNoTimerRuns) {
  drives_.links.open_explorer = [] { return Ready(true); };
  script_.space = {100, 100};
  Show();
  Press(DriveAction::connect);
  EXPECT_EQ(desktop_.opened, QStringList(*mountTargetOf(Work())));
  clock_.Advance(12s);
  script_.space = {40, 100};
  EXPECT_EQ(Work().usage->freeBytes, 100);
  clock_.Advance(1s);
  EXPECT_EQ(Work().usage->freeBytes, 40);
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(Flows, TheSpaceOfTheFolderBelowADriveIsNotTheDrives) {
  script_.SetState("1", connected);
  script_.space = {100, 100};
  Show();
  script_.mounts_are_real = false;
  Spawn(drives_.controller.refreshUsage(Work()));
  clock_.Advance(2s);
  EXPECT_FALSE(Work().usage);
  script_.mounts_are_real = true;
  Spawn(drives_.controller.refreshUsage(Work()));
  EXPECT_EQ(Work().usage->freeBytes, 100);
}

TEST_F(Flows, TheSpaceIsThereAfterARestartOfTheServicesAndWhenALostMountIsBack) {
  script_.SetState("1", connected);
  script_.space = {100, 100};
  Show();
  const auto restart = [&] {
    script_.gate.Set({BootstrapStage::connectingAgent});
    script_.gate.Set({BootstrapStage::ready});
    Settle();
  };
  restart();
  EXPECT_TRUE(Work().usage);
  script_.mounts_are_real = false;
  restart();
  EXPECT_FALSE(Work().usage);
  script_.mounts_are_real = true;
  script_.PushMountResult("Work", 0);
  Settle();
  EXPECT_TRUE(Work().usage);
}

TEST_F(Flows, FailedUploadsAskAlsoWhenTheUserWantsNoQuestions) {
  script_.SetState("1", connected);
  drives_.skipUnmountConfirm.set();
  drives_.links.failed_uploads_on = [](const QString&, const QString&) { return 3; };
  Show();
  Press(DriveAction::disconnect);
  EXPECT_TRUE(
      shell_.dialogs.top_alert()->alert().texts.at(1).text.startsWith("Files not uploaded: 3."));
  Reply("drives.unmount.cancel");
  EXPECT_EQ(Count("disconnect"), 0u);

  script_.status.effective = FskitEffective::fskit;  // There they survive.
  script_.Answer("disconnect", -11);
  Press(DriveAction::disconnect);
  EXPECT_EQ(shell_.dialogs.top_alert()->alert().title, "Files are open");
  Reply("drives.unmountForce.ok");
  EXPECT_TRUE(script_.Sent("disconnect").back().BoolAt("force"));
}

TEST_F(Flows, AnUnansweredUnmountIsToldUntilTheListShowsItDone) {
  script_.SetState("1", connected);
  drives_.skipUnmountConfirm.set();
  Show();
  script_.Lose("disconnect");
  Press(DriveAction::disconnect);
  EXPECT_EQ(Failure().kind, MountFailureKind::unmountNoResponse);
  script_.SetState("1", disconnected);
  Await(controller_.refresh());
  EXPECT_FALSE(drives_.errors.of("1"));

  script_.SetState("1", connected);
  Await(controller_.refresh());
  const auto reply = script_.AnswerLater("disconnect");
  Press(DriveAction::disconnect);
  script_.SetState("1", disconnected);
  reply.Complete(test::Reply(-8));  // The service has died, and its volumes with it.
  Settle();
  EXPECT_FALSE(drives_.errors.of("1"));
}

TEST_F(Flows, AnOrphanIsAFailureWhileItStaysMounted) {
  script_.volumes = {"Work_" + currentOsUser()};
  drives_.probes.cleanup = [](QString) { return Ready(CleanupResult::failed); };
  drives_.skipUnmountConfirm.set();
  Show();
  Press(DriveAction::disconnect);
  Await(controller_.refresh());
  EXPECT_EQ(Work().state, connected);
  EXPECT_TRUE(Failure().ofUnmount);
  script_.volumes = {};  // Its last file was closed, and somebody else has taken it off.
  Await(controller_.refresh());
  Settle();
  EXPECT_EQ(Work().state, disconnected);
  EXPECT_FALSE(drives_.errors.of("1"));
}

TEST_F(Flows, ACommandRunsOnceAndTellsItsFailure) {
  script_.List("1", "Work", disconnected,
               JsonObject(R"({"protocol_info":{"pid":"p","drive_id":1,"k":2}})"));
  Show();
  const auto reply = script_.AnswerLater("delete_drive");
  Spawn(controller_.deleteDrive(Work()));
  Await(controller_.deleteDrive(Work()));
  EXPECT_TRUE(controller_.isBusy("1"));
  reply.Complete(test::Reply(-1001));
  Settle();
  EXPECT_EQ(Count("delete_drive"), 1u);
  EXPECT_EQ(mountFailureText(l10n_.texts(), Failure()), "Could not delete the drive. (code -1001)");

  script_.Lose("unpublish");
  Await(controller_.setPublished(Work(), false));
  EXPECT_EQ(Failure().kind, MountFailureKind::transport);

  script_.Answer("add_drive", -1002);
  Await(controller_.duplicateDrive(Work(), "Copy"));
  EXPECT_EQ(script_.Sent("add_drive").at(0)["data"]["info"].ToText(),
            R"({"mount_info":{"name":"Copy"},"protocol_info":{"k":2},"type":"dav"})");
  EXPECT_EQ(ends_.join(' '), "forced");
}

TEST_F(Flows, ACommandThatSucceedsTakesOnlyACommandsFailureOffTheRow) {
  Show();
  const auto publish = [&] { Await(controller_.setPublished(Work(), true)); };
  script_.Answer("publish", -1001);
  publish();
  EXPECT_EQ(Failure().kind, MountFailureKind::command);
  script_.Answer("publish", 0);
  publish();
  EXPECT_FALSE(drives_.errors.of("1"));

  drives_.errors.record("1", MountFailure::Backend(-2));
  publish();
  EXPECT_EQ(Failure().kind, MountFailureKind::backend);
}

// Each renewal of its sign-in would end the other's.
TEST_F(Flows, TheCopyOfABoxDriveComesWithoutTheSignInAndIsOpenedForOne) {
  script_.List("1", "Work", disconnected,
               JsonObject(R"({"type":"box","connect_info":{"results":{"refresh_token":"first"}},
                              "protocol_info":{"access_token":"a","refresh_token":"b","k":2}})"));
  QString edited;
  drives_.links.start_edit_drive = [&](const Drive& drive) { edited = drive.name; };
  Show();
  Spawn(visit_->run("1", DriveMenuAction::duplicate));
  script_.List("2", "Work(1)", disconnected);
  Reply("drives.duplicate.ok");
  const JsonObject sent = script_.Sent("add_drive").at(0);
  EXPECT_EQ(sent["data"]["info"]["connect_info"].ToText(), "{}");
  EXPECT_EQ(sent["data"]["info"]["protocol_info"].ToText(), R"({"k":2})");
  EXPECT_EQ(edited, "Work(1)");
}

TEST_F(Flows, WithoutAFileManagerOnlyALogThatIsThereIsNamed) {
  Show();
  desktop_.opens = false;
  Press(DriveAction::log);
  ASSERT_EQ(OpenDialog(), "unopenedPlace");
  EXPECT_EQ(shell_.dialogs.top_alert()->alert().texts.front().text + "/ts3svc_Work.log",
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
