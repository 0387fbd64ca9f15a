#include "service/child/cache_folder.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <future>

#include "common/path.h"
#include "tests/support/support.h"

namespace {
bool g_disk_is_fat = false;
uid_t g_user = 0;  // As the tests run as root, any other finds that the disk shows all as root's.
}  // namespace

extern "C" uid_t geteuid() noexcept { return g_user; }

extern "C" int link(const char* from, const char* to) noexcept {
  if (!g_disk_is_fat) return linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
  errno = EPERM;
  return -1;
}

namespace {

using namespace std::chrono_literals;
using test::Exists;
using test::WriteFile;
using testing::ElementsAre;

class CacheFolders : public testing::Test {
 protected:
  CacheFolder::Request Request(bool is_default_root) {
    return {.root = root_.path(),
            .is_default_root = is_default_root,
            .drive_name = "Work",
            .rescue = [this](const std::string& folder, const std::string& drive) {
              rescued_.push_back(NameOf(folder) + (Exists(folder + "/block") ? " full" : "") +
                                 (drive == "Work" ? "" : " of " + drive));
              if (drive != "Work") std::filesystem::remove_all(folder + "/unsent");
            }};
  }
  static std::string NameOf(const std::string& open_folder) {
    return std::filesystem::canonical(open_folder).filename();
  }
  static std::string Name(const std::optional<CacheFolder>& folder) {
    return folder ? NameOf(folder->path()) : "none";
  }

