#pragma once

#include "connectors/gdrive/tests/fake_drive.h"
#include "connectors/tests/fake/cloud_test.h"

namespace test {

// With the default options: "My Drive" lies in a virtual root.
struct GoogleDriveStorage : fake::FakeStorage<fake::Drive> {
  GoogleDriveStorage() : FakeStorage("gdrive", "gdrive") {}
  std::vector<std::string> WritableFolder() override { return {"My Drive"}; }
};

// "My Drive" is the root, and changes are followed.
struct FollowedGoogleDriveStorage : fake::FakeStorage<fake::Drive> {
  FollowedGoogleDriveStorage() : FakeStorage("gdrive", "gdrive") {}
  DriveSpec Drive() override {
    DriveSpec drive = FakeStorage::Drive();
    drive.options =
        FormValues(R"({"use_team_drive":false,"show_shared":false,"use_get_changes":true})");
    return drive;
  }
};

}  // namespace test
