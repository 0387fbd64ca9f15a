#include <gtest/gtest.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>

#include "mounthelper/mount_point_policy.h"
#include "mounthelper/mount_point_service.h"
#include "platform/child_process.h"
#include "platform/helper_channel.h"
#include "tests/support/support.h"

namespace {

using namespace std::chrono_literals;
using MountPointPolicy::Rejection;
using platform::HelperOperation;

constexpr uid_t kNobody = 65534;

uid_t OwnerOf(const std::string& path) {
  struct stat status {};
  EXPECT_EQ(lstat(path.c_str(), &status), 0) << path;
  return status.st_uid;
}

TEST(MountPointPolicy, AdmitsOnlyOneFolderNameThatEndsInTheCallersName) {
  const std::pair<std::string, std::optional<Rejection>> cases[] = {
      {"Work_alice", std::nullopt},
      {std::string(249, 'x') + "_alice", std::nullopt},
      {std::string(249, 'x') + "/_alice", Rejection::kTooLong},
      {"", Rejection::kEmpty},
      {"..", Rejection::kBadCharacter},
      {"../etc/x_alice", Rejection::kBadCharacter},
      {"a\tb_alice", Rejection::kBadCharacter},
      {"a\x7f_alice", Rejection::kBadCharacter},
      {std::string("x_bob\0_alice", 12), Rejection::kBadCharacter},
      {"Work_Alice", Rejection::kWrongUser},
      {"_alice", Rejection::kWrongUser},
  };
  for (const auto& [name, expected] : cases) {
    EXPECT_EQ(MountPointPolicy::Validate(name, "alice"), expected) << name;
  }
  EXPECT_EQ(MountPointPolicy::Validate("Work_", ""), Rejection::kWrongUser);
}

TEST(MountPointService, TakesOverNothingButAnEmptyLeftoverOfRoot) {
  const struct {
    const char* prepare;
    int created;
  } cases[] = {
      {":", 0},
      {"mkdir $p; chown nobody $p; touch $p/mine", 0},
      {"mkdir $p", 0},
      {"mkdir $p; touch $p/precious", EEXIST},
      {"mkdir -m 111 $p", EEXIST},
      {"mkdir $p; chown daemon $p", EEXIST},
      {"mkdir $p; chmod g+w /Volumes", EEXIST},
      {"mkdir $p; mount -t tmpfs none $p", EEXIST},
      {"ln -s /tmp $p", EEXIST},
      {"touch $p", EEXIST},
  };
  int number = 0;
  for (const auto& [prepare, created] : cases) {
    const std::string name = std::to_string(++number) + "_nobody", path = "/Volumes/" + name;
    ASSERT_EQ(test::Shell("p=" + path + "; " + prepare).status, 0);
    EXPECT_EQ(MountPointService(kNobody).CreateMountPoint(name), created) << prepare;
    EXPECT_EQ(OwnerOf(path) == kNobody, created == 0) << prepare;
    chmod("/Volumes", 0755);
  }
  EXPECT_EQ(OwnerOf("/tmp"), 0u);
}

TEST(MountPointService, AFolderIsForTheLongestLogInNameThatItsNameEndsIn) {
  constexpr uid_t kJo = 4720;
  ASSERT_EQ(test::Shell("echo jo_nobody:x:4720:4720::/:/bin/sh >> /etc/passwd").status, 0);
  EXPECT_EQ(MountPointService(kNobody).CreateMountPoint("Files_jo_nobody"), EINVAL);
  EXPECT_EQ(MountPointService(kJo).CreateMountPoint("Files_jo_nobody"), 0);
  EXPECT_EQ(MountPointService(kNobody).CreateMountPoint("My_files_nobody"), 0);
}

TEST(MountPointService, RemovesOnlyTheCallersEmptyUnmountedFolder) {
  const std::pair<const char*, int> cases[] = {
      {":", 0},
      {"mkdir $p; chown nobody $p", 0},
      {"mkdir $p; chown nobody $p; touch $p/file", ENOTEMPTY},
      {"mkdir $p; chown nobody $p; mount -t tmpfs none $p", EBUSY},
      {"mkdir $p", EPERM},
      {"ln -s /tmp $p; chown -h nobody $p", EPERM},
  };
  int number = 100;
  for (const auto& [prepare, removed] : cases) {
    const std::string name = std::to_string(++number) + "_nobody", path = "/Volumes/" + name;
    ASSERT_EQ(test::Shell("p=" + path + "; " + prepare).status, 0);
    EXPECT_EQ(MountPointService(kNobody).RemoveMountPoint(name), removed) << prepare;
    EXPECT_EQ(test::Exists(path), removed != 0) << prepare;
  }
}

TEST(MountPointFS, NamesThatLookAlikeAreNotWorkedOnAtOnce) {
  const auto meanwhile = [](const char* name) {
    return MountPointFS::Exclusively("Café_alice", EEXIST, 0s, [&] {
      return MountPointFS::Exclusively(name, EBUSY, 10ms, [] { return 0; });
    });
  };
  EXPECT_EQ(meanwhile("ＣAFE_alice"), EBUSY);
  EXPECT_EQ(meanwhile("Cafes_alice"), 0);
}

// The helper admits the file "ts3svc" beside it, which here is a link to this test program.
TEST(MountPointHelper, ServesTheInstalledServiceAndNoOtherProgram) {
  const test::TempDir bundle;
  const std::string program = bundle / platform::kMountPointHelperName;
  std::filesystem::copy_file(test::BundlePath("Helpers/com.orvel.Tessara3.mountpoint"), program);
  std::filesystem::create_symlink(platform::ExecutablePath(), bundle / "ts3svc");
  const auto ask = [](HelperOperation operation, const char* name) {
    return platform::CallMountPointHelper(operation, name);
  };
  EXPECT_EQ(ask(HelperOperation::kCreate, "Work_root"), std::nullopt);

  const auto helper = platform::ChildProcess::Start(program, {});
  ASSERT_TRUE(test::Eventually([&] { return ask(HelperOperation::kCreate, "Work_root") == 0; }));
  EXPECT_TRUE(test::Exists("/Volumes/Work_root"));
  EXPECT_EQ(ask(HelperOperation::kCreate, "Work_nobody"), EINVAL);
  EXPECT_EQ(ask(HelperOperation::kRemove, "Work_root"), 0);

  std::filesystem::remove(bundle / "ts3svc");
  std::filesystem::create_symlink("/bin/true", bundle / "ts3svc");
  EXPECT_EQ(ask(HelperOperation::kCreate, "Work_root"), std::nullopt);
  EXPECT_FALSE(test::Exists("/Volumes/Work_root"));
  helper->Signal(SIGTERM);
  helper->Reap();
}

}  // namespace
