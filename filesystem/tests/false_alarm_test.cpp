// Uploads fail in every way while one person works alone. Nothing may be taken for somebody else's,
// and in the end the server must have it all.
//
// TS_TEST_SEED=n runs other sequences.
#include <array>
#include <random>
#include <thread>

#include "common/text.h"
#include "filesystem/operations/file_operation.h"
#include "filesystem/tests/upload_fixture.h"
#include "platform/clock.h"

namespace test {
namespace {

using namespace std::chrono_literals;

class WorkingAlone : public UploadTest {
 protected:
  int Pick(int count) { return static_cast<int>(random_() % count); }
  void Settle() { EXPECT_TRUE(drive.Settle()); }
  std::string NewText() {
    const int size = Pick(4) == 0 ? 2'000'000 : 3'000;
    return RandomBytes(Pick(size) + 1, random_());
  }

  void BreakSomething(const std::string& name, bool in_place) {
    const int times = 1 + Pick(3);
    switch (Pick(8)) {
      case 0:
        return server->Fail(Op::kUpload, AERROR::TIMEDOUT, times, name);
      case 1:
        return server->FailAfterDoing(Op::kUpload, AERROR::TIMEDOUT, times, name);
      case 2:  // Such a failure leaves an empty file there, of which the drive doesn't know.
        if (!in_place) server->Fail(Op::kUpload, AERROR::SERVER_CONNECT_FAILED, times, name);
        return;
      case 3:
        return server->Fail(Op::kInfo, AERROR::TIMEDOUT, 1, name);
    }
  }

  // Keeps `expected` in step; no answer may speak of another's work.
  void Change(const std::string& name, Tree& expected) {
    const bool exists = expected.contains(name);
    const int step = Pick(5);
    int error = 0;
    if (step < 2) {
      WriteFile(drive / name, expected[name] = NewText());
    } else if (step == 2) {
      const std::string text = NewText();
      WriteFile(drive / "new", text);
      if (Pick(2)) Settle();
      error = Rename("new", name);
      if (error) {
        Unlink("new");
      } else {
        expected[name] = text;
      }
    } else if (exists && step == 3) {
      error = Unlink(name);
      if (!error) expected.erase(name);
    } else if (exists) {
      const std::string other = "renamed " + std::to_string(Pick(3));
      error = Rename(name, other);
      if (!error) expected[other] = expected.extract(name).mapped();
    }
    EXPECT_NE(error, EEXIST) << name << ", step " << step;
  }

  std::mt19937 random_;
};
INSTANTIATE_FOR_KINDS(WorkingAlone, kStoredPaths, kPathIds);

TEST_P(WorkingAlone, MeetsNobodyElsesWork) {
  for (const unsigned sequence : {0, 1, 4}) {  // The last renames over what an upload has left.
    const unsigned seed = ParseInteger(OrEmpty(getenv("TS_TEST_SEED"))).value_or(0) * 2 + sequence;
    const bool in_place = seed % 2 == 1;
    SCOPED_TRACE(seed);
    random_.seed(seed);
    server->SetWritesInPlace(in_place);
    server->SetAssumesTimes(in_place);
    server->LetTimePass(std::chrono::seconds(Pick(200) - 100));
    Tree expected;
    for (const char* name : {"0", "1", "2", "3"}) server->Put(name, expected[name] = NewText());
    Mount({.ini = "upload_retry_count=1"});
    Sh("cat * > /dev/null");
    for (int step = 0; step < 100 && !HasFailure(); ++step) {
      const std::string name = std::to_string(Pick(6));
      BreakSomething(name, in_place);
      Change(name, expected);
      if (Pick(3) == 0) Settle();
    }
    Settle();
    server->Heal();
    for (int time = 0; time < 2; ++time) {
      for (const auto& [name, content] : expected) drive->UploadCacheRetry(name.c_str());
      Settle();
    }
    EXPECT_EQ(Summary(server->Content()), Summary(expected));
    EXPECT_THAT(drive.events().ResultsOf(Event::kEndUpload),
                testing::Not(testing::Contains(AERROR::ALREADY_EXISTS)));
    ASSERT_FALSE(HasFailure());
    ASSERT_EQ(drive.Unmount(true), AERROR::SUCCESS);
    server->Clear();
  }
}

using FullMinute = UploadTest;
INSTANTIATE_FOR_KINDS(FullMinute, kRealIds, kStoredPaths, kPathIds);

TEST_P(FullMinute, OfTheServersClockMakesNoUploadSomebodyElses) {
  server->LetTimePass(-std::chrono::seconds(time(nullptr) % 60));
  Mount({.ini = "upload_retry_count=0"});
  WriteFile(drive / "file", "first");
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kUpload, AERROR::TIMEDOUT, 1, "file");
  WriteFile(drive / "file", "the second");
  ASSERT_TRUE(drive.Settle());
  WriteFile(drive / "file", "the third one");
  ExpectEverywhere({{"file", "the third one"}});
}

using ShortOutage = UploadTest;
INSTANTIATE_FOR_ALL_KINDS(ShortOutage);

// Many connectors have no other word for a line that breaks.
TEST_P(ShortOutage, FailsNoSaveByRename) {
  server->Put("doc", "old");
  Mount();
  WriteFile(drive / "new", "mine");
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kInfo, AERROR::FAILED, 2, "doc");
  EXPECT_EQ(Rename("new", "doc"), 0);
  ExpectEverywhere({{"doc", "mine"}});
}

