// An open sees the server's present version, and no handle, read or edit mixes two.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <future>
#include <thread>

#include "filesystem/engine/file_system.h"
#include "filesystem/tests/upload_fixture.h"
#include "filesystem/tree/file.h"
#include "platform/clock.h"
#include "platform/disk.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr long long kMiB = 1 << 20;

// Each case plays a colleague against the mounted drive. It puts a version on `server`, mounts,
// reads or opens something, puts another version, and then checks what handles and names give. Two
// clocks matter: the fixture's LetTimePass moves the platform's clock for tests, while
// server->LetTimePass moves the server's time. The aliases and subclasses below run further cases
// for some kinds of service.
class OneVersion : public UploadTest {
 protected:
  // The record is old afterwards, the listing is not.
  static void LetTimePass() { platform::AdvanceClockForTest(4s); }
  // The errno of a read, or of a write, of one byte.
  static int ReadError(const OpenFile& file, long long offset) {
    // The byte itself is of no interest and stays unset until pread fills it. ErrnoOf takes the
    // result of the call directly, so that no other call can change errno in between.
    char byte;
    return ErrnoOf(pread(file.fd(), &byte, 1, offset));
  }
  static int WriteError(const OpenFile& file, long long offset) {
    return ErrnoOf(pwrite(file.fd(), "x", 1, offset));
  }
  // What a service that reports changes has not told yet is no better than what others never tell.
  void SaveUnnoticed(const std::string& path, const std::string& content) {
    // Reporting is not switched on again here, so a case that wants later news to be told has to
    // do that itself.
    server->SetReporting(false);
    server->Put(path, content);
  }

  // Both have the same length, so a size can never tell them apart. They are long enough that a
  // read at 12 MiB lies far from what a first read at 0 has brought in.
  const std::string first_ = RandomBytes(16 * kMiB, 1), second_ = RandomBytes(16 * kMiB, 2);
};
INSTANTIATE_FOR_KINDS(OneVersion, kRealIds, kStoredPaths, kPathIds, kReportsChanges);

// The two files start from different states: `ls -l` makes both known, but only "read" is
// downloaded. Its new content is as long as the old, while that of "listed" is longer, so neither
// a kept copy nor a kept size may be used.
TEST_P(OneVersion, AReadOpenSeesWhatAColleagueHasSaved) {
  server->Put("read", "old");
  server->Put("listed", "short");
  Mount();
  EXPECT_EQ(Sh("ls -l > /dev/null; cat read"), "old");
  ASSERT_TRUE(drive.Settle());
  server->Put("read", "new");
  server->Put("listed", "short no more");
  LetTimePass();
  server->ForgetCalls();
  EXPECT_EQ(Sh("cat read listed; cat read"), "newshort no morenew");
  // The command opens three files, which allows one look-up for each open. Where the service
  // reports changes, its news has to do instead.
  EXPECT_LE(server->Count(Op::kInfo), Has(kFeatureReportsChanges) ? 0 : 3);
}

// Only listings cut times to the minute.
TEST_P(OneVersion, AReadOpenSeesAnEquallyLongVersionOfTheFullMinute) {
  constexpr time_t kMinute = 60;
  // At 1,000,030 this gives 16665 * 60 = 999,900. The old version is then dated 999,930 and the
  // new one 999,900, which is just what a listing that cuts to the minute shows for the old one. A
  // time on the full minute must therefore not pass for a cut one.
  const time_t minute = (time(nullptr) / kMinute - 2) * kMinute;
  server->SetWritesInPlace(Has(kFeatureStoredPathIds));
  server->PutDated("a", "old", minute + kMinute / 2);
  Mount();
  EXPECT_EQ(Sh("cat a"), "old");
  server->PutDated("a", "new", minute);
  LetTimePass();
  EXPECT_EQ(Sh("cat a"), "new");
}

TEST_P(OneVersion, ACopyOfAFileThatAColleagueHasShortenedEndsWhereThatEnds) {
  std::vector<std::string> names;
  for (char name = 'a'; name <= 'l'; ++name) names.push_back({name});
  for (const std::string& name : names) server->Put(name, first_.substr(0, 2 * kMiB));
  Mount();
  Sh("cat * > /dev/null");
  ASSERT_TRUE(drive.Settle());
  // The kept size is 2,097,152 bytes and the new one 700,000. If cp were told the former, the copy
  // would not end where the new version ends.
  const std::string shorter = second_.substr(0, 700'000);
  for (const std::string& name : names) server->Put(name, shorter);
  LetTimePass();
  const TempDir local;
  Sh("cp * " + local.path());
  for (const std::string& name : names) EXPECT_TRUE(ReadFile(local / name) == shorter) << name;
}

// The three names differ in what the drive has: nothing has been read of "read" and "appended",
// while "cached" has been read whole. Each grows from its old length to 12 bytes, and the first
// look-up of each fails.
TEST_P(OneVersion, ALookUpThatFailsOnceDoesNotLeaveAGrownFileCut) {
  server->Put("read", "short");
  server->Put("appended", "one ");
  server->Put("cached", "one ");
  Mount();
  Sh("cat cached");
  ASSERT_TRUE(drive.Settle());
  for (const char* name : {"read", "appended", "cached"}) {
    server->Put(name, "one and two ");
    server->Fail(Op::kInfo, AERROR::FAILED, 1, name);
  }
  LetTimePass();
  const TempDir local;
  // The first cp may fail because of the look-up, so a second try is allowed, but a copy that
  // reports success must be whole. The append has no second try and must land behind byte 12, not
  // behind the 4 bytes known before.
  Sh("cp read " + local / "copy" + " || cp read " + local / "copy" + "; printf mine >> appended");
  EXPECT_EQ(ReadFile(local / "copy"), "one and two ");
  // Here both outcomes are right, as long as they are told honestly. If the shell reports success
  // the new text stands behind the colleague's, and if it reports failure the server keeps the
  // colleague's version unchanged.
  const bool taken = Shell("printf mine >> " + drive / "cached").status == 0;
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("appended"), "one and two mine");
  EXPECT_EQ(server->ContentOf("cached"), taken ? "one and two mine" : "one and two ");
}

