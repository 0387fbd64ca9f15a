#include <gmock/gmock.h>

#include <filesystem>

#include "filesystem/serverops/whose.h"
#include "tests/support/support.h"
#include "ui/l10n/app_localizations.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/uploads/tests/upload_events.h"
#include "ui/uploads/upload_failure_text.h"
#include "ui/uploads/upload_save.h"
#include "ui/uploads/uploads_controller.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using namespace ui;
using testing::ElementsAre;

QString q(const std::string& text) { return QString::fromStdString(text); }

class Uploads : public testing::Test {
 protected:
  UploadItem itemNamed(const char* name) {
    const UploadItemPtr item = uploads_.state().find(QString("Work/") + name);
    if (!item) throw std::runtime_error(std::string("no row for ") + name);
    return *item;
  }
  void answer(int code) {
    agent_.onSend = [code](const JsonObject&) { return readyTask(reply(code)); };
  }
  void tick() { clock_.advance(200ms); }

  const AppLocalizations texts_ = lookupAppLocalizations(Locale{"en"});
  ManualClock clock_;
  UploadEvents service_;
  FakeAgentChannel agent_;
  std::optional<bool> mounted_ = true;
  bool fskit_ = false;
  std::function<Task<UploadsController::RecoveredCopies>()> find_recovered_ = [] {
    return readyTask(UploadsController::RecoveredCopies());
  };
  UploadsController uploads_{
      {clock_, service_, &agent_, [this](const UploadItem&) { return mounted_; },
       [this] { return readyTask(fskit_); }, [this](QStringList) { return find_recovered_(); }}};
};

TEST_F(Uploads, ARowWaitsRunsAndIsShownOnceMoreWhenItHasFinished) {
  service_.begin("a");
  EXPECT_EQ(itemNamed("a").status, UploadStatus::waiting);
  service_.progress("a", 5, 10);
  service_.about(
      "a",
      JsonOf({{"method", "upload"}, {"status", "uploading"}, {"sent", 7.9}, {"total", "text"}}));
  service_.about("a", JsonOf({{"method", "error"}, {"op", "readdir"}}));
  EXPECT_EQ(itemNamed("a").sent, 0);
  tick();
  EXPECT_EQ(uploadProgress(itemNamed("a")), 0.7);
  service_.finish("a");
  tick();
  EXPECT_TRUE(itemNamed("a").finishedAt);
  tick();
  EXPECT_TRUE(uploads_.state().items.empty());
  EXPECT_EQ(clock_.pending(), 0);
}

TEST_F(Uploads, FinishedRowsLeaveWhileFilesKeepComingAndFewStatesArePublished) {
  int publications = 0;
  size_t most_rows = 0;
  uploads_.watch(&uploads_, [&] {
    ++publications;
    most_rows = std::max(most_rows, uploads_.state().items.size());
  });
  for (int file = 0; file < 1000; ++file) {  // 100 a second
    service_.begin(std::to_string(file));
    service_.finish(std::to_string(file));
    clock_.advance(10ms);
  }
  clock_.advance(400ms);
  EXPECT_LE(publications, 53);
  EXPECT_LE(most_rows, 21u);
  EXPECT_TRUE(uploads_.state().items.empty());
}

TEST_F(Uploads, AnErrorAfterTheFinishWasPublishedKeepsTheRow) {
  service_.begin("a");
  service_.finish("a");
  tick();
  service_.about("a", JsonOf({{"method", "error"}, {"op", "upload"}, {"protmsg", "No room"}}));
  clock_.advance(1s);
  EXPECT_EQ(uploadFailureText(texts_, itemNamed("a")).headline, "No room");
  EXPECT_EQ(uploads_.state().failedUploadsOn("", "/volumes/work_ann/"), 1);
  EXPECT_EQ(uploads_.state().failedUploadsOn("Work", ""), 1);
  EXPECT_EQ(uploads_.state().failedUploadsOn("Other", "/Volumes/Other"), 0);
}

