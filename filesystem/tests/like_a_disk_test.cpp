// Everyday programs run on a drive unchanged, and what they leave arrives on the server.
#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>
#include <random>
#include <thread>

#include "common/text.h"
#include "connectors/localdisk/local_disk.h"
#include "filesystem/tests/drive_fixture.h"

namespace test {
namespace {

using testing::HasSubstr;

// In the place of a feature word: a folder of the local disk, through its real connector.
constexpr unsigned long long kLocalFolder = 0;

class LikeADisk : public DriveTest {
 protected:
  void SetUp() override {
    if (GetParam() == kLocalFolder) {
      storage_ = ShareRefObject<IProtocol_V2>(new LOCALDISK::LocalDisk(nullptr));
      storage_->SetOpt("root_path", local_folder_.path().c_str());
    }
    drive.Mount(storage_);
  }
  void TearDown() override { drive.Unmount(true); }

  // Answers come out of order, and listings and echoes of our own changes cross all that we do.
  void MakeTheServerRestless() {
    server->OnCall(Op::kAny, [](const Call&) {
      thread_local std::minstd_rand random(gettid());
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 1500));
      return AERROR::SUCCESS;
    });
    drive->SetConfiguration(R"({"fs": {"fetch": {"async": 50}, "fileinfo": 0}})");
    echoes_ = std::jthread([server = server](const std::stop_token& stop) {
      for (; !stop.stop_requested(); server->EchoOwnChanges()) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
      }
    });
  }

  // The drive shows the same after a new mount, and nothing has failed on the way.
  void ExpectAllArrives() {
    const Tree before = ReadTree(drive.path());
    ASSERT_TRUE(drive.Settle());
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
    drive.Mount(storage_);
    const Tree after = ReadTree(drive.path());
    for (const auto& [path, content] : before) {
      EXPECT_TRUE(after.contains(path) && after.at(path) == content) << path;
    }
    for (const auto& [path, content] : after) EXPECT_TRUE(before.contains(path)) << path;
    EXPECT_EQ(drive.events().Failures(), "");
    EXPECT_EQ(drive.Journal().size(), 0u);
  }

  // A tree on the local disk, with the names and sizes that tend to go wrong.
  std::string Source() const {
    const size_t sizes[] = {0, 1, 4096, 70'000, 1'200'000};
    const char* names[] = {"plain.c", ".hidden", "with blank", "한글 é.txt", "100% #?&+.x"};
    for (int i = 0; i < 40; ++i) {
      WriteFile(scratch / string_format("source/d%d/e%d/%s", i % 2, i % 8, names[i / 8]),
                RandomBytes(sizes[i % 5], i));
    }
    Shell("cd " + scratch / "source" + "; mkdir empty; find -exec touch -d @1600000000 {} +");
    return scratch / "source";
  }

  const TempDir scratch;

 private:
  const TempDir local_folder_;
  std::shared_ptr<IProtocol_V2> storage_ = server;
  std::jthread echoes_;
};

INSTANTIATE_TEST_SUITE_P(, LikeADisk,
                         testing::Values(kRealIds, kStoredPaths, kPathIds, kReportsChanges,
                                         kAsyncListing, kLocalFolder),
                         [](const auto& kind) {
                           return kind.param == kLocalFolder ? "LocalFolder" : KindName(kind);
                         });

TEST_P(LikeADisk, TarAndCp) {
  const std::string source = Source();
  Sh("mkdir unpacked; tar -C " + source + " -c . | tar -C unpacked -x\n" +  //
     "cp -a " + source + " copied; cp -a copied again; cp -a " + source + "/. again\n" +
     "tar -cf packed.tar unpacked; rm -r copied");
  ExpectAllArrives();
  Sh("diff -r unpacked " + source + "; diff -r again " + source + "; tar -tf packed.tar");
}

TEST_P(LikeADisk, Rsync) {
  MakeTheServerRestless();
  const std::string source = Source();
  const std::string rsync = "rsync -rt --delete --itemize-changes " + source + "/ mirror";
  Sh(rsync);
  Sh("cd " + source + "; rm -r d0/e2; echo more >> d1/e1/plain.c; mv d1/e3 d0/e3");
  Sh(rsync);
  ExpectAllArrives();
  Sh("diff -r mirror " + source);
  if (!Has(kFeatureServerTimes)) {
    EXPECT_THAT(Sh(rsync), testing::Not(HasSubstr(">f")));
  }
}