TEST_P(OneVersion, ALookUpThatFailsOnceDoesNotLeaveAnEmptyFile) {
  server->Put("a", "old");
  Mount();
  Sh("cat a");
  ASSERT_TRUE(drive.Settle());
  SaveUnnoticed("a", "a colleague's");
  server->Fail(Op::kInfo, AERROR::FAILED, 1, "a");
  LetTimePass();
  // The shell empties the file as it opens it. Whether that succeeds is left open, but a refused
  // open must not leave an empty file on the server.
  const bool taken = Shell("printf mine > " + drive / "a").status == 0;
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("a"), taken ? "mine" : "a colleague's");
  // The one failure is used up by now, so the same command has to go through and replace the file.
  Sh("printf mine > a");
  ExpectEverywhere({{"a", "mine"}});
}

// So the kernel carries out `>`: it opens the file, and then empties it by its name.
TEST_P(OneVersion, AProgramThatHasMissedAVersionDoesNotEmptyIt) {
  server->Put("a", "old");
  Mount();
  Sh("cat a");
  ASSERT_TRUE(drive.Settle());
  // This handle is opened before the colleague saves, so it stands for the version "old" from here
  // on.
  OpenFile file(drive / "a", O_WRONLY);
  SaveUnnoticed("a", "a colleague's");
  LetTimePass();
  // Emptying by name carries no handle, so the drive has to refuse it because of what it last knew
  // under that name. Otherwise the colleague's text would be lost unseen.
  EXPECT_EQ(ErrnoOf(truncate((drive / "a").c_str(), 0)), EIO);
  EXPECT_EQ(WriteError(file, 0), EIO);
  EXPECT_EQ(Sh("cat a"), "a colleague's");

  // Who opens it anew knows that version, and may replace it, whatever the other still tries.
  OpenFile next(drive / "a", O_WRONLY | O_TRUNC);
  next.Write("mine");
  // The older handle stays refused even while the newer one holds an edit. Were byte 100 accepted,
  // it would end up in the file that `next` is about to save.
  EXPECT_EQ(WriteError(file, 100), EIO);
  next.Close();
  file.Close();
  ExpectEverywhere({{"a", "mine"}});
}

TEST_P(OneVersion, AReadAcrossAColleaguesSaveFails) {
  for (const int flags : {O_RDONLY, O_RDWR}) {
    // The value of the flag serves as a name, on Linux "0" and "2", so that each round has a file
    // of its own.
    const std::string name = std::to_string(flags);
    server->Put(name, first_);
    drive.IsMounted() ? Remount() : Mount();
    const OpenFile file(drive / name, flags);
    ASSERT_TRUE(file.Read(0, 4096) == first_.substr(0, 4096));
    SaveUnnoticed(name, second_);
    LetTimePass();
    // The first read took 4096 bytes at the start. This one is 12 MiB further on and needs bytes
    // that have to come from the server, where the old version is gone.
    EXPECT_EQ(ReadError(file, 12 * kMiB), EIO);
    // Not even the pages that a later reader brings into the kernel reach it.
    EXPECT_TRUE(ReadFile(drive / name) == second_);
    EXPECT_EQ(ReadError(file, 8 * kMiB), EIO);
    // The error depends on the handle: one opened with O_RDONLY cannot be written at all, whatever
    // its version. So it is enough that the write fails.
    EXPECT_NE(WriteError(file, 0), 0);
  }
}

// Also while the record counts as new.
TEST_P(OneVersion, AReadAcrossASaveFailsAtOnce) {
  for (const bool in_place : {false, true}) {  // As over FTP.
    // The second round differs from the first just for kinds with kFeatureStoredPathIds. For the
    // others the value is false both times.
    server->SetWritesInPlace(in_place && Has(kFeatureStoredPathIds));
    server->Put("a", first_);
    drive.IsMounted() ? Remount() : Mount();
    const OpenFile file(drive / "a", O_RDONLY);
    ASSERT_TRUE(file.Read(0, 4096) == first_.substr(0, 4096));
    // No LetTimePass follows, unlike in the case above, so the age of the record cannot be what
    // leads to the error.
    SaveUnnoticed("a", second_);
    EXPECT_EQ(ReadError(file, 12 * kMiB), EIO);
    EXPECT_TRUE(ReadFile(drive / "a") == second_);
  }
}

class ToldByTime : public OneVersion {
 protected:
  void SetUp() override {
#ifdef __SANITIZE_THREAD__
    // It slows downloads so much that the server is asked again, which makes the log another file.
    GTEST_SKIP();
#endif
    OneVersion::SetUp();
  }
};
INSTANTIATE_FOR_KINDS(ToldByTime, kStoredPaths);

// As `tail` and a pager read a log.
TEST_P(ToldByTime, ALogIsReadOnWhileItGrows) {
  // What is appended never changes the first 16 MiB, so the open handle may go on reading its own
  // range from any later version.
  server->Put("log", first_);
  Mount({.ini = "fetch_file_info=60000"});  // A later look-up finds another version.
  const OpenFile tail(drive / "log", O_RDONLY);
  const long long end = std::ssize(first_);
  std::string grown = first_;
  // The offsets jump about, so that the reads do not simply follow each other from the start. Each
  // round appends 5 bytes after its read, so the later reads meet files that are 5, 10 and 15
  // bytes longer than the one that was opened.
  for (const long long offset : {end - 4096, 8 * kMiB, end - 2 * kMiB, 4 * kMiB}) {
    EXPECT_TRUE(tail.Read(offset, 4096) == first_.substr(offset, 4096)) << offset;
    server->Put("log", grown += "more\n");
  }
}

