// A server that has stopped answering, or has gone.
#include <future>
#include <thread>

#include "filesystem/tests/drive_fixture.h"
#include "platform/clock.h"

namespace {

using namespace std::chrono_literals;
using test::Op;
using test::ReadFile;
using test::ReadTree;
using test::Tree;

class FrozenServer : public test::DriveTest {
 protected:
  // `cp -r` goes on after an error: errors at once would lose all the rest.
  void ExpectAWaitOf3Seconds(const std::string& command) {
    const auto begun = std::chrono::steady_clock::now();
    EXPECT_EQ(Sh("! " + command + " 2>&1 | sed 's/.*: //'"), "Connection timed out\n");
    EXPECT_GE(std::chrono::steady_clock::now() - begun, 3s) << command;
  }

  void SetUp() override {
    for (const char* path : {"docs/cached", "docs/unread", "unlisted/a"}) server->Put(path, path);
  }

  // Old enough for every look at the server to be due.
  void UseAndAge() {
    ASSERT_EQ(ReadFile(drive / "docs/cached"), "docs/cached");
    platform::AdvanceClockForTest(1h);
  }
};
INSTANTIATE_FOR_ALL_KINDS(FrozenServer);

TEST_P(FrozenServer, WhatIsListedAndCachedIsServed) {
  Mount();
  UseAndAge();
  server->Hold(Op::kAny);
  EXPECT_EQ(Sh("ls docs; cat docs/cached; echo edit > docs/new; cat docs/new"),
            "cached\nunread\ndocs/cachededit\n");

  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("docs/new"), "edit\n");
}

TEST_P(FrozenServer, AWalkDoesNotWaitForEachFolder) {
  for (int i = 0; i < 20; ++i) server->MakeFolder("docs/" + std::to_string(i));
  Mount({.flags = MT_NO_DELAYED_LISTING});
  const std::string all = Sh("find .");
  UseAndAge();
  server->Hold(Op::kAny);
  EXPECT_EQ(Sh("timeout 30 find ."), all);
}

TEST_P(FrozenServer, WhatOthersHaveSavedMeanwhileIsForLaterProgramsToChange) {
  for (const char* name : {"deleted", "replaced", "emptied", "new"}) server->Put(name, "old");
  Mount({.flags = MT_NO_DELAYED_LISTING, .ini = "fetch_list_sync=1000"});
  Sh("ls");
  server->Fail(Op::kAny, AERROR::FAILED, server->kAlways);
  test::Shell("cat " + drive / "emptied");
  for (const char* name : {"deleted", "replaced", "emptied"}) server->Put(name, "a colleague's");
  server->Heal();
  platform::AdvanceClockForTest(1h);
  std::this_thread::sleep_for(1100ms);  // As long as the kernel keeps the names.
  Sh("rm deleted; mv -f new replaced; echo mine > emptied");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("deleted"), std::nullopt);
  EXPECT_EQ(server->ContentOf("replaced"), "old");
  EXPECT_EQ(server->ContentOf("emptied"), "mine\n");
}

TEST_P(FrozenServer, WhenItHasGoneAllElseIsAnError) {
  Mount({.flags = MT_NO_DELAYED_LISTING});
  UseAndAge();
  server->Fail(Op::kAny, AERROR::SERVER_CONNECT_FAILED, server->kAlways);
  for (const char* command :
       {"cat docs/unread", "ls unlisted", "touch unlisted/a", "mkdir docs/new", "mv docs papers"}) {
    EXPECT_THAT(Sh(std::string("! ") + command + " 2>&1"), testing::HasSubstr("Input/output error"))
        << command;
  }
  EXPECT_EQ(Sh("ls docs; cat docs/cached"), "cached\nunread\ndocs/cached");
  EXPECT_LE(server->Count(Op::kList, "docs"), 3)
      << "a failed listing is not repeated at every look";

  server->Heal();
  EXPECT_EQ(ReadTree(drive.path()), server->Content());
}

