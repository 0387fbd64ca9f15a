// What a folder shows, and how often the server is asked for it.
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <thread>

#include "common/text.h"
#include "filesystem/tests/drive_fixture.h"
#include "platform/clock.h"

namespace {

using namespace std::chrono_literals;
using test::ErrnoOf;
using test::Eventually;
using test::Names;
using test::Op;
using test::ReadFile;
using test::Tree;
using test::WriteFile;
using testing::ElementsAre;
using testing::IsEmpty;

using Listing = test::DriveTest;
INSTANTIATE_FOR_ALL_KINDS(Listing);

TEST_P(Listing, CostsOneRequestAndNoneForItsEntries) {
  server->LetTimePass(-1h);  // A file that is just being saved is looked up when it is opened.
  for (int i = 0; i < 50; ++i) server->Put(string_format("docs/%02d", i), "text");
  server->Put("docs/below/a", "text");
  server->Put("other/b", "text");
  Mount({.ini = "fetch_file_info=600000"});

  EXPECT_EQ(Sh("ls >/dev/null; ls -l docs | wc -l; ls -l docs >/dev/null; ! stat docs/missing "
               "2>/dev/null"),
            "52\n");
  Sh("mkdir docs/new; ls docs/new; cat docs/07");
  EXPECT_EQ(server->Count(Op::kList), 2) << "the root and docs";
  EXPECT_EQ(server->Count(Op::kInfo), 0);
}

TEST_P(Listing, ProgramsThatComeTogetherShareOneListing) {
  server->Put("docs/a", "text");
  Mount();
  const auto gate = server->Hold(Op::kList, "docs");
  auto list = std::async([&] { return Names(drive / "docs"); });
  ASSERT_TRUE(gate->WaitForArrival());
  auto create = std::async(
      [&] { return ErrnoOf(open((drive / "docs/a").c_str(), O_CREAT | O_EXCL | O_WRONLY, 0644)); });
  EXPECT_EQ(create.wait_for(100ms), std::future_status::timeout);
  gate->Open();

  EXPECT_THAT(list.get(), ElementsAre("a"));
  EXPECT_EQ(create.get(), EEXIST);
  EXPECT_EQ(server->Count(Op::kList, "docs"), 1);
}

TEST_P(Listing, AFailureIsAnErrorAndNeverAnEmptyFolder) {
  server->Put("docs/a", "the only copy");
  Mount();
  server->Fail(Op::kList, AERROR::TIMEDOUT, server->kAlways, "docs");

  EXPECT_NE(test::Shell("ls " + drive / "docs").status, 0);
  EXPECT_EQ(ErrnoOf(open((drive / "docs/a").c_str(), O_CREAT | O_WRONLY, 0644)), ETIMEDOUT);
  EXPECT_EQ(ErrnoOf(rmdir((drive / "docs").c_str())), ETIMEDOUT);
  EXPECT_THAT(drive.events().ResultsOf(test::Event::kError, "docs"),
              testing::Contains(AERROR::TIMEDOUT));

  server->Heal();
  EXPECT_EQ(ReadFile(drive / "docs/a"), "the only copy");
}

TEST_P(Listing, AnAnswerThatIsOlderThanOurOwnChangesDoesNotUndoThem) {
  for (const char* name : {"deleted", "renamed", "edited"}) server->Put(name, "old");
  Mount({.ini = "fetch_file_info=600000"});
  ASSERT_EQ(Names(drive.path()).size(), 3u);
  WriteFile(drive / "edited", "first");
  ASSERT_TRUE(drive.Settle());

  const auto gate = server->HoldAnswer(Op::kList, "", 1);
  auto listing = std::async([&] { return drive->ExistsPath("/edited"); });
  ASSERT_TRUE(gate->WaitForArrival());
  Sh("rm deleted; mv renamed new-name; mkdir made");
  ASSERT_TRUE(drive.Settle());
  WriteFile(drive / "edited", "second, and longer");
  gate->Open();
  EXPECT_EQ(listing.get(), AERROR::SUCCESS);

  const Tree expected = {{"edited", "second, and longer"}, {"made/", ""}, {"new-name", "old"}};
  EXPECT_EQ(test::ReadTree(drive.path()), expected);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), expected);
}