TEST_P(LikeADisk, Git) {
  MakeTheServerRestless();
  const std::string git = "git -c user.name=T -c user.email=t@localhost -c gc.autoDetach=false ";
  Sh("git() { command " + git + "\"$@\"; }\n" + "cp -r " + Source() + R"( work; cd work
      git init -q -b main; git add -A; git commit -qm one
      git checkout -qb side; git mv d0 moved; echo side > file; git add -A; git commit -qm two
      git checkout -q main; echo main > d1/e1/plain.c; git commit -qam three
      git merge -q side -m merged; echo dirty >> file; git stash -q; git gc -q
      git clone -q . ../clone)");
  ExpectAllArrives();
  EXPECT_EQ(Sh("diff -r -x .git -x empty work clone; cd work; git fsck --full --no-dangling\n"
               "git status --porcelain; git rev-list --count main"),
            "4\n");
}

TEST_P(LikeADisk, CompilerAndLinker) {
  WriteFile(drive / "answer.c", "int answer(void) { return 42; }\n");
  WriteFile(drive / "main.c",
            "#include <stdio.h>\nint answer(void);\n"
            "int main(void) { printf(\"%d\", answer()); }\n");
  EXPECT_EQ(Sh("export TMPDIR=$PWD; gcc -c -fPIC answer.c main.c; ar rcs libanswer.a answer.o\n"
               "gcc main.o libanswer.a -o static; ./static\n"
               "gcc -shared -fuse-ld=gold answer.o -o libanswer.so\n"
               "gcc main.o ./libanswer.so -o shared; ./shared\n"
               "sed -i s/42/43/ answer.c; gcc main.o answer.c -o static; strip static; ./static"),
            "424243");
  ExpectAllArrives();
  EXPECT_EQ(Sh("./static; ./shared"), "4342");
}

TEST_P(LikeADisk, SqliteWithTwoWriters) {
  for (const std::string mode : {"wal", "delete"}) {
    EXPECT_EQ(Sh("sqlite3 " + mode + ".db 'pragma journal_mode=" + mode + "; create table t(x)'"),
              mode + "\n");
    Sh("write() { for i in $(seq 30); do echo 'insert into t values(randomblob(9000));'; done |\n"
       "  sqlite3 -bail -cmd '.timeout 60000' " +
       mode +
       ".db; }\n"
       "write & write; wait $!");
  }
  ExpectAllArrives();
  for (const std::string mode : {"wal", "delete"}) {
    EXPECT_EQ(Sh("sqlite3 " + mode + ".db 'pragma integrity_check; select count(*) from t'"),
              "ok\n60\n");
  }
}

TEST_P(LikeADisk, PythonsTemporaryFilesAndSharedMaps) {
  Sh(R"(python3 -I - <<'END'
import mmap, os, shutil, tempfile
with tempfile.TemporaryFile(dir='.') as unnamed:
    unnamed.write(b'x' * 100000); unnamed.seek(0)
    assert unnamed.read() == b'x' * 100000
with tempfile.TemporaryDirectory(dir='.') as folder:
    with tempfile.NamedTemporaryFile(dir=folder, delete=False) as new: new.write(b'saved')
    os.replace(new.name, 'doc'); shutil.copy2('doc', folder)

with open('shared', 'w+b') as file:
    file.truncate(3 << 20)
    pages = mmap.mmap(file.fileno(), 0)
if os.fork() == 0:
    with open('shared', 'r+b') as file: mmap.mmap(file.fileno(), 0)[-5:] = b'child'
    os._exit(0)
os.wait()
assert pages[-5:] == b'child'
pages[:6] = b'parent'  # After the close.
END)");
  ExpectAllArrives();
  EXPECT_TRUE(
      ReadTree(drive.path()) ==
      (Tree{{"doc", "saved"}, {"shared", "parent" + std::string((3 << 20) - 11, 0) + "child"}}));
}

TEST_P(LikeADisk, WorkGoesOnInAFolderThatIsRenamed) {
  Sh("mkdir a; (cd a; for i in $(seq 60); do echo $i > f$i; test $(cat f$i) = $i; done) &\n"
     "until test -e a/f1; do :; done; for i in 1 2 3 4 5; do mv a b; mv b a; done; wait $!");
  ExpectAllArrives();
  EXPECT_EQ(Names(drive / "a").size(), 60u);
}

TEST_P(LikeADisk, ALargeFolderIsEmptiedWhileItIsRead) {
  Sh(R"(mkdir many; python3 -I - <<'END'
import os
for i in range(700): open('many/' + str(i).rjust(100, 'x'), 'w').write('x')
seen = 0
for entry in os.scandir('many'): os.unlink(entry.path); seen += 1
assert seen == 700
os.rmdir('many')
END)");
  ExpectAllArrives();
}