// A copy would be cut to the former length, or mixed.
TEST_P(ToldByTime, AFileThatOnlyBeginsLikeItsSuccessorIsNeitherCutNorMixed) {
  // The new file shares 2 MiB with the old one, then goes on differently and ends at 18 MiB
  // instead of 16. The 4096 bytes that each handle reads first are the same in both.
  const std::string head = first_.substr(0, 2 * kMiB), longer = head + second_;
  for (const char* name : {"cut", "mixed"}) server->Put(name, first_);
  Mount({.ini = "fetch_file_info=60000"});  // A later look-up finds another version.
  const OpenFile cut(drive / "cut", O_RDONLY), mixed(drive / "mixed", O_RDONLY);
  for (const OpenFile* file : {&cut, &mixed})
    ASSERT_TRUE(file->Read(0, 4096) == first_.substr(0, 4096));
  for (const char* name : {"cut", "mixed"}) server->Put(name, longer);
  EXPECT_EQ(ReadError(cut, std::ssize(first_) - 1), EIO);
  // So far this handle has given out only bytes that both versions share, so it may go on in the
  // longer one. From here on it has given out bytes that only that version has.
  EXPECT_TRUE(mixed.Read(8 * kMiB, 4096) == longer.substr(8 * kMiB, 4096));
  // This third version also begins with the same 2 MiB but differs at 8 MiB, where the handle has
  // just read. Going on in it would mix two versions, so the next read has to fail.
  server->Put("mixed", first_ + second_);
  EXPECT_EQ(ReadError(mixed, 12 * kMiB), EIO);
}

// A program would take the new end for its file's, and a copy pass for whole.
TEST_P(OneVersion, AReadPastTheEndOfAColleaguesSaveFailsToo) {
  server->Put("a", first_);
  Mount();
  const OpenFile file(drive / "a", O_RDONLY);
  ASSERT_TRUE(file.Read(0, 4096) == first_.substr(0, 4096));
  server->Put("a", "a colleague's");
  LetTimePass();
  // The name shows the 13 bytes of the new version, while fstat on the open handle must go on
  // showing the size of the version that it was opened with.
  EXPECT_TRUE(Eventually([&] { return Sh("stat -c %s a") == "13\n"; }));
  struct stat status = {};
  EXPECT_EQ(fstat(file.fd(), &status), 0);
  EXPECT_EQ(status.st_size, std::ssize(first_));
  // At 8 MiB the new file has nothing. A plain 0 from pread would mean end of file, so it has to
  // be an error.
  EXPECT_EQ(ReadError(file, 8 * kMiB), EIO);
}

TEST_P(OneVersion, AnEditOfAFileThatAColleagueHasSavedSinceItsOpenFails) {
  for (const char* name : {"written", "emptied"}) server->Put(name, "first");
  Mount();
  const OpenFile written(drive / "written", O_RDWR), emptied(drive / "emptied", O_RDWR);
  // Both handles have the whole old content before the save. That must not be enough to accept an
  // edit, since saving it would replace what the colleague wrote.
  for (const OpenFile* file : {&written, &emptied}) EXPECT_EQ(file->Read(), "first");
  for (const char* name : {"written", "emptied"}) SaveUnnoticed(name, "a colleague's");
  LetTimePass();
  EXPECT_EQ(WriteError(written, 0), EIO);
  EXPECT_EQ(ErrnoOf(ftruncate(emptied.fd(), 0)), EIO);
  EXPECT_EQ(Sh("cat written emptied"), "a colleague'sa colleague's");
}

TEST_P(OneVersion, AnEditIsWholeFromItsFirstWrite) {
  server->Put("a", first_);
  Mount();
  OpenFile file(drive / "a", O_WRONLY | O_APPEND);
  // The handle has read nothing, so this first write has to bring in all 16 MiB before it returns.
  // Straight afterwards the server's file is replaced and the server is gone, and nothing could be
  // fetched any more.
  file.Write("mine");
  server->Put("a", second_);
  server->Fail(Op::kAny, AERROR::SERVER_NOT_FOUND, CallScript::kAlways);
  EXPECT_EQ(fsync(file.fd()), 0);
  file.Close();
  ASSERT_TRUE(drive.Settle());
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  // The edit could not be uploaded, so it is kept locally. It must consist of the old content and
  // the new text, with nothing of second_ in it.
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"a", first_ + "mine"}}));
}

TEST_P(OneVersion, AFirstChangeFailsWhenTheRestCannotBeHad) {
  // Each key is at once the name of a file and of the trouble that it meets. A std::map runs them
  // in alphabetical order, beginning with "no room", not in the order written here.
  const std::map<std::string, std::function<void(const std::string&)>> troubles = {
      {"refused", [&](auto&) { server->Fail(Op::kRead, AERROR::FAILED, CallScript::kAlways); }},
      {"silent", [&](auto&) { server->Hold(Op::kRead); }},
      {"unconfirmed", [&](auto&) { server->Fail(Op::kInfo, AERROR::FAILED, CallScript::kAlways); }},
      {"no room", [&](auto&) { platform::SetFreeSpaceForTest(0); }},
      {"replaced", [&](const std::string& name) { SaveUnnoticed(name, second_); }},
  };
  for (const auto& [name, trouble] : troubles) server->Put(name, first_);
  Mount({.ini = "upload_drain_timeout=1000"});
  for (const auto& [name, trouble] : troubles) {
    const OpenFile file(drive / name, O_WRONLY);
    trouble(name);
    // A write in the middle needs the rest of the file first, and each trouble prevents that in
    // its own way. The caller must learn it from this very call, since after a success nobody
    // would expect the edit to be lost.
    EXPECT_EQ(WriteError(file, 3 * kMiB), name == "no room" ? ENOSPC : EIO) << name;
    // Cutting to 3 MiB needs the first 3 MiB of the old content, so it cannot succeed either.
    EXPECT_NE(ftruncate(file.fd(), 3 * kMiB), 0) << name;
    platform::SetFreeSpaceForTest(std::nullopt);
    server->Heal();
  }
  ASSERT_TRUE(drive.Settle());
  // A change that was refused must leave nothing behind that would be uploaded later, least of all
  // a file with gaps.
  EXPECT_EQ(server->Count(Op::kUpload), 0);
}

