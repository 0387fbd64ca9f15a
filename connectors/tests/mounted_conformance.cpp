// Work is done on the drive, by ordinary file calls, and checked on the server, past the drive.
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "common/files.h"
#include "common/places.h"
#include "connectors/tests/conformance.h"
#include "tests/system/service.h"

namespace test {

std::vector<ConformanceRow> MountedConformance::Rows(std::vector<ConformanceRow> rows) {
  return rows;
}

namespace {

namespace fs = std::filesystem;

// The content of every file by its path; a folder's path ends in "/".
using Tree = std::map<std::string, std::string>;

Tree OnServer(Connection& connection, const Connection::Item& folder, const std::string& at = "") {
  Tree tree;
  std::vector<Connection::Item> items;
  EXPECT_EQ(connection.List(folder, &items), AERROR::SUCCESS);
  for (const auto& item : items) {
    if (item.attr & kAttrFolder) {
      tree[at + item.name + "/"];
      tree.merge(OnServer(connection, item, at + item.name + "/"));
    } else {
      const std::string content = item.size > 0 ? connection.Content(item) : "";
      EXPECT_TRUE(tree.emplace(at + item.name, content).second) << item.name << " is there twice";
    }
  }
  return tree;
}

Tree OnDisk(const std::string& folder) {
  Tree tree;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    const std::string path = entry.path().lexically_relative(folder);
    tree[entry.is_directory() ? path + "/" : path] =
        entry.is_directory() ? "" : ReadFile(entry.path());
  }
  return tree;
}

class Mounted {
 public:
  Mounted(Storage& storage, const std::string& folder, bool no_delayed_listing = true)
      : drive_(service_.Mount(Drive("Work", storage.Drive())
                                  .With("mount_info", "no_delayed_listing", no_delayed_listing))),
        path_(drive_ / folder) {}

  const std::string& path() const { return path_; }
  std::string operator/(const std::string& inside) const { return path_ + "/" + inside; }
  Service& service() { return service_; }

  // Returns when all changes have been sent.
  void Unmount() { service_.Unmount(drive_); }
  // With an empty cache afterwards.
  void Remount() {
    Unmount();
    service_.Mount(drive_);
  }

 private:
  Service service_;
  const Drive drive_;
  const std::string path_;
};

TEST_P(MountedConformance, EverydayWorkEndsUpOnTheServer) {
  Connection& c = *connection_;
  const TempDir plain;
  const Item docs = c.MakeFolder(folder_, "docs");
  for (const std::string name : {"appended", "patched", "cut", "saved", "moved", "deleted"}) {
    c.Put(docs, name, "the old " + name);
    WriteFile(plain / ("docs/" + name), "the old " + name);
  }
  // No step waits for the uploads of those before it.
  std::string work = R"(
    echo more >> docs/appended
    printf NEW | dd of=docs/patched bs=1 seek=4 conv=notrunc status=none
    truncate -s 3 docs/cut
    rm docs/deleted
    mkdir -p new/deep gone; seq 1000 > new/deep/numbers; : > new/empty
    echo x > gone/x; rm -r gone
    echo first > twice; echo second > twice
  )";
  if (row().moves_files) {
    work += R"(
      for version in 1 2; do echo $version > docs/saved.part; mv docs/saved.part docs/saved; done
      mv docs/moved new/arrived; echo another > docs/moved
    )";
  }
  if (row().moves_folders) work += "mv new docs/renamed; echo late > docs/renamed/deep/late\n";

  Mounted drive(*storage_, folder_path_);
  for (const std::string& place : {plain.path(), drive.path()}) {
    const auto result = Shell("cd '" + place + "'\n" + work);
    ASSERT_EQ(result.status, 0) << result.output;
  }
  const Tree expected = OnDisk(plain.path());
  EXPECT_EQ(OnDisk(drive.path()), expected);
  drive.Remount();
  EXPECT_EQ(OnServer(c, folder_), expected);
  EXPECT_EQ(OnDisk(drive.path()), expected);
  for (const JsonObject& error :
       drive.service().Events(JsonObject(R"({"data":{"method":"error"}})"))) {
    // A listing in the background may lose the race with the removal of its folder.
    EXPECT_EQ(error.TextAt("data/op"), "readdir") << error.ToText();
  }
}

