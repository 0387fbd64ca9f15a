// What an upload does to the name that it takes.
#include <gmock/gmock.h>

#include <filesystem>

#include "browse/tests/every_storage.h"
#include "common/json_of.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/webdav/tests/apache_storage.h"
#include "tests/servers/fault_proxy.h"

namespace test {
namespace {

namespace fs = std::filesystem;
using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_P(EveryStorage, AnUploadTakesAFreeNameOrTheAgreedFiles) {
  const auto send = [&](const std::string& data, const JsonObject& over) {
    WriteFile(local_ / "source", data);
    const bool is_new = over.TextAt("id").empty();
    return Browser::Await(is_new ? browser_->StartUpload(here_, local_ / "source", "file")
                                 : browser_->StartReplace(over, local_ / "source"));
  };
  const auto content = [&] { return browser_->Content(browser_->Child(here_, "file")); };
  // The last is asked about once more before its end.
  for (const std::string& data : {std::string(), std::string("newer"), RandomBytes(3 * kMiB)}) {
    ASSERT_EQ(CodeOf(send("old", {})), 0);
    const JsonObject old = browser_->Find(here_, "file");
    EXPECT_EQ(CodeOf(send("old", old)), 0);
    const JsonObject known = browser_->Find(here_, "file");
    EXPECT_EQ(CodeOf(send(data, known)), 0) << data.size();
    EXPECT_TRUE(content() == data);
    // Somebody else's version, as it would be for whoever has seen the former one.
    EXPECT_EQ(CodeOf(send("a late one", known)), TSBR_ALREADY_EXISTS);
    EXPECT_TRUE(content() == data);
    EXPECT_EQ(browser_->Names(here_).size(), 1u);
    Take(tsbr_delete(browser_->handle(), browser_->Child(here_, "file").ToText().c_str()));
  }
}

// A storage of a service that tells its items apart by more than the name keeps both.
bool KeepsTwins(const ConformanceRow& row) { return row.name == "GoogleDrive"; }

TEST_P(EveryStorage, WhatSomebodySavesWhileAFileIsSentStays) {
  for (const bool replaces : {false, true}) {
    if (!replaces && KeepsTwins(row())) continue;
    const std::string name = replaces ? "old" : "free";
    Item item;
    item.name = name;
    if (replaces) item = connection_->Put(folder_, name, "old");
    const int64_t op = replaces
                           ? browser_->StartReplace(browser_->Find(here_, name), HugeLocalFile())
                           : browser_->StartUpload(here_, HugeLocalFile(), name);
    Browser::AwaitProgress(op);
    ASSERT_EQ(connection_->Upload(folder_, &item, "a colleague's"), AERROR::SUCCESS);
    // Swift may not get round to him before it has the whole upload. Then his is the later save.
    const int if_later = row().name == "Swift" ? 0 : TSBR_ALREADY_EXISTS;
    EXPECT_THAT(CodeOf(Browser::Await(op)), AnyOf(TSBR_ALREADY_EXISTS, if_later)) << name;
    EXPECT_EQ(browser_->Content(browser_->Child(here_, name)), "a colleague's");
  }
  EXPECT_TRUE(Eventually([&] { return browser_->Names(here_).size() <= 2; }));
}

TEST_P(EveryStorage, WhatAnAttemptHasSentIsNotSentAgain) {
  WriteFile(local_ / "source", "text");
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_EQ(CodeOf(Browser::Await(browser_->StartUpload(here_, local_ / "source", "file"))), 0);
  EXPECT_EQ(browser_->Names(here_).size(), KeepsTwins(row()) ? 2u : 1u);
}

TEST_P(EveryStorage, AFileWhoseAnswerWasLostIsFoundAtTheNextAttempt) {
  if (!row().lose_answer) GTEST_SKIP() << "its answers can't be lost on purpose";
  row().lose_answer(*storage_);
  WriteFile(local_ / "source", "text");
  Browser::Await(browser_->StartUpload(here_, local_ / "source", "file"));
  EXPECT_EQ(CodeOf(Browser::Await(browser_->StartUpload(here_, local_ / "source", "file"))), 0);
  EXPECT_EQ(browser_->Names(here_).size(), 1u);
}

TEST_P(EveryStorage, ARenameOrMoveReplacesNothing) {
  if (KeepsTwins(row())) GTEST_SKIP();
  const int64_t handle = browser_->handle();
  const std::string target = connection_->MakeFolder(folder_, "target").id;
  std::vector<std::string> names = {"other"};
  if (row().name != "Box") names.push_back("FILE");  // There that's the same name.
  for (const std::string& name : names) {
    browser_->Put(here_, name, name);
    browser_->Put(target, name, name);
  }
  browser_->Put(here_, "file", "file");
  const std::string file = browser_->Child(here_, "file").ToText();
  for (const std::string& name : names) {
    const char* taken = name.c_str();
    EXPECT_NE(CodeOf(Take(tsbr_rename(handle, file.c_str(), taken))), 0) << name;
    EXPECT_NE(CodeOf(Take(tsbr_move(handle, file.c_str(), target.c_str(), taken))), 0) << name;
    for (const std::string& folder : {here_, target})
      EXPECT_EQ(browser_->Content(browser_->Child(folder, name)), name);
  }
  EXPECT_EQ(CodeOf(Take(tsbr_rename(handle, file.c_str(), "File"))), 0);
  EXPECT_EQ(browser_->Content(browser_->Child(here_, "File")), "file");
}

struct WebDavStorage {
  std::string OnDisk(const std::string& path) { return server_.folder() / path; }
  Server& server() { return server_; }