TEST_P(OneVersion, ATruncationFetchesOnlyWhatRemains) {
  server->LetTimePass(-1min);  // Or a second save could have the time of the first.
  server->Put("emptied", first_);
  server->Put("cut", first_);
  Mount();
  Sh("truncate -s 0 emptied; truncate -s 1000 cut");
  ExpectEverywhere({{"emptied", ""}, {"cut", first_.substr(0, 1000)}});
  // Emptying needs no old content at all, while cutting to 1000 bytes needs those 1000. That makes
  // one download for the two commands.
  EXPECT_EQ(server->Count(Op::kRead), 1);
}

TEST_P(OneVersion, TheWaitForTheRestCanBeInterrupted) {
  server->Put("a", first_);
  Mount();
  server->Hold(Op::kRead);
  // `timeout` ends the command after half a second and returns a failure, which `!` turns round.
  // The read is released only after this line, so an append that could not be interrupted would
  // hang here.
  Sh("! timeout 0.5 bash -c 'echo mine >> a'");
  server->Heal();
  ExpectEverywhere({{"a", first_}});
}

TEST_P(OneVersion, ARenameDoesNotHideAColleaguesSave) {
  server->Put("a", "first");
  Mount();
  EXPECT_EQ(ReadFile(drive / "a"), "first");
  ASSERT_TRUE(drive.Settle());
  // "first" and "other" both have 5 letters, so the size does not give the change away after the
  // rename.
  SaveUnnoticed("a", "other");
  LetTimePass();
  EXPECT_EQ(Rename("a", "b"), 0);
  ExpectEverywhere({{"b", "other"}});
}

TEST_P(OneVersion, AFailedReadIsToldOnce) {
  server->Put("a", first_);
  server->Fail(Op::kRead, AERROR::FILE_READ_FAILED, CallScript::kAlways);
  Mount();
  // The kernel may ask more than once for the content of one file, yet the user is to see a single
  // error.
  Sh("! cat a");
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), ElementsAre(AERROR::FILE_READ_FAILED));
}

// As over SFTP.
class ListedToTheMinute : public OneVersion {
 protected:
  // The drive is mounted here, so the cases below do not mount it themselves, and files that they
  // add come after the mount.
  void SetUp() override {
    server->SetWritesInPlace(true);
    server->ListHoursOff(0);
    server->PutDated("a", "old", two_days_ago_);
    Mount({.flags = MT_NETWORK_DRIVE | MT_NO_DELAYED_LISTING});
  }
  void ListAnew() const {
    // Six seconds are more than the four of LetTimePass, after which a listing still counts as
    // new. So `ls` asks the server again.
    platform::AdvanceClockForTest(6s);
    Sh("ls");
  }

  static constexpr time_t kMinute = 60;
  // this_minute_ has to stand before two_days_ago_, because members are initialised in the order
  // of their declaration.
  const time_t this_minute_ = time(nullptr) / kMinute * kMinute;
  // If this_minute_ is 1,000,020, this gives 1,000,020 - 172,800 + 30 = 827,250. That is 30
  // seconds into a minute, so a listing that cuts to the minute shows another time than the file
  // has.
  const time_t two_days_ago_ = this_minute_ - 2 * 24 * 60 * kMinute + 30;
};
INSTANTIATE_FOR_KINDS(ListedToTheMinute, kStoredPaths | kFeatureServerTimes);

TEST_P(ListedToTheMinute, OldFilesAreAskedForTogether) {
  // One second earlier is still the same minute, so the listing shows the same time for both
  // files.
  server->PutDated("b", "older", two_days_ago_ - 1);
  EXPECT_EQ(Sh("cat a b"), "oldolder");
  EXPECT_EQ(server->Count(Op::kInfo), 0);  // The first download tells as much.
  EXPECT_EQ(server->Count(Op::kRead), 2);
  server->ForgetCalls();
  ListAnew();
  EXPECT_EQ(Sh("cat a b"), "oldolder");
  // The new listing agrees with what the downloads told, so it confirms both files at once and
  // neither is asked for by itself.
  EXPECT_EQ(server->Count(Op::kInfo) + server->Count(Op::kRead), 0);
  EXPECT_EQ(server->Count(Op::kList), 1);
}

// As of files over six months old, of which `ls` tells only the day.
TEST_P(ListedToTheMinute, AFileWhoseListedTimeIsFarOffTakesOneDownload) {
  server->ListHoursOff(5);
  ListAnew();
  EXPECT_EQ(Sh("cat a"), "old");
  // The listed time is hours away from the one that the download tells. That difference alone must
  // not lead to a look-up or a second download.
  EXPECT_EQ(server->Count(Op::kInfo), 0);
  EXPECT_EQ(server->Count(Op::kRead), 1);
}

TEST_P(ListedToTheMinute, ALookUpAfterTheFirstDownloadFindsTheSameVersion) {
  EXPECT_EQ(Sh("cat a"), "old");
  LetTimePass();
  EXPECT_EQ(Sh("cat a"), "old");
  // The record is old by the second `cat`, which costs one look-up. The time found there is the
  // one that came with the download, so the content is not fetched again.
  EXPECT_EQ(server->Count(Op::kInfo), 1);
  EXPECT_EQ(server->Count(Op::kRead), 1);
}

// As where it is overwritten in place. The first bytes may take long to come; after them a small
// file comes at one go, or the server is asked again.
TEST_P(ListedToTheMinute, ASmallFileThatIsSavedWhileItComesIsNoMix) {
  const std::string first = first_.substr(0, 900'000), second = second_.substr(0, 900'000);
  server->PutDated("small", first, two_days_ago_);
  Sh("ls -l");
  ListAnew();
  // The callback replaces the file in the middle of the answer and moves the clock by 300 ms, so
  // the bytes sent may belong to two versions.
  server->OverwriteAsItIsSent([&] {
    server->Put("small", second);
    platform::AdvanceClockForTest(300ms);
  });
  const TempDir local;
  // After a failure cp sees a file that is being replaced until the kernel lets go of the former.
  Sh("for i in {1..20}; do cp small " + local / "copy" + " && exit; sleep 0.2; done; exit 1");
  EXPECT_TRUE(ReadFile(local / "copy") == second);
}

