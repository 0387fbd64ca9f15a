#include "browse/tests/every_storage.h"

#include "connectors/box/tests/fake_box.h"
#include "connectors/ftp/tests/ftp_storage.h"
#include "connectors/gdrive/tests/drive_storage.h"
#include "connectors/sftp/tests/sftp_storage.h"
#include "connectors/swift/tests/swift_storage.h"
#include "connectors/webdav/tests/apache_storage.h"

namespace test {

void EveryStorage::SetUp() {
  fake::ShortenPauses();
  ConformanceFixture::SetUp();
  browser_.emplace(SpecOf(storage_->Drive()));
  here_ = folder_.id;
}

namespace {

struct BoxStorage : fake::FakeStorage<fake::Box> {
  BoxStorage() : FakeStorage("box", "box") {}
};

INSTANTIATE_TEST_SUITE_P(
    , EveryStorage,
    testing::Values(
        ConformanceRow{.name = "Folder", .start = Starts<FolderStorage>, .has_server = false},
        ConformanceRow{.name = "WebDav", .start = Starts<ApacheStorage>},
        ConformanceRow{.name = "Sftp", .start = Starts<SftpStorage>},
        FtpRow("Ftp", ServerKind::kProFtpd),
        ConformanceRow{.name = "Swift", .start = Starts<SwiftStorage>, .slow_to_start = true},
        ConformanceRow{.name = "Box",
                       .start = Starts<BoxStorage>,
                       .lose_answer = fake::LosesAnswerTo<BoxStorage>({"POST", "/content"}),
                       .forbidden_in_names = "\\"},
        ConformanceRow{.name = "GoogleDrive",
                       .start = Starts<GoogleDriveStorage>,
                       .lose_answer = fake::LosesAnswerTo<GoogleDriveStorage>({"PUT"})}),
    testing::PrintToStringParamName());

}  // namespace
}  // namespace test