TEST_F(Uploads, OnlyFailedRowsOutliveTheirDriveAndNoneAwaitsItsServerThen) {
  service_.about("failed",
                 JsonOf({{"method", "error"}, {"op", "upload"}, {"cause", kAwaitsServer}}));
  EXPECT_EQ(itemNamed("failed").errorCause, kAwaitsServer);
  service_.begin("waiting");
  service_.mount = "/Volumes/Other";
  service_.begin("elsewhere");
  service_.send(JsonOf({{"method", "disconnected"}, {"drive", UploadEvents::kMount}}));
  tick();
  EXPECT_THAT(uploads_.state().byKey.keys(),
              testing::UnorderedElementsAre("Work/failed", "Work/elsewhere"));
  EXPECT_EQ(itemNamed("failed").errorCause, "");
}

// The service that knew of them has died and is back, or its drive could not be mounted again.
TEST_F(Uploads, NoneUnderWayOutlivesItsService) {
  for (const bool mounted_again : {true, false}) {
    service_.fail("failed");
    service_.progress("a", 1, 2);
    const auto news = [&](const char* method, int code) {
      return JsonOf({{"method", method}, {"drive", UploadEvents::kMount}, {"ret_code", code}});
    };
    service_.send(news("connected", -5));
    tick();
    EXPECT_EQ(uploads_.state().activeCount(), 1);
    if (mounted_again) {
      service_.send(news("connected", 0));
    } else {
      uploads_.endMount(JsonOf({{"cmd", "fs_event"}, {"data", news("disconnected", 0)}}));
    }
    tick();
    EXPECT_THAT(uploads_.state().byKey.keys(), ElementsAre("Work/failed")) << mounted_again;
  }
}

TEST_F(Uploads, ASaveEndsWithItsDriveButNotWithAnotherCommandsFailure) {
  service_.fail("a");
  service_.save("a", "begin", "/home/a");
  answer(-1);
  await(uploads_.retry({"Work/a"}));
  EXPECT_TRUE(itemNamed("a").saving);
  service_.send(JsonOf({{"method", "disconnected"}, {"drive", UploadEvents::kMount}}));
  tick();
  EXPECT_FALSE(itemNamed("a").saving);
  EXPECT_EQ(itemNamed("a").failedAction, UploadAction::saveAs);
}

TEST_F(Uploads, ARefusedRetryEndsInTheRecoveryFolderOrAsAFailure) {
  const struct {
    int code;
    bool kept, fskit;
    UploadRecovery recovery;
  } cases[] = {{3005, true, false, UploadRecovery::kept},  {19, true, false, UploadRecovery::kept},
               {3005, false, false, UploadRecovery::lost}, {19, false, false, UploadRecovery::none},
               {3005, true, true, UploadRecovery::none},   {-1, true, false, UploadRecovery::none}};
  for (const auto& [code, kept, fskit, recovery] : cases) {
    SCOPED_TRACE(testing::Message() << code << kept << fskit);
    service_.fail("a");
    answer(code);
    UploadsController::RecoveredCopies copies;
    if (kept) copies["Work/a"] = "/kept/a";
    find_recovered_ = [copies] { return readyTask(copies); };
    fskit_ = fskit;
    await(uploads_.retry({"Work/a"}));
    EXPECT_EQ(itemNamed("a").recovery, recovery);
    EXPECT_EQ(itemNamed("a").failedAction.has_value(), recovery == UploadRecovery::none);
    EXPECT_EQ(uploads_.state().commandError.has_value(), recovery == UploadRecovery::none);
    EXPECT_FALSE(itemNamed("a").busy);
  }
}

TEST_F(Uploads, WhatAnUnmountHasKeptNoLongerCountsAsUnsent) {
  const Completer<UploadsController::RecoveredCopies> found;
  find_recovered_ = [&] { return found.wait(); };
  for (const char* name : {"kept", "not kept", "saved again"}) service_.fail(name);
  service_.send(JsonOf({{"method", "disconnected"}, {"drive", UploadEvents::kMount}}));
  service_.fail("saved again");
  found.complete({{"Work/kept", "/kept/kept"}, {"Work/saved again", "/kept/saved again"}});
  settle();
  tick();
  EXPECT_EQ(itemNamed("kept").recoveredPath, "/kept/kept");
  EXPECT_EQ(uploads_.state().failedUploadsOn("Work", ""), 2);
}