TEST_P(ListedToTheMinute, ASecondSaveInOneMinuteShows) {
  // The two saves are 1 and 2 seconds into the same minute and equally long, so the listing looks
  // the same for both. While that minute may still bring another save, a listing cannot confirm
  // the file.
  server->PutDated("a", "one", this_minute_ + 1);
  EXPECT_EQ(Sh("cat a"), "one");
  server->PutDated("a", "two", this_minute_ + 2);
  ListAnew();
  EXPECT_EQ(Sh("cat a"), "two");
  // Once that minute is over a listing will do.
  platform::AdvanceClockForTest(2min);
  // This `cat` comes after the minute is over. What it confirms can no longer be followed by a
  // save with the same listed time, so the next listing is enough and no look-up is counted below.
  EXPECT_EQ(Sh("cat a"), "two");
  server->ForgetCalls();
  ListAnew();
  EXPECT_EQ(Sh("cat a"), "two");
  EXPECT_EQ(server->Count(Op::kInfo), 0);
}

TEST_P(ListedToTheMinute, ALateAnswerDoesNotHideAListedSave) {
  EXPECT_EQ(Sh("cat a"), "old");
  LetTimePass();
  // The server has made up its answer, which tells of "old", but the answer is held on its way.
  // The save and the new listing overtake it.
  const auto answer = server->HoldAnswer(Op::kInfo, "a", 1);
  auto reader = std::async([&] { return Sh("cat a"); });
  ASSERT_TRUE(answer->WaitForArrival());
  server->PutDated("a", "new", this_minute_);
  ListAnew();
  answer->Open();
  // What this reader got is not checked, since it began before the save. What counts is that its
  // late answer does not put the older record back in place of the listed one.
  reader.get();
  ListAnew();
  EXPECT_EQ(Sh("stat -c %Y a"), std::to_string(this_minute_) + "\n");
  EXPECT_EQ(Sh("cat a"), "new");
}

TEST_P(ListedToTheMinute, ARestoredBackupShows) {
  EXPECT_EQ(Sh("cat a"), "old");
  server->PutDated("a", "new", two_days_ago_ + 60 * kMinute);
  LetTimePass();
  EXPECT_EQ(Sh("cat a"), "new");
  server->PutDated("a", "old", two_days_ago_);
  // The time goes back by an hour here. A version counts as another one when its time differs, not
  // just when it is later.
  ListAnew();
  EXPECT_EQ(Sh("cat a"), "old");
}

using ToldWithDownloads = OneVersion;
INSTANTIATE_FOR_KINDS(ToldWithDownloads, kReportsChanges);

// It may know the old size already, so the first who opens it may get an error.
TEST_P(ToldWithDownloads, AFileThatHasJustBeenReplacedIsNeverReadInPart) {
  Tree saved = {{"longer", first_}, {"shorter", "new"}, {"emptied", ""}};
  for (const bool late : {false, true}) {
    // The file that grows from nothing joins in the second round only, after the record has become
    // old.
    if (late) saved["filled"] = "new";
    for (const auto& [name, content] : saved) server->Put(name, name == "filled" ? "" : "older");
    drive.IsMounted() ? Remount() : Mount();
    Sh("ls -l");
    for (const auto& [name, content] : saved) SaveUnnoticed(name, content);
    // SaveUnnoticed has switched reporting off. It is on again from here, but the saves before it
    // were not told.
    server->SetReporting(true);
    if (late) LetTimePass();
    const TempDir local;
    for (const auto& [name, content] : saved) {
      Sh("cp " + name + " " + local / name + " || cp " + name + " " + local / name);
      EXPECT_TRUE(ReadFile(local / name) == content) << name << late;
    }
  }
}

TEST_P(ToldWithDownloads, AReadThatMeetsTheNewsOfAnotherVersionIsNeverCut) {
  const Tree before = {{"longer", "old"}, {"shorter", first_}};
  const Tree after = {{"longer", "new and longer"}, {"shorter", second_.substr(0, 3 * kMiB)}};
  for (const auto& [name, content] : before) server->Put(name, content);
  Mount();
  for (const auto& [name, content] : after) {
    // The node is taken from the file system itself, so that its size can be watched below without
    // the kernel and its own cache in between.
    const auto node =
        static_cast<FileSystem*>(drive.operator->())->Exists(("/" + name).c_str(), "", false);
    ASSERT_TRUE(node);
    const auto gate = server->Hold(Op::kRead, name, 1);
    const TempDir local;
    const std::string copy = "cp " + name + " " + local / name;
    auto copied = std::async([&] { Sh(copy + " || " + copy); });
    ASSERT_TRUE(gate->WaitForArrival());
    // The save runs on a thread of its own, so that even if it had to wait for the held read, the
    // gate could still be opened below. The jthread is joined at the end of the round.
    const std::jthread colleague([&] { server->Put(name, content); });
    // The download is still held when the new size arrives, for "longer" 14 instead of 3. The copy
    // must then neither stop at the old size nor take old bytes for the new size.
    EXPECT_TRUE(Eventually([&] { return node->Size() == std::ssize(content); }));
    gate->Open();
    copied.get();
    EXPECT_TRUE(ReadFile(local / name) == content) << name;
  }
}

TEST_P(ToldWithDownloads, APageThatComesInAFilesPlaceIsNeverKept) {
  server->Put("a", "content");
  Mount();
  Sh("ls -l");
  server->AnswerReadsWith(std::make_shared<std::string>("<html>Welcome to our hotel</html>"));
  // With look-ups failing as well, nothing can explain why the answer does not fit the listed
  // file. The open itself has to fail, before a program sees any of the page.
  server->Fail(Op::kInfo, AERROR::FAILED, CallScript::kAlways);
  EXPECT_EQ(ErrnoOf(open((drive / "a").c_str(), O_RDONLY)), EIO);
  server->Heal();
  server->AnswerReadsWith(nullptr);
  // Had the page been kept as the file's content, it would show up here.
  EXPECT_EQ(ReadFile(drive / "a"), "content");
}

TEST_P(ToldWithDownloads, AServiceMaySendMoreThanItLists) {
  server->Put("a", "content");
  Mount();
  server->AnswerReadsWith(std::make_shared<std::string>("content, and the service's stamp"));
  // The listed size is 7, and the answer is longer but begins with the content. The file ends
  // after those 7 bytes.
  EXPECT_EQ(ReadFile(drive / "a"), "content");
}

