#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <filesystem>

#include "common/crypto.h"
#include "common/log.h"
#include "common/scope_exit.h"
#include "connectors/tests/conformance.h"
#include "tests/support/support.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Item = test::Connection::Item;

constexpr uid_t kNobody = 65534;

class Folder : public test::Storage {
 public:
  test::DriveSpec Drive() override {
    return {.library = "localdisk", .type = "localdisk", .root_path = dir.path()};
  }
  std::string WrongSignIn() override { return {}; }
  std::string Secret() override { return {}; }
  void Stop() override {}
  void Start() override {}
  void Freeze() override {}
  void Thaw() override {}

  test::TempDir dir;
};

class LocalDisk : public testing::Test {
 protected:
  AERROR Overwrite(const std::string& name, const std::string& data) {
    Item file = c_.Child(root_, name);
    return c_.Upload(root_, &file, data);
  }

  // Root may do everything, so refusals show only under another identity.
  static auto AsNobody() {
    setfsuid(kNobody);
    return ScopeExit([] { setfsuid(0); });
  }

  Folder storage_;
  const test::TempDir& dir_ = storage_.dir;
  test::Connection c_{storage_.Drive()};
  const Item root_ = c_.Root();
};

TEST_F(LocalDisk, AnOverwrittenFileKeepsOwnerModeAttributesAndTheLinksToIt) {
  test::WriteFile(dir_ / "sub/real", "old");
  ASSERT_EQ(chown((dir_ / "sub/real").c_str(), kNobody, kNobody), 0);
  ASSERT_EQ(chmod((dir_ / "sub/real").c_str(), 0750), 0);
  const bool has_attributes = setxattr((dir_ / "sub/real").c_str(), "user.tag", "red", 3, 0) == 0;
  std::filesystem::create_symlink("sub/real", dir_ / "link");

  ASSERT_EQ(Overwrite("link", "new"), AERROR::SUCCESS);
  EXPECT_TRUE(std::filesystem::is_symlink(dir_ / "link"));
  EXPECT_EQ(test::ReadFile(dir_ / "sub/real"), "new");
  struct stat status;
  ASSERT_EQ(stat((dir_ / "sub/real").c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, kNobody);
  EXPECT_EQ(status.st_mode & 0777, 0750u);
  EXPECT_EQ(getxattr((dir_ / "sub/real").c_str(), "user.tag", nullptr, 0) == 3, has_attributes);
}

TEST_F(LocalDisk, AFileThatCannotBeReplacedIsWrittenInPlace) {
  test::WriteFile(dir_ / "one", "a long old content");
  std::filesystem::create_hard_link(dir_ / "one", dir_ / "two");
  ASSERT_EQ(Overwrite("one", "new"), AERROR::SUCCESS);
  EXPECT_EQ(test::ReadFile(dir_ / "two"), "new");

  test::WriteFile(dir_ / "shared", "old");
  ASSERT_EQ(chmod((dir_ / "shared").c_str(), 0666), 0);
  const auto as_nobody = AsNobody();  // Who may not add to the folder.
  ASSERT_EQ(Overwrite("shared", "new"), AERROR::SUCCESS);
  EXPECT_EQ(test::ReadFile(dir_ / "shared"), "new");
}

TEST_F(LocalDisk, AFileThatMustBeNewSparesWhatHasItsName) {
  test::Transfer transfer;  // Somebody makes the second while it is on its way.
  transfer.on_piece = [&](long long) {
    test::WriteFile(dir_ / "late", "theirs");
    return AERROR::SUCCESS;
  };
  test::WriteFile(dir_ / "early", "theirs");
  for (const char* name : {"early", "late", "free"}) {
    Item file;
    file.name = name;
    const AERROR result = c_.Upload(root_, &file, "mine", transfer, UPLOAD_FLAG::kNewName);
    EXPECT_EQ(result, *name == 'f' ? AERROR::SUCCESS : AERROR::ALREADY_EXISTS) << name;
    EXPECT_EQ(test::ReadFile(dir_ / name), *name == 'f' ? "mine" : "theirs");
  }
}

TEST_F(LocalDisk, WhatIsRefusedIsNeitherMissingNorEmpty) {
  test::WriteFile(dir_ / "names only/f", "");
  test::WriteFile(dir_ / "read-only", "old");
  ASSERT_EQ(chmod((dir_ / "names only").c_str(), 0744), 0);
  ASSERT_EQ(chmod(dir_.path().c_str(), 0777), 0);
  const auto as_nobody = AsNobody();
  std::vector<Item> items;
  EXPECT_EQ(c_.List(c_.Child(root_, "names only"), &items), AERROR::ACCESS_DENIED);
  EXPECT_EQ(Overwrite("read-only", "new"), AERROR::ACCESS_DENIED);
}

TEST_F(LocalDisk, DraftsShowNowhereAndBlockNothing) {
  const Item folder = c_.MakeFolder(root_, "folder");
  test::WriteFile(dir_ / "folder/.tessara-upload-" + NewUUID(), "left by a crash");
  test::Transfer transfer;
  transfer.on_piece = [&](long long) {
    EXPECT_THAT(c_.Names(folder), ElementsAre());
    EXPECT_EQ(c_.Delete(root_, folder), AERROR::ACCESS_DENIED);  // The running upload's stays.
    return AERROR::FAILED;
  };
  Item file;
  file.name = "f";
  EXPECT_EQ(c_.Upload(folder, &file, "data", transfer), AERROR::FAILED);
  EXPECT_TRUE(std::filesystem::is_empty(dir_ / "folder"));
}

TEST_F(LocalDisk, OddEntriesHangNothing) {
  ASSERT_EQ(mkfifo((dir_ / "pipe").c_str(), 0600), 0);
  std::filesystem::create_symlink("nowhere", dir_ / "dangling");
  EXPECT_THAT(c_.Names(root_), ElementsAre("pipe"));
  std::string data;
  EXPECT_NE(c_.Read(c_.Child(root_, "pipe"), 0, 1, &data), AERROR::SUCCESS);
  EXPECT_NE(Overwrite("pipe", "x"), AERROR::SUCCESS);
}

// As network folders often are. Shown as empty, it would empty its backup.
TEST_F(LocalDisk, AFolderThatIsMountedAtItsFirstUseIsNotEmpty) {
  const std::string disk = c_.MakeFolder(root_, "disk").id;
  if (mount("none", disk.c_str(), "debugfs", 0, nullptr) != 0) GTEST_SKIP() << "no such disk";
  const ScopeExit unmount([&] { umount2(disk.c_str(), MNT_DETACH); });
  const Item folder = c_.Child(c_.Child(root_, "disk"), "tracing");
  ASSERT_EQ(umount(folder.id.c_str()), 0);  // As after a while without use.
  EXPECT_THAT(c_.Names(folder), Not(IsEmpty()));
}

TEST_F(LocalDisk, ALinkBackIntoItsOwnFolderGivesNoEndlessTree) {
  const Item folder = c_.MakeFolder(root_, "folder");
  std::filesystem::create_symlink("..", dir_ / "folder/up");
  const Item link = c_.Child(folder, "up");
  EXPECT_EQ(link.attr, kAttrFile);
  EXPECT_EQ(c_.Delete(folder, link), AERROR::SUCCESS);
  EXPECT_EQ(c_.Delete(root_, folder), AERROR::SUCCESS);
}

TEST_F(LocalDisk, AnotherUsersLinkIsNoWayToOnesOwnFiles) {
  const test::TempDir own;
  test::WriteFile(own / "thesis", "precious");
  const std::string link = dir_ / "link";
  std::filesystem::create_symlink(own.path(), link);
  EXPECT_EQ(c_.Child(root_, "link").attr, kAttrFolder);
  ASSERT_EQ(lchown(link.c_str(), kNobody, kNobody), 0);
  Item item = c_.Child(root_, "link");
  EXPECT_EQ(item.attr, kAttrFile);
  EXPECT_EQ(c_.Info(&item), AERROR::SUCCESS);
  EXPECT_EQ(item.attr, kAttrFile);
  EXPECT_EQ(item.size, static_cast<long long>(own.path().size()));
  std::string data;
  EXPECT_EQ(c_.Read(item, 0, item.size, &data), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c_.Delete(root_, item), AERROR::SUCCESS);
  EXPECT_EQ(test::ReadFile(own / "thesis"), "precious");
}

TEST_F(LocalDisk, AnotherUsersLinkLeadsOnlyToAFileThatHeCanRead) {
  constexpr uid_t kAlice = 4711;
  const test::TempDir own;
  const std::string link = dir_ / "link";
  const struct {
    std::string target;
    mode_t folder, file;
    uid_t owner;
    gid_t group;
    bool is_open, is_open_by_root;
  } cases[] = {{own / "f", 0755, 0644, kAlice, 0, true, true},
               {own / "f", 0755, 0600, kAlice, kNobody, false, false},
               {own / "f", 0700, 0644, kAlice, kNobody, false, false},
               {own / "f", 0755, 0640, kNobody, 0, true, false},
               {dir_ / "beside", 0700, 0644, kAlice, 0, true, true},
               {dir_ / "beside", 0700, 0640, kAlice, 0, false, false},
               {dir_ / "beside", 0700, 0640, kAlice, kNobody, true, false}};
  ASSERT_EQ(chmod(dir_.path().c_str(), 0755), 0);
  ASSERT_EQ(chown(own.path().c_str(), kAlice, 0), 0);
  std::filesystem::create_symlink("link", dir_ / "own link to it");
  for (const auto& [target, folder_mode, file_mode, owner, group, is_open, is_open_by_root] :
       cases) {
    test::WriteFile(target, "secret");
    ASSERT_EQ(chown(target.c_str(), owner, group), 0);
    ASSERT_EQ(chmod(target.c_str(), file_mode), 0);
    ASSERT_EQ(chmod(own.path().c_str(), folder_mode), 0);
    std::filesystem::remove(link);
    std::filesystem::create_symlink(target, link);
    ASSERT_EQ(lchown(link.c_str(), kNobody, kNobody), 0);
    const auto expect = [&](const char* name, bool opens) {
      SCOPED_TRACE(testing::Message() << geteuid() << ' ' << name << " to " << target << std::oct
                                      << ' ' << folder_mode << ' ' << file_mode);
      const Item item = c_.Child(root_, name);
      std::string data;
      EXPECT_EQ(c_.Read(item, 0, 6, &data), opens ? AERROR::SUCCESS : AERROR::ACCESS_DENIED);
      EXPECT_EQ(data, opens ? "secret" : "");
      const auto length = std::filesystem::read_symlink(dir_ / name).native().size();
      EXPECT_EQ(item.size, opens ? 6 : static_cast<long long>(length));
    };
    expect("link", is_open_by_root);
    expect("own link to it", is_open_by_root);
    ASSERT_EQ(seteuid(kAlice), 0);
    const ScopeExit as_root([] { EXPECT_EQ(seteuid(0), 0); });
    expect("link", is_open);
  }
}

TEST_F(LocalDisk, NothingIsListedThroughAnotherUsersLink) {
  const test::TempDir own;
  Item folder = c_.MakeFolder(root_, "folder"), key = c_.Put(folder, "key", "public");
  test::WriteFile(own / "key", "secret");
  const std::string way = dir_ / "folder";
  std::filesystem::remove_all(way);
  std::filesystem::create_symlink(own.path(), way);
  ASSERT_EQ(lchown(way.c_str(), kNobody, kNobody), 0);
  std::vector<Item> items;
  EXPECT_EQ(c_.List(folder, &items), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c_.Info(&key), AERROR::ACCESS_DENIED);
}

TEST_F(LocalDisk, NothingIsChangedThroughAnotherUsersLink) {
  const test::TempDir own;
  test::WriteFile(own / "thesis", "precious");
  std::filesystem::create_symlink(own / "thesis", dir_ / "to the file");
  std::filesystem::create_symlink(own.path(), dir_ / "to the folder");
  std::filesystem::create_symlink("to the file", dir_ / "link to a link");
  std::filesystem::create_symlink("to the folder/thesis", dir_ / "link through a link");
  for (const char* link : {"to the file", "to the folder"}) {
    ASSERT_EQ(lchown((dir_ / link).c_str(), kNobody, kNobody), 0);
  }
  const auto time = std::filesystem::last_write_time(own / "thesis");
  for (const char* name : {"to the file", "link to a link", "link through a link"}) {
    SCOPED_TRACE(name);
    Item file = c_.Child(root_, name);
    EXPECT_EQ(c_.Upload(root_, &file, "new"), AERROR::ACCESS_DENIED);
    EXPECT_EQ(
        c_->SetFileTime(file.id.c_str(), "", "", "2041-02-03T04:05:06.000Z", nullptr, nullptr),
        AERROR::ACCESS_DENIED);
  }
  EXPECT_EQ(test::ReadFile(own / "thesis"), "precious");
  EXPECT_EQ(std::filesystem::last_write_time(own / "thesis"), time);
}

TEST_F(LocalDisk, NobodyElseCanPutOnesOwnFolderInTheWayOfAChange) {
  const test::TempDir own;
  Item folder = c_.MakeFolder(root_, "folder");
  Item file = c_.Put(folder, "thesis", "of little worth");
  const std::string way = dir_ / "folder";
  std::filesystem::remove_all(way);
  std::filesystem::create_symlink(own.path(), way);
  test::WriteFile(own / "thesis", "precious");
  ASSERT_EQ(lchown(way.c_str(), kNobody, kNobody), 0);
  EXPECT_EQ(c_.Upload(folder, &file, "new"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c_.Move(&file, folder, root_, "moved"), AERROR::ACCESS_DENIED);
  EXPECT_EQ(c_.Delete(folder, file), AERROR::ACCESS_DENIED);
  EXPECT_EQ(test::ReadFile(own / "thesis"), "precious");
  ASSERT_EQ(lchown(way.c_str(), 0, 0), 0);
  EXPECT_EQ(c_.Delete(folder, file), AERROR::SUCCESS);
  EXPECT_TRUE(std::filesystem::is_empty(own.path()));
}

TEST_F(LocalDisk, ANameCannotLeaveItsFolder) {
  const Item folder = c_.MakeFolder(root_, "folder");
  Item file = c_.Put(folder, "f", "data");
  EXPECT_EQ(c_.Move(&file, folder, folder, "../f"), AERROR::INVALID_NAME);
  EXPECT_EQ(c_.Delete(root_, folder), AERROR::ACCESS_DENIED);
}

TEST_F(LocalDisk, AnEmptyTimeIsLeftAlone) {
  Item file = c_.Put(root_, "f", "data");
  constexpr char kThen[] = "2041-02-03T04:05:06.000Z";
  ASSERT_EQ(c_->SetFileTime(file.id.c_str(), "", "", kThen, nullptr, nullptr), AERROR::SUCCESS);
  const Item changed = c_.Child(root_, "f");
  EXPECT_EQ(changed.mtime, kThen);
  EXPECT_EQ(changed.atime, file.atime);
}

// Both carry the core library; without the export lists they would share its state.
TEST_F(LocalDisk, ThePluginAndItsHostEachKeepTheirOwnLogger) {
  test::RecordingLog host_log;
  BindModuleLogger(&host_log);
  c_.Put(root_, "f", "data");
  c_.plugin().Export<plugin_abi::UnbindLogger>("UnbindLogger")();
  TS_LOG(ERROR, kLogService, "the host's line");
  UnbindModuleLogger();
  EXPECT_THAT(host_log.Text(), AllOf(HasSubstr("the host's line"), Not(HasSubstr("Upload"))));
  EXPECT_THAT(c_.log(), AllOf(HasSubstr("Upload"), Not(HasSubstr("the host's line"))));
}

}  // namespace

CONNECTOR_CONFORMANCE({.name = "Folder", .start = test::Starts<Folder>, .has_server = false});
