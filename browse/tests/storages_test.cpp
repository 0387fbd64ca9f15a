// What the library must do alike on every kind of storage.
#include <gmock/gmock.h>

#include <filesystem>

#include "browse/tests/every_storage.h"
#include "common/crypto.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST_P(EveryStorage, EachChangeWorksWithTheRecordThatTheLastOneGave) {
  const int64_t handle = browser_->handle();
  EXPECT_THAT(browser_->List(here_).chunk_sizes, IsEmpty());
  JsonObject folder = Changed(tsbr_mkdir(handle, here_.c_str(), "new"));
  const JsonObject target = Changed(tsbr_mkdir(handle, here_.c_str(), "target"));
  folder = Changed(tsbr_rename(handle, folder.ToText().c_str(), "renamed"));
  folder = Changed(tsbr_move(handle, folder.ToText().c_str(), target.TextAt("id").c_str(), ""));
  EXPECT_EQ(folder.TextAt("parent"), target.TextAt("id"));

  browser_->Put(here_, "a.txt", "text");
  JsonObject file = browser_->Child(here_, "a.txt");
  file = Changed(tsbr_rename(handle, file.ToText().c_str(), "b.txt"));
  file = Changed(tsbr_move(handle, file.ToText().c_str(), folder.TextAt("id").c_str(), "c.txt"));
  EXPECT_EQ(browser_->Content(file), "text");
  const Item on_server = connection_->Child(folder_, "target");
  EXPECT_THAT(connection_->Names(folder_), ElementsAre("target"));
  EXPECT_THAT(connection_->Names(connection_->Child(on_server, "renamed")), ElementsAre("c.txt"));

  for (const JsonObject& item : {file, folder, target}) {
    EXPECT_EQ(CodeOf(Take(tsbr_delete(handle, item.ToText().c_str()))), 0);
  }
  EXPECT_THAT(connection_->Names(folder_), IsEmpty());
}

TEST_P(EveryStorage, SizesAndNamesStayThemselves) {
  for (const size_t size : {size_t{0}, size_t{1}, 32 * kMiB}) {
    const std::string name = std::to_string(size), data = RandomBytes(size);
    browser_->Put(here_, name, data);
    EXPECT_TRUE(browser_->Content(browser_->Child(here_, name)) == data) << size;
  }
  const std::string names_id = connection_->MakeFolder(folder_, "names").id;
  for (const std::string& name : AwkwardNames()) browser_->Put(names_id, name, name);
  EXPECT_EQ(browser_->Names(names_id), AwkwardNames());
  for (const JsonObject& file : browser_->List(names_id).files) {
    EXPECT_EQ(browser_->Content(file), file.TextAt("name"));
  }
}

TEST_P(EveryStorage, AFileThatChangedSinceItsListingComesWholeOrNotAtAll) {
  Item item = connection_->Put(folder_, "file", RandomBytes(1000));
  const JsonObject listed = browser_->Child(here_, "file");
  for (const size_t size : {5000, 10}) {
    ASSERT_EQ(connection_->Upload(folder_, &item, RandomBytes(size, 2)), AERROR::SUCCESS);
    EXPECT_EQ(browser_->Content(listed), RandomBytes(size, 2)) << size;
  }
  ASSERT_EQ(connection_->Delete(folder_, item), AERROR::SUCCESS);
  EXPECT_NE(CodeOf(Browser::Await(browser_->StartDownload(listed, local_ / "gone"))), 0);
}

TEST_P(EveryStorage, ACancelEndsATransferAndLeavesNoStump) {
  const auto cancel = [](int64_t op) {
    Browser::AwaitProgress(op);
    tsbr_transfer_cancel(op);
    const JsonObject done = Browser::Await(op);
    EXPECT_EQ(CodeOf(done), TSBR_CANCELLED);
    EXPECT_TRUE(done.BoolAt("cancelled"));
  };
  cancel(browser_->StartUpload(here_, HugeLocalFile(), "huge"));
  // A server may need a moment to throw its own draft away.
  EXPECT_TRUE(Eventually([&] { return browser_->Names(here_).empty(); }));

  ASSERT_EQ(CodeOf(Browser::Await(browser_->StartUpload(here_, local_ / "huge", "huge"))), 0);
  cancel(browser_->StartDownload(browser_->Child(here_, "huge"), local_ / "copy"));
}

TEST_P(EveryStorage, ASourceThatChangesWhileItIsSentIsNotStored) {
  const int64_t op = browser_->StartUpload(here_, HugeLocalFile(), "huge");
  Browser::AwaitProgress(op);
  std::filesystem::resize_file(local_ / "huge", 257 * kMiB);
  EXPECT_EQ(Browser::Await(op).NumberAt("error/aerror"), AERROR::FILE_READ_FAILED);
  EXPECT_TRUE(Eventually([&] { return browser_->Names(here_).empty(); }));
}

TEST_P(EveryStorage, TheSessionOutlivesAServerThatDiesInATransfer) {
  if (!row().has_server) GTEST_SKIP();
  const int64_t op = browser_->StartUpload(here_, HugeLocalFile(), "huge");
  Browser::AwaitProgress(op);
  storage_->Stop();
  const JsonObject done = Browser::Await(op);
  storage_->Start();
  EXPECT_NE(CodeOf(done), 0);
  EXPECT_FALSE(done.BoolAt("cancelled"));
  browser_->Put(here_, "after", "text");
  EXPECT_EQ(browser_->Content(browser_->Child(here_, "after")), "text");
}

}  // namespace
}  // namespace test
