#include "platform/disk.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/unique_fd.h"
#include "tests/support/support.h"

namespace {

class Disk : public testing::Test {
 protected:
  ~Disk() override { platform::SetFreeSpaceForTest(std::nullopt); }
  int Write(long long offset) {
    return platform::WriteAt(file_.get(), data_.data(), data_.size(), offset);
  }

  test::TempDir dir_;
  platform::UniqueFd file_{open((dir_ / "f").c_str(), O_RDWR | O_CREAT, 0600)};
  const std::string data_ = test::RandomBytes(1 << 20);
};

TEST_F(Disk, AHoleFreesBlocksAndReadsAsZeros) {
  ASSERT_EQ(Write(0), 0);
  ASSERT_EQ(platform::PunchHole(file_.get(), 0, 1 << 19), 0);
  std::string read(2 << 20, 'x');
  ASSERT_EQ(platform::ReadAt(file_.get(), read.data(), read.size(), 0), 1 << 20);
  EXPECT_TRUE(read.starts_with(std::string(1 << 19, '\0') + data_.substr(1 << 19)));
  struct stat status;
  ASSERT_EQ(fstat(file_.get(), &status), 0);
  EXPECT_LT(status.st_blocks * 512, 3 << 18);
}

TEST_F(Disk, ATestCanFillIt) {
  platform::SetFreeSpaceForTest(3 << 19);
  EXPECT_EQ(Write(0), 0);
  EXPECT_EQ(platform::GetDiskSpace(dir_.path())->available, 1u << 19);
  EXPECT_EQ(Write(1 << 20), ENOSPC);
  ASSERT_EQ(platform::PunchHole(file_.get(), 0, 1 << 20), 0);
  EXPECT_EQ(Write(1 << 20), 0);
}

TEST_F(Disk, ACloneIsWholeOrAbsentAndNeverOverwrites) {
  ASSERT_EQ(Write(0), 0);
  if (platform::CloneFile(dir_ / "f", dir_ / "clone") == 0) {
    EXPECT_TRUE(test::ReadFile(dir_ / "clone") == data_);
  } else {
    EXPECT_FALSE(test::Exists(dir_ / "clone"));
  }
  test::WriteFile(dir_ / "other", "mine");
  EXPECT_EQ(platform::CloneFile(dir_ / "f", dir_ / "other"), EEXIST);
  EXPECT_EQ(test::ReadFile(dir_ / "other"), "mine");
}

}  // namespace
