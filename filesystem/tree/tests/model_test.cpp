// Random file operations, on the drive and in a plain folder side by side. Every answer must be the
// same, and in the end the server must hold what the folder does.
//
// TS_TEST_SEED=n runs other sequences.
#include <sys/stat.h>

#include <array>
#include <cstring>
#include <filesystem>
#include <random>
#include <set>
#include <thread>

#include "common/log.h"
#include "common/text.h"
#include "filesystem/base/wait_budget.h"
#include "filesystem/tests/drive_fixture.h"
#include "platform/clock.h"
#include "platform/disk.h"

namespace {

using namespace std::chrono_literals;
using platform::UniqueFd;
using test::Op;
using test::Tree;

constexpr int kSteps = 1500;
constexpr int kPrograms = 4;
constexpr size_t kOpenFiles = 3;
constexpr size_t kLargest = 600'000;  // More than one piece of a download.

std::string Outcome(long long result) { return result < 0 ? strerror(errno) : "done"; }

std::string Digest(const std::string& content) {
  return string_format("%zu bytes, hash %zx", content.size(), std::hash<std::string>()(content));
}

Tree Digests(Tree tree) {
  for (auto& [path, content] : tree) content = Digest(content);
  return tree;
}

std::string ReadAll(int fd) {
  struct stat attributes;
  if (fstat(fd, &attributes) != 0) return Outcome(-1);
  std::string content(attributes.st_size + 1, '\0');
  const long long done = platform::ReadAt(fd, content.data(), content.size(), 0);
  return done < 0 ? Outcome(done) : Digest(content.substr(0, done));
}

// The drive, or the plain folder.
struct Side {
  std::string operator/(const std::string& path) const { return root + "/" + path; }
  UniqueFd Open(const std::string& path, int flags) const {
    return UniqueFd(open((*this / path).c_str(), flags | O_CLOEXEC, 0644));
  }

  std::string root;
  std::array<UniqueFd, kOpenFiles> files;
};

struct Step {
  std::string description;
  std::function<std::string(Side&)> run;
};

class Steps {
 public:
  explicit Steps(unsigned seed) : random_(seed) {}

  size_t Below(size_t limit) { return random_() % limit; }
  std::string Bytes() { return test::RandomBytes(Size(), random_()); }

  // Few names, so that operations meet. The last stays on this machine.
  std::string FilePath() { return FolderPrefix() + std::array{"a", "b", "c", "x.tmp"}[Below(4)]; }
  std::string FolderPath() { return (Below(2) ? "" : TopFolder() + "/") + TopFolder(); }

  Step Next() {
    switch (Below(12)) {
      case 0 ... 2:
        return Write();
      case 3 ... 5:
        return RenameOrDelete();
      case 6 ... 7:
        return Look();
      case 8 ... 9:
        return ChangeFolder();
      default:
        return UseOpenFile();
    }
  }

 private:
  size_t Size() { return Below(5) == 0 ? Below(kLargest) : Below(8) * Below(500); }
  std::string TopFolder() { return std::array{"p", "q", "r"}[Below(3)]; }
  std::string FolderPrefix() { return Below(2) ? "" : FolderPath() + "/"; }

  Step Write() {
    const std::string path = FilePath(), data = Bytes();
    const off_t offset = Size();
    if (Below(5) == 0) {
      return {string_format("truncate %s to %ld", path.c_str(), offset),
              [=](Side& side) { return Outcome(truncate((side / path).c_str(), offset)); }};
    }
    const int mode = std::array{O_TRUNC, O_TRUNC, O_APPEND, O_EXCL, 0}[Below(5)];
    return {string_format("write %zu to %s at %ld, flags %o", data.size(), path.c_str(),
                          mode ? 0 : offset, mode),
            [=](Side& side) {
              const UniqueFd file = side.Open(path, O_WRONLY | O_CREAT | mode);
              return Outcome(file ? pwrite(file.get(), data.data(), data.size(), mode ? 0 : offset)
                                  : -1);
            }};
  }

  static Step Rename(const std::string& from, const std::string& to) {
    return {"rename " + from + " to " + to, [=](Side& side) {
              return Outcome(rename((side / from).c_str(), (side / to).c_str()));
            }};
  }

  Step RenameOrDelete() {
    const std::string path = FilePath();
    if (Below(4) > 0) return Rename(path, FilePath());
    return {"unlink " + path, [=](Side& side) { return Outcome(unlink((side / path).c_str())); }};
  }