TEST_P(MountedConformance, AwkwardNamesStayThemselves) {
  Tree expected;
  Mounted drive(*storage_, folder_path_);
  for (const std::string& name : AwkwardNames()) {
    if (name.find_first_of(":\\") != name.npos) continue;  // No drive takes these.
    WriteFile(drive / name, expected[name] = "content of " + name);
  }
  drive.Remount();
  EXPECT_EQ(OnServer(*connection_, folder_), expected);
  EXPECT_EQ(OnDisk(drive.path()), expected);
}

TEST_P(MountedConformance, ChangesMadeElsewhereShow) {
  Connection& c = *connection_;
  if (c->GetFeature() & kFeatureReportsChanges) {
    GTEST_SKIP() << "its own tests know how to make the service report";
  }
  Item changed = c.Put(folder_, "changed", "old");
  const Item removed = c.Put(folder_, "removed", "old");
  Mounted drive(*storage_, folder_path_);
  ASSERT_EQ(OnDisk(drive.path()), (Tree{{"changed", "old"}, {"removed", "old"}}));

  ASSERT_EQ(c.Upload(folder_, &changed, "new and longer"), AERROR::SUCCESS);
  ASSERT_EQ(c.Delete(folder_, removed), AERROR::SUCCESS);
  c.Put(folder_, "added", "new");
  EXPECT_TRUE(
      Eventually([&] { return Shell("ls '" + drive.path() + "'").output == "added\nchanged\n"; }));
  EXPECT_EQ(OnDisk(drive.path()), (Tree{{"added", "new"}, {"changed", "new and longer"}}));
}

// The folder's listing may be older, so it is the open that must ask.
TEST_P(MountedConformance, AProgramChangesWhatAColleagueHasJustSaved) {
  Connection& c = *connection_;
  if (c->GetFeature() & kFeatureReportsChanges) GTEST_SKIP() << "the service reports it";
  Item file = c.Put(folder_, "shared", "old");
  Mounted drive(*storage_, folder_path_, /*no_delayed_listing=*/false);
  ASSERT_EQ(ReadFile(drive / "shared"), "old");

  ASSERT_EQ(c.Upload(folder_, &file, "saved by a colleague"), AERROR::SUCCESS);
  EXPECT_TRUE(Eventually([&] { return ReadFile(drive / "shared") == "saved by a colleague"; }));
  EXPECT_EQ(Shell("printf ', and more' >> '" + drive / "shared" + "'").status, 0);
  drive.Unmount();
  EXPECT_EQ(c.Content(c.Child(folder_, "shared")), "saved by a colleague, and more");
}

TEST_P(MountedConformance, AChangeThatIsNotKnownYetIsNeverReadInPart) {
  Connection& c = *connection_;
  Item file = c.Put(folder_, "file", "old");
  Mounted drive(*storage_, folder_path_);
  ASSERT_EQ(Shell("stat -c %s '" + drive / "file'").output, "3\n");
  ASSERT_EQ(c.Upload(folder_, &file, "new and longer"), AERROR::SUCCESS);
  // The first who opens it knows the old size already, and may get an error.
  const std::string read = "cat '" + drive / "file'";
  EXPECT_THAT(Shell(read + " || " + read).output,
              testing::AnyOf(testing::EndsWith("new and longer"), "old"));  // B2 keeps the old one.
}