// As between two people's folders of a cloud storage.
TEST_P(LikeADisk, MvCopiesWhatTheServerCannotMove) {
  server->OnCall(Op::kMove, [](const Call& move) {
    const auto folder = [](const std::string& path) {
      return std::filesystem::path(path).parent_path();
    };
    return folder(move.path) == folder(move.target) ? AERROR::SUCCESS : AERROR::NOT_SUPPORTED;
  });
  Sh("mkdir -p docs/deep theirs; echo plan > docs/deep/plan; echo new > memo; echo old > "
     "theirs/memo");
  ASSERT_TRUE(drive.Settle());
  Sh("mv memo docs theirs/");
  EXPECT_EQ(ReadTree(drive.path()), (Tree{{"theirs/", ""},
                                          {"theirs/docs/", ""},
                                          {"theirs/docs/deep/", ""},
                                          {"theirs/docs/deep/plan", "plan\n"},
                                          {"theirs/memo", "new\n"}}));
  ExpectAllArrives();
}

// `mv` would copy it, and begin by deleting what has the new name: the file itself.
TEST_P(LikeADisk, AFileThatCannotBeMovedOutlivesAnotherSpellingOfItsName) {
  server->OnCall(Op::kMove, [](const Call&) { return AERROR::NOT_SUPPORTED; });
  Sh("echo work > memo");
  ASSERT_TRUE(drive.Settle());
  Shell("mv " + drive / "memo " + drive / "Memo");  // Some servers are only asked later.
  EXPECT_EQ(Shell("cat " + drive / "[mM]emo").output, "work\n");
}

TEST_P(LikeADisk, FailuresHaveTheirErrno) {
  Sh("mkdir full empty; echo x > file; echo x > full/inner");
  ASSERT_TRUE(drive.Settle());
  const OpenFile root(drive.path(), O_RDONLY | O_DIRECTORY), reader(drive / "file", O_RDONLY);
  const int at = root.fd();
  const auto create = [&](const char* name, int flags = 0) {
    return ErrnoOf(openat(at, name, O_WRONLY | O_CREAT | flags, 0644));
  };
  EXPECT_EQ(ErrnoOf(openat(at, "none", O_RDONLY)), ENOENT);
  EXPECT_EQ(create("none/f"), ENOENT);
  EXPECT_EQ(create("file/f"), ENOTDIR);
  EXPECT_EQ(create("full"), EISDIR);
  EXPECT_EQ(create("FILE", O_EXCL), EEXIST);
  EXPECT_EQ(create("a:b"), ENOTSUP);
  EXPECT_EQ(create("full\\inner"), EINVAL);
  EXPECT_EQ(create(".Trashes"), EACCES);
  EXPECT_EQ(ErrnoOf(mkdirat(at, "Full", 0755)), EEXIST);
  EXPECT_EQ(ErrnoOf(unlinkat(at, "none", 0)), ENOENT);
  EXPECT_EQ(ErrnoOf(unlinkat(at, "full\\inner", 0)), ENOENT);
  EXPECT_EQ(ErrnoOf(unlinkat(at, "full", 0)), EISDIR);
  EXPECT_EQ(ErrnoOf(unlinkat(at, "full", AT_REMOVEDIR)), ENOTEMPTY);
  EXPECT_EQ(ErrnoOf(unlinkat(at, "file", AT_REMOVEDIR)), ENOTDIR);
  EXPECT_EQ(ErrnoOf(renameat(at, "none", at, "other")), ENOENT);
  EXPECT_EQ(ErrnoOf(renameat(at, "file", at, "empty")), EISDIR);
  EXPECT_EQ(ErrnoOf(renameat(at, "empty", at, "full")), ENOTEMPTY);
  EXPECT_EQ(ErrnoOf(renameat2(at, "file", at, "full/inner", RENAME_NOREPLACE)), EEXIST);
  EXPECT_EQ(ErrnoOf(linkat(at, "file", at, "link", 0)), EPERM);
  EXPECT_EQ(ErrnoOf(symlinkat("file", at, "link")), EPERM);
  EXPECT_EQ(ErrnoOf(mkfifoat(at, "pipe", 0644)), ENOTSUP);
  EXPECT_EQ(ErrnoOf(fchownat(at, "file", getuid(), getgid(), 0)), 0);
  EXPECT_EQ(ErrnoOf(fchownat(at, "file", getuid() + 1, -1, 0)), ENOTSUP);
  EXPECT_EQ(ErrnoOf(fsync(at)), 0);

  const OpenFile rival(drive / "file", O_RDONLY);
  EXPECT_EQ(ErrnoOf(flock(reader.fd(), LOCK_EX)), 0);
  EXPECT_EQ(ErrnoOf(flock(rival.fd(), LOCK_EX | LOCK_NB)), EWOULDBLOCK);
  EXPECT_EQ(ReadTree(drive.path()),
            (Tree{{"empty/", ""}, {"file", "x\n"}, {"full/", ""}, {"full/inner", "x\n"}}));
}

}  // namespace
}  // namespace test