  Step ChangeFolder() {
    const std::string path = FolderPath();
    switch (Below(8)) {
      case 0 ... 2:
        return {"mkdir " + path,
                [=](Side& side) { return Outcome(mkdir((side / path).c_str(), 0755)); }};
      case 3:
        return {"rmdir " + path, [=](Side& side) {
                  const int result = rmdir((side / path).c_str());
                  if (errno == EACCES)
                    errno = ENOTEMPTY;  // The drive's word when its files still upload.
                  return Outcome(result);
                }};
      case 4:
        return {"remove all of " + path, [=](Side& side) {
                  std::error_code error;
                  std::filesystem::remove_all(side / path, error);
                  return error.message();
                }};
      default:
        return Rename(path, FolderPath());
    }
  }

  Step Look() {
    if (Below(3) == 0) {
      const std::string path = FolderPrefix();
      return {"list /" + path, [=](Side& side) {
                std::error_code error;
                std::set<std::string> names;
                for (std::filesystem::directory_iterator entry(side / path, error), end;
                     !error && entry != end; entry.increment(error)) {
                  names.insert(entry->path().filename());
                }
                return error ? error.message() : testing::PrintToString(names);
              }};
    }
    const std::string path = FilePath();
    return {"read " + path, [=](Side& side) {
              const UniqueFd file = side.Open(path, O_RDONLY);
              return file ? ReadAll(file.get()) : Outcome(-1);
            }};
  }

  Step UseOpenFile() {
    const size_t slot = Below(kOpenFiles);
    const std::string name = "descriptor " + std::to_string(slot);
    const std::string path = FilePath(), data = Bytes();
    const off_t offset = Size();
    const int mode = Below(3) ? O_RDWR | O_CREAT : O_RDONLY;
    switch (Below(6)) {
      case 0 ... 1:
        return {string_format("open %s as %s, flags %o", path.c_str(), name.c_str(), mode),
                [=](Side& side) {
                  side.files[slot].reset();
                  side.files[slot] = side.Open(path, mode);
                  return Outcome(side.files[slot].get());
                }};
      case 2:
        return {"read " + name, [=](Side& side) { return ReadAll(side.files[slot].get()); }};
      case 3:
        return {string_format("write %zu to %s at %ld", data.size(), name.c_str(), offset),
                [=](Side& side) {
                  return Outcome(pwrite(side.files[slot].get(), data.data(), data.size(), offset));
                }};
      case 4:
        return {string_format("truncate %s to %ld", name.c_str(), offset),
                [=](Side& side) { return Outcome(ftruncate(side.files[slot].get(), offset)); }};
      default:
        return {"close " + name, [=](Side& side) {
                  side.files[slot].reset();
                  return "";
                }};
    }
  }

  std::mt19937 random_;
};

class Model : public test::DriveTest {
 protected:
  void SetUp() override {
    UploadWaitBudget::SetGraceForTest(3);  // So that changes end uploads all the time.
    server->SetWritesInPlace(GetParam() == test::kStoredPaths);
  }

  static unsigned Seed(unsigned variant) {
    return variant + ParseInteger(OrEmpty(getenv("TS_TEST_SEED"))).value_or(0) * 10;
  }

  void FillAndMount(const test::DriveOptions& options, Steps& steps) {
    for (int i = 0; i < 12; ++i) {
      const std::string path = steps.FilePath(), content = steps.Bytes();
      if (path.ends_with(".tmp")) continue;
      server->Put(path, content);
      test::WriteFile(plain_ / path, content);
    }
    const auto dawdle = [](const test::Call&) {
      thread_local std::minstd_rand jitter(std::random_device{}());
      std::this_thread::sleep_for(1us * (jitter() % 4 ? 0 : jitter() % 3000));
      return AERROR::SUCCESS;
    };
    server->OnCall(Op::kAny, [](const test::Call& call) {
      Note(string_format("  call %d: %s %s", static_cast<int>(call.op), call.path.c_str(),
                         call.target.c_str()));
      return AERROR::SUCCESS;
    });
    server->OnCall(Op::kAny, dawdle);
    server->OnAnswer(Op::kAny, dawdle);
    Mount(options);
  }