using Unreported = OneVersion;
INSTANTIATE_FOR_KINDS(Unreported, kRealIds, kPathIds);

TEST_P(Unreported, AFileThatAnotherProgramHoldsOpenIsReadAsAColleagueHasSavedIt) {
  for (const int flags : {O_RDONLY, O_WRONLY, O_RDWR}) {
    const std::string name = std::to_string(flags);
    server->Put(name, first_.substr(0, 2 * kMiB));
    drive.IsMounted() ? Remount() : Mount();
    // The holder keeps the file open but reads nothing. Its handle must not tie later readers to
    // the version that it was opened with.
    const OpenFile holder(drive / name, flags);
    server->Put(name, second_.substr(0, 700'000));
    LetTimePass();
    EXPECT_TRUE(ReadFile(drive / name) == second_.substr(0, 700'000)) << name;
  }
}

// No download tells its version, and the record is too young for a look-up before each.
TEST_P(Unreported, ASaveThatCrossesTheDownloadsIsNeitherMixedNorOverwritten) {
  server->LetTimePass(-1min);
  const std::map<std::string, size_t> sizes = {
      {"read", 16 * kMiB}, {"edited", 16 * kMiB}, {"answered late", 6 * kMiB}, {"small", 5}};
  for (const auto& [name, size] : sizes) server->Put(name, first_.substr(0, size));
  server->LetTimePass(1min);
  Mount();
  std::map<std::string, OpenFile> files;
  for (const auto& [name, size] : sizes) {
    files.emplace(name, OpenFile(drive / name, name == "read" ? O_RDONLY : O_RDWR));
    // One byte is enough to bind each handle to the first version.
    files.at(name).Read(0, 1);
  }
  // The number passed is that of the handles that stay open here.
  ASSERT_TRUE(drive.Settle(files.size()));
  Tree theirs;
  for (const auto& [name, size] : sizes) server->Put(name, theirs[name] = second_.substr(0, size));
  server->Fail(Op::kInfo, AERROR::FAILED, 1, "read");
  const auto gate = server->HoldAnswer(Op::kRead, "answered late", 1);
  for (const char* name : {"read", "edited", "answered late"}) {
    std::string piece(kMiB, '\0');
    ssize_t done = 0;
    // `done` is 0 before the first read, so the test for offset 0 lets the loop begin. It ends at
    // the end of the file or at an error, and only an error is right: a read that reached the end
    // would have joined two versions.
    for (long long offset = 0; offset == 0 || done > 0; offset += done)
      done = pread(files.at(name).fd(), piece.data(), kMiB, offset);
    EXPECT_EQ(ErrnoOf(done), EIO) << name;
  }
  // The held answer is let go only now, so "answered late" had to fail while that answer was still
  // out. When it arrives it must not change anything either.
  gate->Open();
  for (const char* name : {"edited", "small"}) EXPECT_EQ(WriteError(files.at(name), 0), EIO);
  files.clear();
  ExpectEverywhere(theirs);
}

TEST_P(Unreported, NorIsASmallFileMixedThatComesInSeveralRequests) {
  constexpr size_t kSize = 900'000;
  server->LetTimePass(-1min);
  for (const char* name : {"a", "b"}) server->Put(name, first_.substr(0, kSize));
  server->LetTimePass(1min);
  Mount();
  Sh("cat b > /dev/null");  // It shows that the server is near.
  const OpenFile file(drive / "a", O_RDONLY);
  file.Read(0, 1);
  server->Put("a", second_.substr(0, kSize));
  EXPECT_EQ(ReadError(file, kSize - 1), EIO);
  EXPECT_TRUE(ReadFile(drive / "a") == second_.substr(0, kSize));
}

// A server reads what has the name when its turn has come. An error would come too late for `cp`,
// which has emptied its target by then.
TEST_P(Unreported, ASmallFileIsNotCutToItsFormerLength) {
  const std::map<std::string, std::chrono::seconds> waits = {{"quick", 0s}, {"frozen", 2s}};
  server->LetTimePass(-1min);
  for (const auto& [name, wait] : waits) server->Put(name, "short");
  server->LetTimePass(1min);
  Mount();
  Sh("ls -l");
  for (const auto& [name, wait] : waits) {
    // The request is sent while the file has 5 bytes and gets its turn when it has 16. All 16 have
    // to come at the first try, as there is no second `cat`.
    const auto turn = server->Hold(Op::kRead, name, 1);
    auto content = std::async([&] { return Shell("cat '" + drive / name + "'").output; });
    ASSERT_TRUE(turn->WaitForArrival());
    server->Put(name, "longer than that");
    platform::AdvanceClockForTest(wait);
    turn->Open();
    EXPECT_EQ(content.get(), "longer than that") << name;
  }
}

// Of equal size, so that the download itself tells no difference.
TEST_P(Unreported, TheFirstBytesComeBesideTheLookUpButNeverThoseOfAnotherVersion) {
  const std::string first = first_.substr(0, 100'000), second = second_.substr(0, 100'000);
  server->LetTimePass(-1min);
  for (const char* name : {"same", "saved"}) server->Put(name, first);
  server->LetTimePass(1min);
  Mount();
  Sh("ls -l");
  LetTimePass();
  for (const std::string name : {"same", "saved"}) {
    server->ForgetCalls();
    const auto look_up = server->Hold(Op::kInfo, name, 1);
    auto content = std::async([&] { return ReadFile(drive / name); });
    ASSERT_TRUE(look_up->WaitForArrival());
    EXPECT_TRUE(Eventually([&] { return server->Count(Op::kRead) == 1; })) << name;
    if (name == "saved") server->Put(name, second);
    // The first bytes are there already, but nothing may be handed out until the look-up has told
    // which version they belong to.
    EXPECT_EQ(content.wait_for(100ms), std::future_status::timeout);
    look_up->Open();
    EXPECT_TRUE(content.get() == (name == "saved" ? second : first)) << name;
    // If the version is the same, the bytes fetched beside the look-up are used. If it is another,
    // they are thrown away and fetched anew, which makes the second read.
    EXPECT_EQ(server->Count(Op::kRead), name == "saved" ? 2 : 1);
  }
}

TEST_P(Unreported, AReaderBesideAnEditorDoesNotGetTheRestOfAnotherVersion) {
  server->Put("a", first_ + first_);
  Mount({.ini = "fetch_list_async=300"});
  const OpenFile editor(drive / "a", O_RDWR), viewer(drive / "a", O_RDONLY);
  EXPECT_EQ(viewer.Read(0, 1).size(), 1u);
  ASSERT_TRUE(drive.Settle(2));
  server->LetTimePass(2s);
  server->Put("a", second_ + second_);
  // The listings tell the drive of the new version while both handles are open. The viewer must
  // not be given that version's bytes for the part it still lacks.
  Sh("sleep 0.3; ls; sleep 0.3; ls");
  EXPECT_EQ(ReadError(viewer, 31 * kMiB), EIO);
}

TEST_P(Unreported, AFileThatIsHeldOpenCanBeChangedAfterEachUpload) {
  server->SetWritesInPlace(true);
  server->SetAssumesTimes(1);
  Mount({.flags = MT_NETWORK_DRIVE | MT_SYNC_UPLOAD});
  const OpenFile log(drive / "log", O_RDWR | O_CREAT);
  for (int line = 0; line < 4; ++line) {
    // The record is old before each write, so the drive has to recognise the version on the server
    // as its own last upload, not as somebody else's save.
    LetTimePass();
    // In the third round even two failed look-ups must not keep the handle from writing on.
    if (line == 2) server->Fail(Op::kInfo, AERROR::FAILED, 2);
    log.Write("x", line);
    EXPECT_EQ(fsync(log.fd()), 0) << line;
  }
  EXPECT_EQ(server->ContentOf("log"), "xxxx");
  EXPECT_EQ(drive.events().Failures(), "");
}

// Editors look at its time, and then ask their user.
TEST_P(Unreported, AFileThatWasReadWhileALookUpTimedOutShowsANewerVersionBeforeItIsSaved) {
  server->Put("document", "old");
  Mount();
  Sh("cat document");
  server->Put("document", "a colleague's");
  const auto gate = server->Hold(Op::kInfo, "document", 1);
  LetTimePass();
  // The look-up is held, so the reader is given the kept content after a while. That is no
  // confirmation: once the look-up has failed, the new size must still show.
  EXPECT_EQ(Sh("cat document"), "old");
  gate->Fail(AERROR::TIMEDOUT);
  EXPECT_TRUE(Eventually([&] { return Sh("stat -c %s document") == "13\n"; }));
}

TEST_P(Unreported, AFileThatIsOpenInAnEditorShowsANewerVersionBeforeItIsSaved) {
  for (char name = 'a'; name <= 'l'; ++name) server->Put({name}, "old");
  Mount();
  Sh("cat *");
  server->Put("l", "a colleague's");
  LetTimePass();
  Sh("stat --cached=never [a-k]");  // The kernel has asked for those of `l` a moment ago.
  EXPECT_TRUE(Eventually([&] { return Sh("find l -printf %s") == "13"; }, 2s));
}

TEST_P(Unreported, ASaveDoesNotWaitForLongWhileTheServerIsSilent) {
  server->Put("document", "old");
  server->Put("shared", "old");
  Mount();
  Sh("cat document shared");
  server->Put("shared", "a colleague's");
  LetTimePass();
  server->Hold(Op::kInfo);
  // Both commands meet a server that does not answer look-ups. Neither may hang until `timeout`
  // ends them, and whether the one for "shared" succeeds is not checked.
  Sh("timeout 25 bash -c 'printf mine > shared & printf mine > document; wait'");
  server->Heal();
  EXPECT_TRUE(Eventually([&] { return server->ContentOf("document") == "mine"; }));
  ASSERT_TRUE(drive.Settle());
  // The version that the open could not see must be found before the upload, which then may not
  // replace it.
  EXPECT_EQ(server->ContentOf("shared"), "a colleague's");
}

TEST_P(Unreported, WhatSomebodySavesWhileAnOpenWaitsIsNotOverwritten) {
  server->Put("document", "old");
  Mount();
  Sh("cat document");
  LetTimePass();
  server->Hold(Op::kInfo);
  auto saved = std::async([&] { Sh("printf mine > document"); });
  // These are real seconds. The first gives the open time to begin waiting, so that the
  // colleague's save falls into the wait, and the seven after it let the open go on without an
  // answer.
  std::this_thread::sleep_for(1s);
  server->Put("document", "a colleague's");
  std::this_thread::sleep_for(7s);
  server->Heal();
  saved.get();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("document"), "a colleague's");
}

TEST_P(Unreported, AfterAnOutageAnEditorLearnsOfANewerVersionAtOnce) {
  server->Put("document", "old");
  Mount();
  Sh("cat document");
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  LetTimePass();
  // This look-up falls into the outage and fails. The failure must not delay the next one once the
  // server is back.
  Sh("stat --cached=never document");
  server->Heal();
  server->Put("document", "a colleague's");
  LetTimePass();
  EXPECT_TRUE(Eventually([&] { return Sh("stat --cached=never -c %s document") == "13\n"; }, 3s));
}

TEST_P(Unreported, ASecondSaveOfTheSameSecondIsNotOverwrittenLater) {
  server->LetTimePass(2s);  // So that a slow machine reads it within the moment, too.
  server->Put("status", "first");
  Mount();
  EXPECT_EQ(Sh("cat status"), "first");
  ASSERT_TRUE(drive.Settle());  // What is still open is not fetched again.
  // Both texts have 5 letters and the same second, so neither size nor time shows the change. A
  // file read so soon after its save needs another look later, or the `!` would be added to
  // "first".
  server->PutWithinTheSecond("status", "other");
  LetTimePass();
  EXPECT_EQ(Sh("cat status; printf ! >> status"), "other");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("status"), "other!");
}

using ServersClock = OneVersion;
INSTANTIATE_FOR_KINDS(ServersClock, kPathIds);

TEST_P(ServersClock, HidesNoSecondSaveOfTheSameSecond) {
  for (const std::chrono::seconds clock : {0s, 60s, -60s}) {
    SCOPED_TRACE(clock.count());
    // The server's clock is right, a minute ahead or a minute behind. Whether a save is recent
    // enough to be followed by another in the same second has to be judged by that clock, not the
    // local one.
    server->LetTimePass(clock);
    server->Put("status", "older");
    Mount();
    WriteFile(drive / "own", "whose time tells the clock");
    ASSERT_TRUE(drive.Settle());
    server->LetTimePass(2s);  // So that a slow machine reads it within the moment, too.
    server->Put("status", "first");
    LetTimePass();
    EXPECT_EQ(Sh("cat status"), "first");
    ASSERT_TRUE(drive.Settle());
    server->PutWithinTheSecond("status", "other");
    LetTimePass();
    EXPECT_EQ(Sh("cat status; printf ! >> status"), "other");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf("status"), "other!");
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Clear();
    // This takes back both shifts of the round, so that the next one starts from the same time:
    // for 60 that is 60 + 2 - 62 = 0.
    server->LetTimePass(-clock - 2s);
  }
}

TEST_P(Unreported, TwoSavesOfTheSameSecondAreNeverMixed) {
  // The two saves will have the same length and the same second, which leaves the tags to tell
  // them apart.
  server->TellTags();
  server->LetTimePass(2s);
  server->Put("a", first_);
  Mount();
  OpenFile file(drive / "a", O_RDONLY);
  ASSERT_TRUE(file.Read(0, 4096) == first_.substr(0, 4096));
  server->PutWithinTheSecond("a", second_);
  EXPECT_EQ(ReadError(file, 12 * kMiB), EIO);
  file.Close();
  EXPECT_TRUE(ReadFile(drive / "a") == second_);
}

// The answer to each download tells the version that it begins with.
TEST_P(ServersClock, HidesNoFileThatIsOverwrittenAsItIsSent) {
  server->LetTimePass(-1min);
  server->TellTags();
  server->Put("a", first_);
  server->LetTimePass(1min);
  Mount();
  server->OverwriteAsItIsSent([&] {
    server->Put("a", second_);
    platform::AdvanceClockForTest(2s);
  });
  // The file changes while it is sent, so this first `cat` must fail instead of passing on a
  // mixture. The next reader gets the new version whole.
  Sh("! cat a > /dev/null 2>&1");
  EXPECT_TRUE(ReadFile(drive / "a") == second_);
}

TEST_P(Unreported, AFileThatWasReadWhenItWasSavedIsThereInAnOutage) {
  server->Put("a", "cached");
  server->Put("b", "cached");
  Mount({.ini = "fetch_list_async=300"});
  EXPECT_EQ(Sh("cat a b"), "cachedcached");
  LetTimePass();
  // The file was read so soon after its save that the copy needs confirming. These listings come
  // later and do that, so the copy can be used in the outage.
  Sh("ls; sleep 0.3; ls; sleep 0.3");
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, CallScript::kAlways);
  LetTimePass();
  EXPECT_EQ(Sh("cat a; printf ! >> b; cat b"), "cachedcached!");
}