TEST_F(Uploads, AllThatAnUnmountHasKeptIsListedUntilItIsSentAnew) {
  find_recovered_ = [] {
    return readyTask(UploadsController::RecoveredCopies{{"Work/under way", "/kept/under way"}});
  };
  for (const char* name : {"under way", "kept late", "lost"}) service_.begin(name);
  service_.send(JsonOf({{"method", "disconnected"}, {"drive", UploadEvents::kMount}}));
  settle();
  mounted_ = false;
  UploadsController::RecoveredCopies copies = {{"Work/under way", "/kept/under way"},
                                               {"Work/kept late", "/kept/late"},
                                               {"Work/never seen", "/kept/seen"},
                                               {"Work/copied back", "/kept/back"}};
  uploads_.showRecovered(copies);
  copies.remove("Work/copied back");
  uploads_.showRecovered(copies);
  tick();
  EXPECT_EQ(uploads_.state().failed().size(), 3u);
  EXPECT_EQ(itemNamed("under way").recoveredPath, "/kept/under way");

  mounted_ = true;
  service_.begin("kept late");
  await(uploads_.cancel({"Work/kept late", "Work/never seen"}));
  uploads_.showRecovered(copies);
  tick();
  EXPECT_EQ(itemNamed("kept late").status, UploadStatus::waiting);
  EXPECT_EQ(uploads_.state().items.size(), 2u);
  EXPECT_TRUE(agent_.sent.empty());
}

TEST_F(Uploads, AKeptCopyIsListedAgainOnceANewerFileOfItsNameIsSent) {
  const UploadsController::RecoveredCopies copies = {{"Work/a", "/kept/a"}};
  uploads_.showRecovered(copies);
  service_.begin("a");
  uploads_.showRecovered(copies);
  tick();
  EXPECT_EQ(itemNamed("a").status, UploadStatus::waiting);

  service_.finish("a");
  tick();
  tick();
  EXPECT_TRUE(uploads_.state().items.empty());
  uploads_.showRecovered(copies);
  tick();
  EXPECT_EQ(itemNamed("a").recoveredPath, "/kept/a");
}

TEST_F(Uploads, ALateAnswerLeavesANewUploadOfTheFileAlone) {
  for (const int code : {0, -1}) {
    const Completer<IpcEnvelope> late;
    agent_.onSend = [&](const JsonObject&) { return late.wait(); };
    service_.fail("a");
    Task<> cancel = uploads_.cancel({"Work/a"});
    await(uploads_.retry({"Work/a"}));  // It is busy.
    service_.begin("a");
    late.complete(reply(code));
    await(std::move(cancel));
    EXPECT_EQ(itemNamed("a").status, UploadStatus::waiting);
    EXPECT_FALSE(itemNamed("a").failedAction);
  }
  EXPECT_EQ(agent_.sent.size(), 2u);
}

TEST_F(Uploads, CancellingSparesAFileThatWasSavedAgainWhileTheUserWasAsked) {
  service_.fail("again");
  service_.fail("old");
  service_.begin("again");
  await(uploads_.cancel({"Work/again", "Work/old"}));
  ASSERT_EQ(agent_.sent.size(), 1u);
  EXPECT_EQ(agent_.sent[0].TextAt("data/id"), "old");
  EXPECT_THAT(uploads_.state().byKey.keys(), ElementsAre("Work/again"));
  EXPECT_EQ(uploads_.state().commandError, UploadCommandError{.skipped = 1});
}

TEST_F(Uploads, ABatchStopsWhenTheServiceHasBeenRestarted) {
  const Completer<IpcEnvelope> late;
  agent_.onSend = [&](const JsonObject&) { return late.wait(); };
  service_.fail("a");
  service_.fail("b");
  Task<> batch = uploads_.retry({"Work/a", "Work/b"});
  EXPECT_EQ(uploads_.state().batchTotal, 2);
  uploads_.reset();
  service_.fail("b");
  late.complete(reply(0));
  await(std::move(batch));
  tick();
  EXPECT_EQ(agent_.sent.size(), 1u);
  EXPECT_EQ(uploads_.state().batchTotal + uploads_.state().batchDone, 0);
}