TEST_P(Listing, ANameThatWasMissingIsLookedForAgainWhenTheNextListingIsDue) {
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=300"});
  ASSERT_FALSE(test::Exists(drive / "new"));
  server->Put("new", "text");
  EXPECT_TRUE(Eventually([&] { return test::Exists(drive / "new"); }, 3s));
}

TEST_P(Listing, RmdirAsksTheServerFirst) {
  server->MakeFolder("docs");
  Mount();
  ASSERT_THAT(Names(drive / "docs"), IsEmpty());
  server->SetReporting(false);
  server->Put("docs/just-arrived", "text");

  EXPECT_EQ(ErrnoOf(rmdir((drive / "docs").c_str())), ENOTEMPTY);
  EXPECT_EQ(ReadFile(drive / "docs/just-arrived"), "text");
}

TEST_P(Listing, RmdirAsksAgainWhenTheAnswerHasComeLate) {
  server->MakeFolder("docs");
  Mount();
  ASSERT_THAT(Names(drive / "docs"), IsEmpty());
  server->SetReporting(false);
  const auto answer = server->HoldAnswer(Op::kList, "docs", 1);
  auto removed = std::async([&] { return ErrnoOf(rmdir((drive / "docs").c_str())); });
  ASSERT_TRUE(answer->WaitForArrival());
  server->Put("docs/just-arrived", "text");
  platform::AdvanceClockForTest(3s);
  answer->Open();
  EXPECT_EQ(removed.get(), ENOTEMPTY);
  EXPECT_EQ(server->ContentOf("docs/just-arrived"), "text");
}

// The server may take long to refuse, and would delete all that is in it.
TEST_P(Listing, ARefusedRmdirIsRepeatedOnlyWhileTheFolderIsEmpty) {
  server->MakeFolder("docs");
  Mount();
  server->OnCall(Op::kDelete, [this](const test::Call&) {
    if (server->ContentOf("docs/theirs")) return AERROR::SUCCESS;
    server->Put("docs/theirs", "theirs");
    return AERROR::TIMEDOUT;
  });
  EXPECT_EQ(ErrnoOf(rmdir((drive / "docs").c_str())), ENOTEMPTY);
  EXPECT_EQ(server->ContentOf("docs/theirs"), "theirs");
}

TEST_P(Listing, AFolderThatWasJustWrittenCanBeRemoved) {
  Mount();
  server->Delay(Op::kUpload, 5ms);
  server->Delay(Op::kDelete, 5ms);
  Sh("mkdir -p a/b; for i in $(seq 20); do echo $i > a/$i; echo $i > a/b/$i; done; rm -r a");
  ASSERT_TRUE(drive.Settle());
  EXPECT_THAT(server->Content(), IsEmpty());
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(Listing, NamesThatTheServerSpellsOtherwiseReachTheirOwnItems) {
  const std::string decomposed = "cafe\u0301", composed = "caf\u00e9";
  server->Put(decomposed + "/" + decomposed, "accent");
  server->Put("a", "bare");
  server->Put("a ", "padded");
  server->Put(" b", "padded");
  Mount();

  EXPECT_THAT(Names(drive.path()), ElementsAre(" b", "a", "a ", composed));
  EXPECT_EQ(ReadFile(drive / (decomposed + "/" + composed)), "accent");
  WriteFile(drive / (composed + "/" + composed), "edited");
  WriteFile(drive / " b", "edited");
  Sh("rm 'a '");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{" b", "edited"},
                                     {"a", "bare"},
                                     {decomposed + "/", ""},
                                     {decomposed + "/" + decomposed, "edited"}}));
}

using LargeListing = test::DriveTest;
INSTANTIATE_FOR_KINDS(LargeListing, test::kPathIds, test::kReportsChanges);