// Neither its name nor its size tells whose a file is.
TEST_P(MountedConformance, ANewFileWithoutAnAnswerIsKnownByItsContent) {
  if (!row().lose_answer) GTEST_SKIP() << "its answers can't be lost on purpose";
  Connection& c = *connection_;
  WriteFile(GetSettingsPath("tsfs.ini"), "[FILESYSTEM]\nupload_retry_count=0\n");
  Mounted drive(*storage_, folder_path_);
  for (const char* name : {"ours", "edited", "replaced"}) {
    row().lose_answer(*storage_);
    WriteFile(drive / name, "mine");
    drive.service().AwaitUpload(drive / name);
  }
  // Where a path leads to it, the drive has found it there: it is an old file like any other.
  const bool has_landed = c->GetFeature() & (kFeaturePathIds | kFeatureStoredPathIds);
  std::vector<Item> theirs;
  if (!has_landed) {
    theirs = {c.Child(folder_, "edited"), c.Child(folder_, "replaced")};
    ASSERT_EQ(c.Upload(folder_, &theirs[0], "hers"), AERROR::SUCCESS);
    ASSERT_EQ(c.Delete(folder_, theirs[1]), AERROR::SUCCESS);
    theirs[1] = c.Put(folder_, "replaced", "hers");
  }

  for (const char* name : {"ours", "edited", "replaced"}) WriteFile(drive / name, "my second");
  drive.Unmount();
  for (Item& item : theirs) {
    ASSERT_EQ(c.Info(&item), AERROR::SUCCESS);
    EXPECT_EQ(c.Content(item), "hers");
  }
  EXPECT_EQ(c.Content(c.Child(folder_, "ours")), "my second");
  EXPECT_EQ(std::ranges::count(c.Names(folder_), "ours"), 1);
}

TEST_P(MountedConformance, LargeFoldersAndFilesAreWhole) {
  constexpr int kThreads = 5;
  const int count = row().full_size ? 2000 : 50;
  const std::string content = RandomBytes(row().full_size ? 256 << 20 : 12 << 20);
  Connection& c = *connection_;
  const Item many = c.MakeFolder(folder_, "many");
  {
    std::vector<std::jthread> threads;
    for (int first = 0; first < kThreads; ++first) {
      threads.emplace_back([&, first] {
        for (int n = first; n < count; n += kThreads) c.Put(many, std::to_string(n), "x");
      });
    }
  }
  Mounted drive(*storage_, folder_path_);
  EXPECT_EQ(std::distance(fs::directory_iterator(drive / "many"), {}), count);
  WriteFile(drive / "large", content);
  drive.Remount();
  EXPECT_TRUE(ReadFile(drive / "large") == content);
}

TEST_P(MountedConformance, TheDriveOutlivesItsServer) {
  if (!row().has_server) GTEST_SKIP() << "no server";
  Connection& c = *connection_;
  c.Put(folder_, "cached", "read before");
  c.Put(folder_, "uncached", "not read before");
  c.Put(c.MakeFolder(folder_, "unlisted"), "inner", "x");
  // On a busy machine the server takes longer to start than the usual attempts last.
  WriteFile(GetSettingsPath("tsfs.ini"), "[FILESYSTEM]\nupload_retry_count=5\n");
  Mounted drive(*storage_, folder_path_);
  ASSERT_EQ(ReadFile(drive / "cached"), "read before");

  storage_->Stop();
  EXPECT_EQ(ReadFile(drive / "cached"), "read before");
  EXPECT_FALSE(ReadWholeFile(drive / "uncached"));
  EXPECT_NE(Shell("ls '" + drive / "unlisted" + "'").status, 0);
  WriteFile(drive / "offline", "written meanwhile");
  WriteFile(drive / "cached", "edited meanwhile");
  storage_->Start();

  EXPECT_EQ(ReadFile(drive / "uncached"), "not read before");
  EXPECT_EQ(ReadFile(drive / "unlisted/inner"), "x");
  drive.Unmount();
  EXPECT_EQ(c.Content(c.Child(folder_, "offline")), "written meanwhile");
  EXPECT_EQ(c.Content(c.Child(folder_, "cached")), "edited meanwhile");
}

}  // namespace
}  // namespace test