  void Run(const test::DriveOptions& options, unsigned seed) {
    Steps steps(seed);
    FillAndMount(options, steps);
    for (int i = 1; i <= kSteps; ++i) {
      const Step step = steps.Next();
      const std::string expected = step.run(plain_);
      Note(step.description + ": " + expected);
      ASSERT_EQ(step.run(mounted_), expected) << step.description << ", seed " << seed;
      if (steps.Below(20) == 0) Disturb(steps);
      if (i % (kSteps / 5) != 0) continue;
      ASSERT_NO_FATAL_FAILURE(CompareAll()) << "seed " << seed;
      Remount(options);  // Nothing is cached or listed again.
    }
  }

  // No answer can be foretold, but the server must end up with what the drive shows.
  void RunTogether(unsigned first_seed) {
    Steps first(first_seed);
    FillAndMount({.ini = "upload_drain_timeout=20000"}, first);
    std::vector<std::jthread> programs;
    for (unsigned seed = first_seed; seed < first_seed + kPrograms; ++seed) {
      programs.emplace_back([this, seed] {
        Steps steps(seed);
        Side side{drive.path()};
        for (int i = 0; i < kSteps / kPrograms; ++i) {
          const Step step = steps.Next();
          Note(step.description + ": " + step.run(side));
          if (steps.Below(20) == 0) Disturb(steps);
        }
      });
    }
    programs.clear();
    Sh("find . -name '*.tmp' -delete");
    ASSERT_TRUE(drive.Settle());
    const Tree shown = Digests(test::ReadTree(drive.path()));
    ASSERT_EQ(Digests(server->Content()), shown);
    // Where ids last, a folder goes with what is still under way below it.
    std::vector<std::string> stalls = {"TIMED OUT", "past budget"};
    if (Has(kFeaturePathIds | kFeatureStoredPathIds)) stalls.push_back("still pending after");
    for (const std::string& stall : stalls) {
      EXPECT_EQ(drive.log().find(stall), std::string::npos) << stall;
    }
  }

 private:
  // A failed test shows the drive's log, and in it what led there.
  static void Note(const std::string& text) {
    LogLine(LOGLEVEL::MESSAGE, "[TEST]", "%s", text.c_str());
  }

  // What happens behind a program's back.
  void Disturb(Steps& steps) {
    if (steps.Below(3) == 0) {
      Note("the server stands still");
      std::thread([gate = server->Hold(Op::kAny)] {
        std::this_thread::sleep_for(30ms);
        gate->Open();
      }).detach();
    } else if (Has(kFeatureReportsChanges) && steps.Below(2)) {
      Note("echoes");
      server->EchoOwnChanges();
    } else if (!Has(kFeatureAsyncListing) && steps.Below(2)) {
      // Not where an old listing's records come as notices: those can't be told from news.
      Note("two minutes pass");
      platform::AdvanceClockForTest(121s);
    } else {
      const std::string path = steps.FilePath();
      Note("listing around " + path);
      drive->ExistsPath(path.c_str());
    }
  }

  void CompareAll() {
    for (Side* side : {&plain_, &mounted_}) side->files = {};
    const Tree all = test::ReadTree(plain_.root);
    ASSERT_EQ(Digests(test::ReadTree(mounted_.root)), Digests(all));
    for (const auto& [path, content] : all) {
      if (!path.ends_with(".tmp")) continue;
      for (Side* side : {&plain_, &mounted_}) ASSERT_EQ(unlink((*side / path).c_str()), 0);
    }
    ASSERT_TRUE(drive.Settle());
    ASSERT_EQ(Digests(server->Content()), Digests(test::ReadTree(plain_.root)));
    ASSERT_EQ(drive.events().Failures(), "");
  }

  const test::TempDir folder_;
  Side plain_{folder_.path()};
  Side mounted_{drive.path()};
};
INSTANTIATE_FOR_KINDS(Model, test::kRealIds, test::kStoredPaths, test::kPathIds,
                      test::kReportsChanges, test::kAsyncListing,
                      test::kReportsChanges | kFeatureStoredPathIds);

TEST_P(Model, TheDriveBehavesLikeADisk) { Run({}, Seed(1)); }

TEST_P(Model, SoItDoesWithUploadsAtCloseAndASmallCache) {
  Run({.flags = MT_SYNC_UPLOAD | MT_NO_DELAYED_LISTING, .cache_limit = 1 << 20}, Seed(2));
}

TEST_P(Model, SeveralProgramsAtOnceLeaveDriveAndServerAlike) { RunTogether(Seed(3)); }

}  // namespace
