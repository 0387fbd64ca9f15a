#include <future>

#include "common/learned_features.h"
#include "common/text_result.h"
#include "connectors/gphotos/tests/fake_photos.h"
#include "connectors/tests/fake/cloud_test.h"
#include "connectors/tests/fake/rclone.h"
#include "tests/system/service.h"

namespace {

using namespace std::chrono_literals;
using fake::Fault;
using fake::Named;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

struct PhotosStorage : fake::FakeStorage<fake::Photos> {
  PhotosStorage() : FakeStorage("gphotos", "google_photo") {}
};

class PhotosTest : public fake::CloudTest<PhotosStorage> {
 protected:
  void SetUp() override {
    CloudTest::SetUp();
    albums_ = drive().Child(root_, "Albums");
    photos_ = drive().Child(root_, "Photos");
  }

  void ListInBackground() {
    drive()->SetOpt("async_filelist", "on");
    ASSERT_EQ(drive()->SetChangesCallback(&changes_), AERROR::SUCCESS);
  }

  Item albums_, photos_;
};

TEST(FakePhotos, ServesAnIndependentClient) {
  fake::Running<fake::Photos> photos;
  const fake::Rclone rclone(photos, "type = google photos\nread_size = true");
  const test::TempDir files;
  for (const char* name : {"a b.jpg", "c.jpg", "d.mp4"}) test::WriteFile(files / name, name);
  photos.SetPageSize(2);
  EXPECT_EQ(rclone.Run("copy " + files.path() + " remote:album/Trip").output, "");
  EXPECT_EQ(photos.tree().ContentOf("Trip/a b.jpg"), "a b.jpg");
  EXPECT_EQ(rclone.Run("lsf --format ps remote:album/Trip").output,
            "a b.jpg;7\nc.jpg;5\nd.mp4;5\n");
  EXPECT_EQ(rclone.Run("cat --offset 2 --count 3 remote:album/Trip/d.mp4").output, "mp4");
}

TEST_F(PhotosTest, SignsInWithTheRightTokenOnlyAndKeepsItOutOfTheLog) {
  drive()->SetOpt("verbose", "on");
  service().ExpireToken();
  EXPECT_EQ(drive().Content(drive().Put(photos_, "a.jpg", "data")), "data");
  EXPECT_THAT(drive().log(), Not(HasSubstr(storage_.Secret())));
  EXPECT_THAT(drive().log(), Not(HasSubstr("/content/"))) << "anybody can fetch these addresses";
  std::string user;
  ReceiveText([&](char* buf, int* len) { return drive()->GetUserInfo(buf, len); }, &user);
  EXPECT_EQ(user, "Tess");
  EXPECT_EQ(drive()->GetFeature() & ~kFeatureLineMoves, 0x64340u);

  test::DriveSpec wrong = storage_.Drive();
  wrong.sign_in = storage_.WrongSignIn();
  EXPECT_EQ(test::Connection(wrong).Connect(), AERROR::AUTH_FAILED);
}

TEST_F(PhotosTest, ListsTheLibraryInPagesWithSizesFromTheContent) {
  for (int n = 0; n < 120; ++n) tree().PutFolder("album " + std::to_string(n));
  tree().Put("Tessara/a.jpg", "a photo");
  tree().Put("100%00/b.mp4", "a short video");
  tree().Put("100%00/c.raw", "neither");

  EXPECT_THAT(drive().Names(root_), ElementsAre("Albums", "Photos"));
  service().Script({"GET", "/albums", 1}, Fault::Status(503));
  EXPECT_EQ(drive().Names(albums_).size(), 122u);
  EXPECT_EQ(service().Count("", "/albums"), 3u + 1);

  service().SetPageSize(1);
  Item album = drive().Child(albums_, "100%00");
  EXPECT_THAT(drive().Names(album), ElementsAre("b.mp4", "c.raw"));
  EXPECT_EQ(drive().Info(&album), AERROR::SUCCESS);
  EXPECT_TRUE(album.attr & kAttrFolder);
  for (const auto& [name, size] : {std::pair("a.jpg", 7), {"b.mp4", 13}, {"c.raw", 0}}) {
    Item file = drive().Child(photos_, name);
    EXPECT_EQ(std::exchange(file.size, -1), size);
    EXPECT_EQ(drive().Info(&file), AERROR::SUCCESS);
    EXPECT_EQ(file.size, size);
    tree().Remove(file.id.substr(file.id.find('/') + 1));
    EXPECT_EQ(drive().Info(&file), AERROR::FILE_NOT_FOUND);
  }

  std::vector<Item> items;
  const auto refusal = fake::Object({{"code", 403}, {"message", "Photos says no."}});
  service().Script({},
                   Fault::Answer(fake::Response::Json(fake::Object({{"error", refusal}}), 403)));
  EXPECT_EQ(drive().List(photos_, &items), AERROR::ACCESS_DENIED);
  EXPECT_EQ(drive().message(), "Photos says no.");
}

TEST_F(PhotosTest, APhotoThatWasEditedElsewhereIsReadToItsEnd) {
  const std::string id = tree().Put("a.jpg", "a photo").id, edited = "a photo with more light";
  Item file = drive().Child(photos_, "a.jpg");
  tree().Write(id, edited);
  ASSERT_EQ(drive().Info(&file), AERROR::SUCCESS);
  EXPECT_EQ(drive().Content(file), edited);
  EXPECT_EQ(drive().Child(photos_, "a.jpg").size, file.size) << "a listing doesn't set it back";
}

TEST_F(PhotosTest, EveryReadGetsAFreshAddressAndItsRange) {
  const std::string content = test::RandomBytes(3 << 20);
  for (const char* name : {"a.jpg", "b.mp4"}) {
    tree().Put(name, content);
    const Item file = drive().Child(photos_, name);
    std::string data;
    for (const long long offset : {0, 4096, 2 << 20}) {
      service().ExpireAddresses();
      EXPECT_EQ(drive().Read(file, offset, 1 << 20, &data), AERROR::SUCCESS);
      EXPECT_TRUE(data == content.substr(offset, 1 << 20)) << name << " at " << offset;
    }
    service().Script({"GET", "/content/"}, Fault::Status(502));
    EXPECT_EQ(drive().Read(file, 0, 10, &data), AERROR::SUCCESS) << "it passes soon";
    service().Script({"GET", "/content/"}, Fault::Status(403));
    EXPECT_EQ(drive().Read(file, 0, 10, &data), AERROR::FILE_READ_FAILED);

    test::Transfer cancelled;
    cancelled.on_piece = [&](long long) { return cancelled.handle->SetClose(), AERROR::SUCCESS; };
    EXPECT_EQ(drive().Read(file, 0, file.size, &data, cancelled), AERROR::READ_CANCELED);
  }
}

TEST_F(PhotosTest, AnUploadJoinsItsAlbumAndCanBeRead) {
  Item album = drive().MakeFolder(photos_, "Trip");
  ASSERT_EQ(drive().Move(&album, albums_, albums_, "Journey"), AERROR::SUCCESS);
  const std::string content = test::RandomBytes(2 << 20);
  service().Script({"POST", "/uploads"}, Fault::Status(429));
  const Item photo = drive().Put(album, "ä b.jpg", content);
  EXPECT_EQ(service().Requests("POST", "/uploads")[0].Header("X-Goog-Upload-Content-Type"),
            "image/jpeg");
  const fake::Value batch = service().Requests("POST", ":batchCreate")[0].BodyJson();
  EXPECT_FALSE(batch["newMediaItems"][0].isMember("description")) << "the user would see it";
  EXPECT_TRUE(drive().Content(photo) == content);
  EXPECT_EQ(photo.id, drive().Child(album, "ä b.jpg").id);
  drive().Put(photos_, "loose.jpg", "x");
  EXPECT_THAT(tree().Paths(), ElementsAre("/Journey/", "/Journey/ä b.jpg", "/loose.jpg"));
}

TEST_F(PhotosTest, AnUploadThatMadeNoItemIsAFailure) {
  const std::tuple<const char*, fake::Response, AERROR> cases[] = {
      {"/uploads", {200}, AERROR::FAILED},
      {"/uploads", {400}, AERROR::INVALID_PARAMETER},
      {":batchCreate", {403}, AERROR::ACCESS_DENIED},
      {":batchCreate", {200, {}, "{}"}, AERROR::FILE_WRITE_FAILED},
      {":batchCreate", {200, {}, "no JSON"}, AERROR::FILE_WRITE_FAILED},
  };
  for (const auto& [path, answer, expected] : cases) {
    Item file = Named("a.jpg");
    service().Script({"POST", path}, Fault::Answer(answer));
    EXPECT_EQ(drive().Upload(photos_, &file, "data"), expected) << path << answer.body;
  }
  Item text = Named("notes.txt");
  EXPECT_EQ(drive().Upload(photos_, &text, "data"), AERROR::FILE_WRITE_FAILED);
  EXPECT_THAT(drive().message(), HasSubstr("not a media file"));
}

TEST_F(PhotosTest, ListingsAtOnceMakeTheProductAlbumOnce) {
  tree().PutFolder("tessara");
  service().Script({"POST", "/albums"}, Fault::Late(300ms));
  service().Script({"GET", "/albums", 0, 4}, Fault::Late(300ms));
  std::vector<std::future<std::vector<std::string>>> listings;
  for (int n = 0; n < 4; ++n) {
    listings.push_back(std::async(std::launch::async, [&] { return drive().Names(albums_); }));
  }
  for (auto& names : listings) EXPECT_THAT(names.get(), ElementsAre("Tessara", "tessara"));
  EXPECT_THAT(drive().Names(albums_), ElementsAre("Tessara", "tessara"));
}

TEST_F(PhotosTest, ABackgroundListingReportsToTheSinkAndEndsWithTheDrive) {
  tree().Put("a.jpg", "data");
  ListInBackground();
  EXPECT_THAT(drive().Names(photos_), IsEmpty());
  EXPECT_TRUE(changes_.Await("Added mediaItems a.jpg"));

  service().Script({"GET", "/albums"}, Fault::Hang());
  drive().Names(albums_);
  ASSERT_TRUE(test::Eventually([&] { return service().Count("GET", "/albums") == 1; }));
  const auto start = std::chrono::steady_clock::now();
  connection_.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
  EXPECT_EQ(service().Count("POST"), 0u);
}

TEST_F(PhotosTest, WhatTheServiceCannotDoIsRefusedWithoutARequest) {
  Item album = drive().MakeFolder(albums_, "Trip"), photo = drive().Put(album, "a.jpg", "data");
  service().ForgetRequests();
  for (const AERROR result : {drive().Delete(album, photo), drive().Delete(albums_, album)}) {
    EXPECT_EQ(result, AERROR::NOT_SUPPORTED);
  }
  for (const AERROR result :
       {drive().Move(&photo, album, album, "b.jpg"), drive().Move(&photo, album, photos_, "a.jpg"),
        drive().Move(&album, albums_, photos_, "Trip"),
        drive().Move(&albums_, root_, root_, "x")}) {
    EXPECT_EQ(result, AERROR::ACCESS_DENIED) << "or `mv` would copy what it can't delete";
  }
  EXPECT_EQ(service().Count(), 0u);
}

TEST(MountedPhotos, ListsReadsUploadsAndRenamesAlbums) {
  PhotosStorage storage;
  fake::Tree& tree = storage.service().tree();
  const std::string video = test::RandomBytes(5 << 20);
  tree.Put("Trip/old.mp4", video);
  test::Service service;
  const test::Drive drive = service.Mount(test::Drive("Photos", storage.Drive()));
  const auto run = [&](const std::string& command) {
    return test::Shell("cd '" + drive.path() + "'; " + command);
  };
  EXPECT_EQ(run("ls Albums").output, "Tessara\nTrip\n");
  EXPECT_TRUE(test::ReadFile(drive / "Photos/old.mp4") == video);
  EXPECT_TRUE(test::ReadFile(drive / "Albums/Trip/old.mp4") == video);
  EXPECT_NE(run("mv Albums/Trip/old.mp4 Albums/Trip/x.mp4").status, 0);

  EXPECT_EQ(run("mkdir Albums/New; printf photo > Albums/New/a.jpg; mv Albums/Trip Albums/Journey")
                .output,
            "");
  EXPECT_EQ(run("ls Albums/Journey").output, "old.mp4\n");
  service.Unmount(drive);
  EXPECT_THAT(tree.Paths(),
              ElementsAre("/Journey/", "/Journey/old.mp4", "/New/", "/New/a.jpg", "/Tessara/"));
  EXPECT_EQ(tree.ContentOf("New/a.jpg"), "photo");
}

}  // namespace
