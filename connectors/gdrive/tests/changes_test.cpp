#include <thread>

#include "connectors/gdrive/tests/drive_storage.h"
#include "connectors/tests/fake/web_hooks.h"

namespace {

using namespace std::chrono_literals;
using fake::Fault;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

const std::string kRoot = fake::Drive::kRootId;

class GoogleDriveChangesTest : public fake::CloudTest<test::FollowedGoogleDriveStorage> {
 protected:
  // One pass, on this thread.
  std::vector<std::string> Changes(AERROR expected = AERROR::SUCCESS) {
    EXPECT_EQ(drive()->GetChanges(&changes_, nullptr), expected);
    return changes_.Take();
  }

  std::string AddSharedDrive(const std::string& name) {
    tree().PutFolder(name);
    return service().Set(name, "outside", "drive").id;
  }

  void ConnectWithSharedDrives(test::DriveSpec spec) {
    spec.options = test::FormValues(R"({"use_get_changes":true})");
    Connect(spec);
  }

  void ExpectArrival(const std::string& name) {
    EXPECT_TRUE(changes_.Await("Added " + kRoot + " " + name));
  }
};

TEST_F(GoogleDriveChangesTest, WhatCannotBeShownDoesNotSwallowTheChangesAfterIt) {
  const std::string purged = tree().Put("purged", "").id, binned = tree().Put("binned", "").id;
  Changes();
  drive().Names(root_);
  service().SetPageSize(2);

  tree().RemovePath("purged");
  tree().Put("shortcut", "");
  service().Set("shortcut", "mimeType", "application/vnd.google-apps.shortcut");
  service().Set("binned", "trashed", "true");
  tree().Put("given", "");
  service().Set("given", "outside", "shared");
  tree().Put("last", "");
  EXPECT_THAT(Changes(),
              ElementsAre("Removed " + kRoot + " " + purged, "Removed " + kRoot + " " + binned,
                          "Added shared given", "Added " + kRoot + " last", "Refresh " + kRoot));
  EXPECT_THAT(Changes(), IsEmpty());
}

TEST_F(GoogleDriveChangesTest, AFailedPageIsReadByTheNextPass) {
  Changes();
  service().SetPageSize(1);
  tree().Put("1", "");
  tree().Put("2", "");
  service().Script({"GET", "/changes", 1}, Fault::Status(400));
  EXPECT_THAT(Changes(AERROR::FAILED), ElementsAre("Added " + kRoot + " 1"));
  EXPECT_THAT(Changes(), ElementsAre("Added " + kRoot + " 2"));
}

TEST_F(GoogleDriveChangesTest, AMoveIsReportedInEachParentAndTheOldFolderListedAnew) {
  const std::string a = tree().PutFolder("a").id, b = tree().PutFolder("b").id;
  tree().Put("f", "");
  Changes();
  drive().Names(root_);
  tree().MovePath("f", "a/f");
  service().Set("a/f", "also_in", b);
  EXPECT_THAT(Changes(),
              UnorderedElementsAre("Added " + a + " f", "Added " + b + " f", "Refresh " + kRoot));

  // The echo of the drive's own work costs no listing.
  Item own = drive().Put(root_, "own", "");
  ASSERT_EQ(drive().Move(&own, root_, root_, "mine"), AERROR::SUCCESS);
  EXPECT_THAT(Changes(), ElementsAre("Added " + kRoot + " mine"));
}

TEST_F(GoogleDriveChangesTest, AnOpenedSharedDriveIsFollowedThroughItsOwnFeed) {
  const std::string team = AddSharedDrive("Team");
  tree().Put("own", "");
  ConnectWithSharedDrives(storage_.Drive());
  drive().Names(drive().Child(root_, "My Drive"));
  const Item drives = drive().Child(root_, "Shared drives");
  drive().Names(drive().Child(drives, "Team"));
  Changes();

  tree().Put("Team/new", "");
  tree().MovePath("own", "Team/own");
  EXPECT_THAT(Changes(), ElementsAre("Added " + team + " own", "Added " + team + " new",
                                     "Added " + team + " own", "Refresh " + kRoot));

  // Which shared drives there are is told in the user's feed.
  AddSharedDrive("Other");
  EXPECT_THAT(Changes(), ElementsAre("Refresh teamdrive"));
  tree().RemovePath("Team");
  EXPECT_THAT(Changes(), ElementsAre("Refresh teamdrive"));
  EXPECT_THAT(Changes(), IsEmpty());
}

TEST_F(GoogleDriveChangesTest, ADriveRootedInASharedDriveFollowsThat) {
  AddSharedDrive("Team");
  const std::string folder = tree().PutFolder("Team/folder").id;
  Connect(storage_.Drive());
  drive().Names({{.id = folder, .attr = kAttrFolder}});
  Changes();
  tree().Put("Team/folder/new", "");
  EXPECT_THAT(Changes(), ElementsAre("Added " + folder + " new"));
}

TEST_F(GoogleDriveChangesTest, ALateStartTokenHasTheFoldersListedAnew) {
  drive().Names(root_);
  service().Script({"GET", "/startPageToken"}, Fault::Status(400));
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  EXPECT_TRUE(changes_.Await("Refresh " + kRoot));
}

TEST_F(GoogleDriveChangesTest, ASinkThatWasTakenBackHearsNothingOfARunningPass) {
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  std::atomic<bool> asked = false;
  Fault late = Fault::Before([&] {
    tree().Put("late", "");
    drive()->SetChangesCallback(nullptr);
    asked = true;
  });
  service().Script({"GET", "/changes"}, late);
  ASSERT_TRUE(test::Eventually([&] { return asked.load(); }));
  fake::RecordedChanges other;
  drive()->GetChanges(&other, nullptr);  // takes its turn after that pass
  EXPECT_THAT(changes_.Take(), IsEmpty());
}

class GoogleDrivePushTest : public GoogleDriveChangesTest {
 protected:
  void SetUp() override {
    test::DriveSpec spec = storage_.Drive();
    spec.stored = hooks_.Configuration();
    Connect(spec);
  }
  void TearDown() override { connection_.reset(); }