TEST_P(LargeListing, AWalkListsAheadSeveralAtOnceAndEachFolderOnce) {
  constexpr int kFolders = 60;
  for (int i = 0; i < kFolders; ++i) server->Put(string_format("top/%d/%d/file", i / 6, i), "x");
  Mount({.ini = "fetch_list_sync=0"});  // However long the walk takes.
  std::atomic<int> running = 0, most = 0;
  server->OnCall(Op::kList, [&](const test::Call&) {
    const int now = ++running;
    for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
    }
    std::this_thread::sleep_for(20ms);
    --running;
    return AERROR::SUCCESS;
  });

  EXPECT_EQ(Sh("ls -lR top | grep -c file"), "60\n");
  ASSERT_TRUE(Eventually([&] { return running == 0; }));
  server->Heal();
  EXPECT_EQ(server->Count(Op::kList), kFolders + kFolders / 6 + 2);
  EXPECT_GE(most, 4);
  EXPECT_LE(most, 8);
}

TEST_P(LargeListing, AShortWalkDoesNotListTheWholeDrive) {
  for (int i = 0; i < 300; ++i) server->MakeFolder(string_format("top/%03d/below", i));
  Mount();
  Sh("ls top top/000 top/001 top/002 top/003");
  std::this_thread::sleep_for(200ms);  // Room for listings that must not come.
  EXPECT_LT(server->Count(Op::kList), 50);
}

TEST_P(LargeListing, ListingAheadCostsAtMostTwiceWhatIsNeeded) {
  for (int i = 0; i < 400; ++i) {
    server->MakeFolder(string_format("top/%02d/%02d/below", i / 20, i % 20));
  }
  const struct {
    const char* work;
    int needed;  // With the root's.
  } cases[] = {{"find top -maxdepth 2", 22}, {"ls top top/00 top/00/00 top/00/00/below", 5}};
  for (const auto& [work, needed] : cases) {
    const int before = server->Count(Op::kList);
    Mount();
    Sh(work);
    std::this_thread::sleep_for(200ms);  // Room for listings that must not come.
    EXPECT_LE(server->Count(Op::kList) - before, 2 * needed) << work;
    RecordProperty(work, server->Count(Op::kList) - before);
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

// Anything quadratic would outlast the drive's watchdog.
TEST_P(LargeListing, AHugeFolderIsListedRelistedAndFollowed) {
#ifdef __SANITIZE_THREAD__
  constexpr size_t kFiles = 1'000;
#else
  constexpr size_t kFiles = 30'000;
#endif
  for (size_t i = 0; i < kFiles; ++i) server->Put(string_format("big/%zu", i), "");
  Mount();
  EXPECT_EQ(Names(drive / "big").size(), kFiles);
  for (size_t i = 0; i < kFiles; ++i) server->Put(string_format("big/%zu", i + kFiles / 2), "new");
  EXPECT_EQ(drive->ExistsPath("/big/0"), AERROR::SUCCESS);
  EXPECT_EQ(Names(drive / "big").size(), kFiles * 3 / 2);
}

using FirstLook = test::DriveTest;
INSTANTIATE_FOR_KINDS(FirstLook, test::kPathIds, test::kAsyncListing);

TEST_P(FirstLook, FindsTheRootListedButNeverAsItWasLongAgo) {
  const auto list_ahead = [&] {
    const int before = server->Count(Op::kList);
    Mount({.ini = "fetch_list_sync=600000\nfetch_list_async=36000000"});
    server->SetReporting(false);
    drive->ListAhead();
    ASSERT_TRUE(Eventually([&] { return server->Count(Op::kList) == before + 1; }));
    std::this_thread::sleep_for(200ms);  // Room for the answer.
  };
  server->Put("a", "text");
  list_ahead();
  EXPECT_THAT(Names(drive.path()), ElementsAre("a"));
  EXPECT_EQ(server->Count(Op::kList), 1);
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);

  list_ahead();
  server->Put("b", "text");
  platform::AdvanceClockForTest(601s);
  EXPECT_THAT(Names(drive.path()), ElementsAre("a", "b"));
  EXPECT_EQ(server->Count(Op::kList), 3);
}

// Nobody has asked for anything yet.
TEST_P(FirstLook, HearsNothingOfAnEarlierFailure) {
  server->Put("a", "text");
  Mount();
  server->Fail(Op::kList, AERROR::TIMEDOUT, 1);
  drive->ListAhead();
  ASSERT_TRUE(Eventually([&] { return server->Count(Op::kList) == 1; }));
  std::this_thread::sleep_for(200ms);  // Room for the answer.
  EXPECT_THAT(Names(drive.path()), ElementsAre("a"));
  EXPECT_EQ(drive.events().Failures(), "");
}

using Relisting = test::DriveTest;
INSTANTIATE_FOR_KINDS(Relisting, test::kRealIds, test::kStoredPaths, test::kPathIds,
                      test::kAsyncListing);

TEST_P(Relisting, AnOldListingIsRenewedInTheBackground) {
  server->LetTimePass(-1min);  // Or a second save could have the time of the first.
  server->Put("a", "text");
  Mount();
  server->SetReporting(false);
  ASSERT_EQ(ReadFile(drive / "a"), "text");
  server->Put("b", "text");
  platform::AdvanceClockForTest(100s);
  EXPECT_THAT(Names(drive.path()), ElementsAre("a"));
  EXPECT_EQ(server->Count(Op::kList), 1);

  platform::AdvanceClockForTest(21s);
  EXPECT_TRUE(Eventually([&] { return Names(drive.path()).size() == 2; }));
  EXPECT_EQ(ReadFile(drive / "a"), "text");
  EXPECT_EQ(server->Count(Op::kList), 2);
  EXPECT_EQ(server->Count(Op::kRead), 1) << "an unchanged file stays cached";
}

TEST_P(Relisting, WithoutDelayedListingTheShorterAgeIsEnough) {
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000"});
  server->SetReporting(false);
  ASSERT_THAT(Names(drive.path()), IsEmpty());
  server->Put("a", "text");
  server->Delay(Op::kList, 100ms);
  platform::AdvanceClockForTest(601s);
  EXPECT_THAT(Names(drive.path()), ElementsAre("a"));
  EXPECT_EQ(server->Count(Op::kList), 2);
}

TEST_P(Relisting, ProgramsThatCompareTimesSpareWhatAColleagueHasSaved) {
  const test::TempDir elsewhere;
  WriteFile(elsewhere / "changed", "mine");
  WriteFile(elsewhere / "added", "mine");
  server->Put("docs/changed", "old");
  // However slow the machine is, the new listing doesn't grow old.
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000"});
  server->SetReporting(false);
  Sh("! stat docs/missing 2>/dev/null; touch -d '30 minutes' " + elsewhere.path() + "/*");
  server->LetTimePass(1h);
  server->Put("docs/changed", "theirs");
  server->Put("docs/added", "theirs");
  server->Delay(Op::kList, 100ms);
  platform::AdvanceClockForTest(601s);

  Sh("cp -u " + elsewhere.path() + "/* docs");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(),
            (Tree{{"docs/", ""}, {"docs/added", "theirs"}, {"docs/changed", "theirs"}}));
  EXPECT_EQ(server->Count(Op::kList, "docs"), 2);
}