class SaveByRename : public UploadTest {
 protected:
  // Another program looks at the document that is just being replaced.
  struct Look final : UploadObserver {
    void OnReplace(FileUpload& replaced) override {
      static_cast<FileOperation&>(replaced).ConfirmShownTime();
    }
  };

  SaveByRename() {
    UploadObserver::maker = [](FileUpload&) -> std::unique_ptr<UploadObserver> {
      return std::make_unique<Look>();
    };
  }
  ~SaveByRename() override { UploadObserver::maker = nullptr; }
};
INSTANTIATE_FOR_KINDS(SaveByRename, kRealIds, kStoredPaths, kPathIds);

TEST_P(SaveByRename, IsNotHinderedByALookAtTheDocument) {
  server->Put("doc", "old");
  Mount();
  Sh("cat doc; printf mine > .doc.Ab12Cd; mv .doc.Ab12Cd doc");
  ExpectEverywhere({{"doc", "mine"}});
  EXPECT_GT(server->Count(Op::kInfo, "doc"), 0);
}

using NextSave = UploadTest;
INSTANTIATE_FOR_KINDS(NextSave, kRealIds, kStoredPaths, kPathIds);

// As an editor does that goes on with what it has in memory.
TEST_P(NextSave, ByRenameGoesOverWhatHasBecomeOfTheFormerOne) {
  const std::string names[] = {"stamped", "given up"};
  const auto save = [&](const std::string& name) {
    WriteFile(drive / "new", "mine");
    return Rename("new", name);
  };
  for (const std::string& name : names) server->Put(name, "old");
  server->RewriteUploads([](const std::string& sent) { return "stamp " + sent; });
  Mount({.ini = "fetch_list_async=300"});
  EXPECT_EQ(save("stamped"), 0);
  ASSERT_TRUE(drive.Settle());
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways);
  EXPECT_EQ(save("given up"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(drive->UploadCacheCancel("given up"), AERROR::SUCCESS);
  server->Heal();
  Sh("ls -l; cat *");
  for (const std::string& name : names) EXPECT_EQ(save(name), 0) << name;
  ExpectEverywhere({{"given up", "stamp mine"}, {"stamped", "stamp mine"}});
}

using BusyDrive = UploadTest;
INSTANTIATE_FOR_KINDS(BusyDrive, kRealIds);

// As a file manager does, which was started long before.
TEST_P(BusyDrive, LetsAProgramDeleteWhatItHasJustListed) {
  server->Put("doc", "old");
  server->MakeFolder("docs");
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=1000"});
  Sh("cat doc; ls docs");
  const auto upload = WriteAndHold("large", Document(1));
  std::thread save([&] { EXPECT_EQ(Rename("large", "doc"), 0); });
  std::this_thread::sleep_for(4s);  // That is no outage.
  server->Put("docs/theirs", "theirs");
  EXPECT_TRUE(Eventually([&] { return Names(drive / "docs").size() == 1; }));
  EXPECT_EQ(Unlink("docs/theirs"), 0);
  upload->Open();
  save.join();
}

class OwnTime : public UploadTest {
 protected:
  // Until the gate is opened.
  std::shared_ptr<Gate> KeepWorkersBusy() {
    const auto uploads = server->Hold(Op::kUpload);
    Sh("for i in {1..40}; do echo $i > other$i; done");
    EXPECT_TRUE(uploads->WaitForArrival());
    return uploads;
  }
};
INSTANTIATE_FOR_KINDS(OwnTime, kRealIds, kStoredPaths);

// After a sleep the server's copy is looked at before it is deleted or replaced.
TEST_P(OwnTime, ThatWasOnItsWayBeforeASleepIsNoOtherVersion) {
  server->LetTimePass(1h);  // So that its clock gives no file the time that it has here.
  for (const char* name : {"deleted", "replaced"}) server->Put(name, "old");
  server->PutDated("edited", "old", time(nullptr) + 2);  // Just now, so it is to be fetched again.
  Mount({.ini = "upload_retry_count=0"});
  Sh("cat *; echo mine > new");
  ASSERT_TRUE(drive.Settle());
  for (const auto& [name, touch, change] : std::initializer_list<std::array<const char*, 3>>{
           {"deleted", "touch -d 2020-01-01 deleted", "rm deleted"},
           {"saved", "echo x > saved", "rm saved"},
           {"edited", "touch -d 2020-01-01 edited", "echo mine > edited"},
           {"replaced", "touch -d 2020-01-01 replaced", "mv new replaced"}}) {
    SCOPED_TRACE(name);
    const auto gate = server->Hold(Op::kSetTime, name, 1);
    Sh(touch);
    ASSERT_TRUE(gate->WaitForArrival());
    std::thread program([&] { Sh(change); });
    std::this_thread::sleep_for(200ms);
    platform::SleepForTest(5min);
    gate->Open();
    program.join();
    ASSERT_TRUE(drive.Settle());
  }
  EXPECT_EQ(server->Content(), (Tree{{"edited", "mine\n"}, {"replaced", "mine\n"}}));
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), testing::IsEmpty());
}

