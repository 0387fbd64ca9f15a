// Times, on a machine whose clock is not on UTC.
#include <sys/stat.h>

#include "filesystem/tests/drive_fixture.h"

namespace test {
namespace {

constexpr time_t kAccess = 1'500'000'000, kModification = 1'600'000'000;

class InSeoul : public DriveTest {
 protected:
  InSeoul() { SetZone("KST-9"); }
  void TearDown() override {
    if (drive.IsMounted()) drive.Unmount(true);
    SetZone("UTC0");
  }

  struct stat Status(const std::string& name) const {
    struct stat status = {};
    EXPECT_EQ(stat((drive / name).c_str(), &status), 0) << name;
    return status;
  }

 private:
  static void SetZone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
  }
};

using FileTimes = InSeoul;
INSTANTIATE_FOR_KINDS(FileTimes, kRealIds, kStoredPaths, kReportsChanges,
                      kStoredPaths | kFeatureLocalTimes);

TEST_P(FileTimes, SetByTouchTheySurviveTheUploadAndANewListing) {
  server->Put("both", "x");
  server->Put("one", "x");
  Mount();
  const time_t accessed = Status("one").st_atime;
  Sh("touch -a -d @1500000000 both; touch -m -d @1600000000 both one\n"
     "echo x > new; touch -d @1600000000 new\n"
     "touch -d @1600000000 /tmp/old; cp -p /tmp/old empty; echo x > /tmp/old\n"
     "touch -d @1600000000 /tmp/old; cp -p /tmp/old copied");

  const auto check = [&](const char* when) {
    SCOPED_TRACE(when);
    for (const char* name : {"both", "one", "new", "empty", "copied"}) {
      EXPECT_EQ(Status(name).st_mtime, kModification) << name;
    }
    EXPECT_EQ(Status("both").st_atime, kAccess);
    EXPECT_EQ(Status("one").st_atime, accessed);
  };
  check("at once");
  ASSERT_TRUE(drive.Settle());
  ASSERT_EQ(drive->ExistsPath("/both"), AERROR::SUCCESS);
  check("listed again");
  Remount();
  check("mounted again");
  EXPECT_EQ(server->TimeOf("both"), kModification);
  EXPECT_EQ(server->Count(Op::kUpload, "both"), 0);
}

using WriteTimes = InSeoul;
INSTANTIATE_FOR_KINDS(WriteTimes, kRealIds, kPathIds, kPathIds | kFeatureLocalTimes,
                      kStoredPaths | kFeatureLocalTimes);

TEST_P(WriteTimes, AWrittenFileIsOfNow) {
  const time_t start = time(nullptr);
  server->Put("old", "x");
  Mount();
  Sh("touch -d @1600000000 old; echo more >> old; echo x > new; : > empty; mkdir folder");
  server->SetAssumesTimes(1);
  Sh("mkdir untold");
  for (const bool again : {false, true}) {
    if (again) Remount();
    for (const char* name : {"old", "new", "empty", "folder", "untold", "."}) {
      EXPECT_GE(Status(name).st_mtime, start) << name << again;
      EXPECT_LE(Status(name).st_mtime, time(nullptr) + 5) << name << again;
    }
  }
}

}  // namespace
}  // namespace test