TEST_F(Uploads, SavingManyTakesNamesThatNeitherTheFolderNorTheBatchHas) {
  const TempDir folder;
  WriteFile(folder / "Work/a.txt", "mine");
  for (const char* name : {"a.txt", "a (1).txt", "../../up.txt"}) service_.fail(name);
  await(uploads_.saveToFolder(q(folder.path()),
                              {"Work/a.txt", "Work/a (1).txt", "Work/../../up.txt"}));
  std::vector<std::string> targets;
  for (const JsonObject& sent : agent_.sent) targets.push_back(sent.TextAt("data/target_path"));
  EXPECT_THAT(targets, ElementsAre(folder / "Work/a (1).txt", folder / "Work/a (2).txt",
                                   folder / "Work/up.txt"));

  await(uploads_.saveToFolder("", {"Work/a.txt"}));
  EXPECT_EQ(uploads_.state().commandError, UploadCommandError{.skipped = 1});
  mounted_ = false;
  await(uploads_.saveToFolder("", {"Work/a.txt"}));
  EXPECT_EQ(uploads_.state().commandError, UploadCommandError{.saveNeedsMount = 1});
  EXPECT_EQ(agent_.sent.size(), 3u);
}

TEST_F(Uploads, UnderFSKitASaveIsACopyThatNeverLandsOnTheDriveOrCutsAFile) {
  const TempDir disk;
  service_.mount = disk / "drive";
  WriteFile(disk / "drive/a", "unsent");
  WriteFile(disk / "old", "old");
  std::filesystem::create_symlink("drive", disk / "link");
  service_.fail("a");
  service_.fail("gone");
  fskit_ = true;
  const std::pair<const char*, std::string> refused[] = {
      {"a", disk / "link/a"}, {"a", "relative"}, {"gone", disk / "old"}};
  for (const auto& [name, target] : refused) {
    await(uploads_.saveOne(QString("Work/") + name, q(target)));
    EXPECT_EQ(itemNamed(name).failedAction, UploadAction::saveAs) << target;
    EXPECT_FALSE(itemNamed(name).saving);
  }
  EXPECT_EQ(ReadFile(disk / "old"), "old");
  await(uploads_.saveToFolder(q(disk / "drive"), {"Work/a"}));
  EXPECT_FALSE(Exists(disk / "drive/Work"));
  await(uploads_.saveOne("Work/a", q(disk / "old")));
  EXPECT_EQ(ReadFile(disk / "old"), "unsent");
  EXPECT_EQ(itemNamed("a").savedPath, q(disk / "old"));
  EXPECT_EQ(Shell("ls -A " + disk.path()).output, "drive\nlink\nold\n");
}

TEST_F(Uploads, ASaveThatFailsAfterItsFinishIsNotSaved) {
  service_.fail("a");
  service_.save("a", "begin", "/home/a");
  service_.save("a", "finished", "/home/a");
  service_.send(JsonOf({{"method", "error"},
                        {"op", "upload"},
                        {"origin_path", "Work/a"},
                        {"target_path", "/home/a"}}));
  tick();
  EXPECT_EQ(itemNamed("a").savedPath, "");
  EXPECT_EQ(itemNamed("a").failedAction, UploadAction::saveAs);
  EXPECT_EQ(itemNamed("a").path, "/Volumes/Work_ann/a");
}

TEST_F(Uploads, AFailedUploadIsToldOnce) {
  QStringList told;
  QObject::connect(&uploads_, &UploadsController::uploadFailed,
                   [&](const QString& name) { told << name; });
  for (const char* name : {"a", "docs/b"}) service_.fail(name);
  service_.about("docs/b", JsonOf({{"method", "error"}, {"op", "upload"}}));
  EXPECT_THAT(told, ElementsAre("a", "b"));
}

