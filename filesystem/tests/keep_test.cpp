// The keep folder, and the records by which it gets the files of a mount that died.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>

#include "common/path.h"
#include "common/text.h"
#include "filesystem/keep/keep_store.h"
#include "filesystem/keep/leftovers.h"
#include "filesystem/keep/strays.h"
#include "filesystem/keep/unsent_record.h"
#include "filesystem/tests/drive.h"
#include "platform/disk.h"
#include "platform/mounts.h"
#include "platform/unicode.h"

namespace tskeep {
namespace {

using test::Names;
using test::ReadFile;
using test::WriteFile;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

Reader Writing(std::string content) {
  return [content](const std::string& target) {
    WriteFile(target, content);
    return AERROR::SUCCESS;
  };
}

std::string Keep(const std::string& path, long long size, bool new_file, const std::string& source,
                 const Reader& reader, std::string* reason = nullptr) {
  const Outcome outcome = tskeep::Keep({path, size, new_file, source, reader});
  if (reason) *reason = outcome.reason;
  return outcome.copy;
}

class KeepFolder : public testing::Test {
 protected:
  KeepFolder() { Configure(root, "Work"); }
  ~KeepFolder() override {
    StopCopyingLeftovers();
    platform::SetFreeSpaceForTest(std::nullopt);
    KeepLeftovers("");
    static_cast<void>(platform::Unmount(root, true));
  }

  std::string Batch() const { return root + "/Work/" + Names(root + "/Work").back(); }

  // These members of each line of the newest journal.
  std::vector<std::string> Journal(const std::vector<const char*>& members) const {
    std::vector<std::string> lines;
    for (const std::string& text : tokenize(Trimmed(ReadFile(Batch() + "/kept.jsonl")), '\n')) {
      std::string line;
      for (const char* member : members) line += JsonObject(text).TextAt(member, "-") + " ";
      lines.push_back(Trimmed(line));
    }
    return lines;
  }

  bool HasJournal() const {  // And not only begun one.
    const std::string journal = Batch() + "/kept.jsonl";
    return test::Exists(journal) && ReadFile(journal).ends_with('\n');
  }

  // What a mount leaves when it dies after this file was closed.
  void LeaveUnsent(const std::string& path, const std::string& content, long long size = -1) {
    KeepLeftovers(cache);
    WriteFile(cache + "/content", content);
    EXPECT_TRUE(UnsentRecord().Write(
        {path, "id", size < 0 ? std::ssize(content) : size, cache + "/content"}));
    std::filesystem::remove(cache + "/content");
  }

  // The records are now of an earlier boot.
  void PretendAnotherBoot() {
    for (const std::string& name : Names(cache + "/unsent")) {
      if (!name.ends_with(".json")) continue;
      JsonObject record(ReadFile(cache + "/unsent/" + name));
      if (record.Find("boot")) record.Insert("boot", "earlier");
      WriteFile(cache + "/unsent/" + name, record.ToText());
    }
  }

  void PutRootOnAnotherDisk() {
    ASSERT_EQ(test::Shell("mount -m -t tmpfs -o size=1g none " + root).status, 0);
  }