using SilentServer = FrozenServer;
INSTANTIATE_FOR_KINDS(SilentServer, test::kRealIds, test::kPathIds);

// The kernel lets them change a folder only one after the other.
TEST_P(SilentServer, IsNotWaitedForByEachProgram) {
  for (int i = 0; i < 16; ++i) server->Put("docs/" + std::to_string(i), "x");
  Mount();
  Sh("cat docs/*");
  ShortenPatience();                       // To 2 s.
  server->ShowFeature(kFeatureLineMoves);  // As where each answer is "busy".
  server->OnCall(Op::kAny, [](const test::Call&) {
    std::this_thread::sleep_for(1100ms);
    return AERROR::TIMEDOUT;
  });
  const auto begun = std::chrono::steady_clock::now();
  Sh("cd docs; for i in {0..7}; do mv $i x$i & rm 1$i & done 2> /dev/null; wait");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 20s);
}

// `mkdir` waits for a minute, or `cp -r` would leave out all that belongs in the folder.
TEST_P(SilentServer, IsNotOneThatSaysThatItIsBusy) {
  Mount();
  Sh("cat docs/*");
  ShortenPatience();
  server->ShowFeature(kFeatureLineMoves);
  const auto end = std::chrono::steady_clock::now() + 4s;  // Of 6.
  server->OnCall(Op::kAny, [end](const test::Call&) {
    if (std::chrono::steady_clock::now() > end) return AERROR::SUCCESS;
    std::this_thread::sleep_for(150ms);
    return AERROR::RETRY;
  });
  Sh("mkdir docs/new");
}

// Which only listings wait for themselves.
TEST_P(SilentServer, IsNotOneThatAsksForALongPause) {
  Mount();
  Sh("cat docs/*");
  ShortenPatience();
  const auto end = std::chrono::steady_clock::now() + 4s;  // Of 6.
  server->OnCall(Op::kAny, [end](const test::Call& call) {
    if (std::chrono::steady_clock::now() > end) return AERROR::SUCCESS;
    if (call.op != Op::kList) return AERROR::RETRY;
    std::this_thread::sleep_until(end);
    return AERROR::SUCCESS;
  });
  Sh("mkdir docs/new");
}

// The reason that a command tells. Each command has its own `sed`, as programs write a line in
// pieces.
const std::string kWhy = R"(why() { "$@" 2>&1 | sed 's/.*: //' || true; }; )";

// A move that was told to have timed out is not made later, on what a colleague has saved since.
TEST_P(SilentServer, KeepsNoFolderFromOtherPrograms) {
  Mount();
  Sh("cat docs/*");
  server->Hold(Op::kAny);
  const auto begun = std::chrono::steady_clock::now();
  // Where ids last, what is on its way to the server is renamed without its answer.
  const bool is_moved = !Has(kFeaturePathIds);
  const std::string timed_out = "Connection timed out\n";
  EXPECT_EQ(Sh(kWhy + "cd docs; echo mine > cached; sleep 0.5;"
                      "why mv cached x & sleep 1; why mv unread y; wait"),
            is_moved ? timed_out : timed_out + timed_out);
  ExpectAWaitOf3Seconds("mv unlisted/a z");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 40s);

  server->Put("docs/unread", "a colleague's");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf(is_moved ? "docs/x" : "docs/cached"), "mine\n");
  EXPECT_EQ(server->ContentOf("docs/unread"), "a colleague's");
  EXPECT_EQ(server->ContentOf(is_moved ? "docs/cached" : "docs/x"), std::nullopt);
  EXPECT_EQ(server->ContentOf("docs/y"), std::nullopt);
}

