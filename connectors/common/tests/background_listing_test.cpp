#include "connectors/common/background_listing.h"

#include "common/file_list.h"
#include "connectors/tests/fake/cloud_test.h"

namespace {

AERROR ListOne(IFileList& records) {
  const _FS_FILE_V2 record = fake::Named("file");
  return records.AddFile(&record);
}

TEST(BackgroundListing, ReturnsAtOnceAndIsAwaitedAtTheEnd) {
  fake::RecordedChanges changes;
  BackgroundListing listings;
  listings.SetSink(&changes);
  listings.OnOption("async_filelist", "ON");
  std::promise<void> returned;
  const auto slow = [go = returned.get_future().share()](IFileList& records) {
    go.wait();
    return ListOne(records);
  };
  EXPECT_EQ(listings.Run("folder", nullptr, slow), AERROR::SUCCESS);
  returned.set_value();
  listings.Join();
  EXPECT_THAT(changes.Take(), testing::ElementsAre("Added folder file"));
}

TEST(BackgroundListing, AHostThatForbidsItGetsEveryRecordDirectly) {
  fake::RecordedChanges changes;
  BackgroundListing listings;
  listings.SetSink(&changes);
  listings.OnOption("disable_async_filelist", "on");
  listings.OnOption("async_filelist", "on");
  FileList records;
  EXPECT_EQ(listings.Run("folder", &records, ListOne), AERROR::SUCCESS);
  EXPECT_EQ(records.GetFileList().size(), 1u);
}

}  // namespace