TEST_P(Unreported, ARefusalToOneOpenerSparesEarlierReaders) {
  server->Put("a", "cached");
  Mount();
  const OpenFile earlier(drive / "a", O_RDONLY);
  EXPECT_EQ(earlier.Read(), "cached");
  LetTimePass();
  server->Fail(Op::kInfo, AERROR::ACCESS_DENIED);
  EXPECT_EQ(ErrnoOf(open((drive / "a").c_str(), O_RDONLY)), EACCES);
  // This drops the kernel's pages, so that the read below has to come to the drive again.
  // Otherwise the page cache could answer it and hide a copy that had been thrown away.
  ASSERT_EQ(posix_fadvise(earlier.fd(), 0, 0, POSIX_FADV_DONTNEED), 0);
  EXPECT_EQ(earlier.Read(), "cached");
}

TEST_P(Unreported, AnUnchangedFileIsReadOnHoweverLongThatTakes) {
  server->Put("a", first_);
  Mount();
  const OpenFile file(drive / "a", O_RDONLY);
  for (long long offset = 0; offset < 16 * kMiB; offset += 4 * kMiB) {
    EXPECT_TRUE(file.Read(offset, 4096) == first_.substr(offset, 4096));
    // In the second round the file gets another name and a new, empty file takes its old one. The
    // handle must follow its file, and look-ups for it must not go by the name "a".
    if (offset == 4 * kMiB) Sh("mv a b; touch b");
    LetTimePass();
  }
  EXPECT_EQ(drive.events().Failures(), "");
}

