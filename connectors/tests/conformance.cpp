#include "connectors/tests/conformance.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "common/protocol_call.h"
#include "common/rfc3339.h"
#include "common/text.h"
#include "common/text_result.h"
#include "platform/signature.h"
#include "tests/support/support.h"

namespace test {

std::vector<ConformanceRow> Conformance::Rows(std::vector<ConformanceRow> rows) { return rows; }

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// More than the sockets between connector and server can hold, so that it can be caught half-way.
constexpr long long kLarge = 24 << 20;
constexpr long long kMiddle = 2 << 20;

// A transfer that does `action` once, when it has passed kMiddle.
Transfer InTheMiddle(std::function<AERROR(_FS_HANDLE&)> action) {
  Transfer transfer;
  transfer.on_piece = [action, handle = transfer.handle, done = false](long long offset) mutable {
    return offset < kMiddle || std::exchange(done, true) ? AERROR::SUCCESS : action(*handle);
  };
  return transfer;
}

// What a mounted drive takes for one, and waits. Any other result is a word on the item: "missing"
// or "empty" would make the drive forget files.
MATCHER(IsOutage, "") {
  *result_listener << GetAERRORA(arg);
  return arg == AERROR::TIMEDOUT || arg == AERROR::FAILED || arg == AERROR::FILE_READ_FAILED ||
         arg == AERROR::FILE_WRITE_FAILED || arg == AERROR::RETRY_UPLOAD;
}

struct DriveCall {
  const char* name;
  std::function<AERROR(Connection::Item file)> run;
};

// All that a drive asks for, each about a file in `folder`.
std::vector<DriveCall> CallsIn(Connection& c, const Connection::Item& folder, bool moves_files) {
  using Item = Connection::Item;
  std::vector<DriveCall> calls = {
      {"list",
       [&](const Item&) {
         std::vector<Item> items;
         return c.List(folder, &items);
       }},
      {"look up", [&](Item file) { return c.Info(&file); }},
      {"read",
       [&](const Item& file) {
         std::string data;
         return c.Read(file, 0, 1, &data);
       }},
      {"save", [&](Item file) { return c.Upload(folder, &file, "new"); }},
      {"save anew",
       [&](const Item& file) {
         Item made;
         made.name = "beside " + file.name;
         return c.Upload(folder, &made, "new", {}, UPLOAD_FLAG::kNewName);
       }},
      {"make a folder",
       [&](const Item& file) {
         Item made;
         made.name = "folder beside " + file.name;
         return c.CreateFolder(folder, &made);
       }},
      {"delete", [&](const Item& file) { return c.Delete(folder, file); }},
  };
  if (moves_files) {
    calls.push_back({"rename", [&](Item file) {
                       return c.Move(&file, folder, folder, file.name + " renamed");
                     }});
  }
  return calls;
}

AERROR Cancel(_FS_HANDLE& handle) {
  handle.SetClose();
  return AERROR::SUCCESS;
}

TEST_P(Conformance, ThePluginDescribesItself) {
  const DriveSpec drive = storage_->Drive();
  const Plugin& plugin = connection_->plugin();
  EXPECT_TRUE(
      VerifyEmbeddedSignatures(BundlePath("Frameworks/libstore_" + drive.library + ".4.dylib")));

  char* types = nullptr;
  plugin.Export<plugin_abi::GetSupportProtocol>("GetSupportProtocol")(&types);
  EXPECT_THAT(tokenize(OrEmpty(types), ';'), testing::Contains(drive.type));
  plugin.Export<plugin_abi::FreeP>("FreeP")(types);
  ASSERT_EQ((*connection_)->GetType(&types), AERROR::SUCCESS);
  EXPECT_THAT(tokenize(types, ';'), testing::Contains(drive.type));
  EXPECT_THAT((*connection_)->GetPID(), Not(IsEmpty()));

  for (const char* name : {"GetAuthFields", "GetOptFields"}) {
    auto* get = plugin.Export<plugin_abi::GetOptFields>(name);
    std::string text;
    const AERROR result =
        ReceiveText([&](char* buf, int* len) { return AERROR{get(buf, len)}; }, &text);
    if (result == AERROR::NOT_SUPPORTED) continue;
    ASSERT_EQ(result, AERROR::SUCCESS) << name;
    const JsonObject form(text);
    for (const std::string group : form.ItemsAt("order")) {
      EXPECT_TRUE(form[group].IsObject()) << name << " orders the unknown group " << group;
    }
  }
}

TEST_P(Conformance, RefusesAWrongSignIn) {
  DriveSpec drive = storage_->Drive();
  drive.sign_in = storage_->WrongSignIn();
  drive.stored.clear();
  if (drive.sign_in.empty()) GTEST_SKIP() << "no sign-in";
  EXPECT_NE(Connection(drive).Connect(), AERROR::SUCCESS);
  drive.sign_in = "no JSON";
  EXPECT_NE(Connection(drive).Connect(), AERROR::SUCCESS);
}

TEST_P(Conformance, KeepsItsSecretOutOfTheLog) {
  if (storage_->Secret().empty()) GTEST_SKIP() << "no sign-in";
  Connection verbose(storage_->Drive());
  verbose->SetOpt("verbose", "on");
  ASSERT_EQ(verbose.Connect(), AERROR::SUCCESS);
  EXPECT_EQ(verbose.Content(verbose.Put(folder_, "f", "data")), "data");
  EXPECT_THAT(verbose.log(), Not(HasSubstr(storage_->Secret())));
}

// A drive takes another time for another version, and fails the programs that read the file.
TEST_P(Conformance, AnUntouchedFileHasOneTime) {
  Connection& c = *connection_;
  Item old = c.Put(folder_, "file.txt", "old");
  old.mtime = TimeToRFC3339(1'000'000'000);
  Item uploaded = old;
  ASSERT_EQ(c.Upload(folder_, &uploaded, "12345"), AERROR::SUCCESS);
  Item looked_up = uploaded;
  looked_up.mtime = old.mtime;
  ASSERT_EQ(c.Info(&looked_up), AERROR::SUCCESS);
  EXPECT_EQ(uploaded.mtime, looked_up.mtime);
  std::string data, with_download = looked_up.mtime;
  EXPECT_EQ(c.Read(uploaded, 1, 2, &data, {.time = &with_download}), AERROR::SUCCESS);
  EXPECT_EQ(with_download, looked_up.mtime);
  const std::string to_the_minute = TimeToRFC3339(RFC3339ToLocalTM(looked_up.mtime) / 60 * 60);
  EXPECT_THAT(c.Child(folder_, "file.txt").mtime, testing::AnyOf(looked_up.mtime, to_the_minute));
}

TEST_P(Conformance, ListingsAndLookUpsAgreeWithWhatWasWritten) {
  Connection& c = *connection_;
  EXPECT_THAT(c.Names(folder_), IsEmpty());
  const Item uploaded = c.Put(folder_, "file.txt", "12345");
  const Item made = c.MakeFolder(folder_, "folder");
  c.Put(made, "inner", "x");
  EXPECT_THAT(c.Names(folder_), ElementsAre("file.txt", "folder"));
  EXPECT_THAT(c.Names(c.Child(folder_, "folder")), ElementsAre("inner"));

  Item file = c.Child(folder_, "file.txt"), folder = c.Child(folder_, "folder");
  EXPECT_EQ(file.id, uploaded.id);
  EXPECT_EQ(uploaded.size, 5);
  // A day's slack: some servers tell their own wall clock.
  EXPECT_NEAR(RFC3339ToLocalTM(file.mtime), time(nullptr), 86400) << file.mtime;
  for (const char* source : {"listing", "look-up"}) {
    SCOPED_TRACE(source);
    EXPECT_EQ(file.name, "file.txt");
    EXPECT_EQ(file.size, 5);
    EXPECT_EQ(file.attr & (kAttrFile | kAttrFolder), kAttrFile);
    EXPECT_EQ(folder.attr & (kAttrFile | kAttrFolder), kAttrFolder);
    ASSERT_EQ(c.Info(&file), AERROR::SUCCESS);
    ASSERT_EQ(c.Info(&folder), AERROR::SUCCESS);
  }
}

TEST_P(Conformance, AwkwardNamesStayThemselves) {
  Connection& c = *connection_;
  const Item folder = c.MakeFolder(folder_, "in a%20b+ü");
  std::vector<std::string> names = AwkwardNames();
  for (const std::string& name : names) c.Put(folder, name, "content of " + name);
  while (!names.empty()) {
    ASSERT_EQ(c.Names(folder), names);
    const std::string name = names.back();
    SCOPED_TRACE(name);
    Item file = c.Child(folder, name);
    EXPECT_EQ(c.Info(&file), AERROR::SUCCESS);
    if (row().moves_files) {
      ASSERT_EQ(c.Move(&file, folder, folder, name + "2"), AERROR::SUCCESS);
      file = c.Child(folder, name + "2");
    }
    EXPECT_EQ(c.Content(file), "content of " + name);
    EXPECT_EQ(c.Delete(folder, file), AERROR::SUCCESS);
    names.pop_back();
  }
  EXPECT_THAT(c.Names(folder), IsEmpty());
}

TEST_P(Conformance, FilesOfEverySizeComeBack) {
  Connection& c = *connection_;
  for (const long long size : {0LL, 1LL, kFetchPieceSize, kFetchPieceSize + 1, kLarge + 1}) {
    SCOPED_TRACE(size);
    const std::string data = RandomBytes(size, size), name = std::to_string(size);
    EXPECT_EQ(c.Put(folder_, name, data).size, size);
    const Item listed = c.Child(folder_, name);
    EXPECT_EQ(listed.size, size);
    if (size > 0) {
      EXPECT_TRUE(c.Content(listed) == data);
    }
  }
}

TEST_P(Conformance, RangesGiveExactlyTheirBytes) {
  std::string text;  // Text, because servers like to compress it and then forget the range.
  for (int line = 0; text.size() < 3'000'000; ++line) text += std::to_string(line) + "\r\n";
  const long long size = std::ssize(text);
  const Item file = connection_->Put(folder_, "lines.txt", text);
  const std::pair<long long, long long> ranges[] = {
      {0, 1},        {1, 4096},        {1'000'000, kFetchPieceSize}, {7, 2 * kFetchPieceSize + 5},
      {size - 1, 1}, {size - 10, 4096}};
  for (const auto& [offset, length] : ranges) {
    std::string data;
    EXPECT_EQ(connection_->Read(file, offset, length, &data), AERROR::SUCCESS);
    EXPECT_TRUE(data == text.substr(offset, length)) << length << " bytes at " << offset;
  }
}

TEST_P(Conformance, OverwritingReplacesTheContent) {
  Connection& c = *connection_;
  Item file = c.Put(folder_, "f", "the first version");
  for (const std::string data : {"shorter", "SHORTER", "the longest version of all", ""}) {
    if (file.size > 0) c.Content(file);  // Lets the connector cache what it must then forget.
    ASSERT_EQ(c.Upload(folder_, &file, data), AERROR::SUCCESS);
    EXPECT_THAT(c.Names(folder_), ElementsAre("f"));
    EXPECT_EQ(c.Child(folder_, "f").size, std::ssize(data));
    if (!data.empty()) {
      EXPECT_EQ(c.Content(file), data);
    }
  }
}

// A colleague may have made it since the folder was listed. Where ids aren't paths the host can't
// look for it first, at no attempt.
TEST_P(Conformance, ANewFileSparesWhatHasItsName) {
  if (row().uploads_in_place) GTEST_SKIP() << "the host looks first";
  Connection& c = *connection_;
  const bool can_look = c->GetFeature() & (kFeaturePathIds | kFeatureStoredPathIds);
  for (const long long size : {4LL, kLarge}) {
    const std::string name = "taken" + std::to_string(size), data = RandomBytes(size);
    Item theirs = c.Put(folder_, name, "theirs");
    for (const UPLOAD_FLAG flag :
         {UPLOAD_FLAG::kNewName, UPLOAD_FLAG::kFileSystem, UPLOAD_FLAG::kBrowser}) {
      if (can_look && flag != UPLOAD_FLAG::kNewName) break;
      Item mine;
      mine.name = name;
      const AERROR result = c.Upload(folder_, &mine, data, {}, flag);
      ASSERT_EQ(c.Info(&theirs), AERROR::SUCCESS);
      EXPECT_EQ(c.Content(theirs), "theirs") << static_cast<int>(flag);
      if (result == AERROR::SUCCESS) continue;  // Both stand there, each with its id.
      EXPECT_EQ(result, AERROR::ALREADY_EXISTS);
      if (!can_look) {
        EXPECT_EQ(mine.id, theirs.id) << "the host must find out whose it is";
      }
    }
  }
}

TEST_P(Conformance, FilesAreRenamedAndMoved) {
  Connection& c = *connection_;
  const Item other = c.MakeFolder(folder_, "other");
  Item file = c.Put(folder_, "old", "data");
  const AERROR renamed = c.Move(&file, folder_, folder_, "new");
  if (!row().moves_files) {
    EXPECT_NE(renamed, AERROR::SUCCESS);
    EXPECT_EQ(c.Content(c.Child(folder_, "old")), "data");
    return;
  }
  ASSERT_EQ(renamed, AERROR::SUCCESS);
  EXPECT_THAT(c.Names(folder_), ElementsAre("new", "other"));
  ASSERT_EQ(c.Move(&file, folder_, other, "moved"), AERROR::SUCCESS);
  EXPECT_THAT(c.Names(folder_), ElementsAre("other"));
  EXPECT_EQ(file.id, c.Child(other, "moved").id);
  EXPECT_EQ(c.Content(file), "data");

  // Whatever a move onto itself answers, the only copy survives.
  c.Move(&file, other, other, "moved");
  EXPECT_EQ(c.Content(c.Child(other, "moved")), "data");
}

// A colleague may have made it since the folder was listed.
TEST_P(Conformance, AMoveSparesWhatHasTheName) {
  if (!row().moves_files) GTEST_SKIP() << "it can't move files";
  Connection& c = *connection_;
  const Item other = c.MakeFolder(folder_, "other");
  const Item beside = c.Put(folder_, "taken", "theirs"),
             elsewhere = c.Put(other, "taken", "theirs");
  for (const Item& target : {folder_, other}) {
    const std::string name = "mine for " + target.name;
    Item mine = c.Put(folder_, name, "mine");
    mine.attr |= kAttrMustBeNew;
    const AERROR result = c.Move(&mine, folder_, target, "taken");
    EXPECT_EQ(c.Content(target.id == other.id ? elsewhere : beside), "theirs");
    // Else both stand there, each with its id.
    if (result != AERROR::SUCCESS) {
      EXPECT_THAT(result, testing::AnyOf(AERROR::ALREADY_EXISTS, AERROR::ACCESS_DENIED));
      EXPECT_EQ(c.Content(c.Child(folder_, name)), "mine");
    }
  }
}

// A colleague may have made that, too.
TEST_P(Conformance, AMovedFolderSparesWhatIsInItsNamesake) {
  if (!row().moves_folders) GTEST_SKIP() << "it can't move folders";
  Connection& c = *connection_;
  const Item taken = c.MakeFolder(folder_, "taken"), theirs = c.Put(taken, "f", "theirs");
  Item mine = c.MakeFolder(folder_, "mine");
  const Item file = c.Put(mine, "f", "mine");
  mine.attr |= kAttrMustBeNew;
  const AERROR result = c.Move(&mine, folder_, folder_, "taken");
  EXPECT_EQ(c.Content(theirs), "theirs");
  if (result != AERROR::SUCCESS) {
    EXPECT_EQ(c.Content(file), "mine");
  }
}

TEST_P(Conformance, FoldersMoveWithAllBelowThem) {
  Connection& c = *connection_;
  const Item target = c.MakeFolder(folder_, "target");
  Item tree = c.MakeFolder(folder_, "tree");
  c.Put(c.MakeFolder(tree, "sub"), "deep", "deep data");
  c.MakeFolder(tree, "empty");
  c.Put(folder_, "tree.txt", "a neighbour");
  const AERROR renamed = c.Move(&tree, folder_, folder_, "renamed");
  if (row().moves_folders) {
    ASSERT_EQ(renamed, AERROR::SUCCESS);
    ASSERT_EQ(c.Move(&tree, folder_, target, "renamed"), AERROR::SUCCESS);
    EXPECT_THAT(c.Names(folder_), ElementsAre("target", "tree.txt"));
    EXPECT_THAT(c.Names(target), ElementsAre("renamed"));
  } else {
    EXPECT_NE(renamed, AERROR::SUCCESS);
  }
  EXPECT_THAT(c.Names(tree), ElementsAre("empty", "sub"));
  EXPECT_EQ(c.Content(c.Child(c.Child(tree, "sub"), "deep")), "deep data");
}

TEST_P(Conformance, WhatWasDeletedIsMissing) {
  Connection& c = *connection_;
  c.Put(folder_, "file", "data");
  c.MakeFolder(folder_, "folder");
  c.Put(folder_, "file2", "stays");
  Item file = c.Child(folder_, "file"), folder = c.Child(folder_, "folder");
  ASSERT_EQ(c.Delete(folder_, file), AERROR::SUCCESS);
  ASSERT_EQ(c.Delete(folder_, folder), AERROR::SUCCESS);

  std::string data;
  EXPECT_NE(c.Read(file, 0, 4, &data), AERROR::SUCCESS);
  EXPECT_THAT(data, IsEmpty()) << "an error's text is no file content";
  EXPECT_NE(c.Move(&file, folder_, folder_, "ghost"), AERROR::SUCCESS);
  EXPECT_EQ(c.Info(&file), AERROR::FILE_NOT_FOUND);
  EXPECT_EQ(c.Info(&folder), AERROR::FILE_NOT_FOUND);
  EXPECT_THAT(c.Names(folder_), ElementsAre("file2"));
}

// Somebody may save the file while the service is waited for, and many a change begins with a
// question of the connector's own.
TEST_P(Conformance, AChangeThatABusyServiceHoldsUpIsRepeatedByWhoCanLookFirst) {
  Connection& c = *connection_;
  const struct {
    const char* name;
    std::function<AERROR(Item)> change;
  } cases[] = {
      {"delete", [&](Item file) { return c.Delete(folder_, file); }},
      {"save", [&](Item file) { return c.Upload(folder_, &file, "new"); }},
      {"rename",
       [&](Item file) {
         file.attr |= kAttrNoLongPause;
         return c.Move(&file, folder_, folder_, file.name + " renamed");
       }},
  };
  for (const bool is_first : {true, false}) {
    for (const auto& [name, change] : cases) {
      if (name == std::string("rename") && !row().moves_files) continue;
      SCOPED_TRACE(string_format("%s, %s", name, is_first ? "its first request" : "the change"));
      const Item file = c.Put(folder_, name + std::to_string(is_first), "old");
      const bool is_busy =
          is_first ? storage_->RefuseNext(429) : storage_->AnswerChange(429, /*done=*/false);
      if (!is_busy) GTEST_SKIP() << "it is never busy";
      EXPECT_EQ(change(file), AERROR::RETRY);
      EXPECT_EQ(c.Content(c.Child(folder_, file.name)), "old");
      // Some say how long they want to be left alone.
      EXPECT_TRUE(Eventually([&] { return change(file) == AERROR::SUCCESS; }));
    }
  }
}

// Where the service takes any name, only who looks again may repeat the upload.
TEST_P(Conformance, ANewFileThatABusyServiceHoldsUpSparesWhatIsSavedMeanwhile) {
  Connection& c = *connection_;
  if (!storage_->RefuseWhileSomebodySaves(folder_.name, "new")) GTEST_SKIP() << "it is never busy";
  Item mine;
  mine.name = "new";
  const AERROR result = c.Upload(folder_, &mine, "mine", {}, UPLOAD_FLAG::kNewName);
  std::vector<Item> items;
  ASSERT_EQ(c.List(folder_, &items), AERROR::SUCCESS);
  std::vector<std::string> contents;
  for (const Item& item : items) contents.push_back(c.Content(item));
  EXPECT_THAT(contents, testing::Contains("theirs")) << GetAERRORA(result);
  if (result == AERROR::SUCCESS) {
    EXPECT_THAT(contents, testing::Contains("mine"));
  }
}

// A drive is patient with a busy service, and not with one that fails: `cp -r` leaves out all that
// belongs in a folder that it can't make.
TEST_P(Conformance, AServiceThatStaysBusySaysSoToWhoWaits) {
  Connection& c = *connection_;
  const auto refuse = [&](int status) {
    constexpr int kRequestsOfACall = 5;
    bool can_refuse = true;
    for (int i = 0; i < kRequestsOfACall; ++i) can_refuse &= storage_->RefuseNext(status);
    return can_refuse;
  };
  for (const int status : {429, 503}) {
    SCOPED_TRACE(status);
    if (!refuse(status)) GTEST_SKIP() << "it is never busy";
    const auto make = [&] {
      Item folder;
      folder.name = std::to_string(status);
      folder.attr = kAttrNoLongPause;
      return c.CreateFolder(folder_, &folder);
    };
    EXPECT_EQ(make(), AERROR::RETRY);
    EXPECT_TRUE(Eventually([&] { return make() == AERROR::SUCCESS; }));
  }
  refuse(503);
  std::vector<Item> items;
  EXPECT_EQ(c.List(folder_, &items), AERROR::RETRY);
}

// Of the next attempt the service says that there is no such file, or that the name is taken.
TEST_P(Conformance, AMoveThatMayHaveBeenCarriedOutIsNotCalledRefused) {
  if (!row().moves_files) GTEST_SKIP() << "it can't move files";
  Connection& c = *connection_;
  for (const int status : {500, 502, 503, 504}) {
    const std::string name = std::to_string(status);
    Item file = c.Put(folder_, name, "data");
    file.attr |= kAttrMustBeNew;
    if (!storage_->AnswerChange(status, /*done=*/true)) GTEST_SKIP() << "it answers well";
    const AERROR result = c.Move(&file, folder_, folder_, "new " + name);
    EXPECT_FALSE(IsNotFound(result) || result == AERROR::ALREADY_EXISTS)
        << status << " " << GetAERRORA(result);
  }
}

TEST_P(Conformance, ANewFolderNeverReplacesAFile) {
  const Item file = connection_->Put(folder_, "name", "data");
  Item folder;
  folder.name = "name";
  connection_->CreateFolder(folder_, &folder);  // Some services let both stand side by side.
  EXPECT_EQ(connection_->Content(file), "data");
}

TEST_P(Conformance, AReadEndsWhenItIsCancelledOrItsSinkFails) {
  Connection& c = *connection_;
  const std::string content = RandomBytes(kLarge);
  const Item file = c.Put(folder_, "f", content);
  std::string data;
  EXPECT_EQ(c.Read(file, 0, kLarge, &data, InTheMiddle(Cancel)), AERROR::READ_CANCELED);
  EXPECT_LT(std::ssize(data), kLarge);
  const auto full_disk = [](_FS_HANDLE&) { return AERROR::CACHE_WRITE_FAILED; };
  EXPECT_EQ(c.Read(file, 0, kLarge, &data, InTheMiddle(full_disk)), AERROR::CACHE_WRITE_FAILED);
  EXPECT_TRUE(c.Content(file) == content);
}

TEST_P(Conformance, ABrokenUploadIsAFailureAndCanBeRepeated) {
  Connection& c = *connection_;
  const std::string content = RandomBytes(kLarge);
  const Item old = c.Put(folder_, "f", "old content");
  Transfer unreadable;  // Every time: a connector may try again.
  unreadable.on_piece = [](long long offset) {
    return offset < kMiddle ? AERROR::SUCCESS : AERROR::FILE_READ_FAILED;
  };
  for (const Transfer& transfer : {InTheMiddle(Cancel), unreadable}) {
    Item file = old;
    EXPECT_NE(c.Upload(folder_, &file, content, transfer), AERROR::SUCCESS);
    if (!row().uploads_in_place) {
      EXPECT_EQ(c.Content(c.Child(folder_, "f")), "old content");
    }
  }
  Item file = old;
  ASSERT_EQ(c.Upload(folder_, &file, content), AERROR::SUCCESS);
  EXPECT_TRUE(c.Content(c.Child(folder_, "f")) == content);
}

TEST_P(Conformance, AServerThatGoesIsAFailureUntilItIsBack) {
  if (!row().has_server) GTEST_SKIP() << "no server";
  Connection& c = *connection_;
  const std::string content = RandomBytes(kLarge);
  Item file = c.Put(folder_, "f", content), other;
  const auto stop = [&](_FS_HANDLE&) {
    storage_->Stop();
    return AERROR::SUCCESS;
  };

  std::string data;
  // By this the drive knows that the connector hasn't repeated it.
  EXPECT_EQ(c.Read(file, 0, kLarge, &data, InTheMiddle(stop)), AERROR::TIMEDOUT);
  EXPECT_TRUE(content.starts_with(data));
  for (const auto& [name, call] : CallsIn(c, folder_, row().moves_files))
    EXPECT_THAT(call(file), IsOutage()) << name;
  storage_->Start();

  other.name = "g";
  EXPECT_NE(c.Upload(folder_, &other, content, InTheMiddle(stop)), AERROR::SUCCESS);
  storage_->Start();
  EXPECT_TRUE(c.Content(file) == content);
}

// As after a laptop's sleep. By this result the drive knows that it is worth another call, however
// long the last has taken.
TEST_P(Conformance, ASignInThatNobodyCanRenewNowIsAnOutage) {
  Connection& c = *connection_;
  if (c.plugin().Export<plugin_abi::GetAuthType>("GetAuthType")() != kAuthOAuth2)
    GTEST_SKIP() << "the host renews none";
  c.host().renew = nullptr;
  for (const auto& [name, call] : CallsIn(c, folder_, row().moves_files)) {
    const Item file = c.Put(folder_, name, "data");
    if (!storage_->RefuseNext(401)) GTEST_SKIP() << "it can't be made to refuse one";
    // Some requests are only made to be on the safe side.
    EXPECT_THAT(call(file), testing::AnyOf(AERROR::SUCCESS, AERROR::TIMEDOUT)) << name;
  }
}

TEST_P(Conformance, AServerThatHangsIsWaitedForUntilTheReadIsCancelled) {
  if (!row().has_server) GTEST_SKIP() << "no server";
  const std::string content = RandomBytes(kLarge);
  const Item file = connection_->Put(folder_, "f", content);
  for (const bool cancel : {false, true}) {
    std::promise<void> frozen;
    const Transfer transfer = InTheMiddle([&](_FS_HANDLE&) {
      storage_->Freeze();
      frozen.set_value();
      return AERROR::SUCCESS;
    });
    std::string data;
    auto read = std::async(std::launch::async,
                           [&] { return connection_->Read(file, 0, kLarge, &data, transfer); });
    ASSERT_EQ(frozen.get_future().wait_for(60s), std::future_status::ready);
    EXPECT_EQ(read.wait_for(1s), std::future_status::timeout);
    if (cancel) {
      transfer.handle->SetClose();
      EXPECT_EQ(read.wait_for(150s), std::future_status::ready);
    }
    storage_->Thaw();
    EXPECT_EQ(read.get() == AERROR::SUCCESS, !cancel);
    EXPECT_TRUE(cancel ? content.starts_with(data) : content == data);
  }
}

TEST_P(Conformance, ManyCallsAtOnceDoNotMix) {
  constexpr int kThreads = 8, kFilesEach = 4;
  Connection& c = *connection_;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (int n = thread * kFilesEach; n < (thread + 1) * kFilesEach; ++n) {
        const std::string data = RandomBytes(100'000 + n, n);
        const Item file = c.Put(folder_, std::to_string(n), data);
        EXPECT_TRUE(c.Content(file) == data) << n;
        EXPECT_THAT(c.Names(folder_), testing::Contains(std::to_string(n)));
        if (n % 2) {
          EXPECT_EQ(c.Delete(folder_, file), AERROR::SUCCESS);
        }
      }
    });
  }
  threads.clear();
  EXPECT_EQ(c.Names(folder_).size(), kThreads * kFilesEach / 2u);
}

}  // namespace
}  // namespace test