  const test::TempDir folder;
  const std::string root = folder / "Recovered", cache = folder / "cache";
};

TEST_F(KeepFolder, NoCopyTakesAnothersName) {
  const std::pair<std::string, std::string> cases[] = {
      {"/docs/a.txt", "docs/a.txt"}, {"/docs/a.txt", "docs/a (2).txt"},
      {"/.profile", ".profile"},     {"/.profile", ".profile (2)"},
      {"/v1..v2.doc", "v1..v2.doc"}, {"/kept.jsonl", "kept (2).jsonl"},
      {"/.seen", ".seen (2)"},
  };
  for (const auto& [path, file] : cases) {
    const std::string copy = Keep(path, file.size(), true, "", Writing(file));
    EXPECT_EQ(copy, Batch() + "/" + file);
    EXPECT_EQ(ReadFile(copy), file);
    EXPECT_EQ(Journal({"event", "path", "file", "how", "new_file", "drive"}).back(),
              "kept " + path + " " + file + " copy true Work");
  }
}

TEST_F(KeepFolder, AKeptLinkLeadsNoOtherFileOutOfIt) {
  const test::TempDir elsewhere;
  Request link{.path = "/projects", .new_file = true};
  link.link_target = elsewhere.path();
  EXPECT_EQ(tskeep::Keep(link).reason, "");
  const std::string copy = Keep("/projects/2026/report", 4, true, "", Writing("mine"));
  EXPECT_EQ(copy, Batch() + "/projects/2026/report");
  EXPECT_EQ(ReadFile(copy), "mine");
  EXPECT_THAT(Names(elsewhere.path()), IsEmpty());
}

// Another user may swap what is being kept for a link, where the folder lets him.
TEST_F(KeepFolder, ALinkInPlaceOfTheSourceLeavesItsTargetWhole) {
  const std::string thesis = folder / "thesis", source = folder / "source";
  WriteFile(thesis, "mine");
  std::filesystem::create_symlink(thesis, source);
  Request request = {.path = "/a", .size = 1, .source = source};
  request.source_is_final = true;
  tskeep::Keep(request);
  EXPECT_EQ(ReadFile(thesis), "mine");
}

TEST_F(KeepFolder, ANameTooLongForTheDiskIsCutAtAWholeLetter) {
  std::string name;
  for (int i = 0; i < 120; ++i) name += "한";
  for (const char* ending : {"한.hwp", "한 (2).hwp"}) {
    const std::string copy = Keep("/" + name + "/" + name + ".hwp", 1, false, "", Writing("x"));
    EXPECT_TRUE(copy.ends_with(ending) && platform::IsUtf8(copy)) << copy;
    EXPECT_EQ(Journal({"path"}).back(), "/" + name + "/" + name + ".hwp");
  }
}

TEST_F(KeepFolder, ARefusalLeavesALineAndNoFile) {
  const auto reason = [](const std::string& path, const Reader& reader) {
    std::string why;
    EXPECT_EQ(Keep(path, 4, false, "", reader, &why), "");
    return why;
  };
  EXPECT_EQ(reason("/a/../../out", Writing("four")), "bad_path");
  EXPECT_EQ(reason("/", Writing("four")), "bad_path");
  EXPECT_EQ(reason("/short", Writing("one")), "copy_failed");
  EXPECT_EQ(reason("/failed", [](auto&) { return AERROR::SAVE_FAILED; }), "copy_failed");
  // An unmount ends the copying of what a crash has left. The next mount goes on with it.
  EXPECT_EQ(reason("/put off", [](auto&) { return AERROR::CANCEL; }), kNeedsCopy);
  platform::SetFreeSpaceForTest((256 << 20) + 3);
  EXPECT_EQ(reason("/full", Writing("four")), "no_space");
  EXPECT_EQ(reason("/full", Writing("four")), "no_space");
  NoteServer("/cut", "deleted", 4096, 8192);

  EXPECT_THAT(Names(Batch()), ElementsAre("kept.jsonl"));
  EXPECT_THAT(Journal({"event"}), testing::Contains("not_kept").Times(5));
  EXPECT_EQ(Journal({"event", "server", "server_size", "sent"}).back(), "server deleted 4096 8192");
}

TEST_F(KeepFolder, ABatchThatTheUserHasSeenGetsNoMoreFiles) {
  const std::string first = Keep("/a", 1, false, "", Writing("1"));
  WriteFile(Batch() + "/.seen", "");
  EXPECT_NE(ParentPath(Keep("/b", 1, false, "", Writing("2"))), ParentPath(first));
  EXPECT_THAT(Journal({"path"}), ElementsAre("/b"));
}

TEST_F(KeepFolder, AFileThatWasStillBeingCopiedWhenTheUserSawItsBatchIsShownToo) {
  Keep("/a", 1, false, "", Writing("1"));
  Keep("/b", 1, false, "", [&](const std::string& target) {
    WriteFile(Batch() + "/.seen", "");
    return Writing("2")(target);
  });
  EXPECT_THAT(Journal({"path"}), ElementsAre("/a", "/b"));
  EXPECT_FALSE(test::Exists(Batch() + "/.seen"));
}

TEST_F(KeepFolder, ARecordFollowsItsFileAndGoesWhenDropped) {
  KeepLeftovers(cache);
  WriteFile(cache + "/content", "new");
  UnsentRecord renamed, sent;
  ASSERT_TRUE(renamed.Write({"/before", "", 3, cache + "/content"}));
  ASSERT_TRUE(renamed.Write({"/after", "", 3, cache + "/content"}));
  EXPECT_FALSE(renamed.Write({"/never", "", 3, cache + "/missing"}));
  ASSERT_TRUE(sent.Write({"/sent", "", 3, cache + "/content"}));
  sent.Drop();

  EXPECT_EQ(KeepLeftovers(cache), 1);
  EXPECT_THAT(Journal({"event", "path", "how", "new_file"}), ElementsAre("kept /after clone true"));
  EXPECT_EQ(ReadFile(Batch() + "/after"), "new");
  EXPECT_THAT(Names(cache + "/unsent"), IsEmpty());
}

// The disk then has a file's name and length, but maybe not its content.
TEST_F(KeepFolder, AfterAPowerCutOnlyWhatWasSyncedIsCalledKept) {
  KeepLeftovers(cache);
  const auto write = [&](UnsentRecord& record, const std::string& path, const std::string& content,
                         unsigned long long version) {
    WriteFile(cache + path, content);
    EXPECT_TRUE(record.Write({path, "", std::ssize(content), cache + path, version}));
  };
  UnsentRecord synced, appended, renamed, empty, unsynced, cut, being_replaced, replacement;
  const std::pair<UnsentRecord*, const char*> flushed[] = {{&synced, "/synced"},
                                                           {&appended, "/appended"},
                                                           {&renamed, "/before"},
                                                           {&being_replaced, "/log"}};
  for (const auto& [record, path] : flushed) {
    write(*record, path, "one", 1);
    EXPECT_TRUE(record->Sync());
  }
  write(appended, "/appended", "one, two", 2);
  EXPECT_TRUE(renamed.Write({"/renamed", "", 3, cache + "/before", 1}));
  write(replacement, "/log", "one, two", 2);
  write(empty, "/empty", "", 1);
  write(unsynced, "/unsynced", "one", 1);
  write(cut, "/cut", "one", 1);
  WriteFile(cache + "/unsynced", std::string(3, '\0'));
  WriteFile(cache + "/cut", "o");
  PretendAnotherBoot();
  WriteFile(cache + "/unsent/0.json", R"({"path":"/of an earlier version","size":3})");
  WriteFile(cache + "/unsent/0.data", "one");

  KeepLeftovers(cache);
  EXPECT_THAT(Journal({"event", "reason", "file"}),
              ElementsAre("kept - of an earlier version", "kept - synced", "kept - log",
                          "kept - appended", "kept - renamed", "kept - empty",
                          "not_kept damaged unsynced", "not_kept damaged cut"));
  EXPECT_EQ(ReadFile(Batch() + "/appended"), "one, two");
  EXPECT_EQ(ReadFile(Batch() + "/log"), "one");
  EXPECT_EQ(ReadFile(Batch() + "/cut"), "o");
  EXPECT_THAT(Names(cache + "/unsent"), IsEmpty());
}

TEST_F(KeepFolder, WhatIsLostIsToldOnceAndADamagedRecordsDataIsSaved) {
  LeaveUnsent("/cut short", "abc", 10);
  ASSERT_TRUE(UnsentRecord().Write({"/partly cached", "id", 10, ""}));
  WriteFile(cache + "/unsent/9000.json", "");
  WriteFile(cache + "/unsent/9000.data", "nameless");
  WriteFile(cache + "/unsent/9001.data", "sent just before the crash");
  EXPECT_EQ(KeepLeftovers(cache), 2);
  EXPECT_THAT(Journal({"path", "reason"}),
              UnorderedElementsAre("/cut short damaged", "/partly cached copy_failed",
                                   "/unsent 9000 damaged"));
  EXPECT_EQ(ReadFile(Batch() + "/unsent 9000"), "nameless");
  EXPECT_THAT(Names(cache + "/unsent"), IsEmpty());
}

TEST_F(KeepFolder, ALinkAmongTheRecordsIsNotFollowed) {
  const std::string thesis = folder / "thesis";
  WriteFile(thesis, "mine");
  LeaveUnsent("/a", "x");
  const std::string data = cache + "/unsent/" + Names(cache + "/unsent").front();
  ASSERT_TRUE(data.ends_with(".data"));
  std::filesystem::remove(data);
  std::filesystem::create_symlink(thesis, data);
  EXPECT_EQ(KeepLeftovers(cache), 0);
  EXPECT_EQ(ReadFile(thesis), "mine");
}

TEST_F(KeepFolder, ACrashBetweenTwoRecordsOfOneFileDoesNotCutIt) {
  KeepLeftovers(cache);
  WriteFile(cache + "/content", "first, second");
  ASSERT_TRUE(UnsentRecord().Write({"/log", "", 5, cache + "/content"}));
  ASSERT_TRUE(UnsentRecord().Write({"/log", "", 13, cache + "/content"}));
  EXPECT_EQ(KeepLeftovers(cache), 1);
  EXPECT_EQ(ReadFile(Batch() + "/log"), "first, second");
}

TEST_F(KeepFolder, ContentThatHasFilledTheCacheDiskIsKeptWithoutItsName) {
  const std::string disk = root + "/cache", content(64 << 10, 'x');
  ASSERT_EQ(test::Shell("mount -m -t tmpfs -o size=64k none " + root).status, 0);
  KeepLeftovers(disk);
  WriteFile(disk + "/content", content);
  UnsentRecord record;
  EXPECT_TRUE(record.Write({"/last", "", std::ssize(content), disk + "/content"}));
  EXPECT_TRUE(record.Sync());
  std::filesystem::remove(disk + "/content");

  ASSERT_EQ(test::Shell("mount -o remount,size=1m " + root).status, 0);
  ASSERT_EQ(KeepLeftovers(disk), 1);
  EXPECT_TRUE(ReadFile(Batch() + Journal({"path"}).back()) == content);
}

TEST_F(KeepFolder, AFullDiskGetsALinkOnceNobodyChangesTheFile) {
  const std::string content = "the only copy", source = cache + "/source";
  LeaveUnsent("/a", content);
  WriteFile(source, content);
  if (CloneCompleteFile(source, folder / "clone", 1)) GTEST_SKIP() << "a clone takes no room";
  platform::SetFreeSpaceForTest(1000);
  std::string reason;
  EXPECT_EQ(Keep("/a", content.size(), true, source, Writing(content), &reason), "");
  EXPECT_EQ(reason, kNeedsCopy);
  EXPECT_EQ(KeepLeftovers(cache), 1);
  EXPECT_THAT(Journal({"event", "path"}), ElementsAre("kept /a"));
  EXPECT_EQ(ReadFile(Batch() + "/a"), content);
}

TEST_F(KeepFolder, AFullDiskOnWhichNoLinkCanBeMadeIsTold) {
  LeaveUnsent("/a", "the only copy");
  // To links this is another disk.
  ASSERT_EQ(test::Shell("mkdir " + root + " && mount --bind " + root + " " + root).status, 0);
  WriteFile(cache + "/source", "x");
  if (CloneCompleteFile(cache + "/source", root + "/clone", 1)) GTEST_SKIP() << "takes no room";
  platform::SetFreeSpaceForTest(1000);
  EXPECT_EQ(KeepLeftovers(cache), 0);
  StartCopyingLeftovers();
  ASSERT_TRUE(test::Eventually([&] { return HasJournal(); }));
  EXPECT_THAT(Journal({"reason"}), ElementsAre("no_space"));
}

TEST_F(KeepFolder, EveryCacheFolderOfADriveGetsItsCopies) {
  PutRootOnAnotherDisk();
  LeaveUnsent("/a", "from the second folder");
  KeepLeftovers(cache);
  KeepLeftovers(folder / "own cache");
  StartCopyingLeftovers();
  ASSERT_TRUE(test::Eventually([&] { return Names(cache + "/unsent").empty(); }));
  EXPECT_THAT(Journal({"event", "path"}), ElementsAre("kept /a"));
}

TEST_F(KeepFolder, AnotherDiskGetsItsCopiesBehindTheMountWhenItHasRoom) {
  const std::string content = test::RandomBytes(3'000'000);
  PutRootOnAnotherDisk();
  LeaveUnsent("/big", content);
  platform::SetFreeSpaceForTest(1000);
  EXPECT_EQ(KeepLeftovers(cache), 0);
  StartCopyingLeftovers();
  ASSERT_TRUE(test::Eventually([&] { return HasJournal(); }));
  StopCopyingLeftovers();
  EXPECT_THAT(Journal({"reason"}), ElementsAre("no_space"));

  platform::SetFreeSpaceForTest(std::nullopt);
  EXPECT_EQ(KeepLeftovers(cache), 0);
  StartCopyingLeftovers();
  ASSERT_TRUE(test::Eventually([&] { return Names(cache + "/unsent").empty(); }));
  EXPECT_TRUE(ReadFile(Batch() + "/big") == content);
}

// Below a volume it takes no files; root would not notice.
TEST_F(KeepFolder, WhatWasSavedIntoABareMountPointIsKeptOnceByAPlainUser) {
  constexpr uid_t kUser = 4711;
  const std::string bare = folder / "bare";
  WriteFile(bare + "/a", "saved meanwhile");
  ASSERT_EQ(test::Shell("chown -R " + std::to_string(kUser) + " " + folder.path()).status, 0);
  ASSERT_EQ(chmod(bare.c_str(), 0555), 0);
  const platform::UniqueFd opened(open(bare.c_str(), O_RDONLY | O_DIRECTORY));
  setfsuid(kUser);
  {
    const platform::UniqueFd writer(open((bare + "/a").c_str(), O_RDONLY));
    EXPECT_FALSE(KeepStrays(opened, {}));
  }
  EXPECT_TRUE(KeepStrays(opened, {}));
  setfsuid(0);
  EXPECT_EQ(ReadFile(Batch() + "/a"), "saved meanwhile");
  EXPECT_THAT(Names(bare), IsEmpty());
  struct stat status = {};
  ASSERT_EQ(stat(bare.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0555u);
}

TEST_F(KeepFolder, WhatCanNotBeListedIsNotWrittenOver) {
  LeaveUnsent("/first", "1");
  const std::string unsent = cache + "/unsent/", first = Names(unsent).front();
  const std::string next = unsent + std::to_string(std::stoll(first) + 1);
  WriteFile(next + ".json", R"({"path":"/second","size":6})");
  WriteFile(next + ".data", "second");

  rlimit files;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &files), 0);
  const rlimit none = {0, files.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  EXPECT_EQ(KeepLeftovers(cache), 0);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &files), 0);
  WriteFile(cache + "/content", "third");
  EXPECT_TRUE(UnsentRecord().Write({"/third", "", 5, cache + "/content"}));
  EXPECT_EQ(KeepLeftovers(cache), 3);
  EXPECT_EQ(ReadFile(Batch() + "/second"), "second");
}

}  // namespace
}  // namespace tskeep