TEST_P(Relisting, AFolderThatMovesOffTheDriveTakesAlongWhatAColleagueHasPutThere) {
  const test::TempDir elsewhere;
  server->Put("photos/a", "mine");
  Mount({.flags = MT_NO_DELAYED_LISTING});
  server->SetReporting(false);
  Sh("ls photos");
  server->Put("photos/b", "theirs");
  server->Delay(Op::kList, 100ms);
  platform::AdvanceClockForTest(6s);

  Sh("mv photos " + elsewhere.path());
  EXPECT_EQ(test::ReadTree(elsewhere.path()),
            (Tree{{"photos/", ""}, {"photos/a", "mine"}, {"photos/b", "theirs"}}));
}

using HeldDocument = test::DriveTest;
INSTANTIATE_FOR_ALL_KINDS(HeldDocument);

// Office programs compare its time before they save.
TEST_P(HeldDocument, ShowsThatAColleagueHasSavedIt) {
  server->Put("document", "old");
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000"});
  const test::OpenFile document(drive / "document", O_RDWR);
  const std::string opened = Sh("stat -c %Y document");
  server->LetTimePass(1h);
  server->Put("document", "theirs");
  server->Delay(Op::kList, 100ms);
  platform::AdvanceClockForTest(601s);
  EXPECT_TRUE(Eventually([&] { return Sh("stat -c %Y document") != opened; }));
}