  size_t Passes() {
    return service().Count("GET", "/changes") - service().Count("GET", "/startPageToken");
  }

  fake::Running<fake::WebHooks> hooks_;
};

TEST_F(GoogleDrivePushTest, AWatchReplacesPollingAndEndsWithTheDrive) {
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  ASSERT_TRUE(test::Eventually([&] { return service().Watches().size() == 1; }));
  EXPECT_EQ(service().Watches().begin()->second + "/", hooks_.webhook_url());
  ASSERT_TRUE(test::Eventually([&] {
    const size_t before = Passes();
    std::this_thread::sleep_for(300ms);  // five polls' time
    return Passes() == before;
  }));

  tree().Put("pushed", "");
  hooks_.Notify();
  ExpectArrival("pushed");

  tree().Put("unannounced", "");
  hooks_.push().DropConnections();
  ExpectArrival("unannounced");
  ASSERT_TRUE(test::Eventually([&] { return service().Count("POST", "/stop") == 1; }));

  connection_.reset();
  EXPECT_THAT(service().Watches(), IsEmpty());
}

TEST_F(GoogleDrivePushTest, AnOpenedSharedDriveIsPolled) {
  const std::string team = AddSharedDrive("Team");
  test::DriveSpec spec = storage_.Drive();
  spec.stored = hooks_.Configuration();
  ConnectWithSharedDrives(spec);
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  ASSERT_TRUE(test::Eventually([&] { return service().Watches().size() == 1; }));
  drive().Names(drive().Child(drive().Child(root_, "Shared drives"), "Team"));
  for (const char* name : {"polled", "polled again"}) {
    tree().Put(std::string("Team/") + name, "");
    EXPECT_TRUE(changes_.Await("Added " + team + " " + name));
  }
}

TEST_F(GoogleDrivePushTest, TheWatchIsRenewedWithoutAGapAndPolledForWhenThatFails) {
  service().SetWatchLifetime(60s);
  ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  ASSERT_TRUE(test::Eventually([&] { return service().Count("POST", "/stop") >= 2; }));
  EXPECT_THAT(service().Watches(), testing::Not(IsEmpty()));

  service().Script({"POST", "/watch", 0, fake::kAlways}, Fault::Status(400));
  for (const char* name : {"polled", "polled again"}) {
    tree().Put(name, "");
    ExpectArrival(name);
  }
}

}  // namespace