 private:
  Server server_{ServerKind::kApache};
};

// The drive, over a line that the test can break.
DriveSpec Over(const FaultProxy& proxy, const FtpStorage& storage) {
  const std::string address = JsonOf({{"url", proxy.Url("ftp")}}).ToText();
  return {"ftp", "ftp", storage.SignIn(address), FormValues(R"({"charset":"Autodetect"})")};
}
DriveSpec Over(const FaultProxy& proxy, const SftpStorage& storage) {
  return {"sftp", "sftp", storage.SignIn({{"url", proxy.Url("sftp")}})};
}

DriveSpec Over(const FaultProxy& proxy, const WebDavStorage&) {
  return WebDavDrive(proxy.Url("http"));
}

std::map<std::string, std::string> FilesIn(const std::string& folder) {
  std::map<std::string, std::string> files;
  for (const auto& entry : fs::directory_iterator(folder))
    files[entry.path().filename()] = ReadFile(entry.path());
  return files;
}

template <class Storage>
void BreakAtEveryStep(bool keeps_mode) {
  fake::ShortenPauses();
  Storage storage;
  const std::string root = storage.OnDisk("");
  FaultProxy proxy(storage.server().port());
  const TempDir local;
  WriteFile(local / "source", "the new one");
  JsonObject spec = SpecOf(Over(proxy, storage));
  spec.Insert("notes_path", local / "notes");
  fs::create_directory(local / "notes");

  for (const bool lasting : {false, true}) {
    size_t broken = 0;
    for (size_t step = 0;; ++step) {
      fs::remove(root + "/file");
      WriteFile(root + "/file", "old");
      fs::permissions(root + "/file", fs::perms::owner_read | fs::perms::owner_write);
      const Browser browser(spec);
      const JsonObject file = browser.Find(browser.root_id(), "file");
      const size_t before = proxy.Requests().size();
      std::vector<std::string> faults(step, "ok");
      faults.push_back(lasting ? "*cut 0" : "cut 0");
      proxy.Script(faults);
      const JsonObject done = Browser::Await(browser.StartReplace(file, local / "source"));
      const bool reached = proxy.Requests().size() - before > step;
      proxy.Script({});

      // Another use of the drive puts right what is left.
      const Browser next(spec);
      EXPECT_THAT(next.Names(next.root_id()), ElementsAre("file")) << step;
      const std::string expected = CodeOf(done) == 0 ? "the new one" : "old";
      EXPECT_TRUE(Eventually([&] { return FilesIn(root).size() == 1; })) << step;
      EXPECT_THAT(FilesIn(root)["file"], AnyOf(expected, "the new one")) << step;
      EXPECT_TRUE(Eventually([&] { return fs::is_empty(local / "notes"); })) << step;
      const fs::perms others = fs::status(root + "/file").permissions() & fs::perms::others_all;
      EXPECT_TRUE(others == fs::perms::none || !keeps_mode) << step;
      if (!reached) break;
      broken += CodeOf(done) != 0;
    }
    EXPECT_TRUE(broken > 1 || !lasting);
  }
}

TEST(BrokenLine, LeavesOneWholeFileOnFtp) { BreakAtEveryStep<FtpStorage>(false); }
TEST(BrokenLine, LeavesOneWholeFileOnSftp) { BreakAtEveryStep<SftpStorage>(true); }
TEST(BrokenLine, LeavesOneWholeFileOnWebDav) { BreakAtEveryStep<WebDavStorage>(false); }

// One session serves all, and each transfer takes longer than a change may wait.
TEST(Rename, GoesThroughBesideTransfers) {
  SftpStorage storage;
  FaultProxy proxy(storage.server().port());
  proxy.Script({"*rate 1000"});
  const TempDir local;
  WriteFile(storage.OnDisk("/large"), std::string(4 << 20, 'x'));
  const std::vector<std::string> names = {"a", "b", "c", "d"};
  for (const std::string& name : names) WriteFile(storage.OnDisk("/" + name), "");
  const Browser browser(SpecOf({"sftp", "sftp", storage.SignIn({{"url", proxy.Url("sftp")}}),
                                FormValues(R"({"max_sessions":"1"})")}));
  std::vector<JsonObject> files;
  for (const std::string& name : names) files.push_back(browser.Child(browser.root_id(), name));
  const JsonObject large = browser.Child(browser.root_id(), "large");
  const int64_t first = browser.StartDownload(large, local / "1");
  Browser::AwaitProgress(first);
  const int64_t second = browser.StartDownload(large, local / "2");
  {
    std::vector<std::jthread> renames;
    for (const JsonObject& file : files) {
      renames.emplace_back([&] {
        const std::string name = "new " + file.TextAt("name");
        EXPECT_EQ(CodeOf(Take(tsbr_rename(browser.handle(), file.ToText().c_str(), name.c_str()))),
                  0);
      });
    }
  }
  for (const int64_t download : {first, second}) EXPECT_EQ(CodeOf(Browser::Await(download)), 0);
}

TEST(Rename, OfALockedFileWaitsAndThenSaysSo) {
  fake::ShortenPauses();
  WebDavStorage storage;
  FaultProxy proxy(storage.server().port());
  WriteFile(storage.OnDisk("file"), "");
  const Browser browser(SpecOf(Over(proxy, storage)));
  const std::string file = browser.Child(browser.root_id(), "file").ToText();
  std::vector<std::string> answers;
  for (int attempt = 0; attempt < 5; ++attempt)
    answers.insert(answers.end(), {"ok", "ok", "status 423"});  // First the new name is looked for.
  proxy.Script(answers);
  EXPECT_EQ(Take(tsbr_rename(browser.handle(), file.c_str(), "new")).TextAt("error/msg"),
            "Somebody else has it open or has locked it.");
}

// After a crash in the middle of a replacement the old file may be found under its other name for
// days, and the new one beside it.
TEST(BrokenLine, WhatSomebodyHasSavedMeanwhileIntoTheOldFileStays) {
  for (const bool placed : {false, true}) {
    SftpStorage storage;
    const TempDir local;
    JsonObject spec = SpecOf(storage.Drive());
    spec.Insert("notes_path", local.path());
    WriteFile(storage.OnDisk("/file"), "old");
    {
      const Browser browser(spec);
      const JsonObject note = JsonOf({{"folder", browser.root_id()},
                                      {"name", "file"},
                                      {"draft", "draft"},
                                      {"size", 5},
                                      {"whole", true},
                                      {"aside", "aside"},
                                      {"old", browser.Find(browser.root_id(), "file")}});
      WriteFile(local / "note", note.ToText());
    }
    fs::remove(storage.OnDisk("/file"));
    WriteFile(storage.OnDisk(placed ? "/file" : "/draft"), "newer");
    WriteFile(storage.OnDisk("/aside"), "a colleague's");
    const Browser next(spec);
    std::map<std::string, std::string> files = FilesIn(storage.OnDisk(""));
    EXPECT_EQ(files[placed ? "aside" : "file"], "a colleague's");
    EXPECT_EQ(files.size(), placed ? 2u : 1u);
  }
}

// Waits until so many requests have come. False when the transfer has ended with fewer.
bool Reaches(FaultProxy& proxy, size_t requests, int64_t op) {
  const auto has_come = [&] { return proxy.Requests().size() >= requests; };
  const auto has_ended = [&] { return CodeOf(Take(tsbr_transfer_progress(op))) == TSBR_NOT_FOUND; };
  EXPECT_TRUE(Eventually([&] { return has_come() || has_ended(); }));
  return has_come();
}

// At whichever step of a replacement a colleague saves the file, his text is there at the end. FTP
// can't look and rename in one step, so there it may go from the look's last answer to the rename.
template <class Storage>
void SaveAtEveryStep(int most_lost) {
  fake::ShortenPauses();
  Storage storage;
  const std::string root = storage.OnDisk("");
  FaultProxy proxy(storage.server().port());
  const TempDir local;
  WriteFile(local / "source", "the new one");
  const Browser browser(SpecOf(Over(proxy, storage)));
  int lost = 0;
  for (size_t step = 0;; ++step) {
    for (const auto& [name, text] : FilesIn(root)) fs::remove(root + "/" + name);
    WriteFile(root + "/file", "old");
    fs::last_write_time(root + "/file", fs::file_time_type::clock::now() - std::chrono::hours(1));
    const JsonObject file = browser.Find(browser.root_id(), "file");
    const size_t before = proxy.Requests().size();
    std::vector<std::string> faults(step, "ok");
    faults.push_back("held");
    proxy.Script(faults);
    const int64_t op = browser.StartReplace(file, local / "source");
    const bool reached = Reaches(proxy, before + step + 1, op);
    if (reached) WriteFile(root + "/file", "a colleague's");
    proxy.Script({});
    Browser::Await(op);
    if (!reached) break;
    bool is_there = false;
    for (const auto& [name, text] : FilesIn(root)) is_there |= text == "a colleague's";
    lost += !is_there;
  }
  EXPECT_LE(lost, most_lost);
}

TEST(Colleague, SavesAtEveryStepOnFtp) { SaveAtEveryStep<FtpStorage>(3); }
TEST(Colleague, SavesAtEveryStepOnSftp) { SaveAtEveryStep<SftpStorage>(0); }

TEST(NoRenames, ANewFileReplacesNothingEither) {
  SftpStorage storage(ServerOptions{{"ARGS", "-P rename,posix-rename"}});
  const Browser browser(SpecOf(storage.Drive()));
  const TempDir local;
  WriteFile(local / "source", "mine");
  const auto send = [&](const std::string& name) {
    return CodeOf(Browser::Await(browser.StartUpload(browser.root_id(), local / "source", name)));
  };
  ASSERT_EQ(send("first"), 0);  // From here on the session knows.
  WriteFile(storage.OnDisk("/taken"), "theirs");
  EXPECT_EQ(send("taken"), TSBR_ALREADY_EXISTS);
  EXPECT_EQ(send("free"), 0);
  EXPECT_EQ(FilesIn(storage.OnDisk("")),
            (std::map<std::string, std::string>{
                {"first", "mine"}, {"free", "mine"}, {"taken", "theirs"}}));
}

// At whichever step the server takes away what has arrived, as one that prints it does, it gets it
// once; and the next one, too, under its own name.
TEST(DropBox, GetsEachFileOnce) {
  fake::ShortenPauses();
  FtpStorage storage;
  const std::string root = storage.OnDisk("");
  FaultProxy proxy(storage.server().port());
  const TempDir local;
  WriteFile(local / "source", "to be printed");
  const auto take_all = [&] {
    size_t taken = 0;
    for (const auto& [name, text] : FilesIn(root)) {
      if (text == "to be printed") taken += fs::remove(root + "/" + name);
    }
    return taken;
  };
  size_t told = 0;
  for (size_t step = 0;; ++step) {
    const Browser browser(SpecOf(Over(proxy, storage)));
    const size_t before = proxy.Requests().size();
    std::vector<std::string> faults(step, "ok");
    faults.push_back("held");
    proxy.Script(faults);
    const int64_t op = browser.StartUpload(browser.root_id(), local / "source", "page");
    const bool reached = Reaches(proxy, before + step + 1, op);
    const size_t taken = take_all();
    proxy.Script({});
    const int code = CodeOf(Browser::Await(op));
    EXPECT_EQ(taken + take_all(), 1u) << step;
    if (!reached) break;
    if (code == 0) continue;
    ++told;
    Browser::Await(browser.StartUpload(browser.root_id(), local / "source", "next"));
    EXPECT_THAT(FilesIn(root), ElementsAre(testing::Pair("next", "to be printed"))) << step;
    take_all();
  }
  EXPECT_GT(told, 0u);
}

// Where it were, all later files would be sent under their own names.
TEST(BrokenLine, IsNoRefusalToRename) {
  fake::ShortenPauses();
  FtpStorage storage;
  FaultProxy proxy(storage.server().port());
  const Browser browser(SpecOf(Over(proxy, storage)));
  const TempDir local;
  WriteFile(local / "small", "text");
  WriteFile(local / "huge", "");
  fs::resize_file(local / "huge", 256 * kMiB);
  for (size_t step = 0; step < 12; ++step) {
    std::vector<std::string> faults(step, "ok");
    faults.push_back("cut 0");
    proxy.Script(faults);
    const std::string name = std::to_string(step);
    Browser::Await(browser.StartUpload(browser.root_id(), local / "small", name));
    proxy.Script({});
    const int64_t huge = browser.StartUpload(browser.root_id(), local / "huge", "huge");
    Browser::AwaitProgress(huge);
    EXPECT_FALSE(Exists(storage.OnDisk("/huge"))) << step;
    tsbr_transfer_cancel(huge);
    Browser::Await(huge);
  }
}

}  // namespace
}  // namespace test
