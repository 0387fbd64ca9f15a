#include "platform/mounts.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/mount.h>

#include "platform/unique_fd.h"
#include "tests/support/support.h"

namespace {

TEST(Mounts, FindsAVolumeByAnyOfItsPathsAndForcesItOff) {
  test::TempDir dir;
  const std::string path = dir / "my drive\\";
  ASSERT_EQ(mkdir(path.c_str(), 0755), 0);
  ASSERT_EQ(symlink(".", (dir / "link").c_str()), 0);
  EXPECT_FALSE(platform::IsMounted(path));
  ASSERT_EQ(mount("a source", path.c_str(), "tmpfs", 0, nullptr), 0);

  const auto volume = platform::FindMount(dir / "link//my drive\\/");
  ASSERT_TRUE(volume);
  EXPECT_EQ(volume->source, "a source");
  EXPECT_EQ(volume->type, "tmpfs");
  EXPECT_FALSE(platform::IsDead(path));

  const platform::UniqueFd busy(open(path.c_str(), O_RDONLY));
  EXPECT_EQ(platform::Unmount(path, false), EBUSY);
  EXPECT_EQ(platform::Unmount(path, true), 0);
  EXPECT_FALSE(platform::IsMounted(path));
}

TEST(Mounts, RecognisesAFuseVolumeWithoutItsProcess) {
  test::TempDir dir;
  platform::UniqueFd channel(open("/dev/fuse", O_RDWR));
  const std::string options =
      "rootmode=40000,user_id=0,group_id=0,fd=" + std::to_string(channel.get());
  ASSERT_EQ(mount("x", dir.path().c_str(), "fuse.tsfs", 0, options.c_str()), 0);
  EXPECT_EQ(platform::FindMount(dir.path())->type, "tsfs");
  channel.reset();
  EXPECT_TRUE(platform::IsDead(dir.path()));
  EXPECT_EQ(platform::Unmount(dir.path(), true), 0);
}

}  // namespace