  const test::TempDir root_;
  std::vector<std::string> rescued_;
};

TEST_F(CacheFolders, UnsentFilesAreRescuedFromEveryFreeFolderBeforeItIsEmptied) {
  for (const char* file :
       {"Work/block", "Work/unsent/1.data", "Work.3/block", "Other/block", "outside/file"}) {
    WriteFile(root_ / file, "x");
  }
  ASSERT_EQ(symlink("../outside", (root_ / "Work/link").c_str()), 0);
  EXPECT_EQ(Name(CacheFolder::Claim(Request(true))), "Work");
  EXPECT_THAT(rescued_, ElementsAre("Work.3 full", "Work full"));
  EXPECT_EQ(test::Shell("cd " + root_.path() + "; find * ! -type d ! -name '.*' | sort").output,
            "Other/block\nWork/unsent/1.data\noutside/file\n");
}

TEST_F(CacheFolders, OtherDrivesAndEarlierRootsAreRescuedOnceNobodyWorksThere) {
  const auto claim = [&](const char* root, const char* drive) {
    CacheFolder::Request request = Request(false);
    request.root = root_ / root;
    request.drive_name = drive;
    request.roots_file = root_ / "roots";
    rescued_.clear();
    return CacheFolder::Claim(request);
  };
  auto living = claim("old", "Photos"), second = claim("old", "Photos");
  auto dead = claim("new", "Music");
  for (const char* folder : {"old/Photos", "old/Photos.2", "new/Music", "new/Unmarked"}) {
    WriteFile(root_ / folder + "/unsent/1.data", "x");
  }
  second.reset();
  dead.reset();
  claim("new", "Work");
  EXPECT_THAT(rescued_, ElementsAre("Music of Music", "Photos.2 of Photos", "Work"));
  living.reset();
  // The old root's disk is away, and only the folder for its mount is there.
  std::filesystem::rename(root_ / "old", root_ / "away");
  std::filesystem::create_directory(root_ / "old");
  claim("new", "Work");
  EXPECT_THAT(rescued_, ElementsAre("Work"));
  std::filesystem::remove(root_ / "old");
  std::filesystem::rename(root_ / "away", root_ / "old");
  claim("new", "Work");
  EXPECT_THAT(rescued_, testing::Contains("Photos of Photos"));
  claim("new", "Work");
  EXPECT_THAT(rescued_, ElementsAre("Work"));

  // The list of roots can't be read for now.
  const std::string roots = root_ / "roots";
  std::filesystem::remove(roots);
  std::filesystem::create_symlink("/proc/self/mem", roots);
  EXPECT_TRUE(claim("new", "Work"));
  EXPECT_TRUE(std::filesystem::is_symlink(roots));
}

TEST_F(CacheFolders, OutsideTheDefaultRootOnlyOurOwnFoldersAreTouched) {
  for (const char* file : {"Work/mine", "Work.2/mine"}) WriteFile(root_ / file, "x");
  EXPECT_EQ(Name(CacheFolder::Claim(Request(false))), "Work.tscache");
  const std::string ours = root_ / "Work.tscache/";
  for (const char* file : {"1.cache", "a.cache", "trip/1.cache"}) WriteFile(ours + file, "x");
  const auto again = CacheFolder::Claim(Request(false));
  EXPECT_EQ(Name(again), "Work.tscache");
  EXPECT_EQ(test::Shell("cd " + ours + "; find * -type f | sort").output,
            "a.cache\ntrip/1.cache\n");
  EXPECT_EQ(Name(CacheFolder::Claim(Request(false))), "Work.3");
  EXPECT_TRUE(Exists(root_ / "Work/mine") && Exists(root_ / "Work.2/mine"));
}

// In a root that users share, and in a folder that was open to all.
TEST_F(CacheFolders, NothingThatAnotherUserHasPutThereIsTouchedOrFollowed) {
  const char* const cases[] = {
      "mkdir Work; chown nobody Work",
      "mkdir Work; touch Work/.tessara-cache; ln -s ../Documents Work/unsent; chown -R nobody Work",
      "mkdir Work; ln -s ../Documents/thesis Work/.tessara-cache",
      "mkdir Work; touch Work/.tessara-cache; ln -s ../Documents Work/unsent",
      "mkdir Work; touch Documents/.tessara-cache; mount --bind Documents Work",
      "mkdir Other; mkfifo Other/.tessara-cache; chown -R nobody Other; ln -s Other Work",
  };
  for (const char* attack : cases) {
    for (const auto& [is_default_root, user] : {std::pair(false, 0), {true, 0}, {false, 4711}}) {
      SCOPED_TRACE(attack);
      g_user = user;
      WriteFile(root_ / "Documents/thesis", "mine");
      ASSERT_EQ(test::Shell("cd " + root_.path() + "; " + attack).status, 0);
      EXPECT_EQ(Name(CacheFolder::Claim(Request(is_default_root))), "Work.tscache");
      EXPECT_THAT(rescued_, ElementsAre("Work.tscache"));
      EXPECT_EQ(test::ReadFile(root_ / "Documents/thesis"), "mine");
      rescued_.clear();
      test::Shell("cd " + root_.path() + "; umount -q Work || true; rm -r *");
    }
  }
  g_user = 0;
}

TEST_F(CacheFolders, ADiskThatShowsEveryFileAsRootsWillDo) {
  g_user = 4711;
  for (int mounts = 0; mounts < 2; ++mounts) {
    EXPECT_EQ(Name(CacheFolder::Claim(Request(false))), "Work");
  }
  g_user = 0;
}

TEST_F(CacheFolders, AnotherFolderInItsPlaceIsNotWrittenTo) {
  const auto folder = CacheFolder::Claim(Request(false));
  std::filesystem::rename(root_ / "Work", root_ / "away");
  std::filesystem::create_directory(root_ / "Work");
  WriteFile(folder->path() + "/1.cache", "secret");
  EXPECT_TRUE(Exists(root_ / "away/1.cache"));
}

TEST_F(CacheFolders, ALockThatIsAnotherUsersCostsOnlyTheName) {
  ASSERT_EQ(mkdir((root_ / ".Work.tscache-lock").c_str(), 0700), 0);  // Root may open any file.
  EXPECT_EQ(Name(CacheFolder::Claim(Request(false))), "Work.2");
}

// An unsent file could not outlive a crash there.
TEST_F(CacheFolders, ADiskWithoutHardLinksIsRefused) {
  g_disk_is_fat = true;
  EXPECT_EQ(Name(CacheFolder::Claim(Request(false))), "none");
  g_disk_is_fat = false;
  EXPECT_EQ(Name(CacheFolder::Claim(Request(false))), "Work");
}

TEST_F(CacheFolders, ALivingDriveOfTheSameNameKeepsItsFolder) {
  const auto living = CacheFolder::Claim(Request(true));
  WriteFile(root_ / "Work/block", "x");
  rescued_.clear();
  EXPECT_EQ(Name(CacheFolder::Claim(Request(true))), "Work.2");
  EXPECT_THAT(rescued_, ElementsAre("Work.2"));
  EXPECT_TRUE(Exists(root_ / "Work/block"));
}

TEST_F(CacheFolders, AnEarlierRunsChildIsWaitedForButNotForEver) {
  auto predecessor = CacheFolder::Claim(Request(true));
  ASSERT_EQ(test::Shell("printf 99999999 > " + root_ / ".Work.tscache-lock").status, 0);
  CacheFolder::Request impatient = Request(true), orphaned = Request(true);
  impatient.wait_for_predecessor = 10ms;
  EXPECT_EQ(Name(CacheFolder::Claim(impatient)), "Work.2");
  orphaned.give_up = [calls = 0]() mutable { return ++calls > 2; };
  EXPECT_EQ(Name(CacheFolder::Claim(orphaned)), "none");

  auto patient = std::async([&] { return CacheFolder::Claim(Request(true)); });
  EXPECT_EQ(patient.wait_for(200ms), std::future_status::timeout);
  predecessor.reset();
  EXPECT_EQ(Name(patient.get()), "Work");
}

}  // namespace