TEST_F(Uploads, OnlyALateRefusalOfADeleteOrRenameIsTold) {
  QStringList told;
  QObject::connect(&uploads_, &UploadsController::changeFailed,
                   [&](const QString& name) { told << name; });
  service_.about("docs/told by rm", JsonOf({{"method", "error"}, {"op", "delete"}}));
  service_.about("docs/a", JsonOf({{"method", "error"}, {"op", "delete"}, {"late", true}}));
  service_.about("b", JsonOf({{"method", "error"}, {"op", "rename"}, {"late", true}}));
  EXPECT_THAT(told, ElementsAre("a", "b"));
  QObject::connect(&uploads_, &UploadsController::deleteSparedOthersWork,
                   [&](const QString& name) { told << name + " is theirs"; });
  QObject::connect(&uploads_, &UploadsController::renameFoundNameTaken,
                   [&](const QString& name) { told << name + " is taken"; });
  for (const auto& [name, op] : {std::pair("c", "delete"), {"d", "rename"}, {"e", "move"}}) {
    service_.about(name, JsonOf({{"method", "error"},
                                 {"op", op},
                                 {"late", true},
                                 {"aerror", static_cast<int>(AERROR::ALREADY_EXISTS)}}));
  }
  EXPECT_THAT(told, ElementsAre("a", "b", "c is theirs", "d is taken", "e is taken"));
  EXPECT_TRUE(uploads_.state().items.empty());
}

TEST_F(Uploads, AStaleItemIsToldByItsName) {
  QStringList told;
  QObject::connect(&uploads_, &UploadsController::itemStale,
                   [&](const QString& name) { told << name; });
  for (const char* path : {"docs/report.txt", "", "x\\last"}) {
    service_.send(JsonOf({{"method", "stale_item"}, {"path", path}}));
  }
  EXPECT_THAT(told, ElementsAre("report.txt", "last"));
}

TEST(UploadFailure, ACauseSaysMoreThanItsCodeUnlessThatNeedsTheUser) {
  const AppLocalizations texts = lookupAppLocalizations(Locale{"en"});
  const struct {
    const char *cause, *code, *headline;
  } cases[] = {
      {"saved_by_others", "ALREADY_EXISTS", "Somebody else has saved this file in the meantime."},
      {"locked_by_others", "ACCESS_DENIED", "Locked by another user"},
      {"download", "TIMEDOUT", "Could not download the file."},
      {"awaits_server", "TIMEDOUT",
       "The server is not responding — the file will be uploaded as soon as it answers."},
      {"awaits_server", "AUTH_FAILED",
       "Server sign-in failed — check the drive’s sign-in details."},
      {"awaits_server", "CERT_INVALID", "Could not verify the server’s certificate."},
      {"one of a later service", "ALREADY_EXISTS",
       "An item with the same name already exists on the server."}};
  for (const auto& [cause, code, headline] : cases) {
    const UploadItem item{.errorMessage = QString("AERROR::") + code, .errorCause = cause};
    EXPECT_EQ(uploadFailureText(texts, item).headline.toStdString(), headline) << cause << code;
  }
}

TEST(UploadFailure, ADriveSaysInItsLogWhatTheWindowSaysSoTheTooltipHasItOnce) {
  const AppLocalizations texts = lookupAppLocalizations(Locale{"en"});
  for (const auto& [whose, cause] :
       {std::pair(Whose::kOthers, "saved_by_others"), {Whose::kOthersName, ""}}) {
    std::string why;
    EXPECT_EQ(ResultFor(whose, &why), AERROR::ALREADY_EXISTS);
    const UploadItem item{
        .errorMessage = "AERROR::ALREADY_EXISTS", .errorDetail = q(why), .errorCause = cause};
    EXPECT_EQ(uploadFailureText(texts, item).tooltip.toStdString(),
              why + "\nAERROR::ALREADY_EXISTS");
  }
}

TEST(UploadFailure, CodeNamesHaveReasonsAndSentencesHaveNone) {
  using enum UploadFailureReason;
  const std::pair<const char*, std::optional<UploadFailureReason>> cases[] = {
      {"AERROR::SOCK_TIMEOUT", timedOut},
      {"AERROR::SOCK_HOST_NOT_FOUND", network},
      {"AERROR::CERT_INVALID", certificate},
      {"AERROR::CERT_NEED_CONFIRM", hostKey},
      {"AERROR::CANCEL", interrupted},
      {"AERROR::DIR_NOT_EMPTY", unknown},
      {"Unknown", unknown},
      {"", unknown},
      {"AERROR::CANCEL\n", std::nullopt},
      {"Quota exceeded", std::nullopt}};
  for (const auto& [text, reason] : cases) EXPECT_EQ(uploadFailureReason(text), reason) << text;
}

}  // namespace
}  // namespace test