TEST_P(HeldDocument, KeepsItsTimeWhenAListingIsOlderThanOnesOwnSave) {
  server->LetTimePass(-1h);
  server->Put("document", "old");
  server->ListAsOfNow("document");
  server->LetTimePass(1h);
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000"});
  Sh("echo mine > document");
  const test::OpenFile document(drive / "document", O_RDWR);
  ASSERT_TRUE(drive.Settle(1));
  const std::string saved = Sh("stat --cached=never -c %Y document");
  server->Put("new", "");
  platform::AdvanceClockForTest(601s);
  ASSERT_TRUE(Eventually([&] { return Names(drive.path()).size() == 2; }));
  platform::AdvanceClockForTest(601s);  // The next look waits for the one after.
  EXPECT_EQ(Sh("ls > /dev/null; stat --cached=never -c %Y document"), saved);
}

using ListedMinutes = test::DriveTest;
INSTANTIATE_FOR_KINDS(ListedMinutes, test::kPathIds);

TEST_P(ListedMinutes, DontMakeOnesOwnSaveLookLikeAColleagues) {
  server->SetWritesInPlace(true);
  server->ListHoursOff(0);
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000"});
  Sh("echo mine | tee document closed");
  ASSERT_TRUE(drive.Settle());
  const test::OpenFile document(drive / "document", O_RDWR);
  const std::string saved = Sh("stat --cached=never -c %Y document closed");
  for (const int hours : {0, 1, -1}) {
    server->ListHoursOff(hours);
    platform::AdvanceClockForTest(601s);
    server->Put("new", "");
    ASSERT_TRUE(Eventually([&] { return Names(drive.path()).size() == 3; }));
    EXPECT_EQ(Sh("stat --cached=never -c %Y document closed"), saved) << hours;
    server->Remove("new");
  }
}

// The listing can't tell the two versions apart, or only by their size. Editors go by the time.
TEST_P(ListedMinutes, DontHideASecondSaveOfTheSameMinuteFromAnEditor) {
  server->SetWritesInPlace(true);
  server->ListHoursOff(0);
  server->LetTimePass(std::chrono::seconds(61 - time(nullptr) % 60));
  const std::string files[] = {"equal", "longer", "previewed", "held", "unchanged"};
  for (const std::string& name : files) server->Put(name, "first");
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000"});
  const test::OpenFile held(drive / "held", O_RDWR);
  EXPECT_EQ(held.Read(), "first");
  Sh("cat *");
  const auto time_of = [&](const std::string& name) { return Sh("stat -c %Y " + name); };
  std::map<std::string, std::string> before;
  for (const std::string& name : files) before[name] = time_of(name);
  server->Put("equal", "again");
  for (const char* name : {"longer", "previewed", "held"}) server->Put(name, "the second");
  platform::AdvanceClockForTest(601s);
  EXPECT_EQ(Sh("ls > /dev/null; cat previewed"), "the second");
  for (const std::string& name : files) {
    if (name == "unchanged") continue;
    EXPECT_TRUE(Eventually([&] { return time_of(name) != before[name]; })) << name;
  }
  EXPECT_EQ(time_of("unchanged"), before["unchanged"]);
  EXPECT_EQ(posix_fadvise(held.fd(), 0, 0, POSIX_FADV_DONTNEED), 0);
  EXPECT_EQ(held.Read(), "first");
}

using SlowFolder = test::DriveTest;
INSTANTIATE_FOR_KINDS(SlowFolder, test::kPathIds);

TEST_P(SlowFolder, DoesNotMakeOthersBeServedFromOldListings) {
  for (const char* path : {"large/a", "large/b", "large/c", "docs/a"}) server->Put(path, "old");
  Mount({.flags = MT_NO_DELAYED_LISTING});
  Sh("! stat large/missing docs/missing 2>/dev/null");
  server->Put("docs/a", "theirs");
  server->Hold(Op::kList, "large");
  server->Delay(Op::kList, 100ms);
  platform::AdvanceClockForTest(6s);
  EXPECT_EQ(Sh("for i in a b c; do stat -c %s large/$i & done; wait; stat -c %s docs/a"),
            "3\n3\n3\n6\n");
}

