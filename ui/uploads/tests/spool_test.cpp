#include <filesystem>

#include "common/places.h"
#include "filesystem/dormant/spool/removal.h"
#include "filesystem/dormant/spool/tests/spool_support.h"
#include "ui/state/tests/loop.h"
#include "ui/state/tests/manual_clock.h"
#include "ui/uploads/spool_controller.h"

namespace test {
namespace {

namespace fs = std::filesystem;
using namespace ui;
using testing::ElementsAre;
using Notice = SpoolNotice::Kind;

class SpoolSection : public testing::Test {
 protected:
  SpoolSection() { WriteFile(GetSettingsPath("ts3cmd.ini"), "[SPOOL]\nFOLDER=" + spool_.path()); }

  SpoolController& use(const std::string& tool = BundlePath("Helpers/ts3cmd")) {
    controller_.emplace(SpoolCli(clock_, QString::fromStdString(tool)),
                        [this] { return readyTask(fskit_); });
    await(controller_->refresh());
    return *controller_;
  }
  tsspool::EntryFiles setAsideAsFailed(const std::string& path, const std::string& content) {
    tsspool::Entry version = Version(path, content);
    version.name = fs::path(path).filename();
    const std::string uuid = Spool(spool_.path(), version, content);
    const tsspool::EntryFiles from(spool_.path(), uuid),
        to(tsspool::FailedDir(spool_.path()), uuid);
    fs::create_directory(tsspool::FailedDir(spool_.path()));
    fs::rename(from.payload, to.payload);
    fs::rename(from.sidecar, to.sidecar);
    return to;
  }
  const std::vector<SpoolEntry>& entries() const { return controller_->state().entries; }

  const TempDir spool_, disk_;
  const QString disk_path_ = QString::fromStdString(disk_.path());
  ManualClock clock_;
  bool fskit_ = true;
  std::optional<SpoolController> controller_;
};

TEST_F(SpoolSection, EntriesAreListedCopiedOutPutBackAndDeleted) {
  const std::string content = RandomBytes(100'000);
  ASSERT_TRUE(tsspool::ForgetEntry(spool_.path(), Spool(spool_.path(), Version("/old", "x"), "x")));
  setAsideAsFailed("/docs/a.txt", content);
  WriteFile(disk_ / "a.txt", "mine");
  SpoolController& spool = use();
  ASSERT_EQ(entries().size(), 2u);
  EXPECT_TRUE(entries()[0].canRequeue());
  EXPECT_FALSE(entries()[1].canRequeue());

  await(spool.extract(entries()[0], disk_path_));
  EXPECT_EQ(spool.state().notice, (SpoolNotice{Notice::extracted, disk_path_ + "/a (1).txt"}));
  EXPECT_TRUE(ReadFile(disk_ / "a (1).txt") == content);
  EXPECT_EQ(ReadFile(disk_ / "a.txt"), "mine");
  await(spool.extract(entries()[0], "/no/such/folder"));
  EXPECT_EQ(spool.state().notice, (SpoolNotice{Notice::actionFailed, "No such file or directory"}));

  await(spool.requeue(entries()[0]));
  EXPECT_TRUE(Entries(spool_.path()) == std::vector{"/docs/a.txt=" + content});
  await(spool.remove(entries()[0]));
  EXPECT_EQ(spool.state(), SpoolState());
  EXPECT_TRUE(fs::is_empty(tsspool::ForgottenDir(spool_.path())));
}

TEST_F(SpoolSection, AnEntryWhoseFilesLieApartIsOneRowThatIsNeverPutBack) {
  const tsspool::EntryFiles files = setAsideAsFailed("/a.txt", "content");
  fs::create_directory(spool_ / "forgotten");
  fs::rename(files.payload, spool_ / "forgotten" / fs::path(files.payload).filename());
  SpoolController& spool = use();
  ASSERT_EQ(entries().size(), 1u);
  EXPECT_EQ(entries()[0].displayName(), "a.txt");
  EXPECT_FALSE(entries()[0].canRequeue());
  await(spool.extract(entries()[0], disk_path_));
  EXPECT_EQ(ReadFile(disk_ / "a.txt"), "content");
}

TEST_F(SpoolSection, WithoutTheToolOrFSKitThereIsNone) {
  setAsideAsFailed("/a", "x");
  EXPECT_EQ(use(disk_ / "missing").state(), SpoolState());
  fskit_ = false;
  EXPECT_EQ(use().state(), SpoolState());
  EXPECT_EQ(bundledTs3cmdPath("/A.app/Contents/MacOS/A"), "/A.app/Contents/Helpers/ts3cmd");
}

TEST_F(SpoolSection, AToolThatFailsOrIsLateLeavesTheEntriesAndIsNotStopped) {
  const std::string tool = disk_ / "tool";
  WriteFile(tool, "#!/bin/sh\n. " + disk_ / "behaviour");
  fs::permissions(tool, fs::perms::owner_all);
  const auto behave = [&](const std::string& script) { WriteFile(disk_ / "behaviour", script); };
  behave(R"(echo '[7, {"kind":"failed","uuid":"a b"}, {"kind":"failed","uuid":"p","note":"x, part"},
      {"kind":"failed","uuid":"undated"}, {"kind":"failed","uuid":"z","quarantined_at":5}]')");
  SpoolController& spool = use(tool);
  ASSERT_EQ(entries().size(), 2u);
  EXPECT_EQ(entries()[0].displayName(), "z.bin");

  behave("echo 'spool list failed: no access ' >&2");
  await(spool.refresh());
  EXPECT_EQ(spool.state().notice, (SpoolNotice{Notice::listFailed, "no access"}));

  behave("cd " + disk_.path() + "; until [ -e go ]; do sleep 0.05; done; touch done");
  Task<> late = spool.refresh();
  clock_.advance(std::chrono::seconds(20));
  await(std::move(late));
  EXPECT_EQ(spool.state().notice, (SpoolNotice{Notice::listFailed, "timeout"}));
  EXPECT_EQ(entries().size(), 2u);
  WriteFile(disk_ / "go", "");
  EXPECT_TRUE(RunUntil([&] { return Exists(disk_ / "done"); }));
}

}  // namespace
}  // namespace test
