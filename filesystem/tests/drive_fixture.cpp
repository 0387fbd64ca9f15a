#include "filesystem/tests/drive_fixture.h"

#include <cstring>
#include <iostream>

#include "common/text.h"
#include "filesystem/base/wait_budget.h"
#include "platform/disk.h"

namespace test {

DriveTest::~DriveTest() {
  constexpr size_t kCallsShown = 4'000;
  server->Heal();
  ServerReturn::SetSecondForTest(std::chrono::seconds(1));
  UploadWaitBudget::SetGraceForTest(0);
  if (!HasFailure()) return;
  const std::string calls = server->DescribeCalls();
  std::cerr << "The server's last calls:\n"
            << calls.substr(calls.size() - std::min(calls.size(), kCallsShown));
}

void DriveTest::Remount(const DriveOptions& options) {
  EXPECT_TRUE(drive.Settle());
  ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  Mount(options);
}

std::string DriveTest::Sh(const std::string& command) const {
  // Only a hang takes so long. Under a sanitizer on a busy machine git may take minutes.
  constexpr std::chrono::seconds kLongest{500};
  const platform::ToolResult result = Shell("cd '" + drive.path() + "'\n" + command, kLongest);
  EXPECT_EQ(result.status, 0) << command << "\n" << result.output;
  return result.output;
}

std::string KindName(const testing::TestParamInfo<unsigned long long>& kind) {
  switch (kind.param) {
    case kRealIds:
      return "RealIds";
    case kStoredPaths:
      return "StoredPaths";
    case kPathIds:
      return "PathIds";
    case kReportsChanges:
      return "ReportsChanges";
    case kAsyncListing:
      return "AsyncListing";
    default:
      return string_format("Features%llx", kind.param);
  }
}

OpenFile::OpenFile(const std::string& path, int flags)
    : fd_(open(path.c_str(), flags | O_CLOEXEC, 0644)) {
  EXPECT_TRUE(fd_) << path << ": " << strerror(errno);
}

void OpenFile::Write(std::string_view data, long long offset) const {
  EXPECT_EQ(platform::WriteAt(fd(), data.data(), data.size(), offset), 0);
}

std::string OpenFile::Read(long long offset, size_t length) const {
  std::string data(length, '\0');
  const long long done = platform::ReadAt(fd(), data.data(), length, offset);
  EXPECT_GE(done, 0) << strerror(errno);
  data.resize(std::max(done, 0LL));
  return data;
}

}  // namespace test