TEST_P(SlowFolder, IsNotWaitedForInVainAgainAndAgain) {
  constexpr int kMostLooks = 6;
  for (int i = 0; i < kMostLooks; ++i) server->Put("large/" + std::to_string(i), "");
  Mount(
      {.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=600000\nfetch_list_async=36000000"});
  Sh("! stat large/missing 2>/dev/null");
  int looks = 0;
  const auto look_waits = [&] {
    const std::string name = std::to_string(looks++);  // The kernel remembers the others.
    server->Put("large/new" + name, "");
    const auto gate = server->Hold(Op::kList, "large", 1);
    platform::AdvanceClockForTest(601s);
    const auto start = std::chrono::steady_clock::now();
    Sh("stat large/" + name);
    const bool waited = std::chrono::steady_clock::now() - start >= 3s;
    gate->Open();
    EXPECT_TRUE(Eventually([&] { return test::Exists(drive / ("large/new" + name)); }));
    return waited;
  };
  // The first does, and on a busy machine others may take as long by themselves.
  while (look_waits()) ASSERT_LT(looks, kMostLooks);
}

using FollowedListing = test::DriveTest;
INSTANTIATE_FOR_KINDS(FollowedListing, test::kReportsChanges);

TEST_P(FollowedListing, IsMadeOnceUnlessARefreshIsAskedFor) {
  Mount({.ini = "fetch_list_async=1"});
  ASSERT_THAT(Names(drive.path()), IsEmpty());
  server->SetReporting(false);
  server->Put("unreported", "text");
  EXPECT_THAT(Names(drive.path()), IsEmpty());
  EXPECT_EQ(server->Count(Op::kList), 1);

  drive->RefreshFolder("/");
  EXPECT_TRUE(Eventually([&] { return test::Exists(drive / "unreported"); }));
}

// An editor looks at the file's time before it saves, and the reports are still to come.
TEST_P(FollowedListing, IsRenewedOnceTheMachineHasSlept) {
  server->Put("document", "old");
  Mount({.flags = MT_NO_DELAYED_LISTING});
  EXPECT_EQ(ReadFile(drive / "document"), "old");
  server->SetReporting(false);
  server->Put("document", "a colleague's");
  platform::SleepForTest(1h);
  EXPECT_TRUE(Eventually([&] { return Sh("stat -c %s document") == "13\n"; }));
}

TEST_P(FollowedListing, IsRenewedAlsoWhenTheMachineSleptBeforeTheAnswerCame) {
  Mount({.flags = MT_NO_DELAYED_LISTING});
  const auto gate = server->HoldAnswer(Op::kList, "", 1);
  auto names = std::async([&] { return Names(drive.path()); });
  ASSERT_TRUE(gate->WaitForArrival());
  server->SetReporting(false);
  server->Put("document", "a colleague's");
  platform::SleepForTest(1h);
  gate->Open();
  EXPECT_THAT(names.get(), IsEmpty());
  platform::AdvanceClockForTest(6s);
  EXPECT_TRUE(Eventually([&] { return Names(drive.path()).size() == 1; }));
}

using WallClockServer = test::DriveTest;
INSTANTIATE_FOR_KINDS(WallClockServer, test::kPathIds | kFeatureLocalTimes,
                      test::kStoredPaths | kFeatureLocalTimes);

TEST_P(WallClockServer, AnUnchangedFileIsNeverTakenForAChangedOne) {
  server->LetTimePass(-1min);  // Or a second save could have the time of the first.
  setenv("TZ", "Asia/Seoul", 1);
  tzset();
  server->Put("a", "text");
  Mount();
  ASSERT_EQ(ReadFile(drive / "a"), "text");
  Sh("mv a b");
  ASSERT_TRUE(drive.Settle());
  for (int i = 0; i < 3; ++i) ASSERT_EQ(drive->ExistsPath("/b"), AERROR::SUCCESS);

  EXPECT_EQ(ReadFile(drive / "b"), "text");
  EXPECT_EQ(server->Count(Op::kRead), 1);
  EXPECT_EQ(Sh("stat -c %Y b"), std::to_string(server->TimeOf("b")) + "\n");
}

}  // namespace