// A look-up by id means the same file before and after.
using LastingIds = OneVersion;
INSTANTIATE_FOR_KINDS(LastingIds, kRealIds);

TEST_P(LastingIds, AnOpenThatARenameCrossesSeesWhatAColleagueHasSaved) {
  server->Put("a", "old");
  Mount();
  Sh("ls -l");
  server->Put("a", "longer now");
  LetTimePass();
  const auto lookup = server->Hold(Op::kInfo, "a", 1);
  // The server has carried out the rename, but the drive does not know yet. The look-up is let go
  // in just that state, when "a" is no longer the file's name on the server.
  const auto move = server->HoldAnswer(Op::kMove, "a", 1);
  auto size = std::async([&] {
    struct stat attributes = {};
    EXPECT_EQ(fstat(OpenFile(drive / "a", O_RDONLY).fd(), &attributes), 0);
    return attributes.st_size;
  });
  ASSERT_TRUE(lookup->WaitForArrival());
  auto renamed = std::async([&] { return Rename("a", "b"); });
  ASSERT_TRUE(move->WaitForArrival());
  lookup->Open();
  // The new content has 10 letters and the old had 3. The id still leads to the file, so the open
  // has to show the new size and not fall back on the old one.
  EXPECT_EQ(size.get(), 10);
  move->Open();
  EXPECT_EQ(renamed.get(), 0);
}

}  // namespace
}  // namespace test