TEST_P(OwnTime, OfAFileThatIsPartlyCachedIsNoOtherVersion) {
  server->Put("a", std::string(4'000'000, 'x'));
  Mount({.ini = "fetch_file_info=60000"});
  Sh("echo mine > new");
  const OpenFile file(drive / "a", O_RDONLY);
  file.Read(0, 1);
  Sh("touch -d 2020-01-01 a");
  ASSERT_TRUE(drive.Settle(1));
  EXPECT_EQ(Rename("new", "a"), 0);
}

// What steps aside for a save by rename is then deleted.
TEST_P(OwnTime, ThatIsNewOnTheServerIsNoOtherVersion) {
  server->SetWritesInPlace(true);
  server->PutDated("doc", "old", time(nullptr) - 86'400);
  Mount();
  Sh("cat doc; echo mine > new; echo yours > newer");
  ASSERT_TRUE(drive.Settle());
  server->PutDated("doc", "old", time(nullptr) - 3600);  // A `touch`.
  EXPECT_EQ(Rename("new", "doc"), 0);
  ASSERT_TRUE(drive.Settle());
  server->SetMovesGiveNewTimes(true);  // As SFTP does in front of an object store.
  EXPECT_EQ(Rename("newer", "doc"), 0);
  ExpectEverywhere({{"doc", "yours\n"}});
  EXPECT_THAT(drive.events().ResultsOf(Event::kError), testing::IsEmpty());
}

TEST_P(OwnTime, ThatWaitsDuringARenameLeavesTheNextSaveAlone) {
  server->Put("doc", "old");
  Mount();
  Sh("cat doc");
  const auto uploads = KeepWorkersBusy();
  Sh("touch -d 2020-01-01 doc; mv doc b; echo more >> b");
  uploads->Open();
  EXPECT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("b"), "oldmore\n");
}

using QueuedRename = OwnTime;
INSTANTIATE_FOR_KINDS(QueuedRename, kPathIds);

TEST_P(QueuedRename, ByCopyingMakesNobodyElsesFile) {
  server->CopyToOtherFolders();
  server->LetTimePass(-1h);
  for (const char* name : {"deleted", "replaced", "edited", "folder/deleted", "folder/edited"})
    server->Put(name, "old");
  server->MakeFolder("to");
  server->LetTimePass(1h);
  Mount();
  Sh("cat deleted replaced edited folder/*; ls to; echo new > new");
  ASSERT_TRUE(drive.Settle());
  Sh("mv deleted replaced edited new folder to");
  const auto pass = [] { platform::AdvanceClockForTest(10s); };
  pass();
  Sh("ls -l to to/folder; stat to/* to/folder/*");
  pass();
  Sh("ls -l to to/folder; rm to/deleted to/folder/deleted; echo next > next; mv next to/replaced;"
     "for i in to/edited to/new to/folder/edited; do echo more >> $i; done");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"to/", ""},
                                     {"to/edited", "oldmore\n"},
                                     {"to/folder/", ""},
                                     {"to/folder/edited", "oldmore\n"},
                                     {"to/new", "new\nmore\n"},
                                     {"to/replaced", "next\n"}}));
  EXPECT_EQ(drive.events().Failures(), "");
}

TEST_P(QueuedRename, ByCopyingHidesNoColleaguesSave) {
  server->CopyToOtherFolders();
  server->Put("doc", "old");
  server->MakeFolder("to");
  Mount();
  Sh("cat doc; ls to");
  server->LetTimePass(1min);
  server->Put("doc", "her");
  EXPECT_EQ(Rename("doc", "to/doc"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(ReadFile(drive / "to/doc"), "her");
}

TEST_P(QueuedRename, LeavesTheNextSaveAlone) {
  server->Put("doc", "old");
  Mount();
  Sh("cat doc");
  const auto uploads = KeepWorkersBusy();
  const auto rename = server->Hold(Op::kMove);
  Sh("mv doc b; echo new > t; mv t b");
  ASSERT_TRUE(rename->WaitForArrival());
  rename->Open();
  EXPECT_TRUE(Eventually([&] { return server->ContentOf("b").has_value(); }));
  std::this_thread::sleep_for(100ms);
  uploads->Open();
  EXPECT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("b"), "new\n");
}

}  // namespace
}  // namespace test