TEST_P(SilentServer, KeepsNoFolderByAChangeThatItHasGot) {
  server->Put("docs/old", "old");
  Mount();
  Sh("cat docs/*");
  server->Hold(Op::kMove);
  auto moved = std::async(
      [&] { return Sh(kWhy + "cd docs; why mv -f cached old & sleep 1; why mv unread y; wait"); });
  ASSERT_TRUE(test::Eventually([&] { return server->Count(Op::kMove) > 0; }));
  server->Hold(Op::kAny);
  EXPECT_EQ(moved.get(), "Connection timed out\nConnection timed out\n");
  ExpectAWaitOf3Seconds("mkdir docs/new");

  server->Put("docs/unread", "a colleague's");
  server->Heal();
  ASSERT_TRUE(drive.Settle());
  EXPECT_TRUE(test::Eventually([&] { return server->ContentOf("docs/old") == "docs/cached"; }));
  EXPECT_EQ(server->ContentOf("docs/unread"), "a colleague's");
  EXPECT_TRUE(test::Eventually([&] { return ReadTree(drive.path()) == server->Content(); }));
}

TEST_P(SilentServer, IsNotOneThatHangsOverOneFile) {
  Mount();
  Sh("cat docs/*; ls unlisted");
  server->Hold(Op::kInfo, "docs/cached");
  auto moved = std::async([&] { Sh("cd docs; echo mine > cached; sleep 0.5; mv cached x"); });
  std::this_thread::sleep_for(22s);
  Sh("mv unlisted/a unlisted/b");
  EXPECT_EQ(moved.wait_for(0s), std::future_status::ready) << "it waits for no upload";

  server->Heal();
  moved.get();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("docs/x"), "mine\n");
  EXPECT_EQ(server->ContentOf("unlisted/b"), "unlisted/a");
}

using SilentPlainServer = FrozenServer;
INSTANTIATE_FOR_KINDS(SilentPlainServer, test::kRealIds, test::kStoredPaths);

TEST_P(SilentPlainServer, IsAskedWhoseAnItemIsByNowBeforeThatIsDeleted) {
  server->MakeFolder("folders/empty");
  Mount();
  Sh("ls docs folders folders/empty");
  server->Hold(Op::kAny);
  auto made = std::async([&] { Sh("mkdir made"); });
  std::this_thread::sleep_for(3s);  // By now it is known to be silent.
  auto deleted = std::async([&] { Sh("! rm docs/unread & ! rmdir folders/empty & wait"); });
  std::this_thread::sleep_for(2s);
  const Tree theirs = {{"docs/unread", "a colleague's"}, {"folders/empty/new", "a colleague's"}};
  for (const auto& [name, content] : theirs) server->Put(name, content);
  server->Heal();
  made.get();
  deleted.get();
  ASSERT_TRUE(drive.Settle());
  for (const auto& [name, content] : theirs) EXPECT_EQ(server->ContentOf(name), content);
}

// The kernel looks a file up again only once for each open.
TEST_P(SilentPlainServer, LeavesNoStaleFileToWhoHasWaitedBehindAChangeWithoutItsProgram) {
  Mount({.ini = "fetch_list_sync=60000"});
  Sh("ls -l docs");
  server->Hold(Op::kMove);
  Sh("! timeout 0.5 mv docs/cached docs/x");
  auto saved = std::async([&] { return Sh("printf m 2>&1 1<> docs/unread"); });
  std::this_thread::sleep_for(500ms);
  server->Put("docs/unread", "short");
  platform::AdvanceClockForTest(10s);
  server->Heal();
  EXPECT_EQ(saved.get(), "");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->ContentOf("docs/unread"), "mhort");
}

TEST_P(FrozenServer, AProgramThatWaitsCanBeInterrupted) {
  server->MakeFolder("empty");
  Mount();
  ASSERT_EQ(Sh("ls docs"), "cached\nunread\n");
  server->Hold(Op::kAny);
  EXPECT_EQ(Sh(R"(stop() { timeout 0.5 "$@" || echo $?; }
                  stop ls unlisted & stop cat docs/unread & stop rmdir empty & wait
                  stop mkdir made & stop mv docs/cached moved & wait)"),
            "124\n124\n124\n124\n124\n");

  // What the server was asked for happens after all, and the drive learns of it.
  server->Heal();
  Sh("mkdir later");  // Waits for the changes that go on without their programs.
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(ReadTree(drive.path()), server->Content());
}

}  // namespace
