// The exports, and what the flags of a mount do.
#include <sys/statvfs.h>

#include "common/closed_folder.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/tests/drive_fixture.h"
#include "filesystem/tree/file.h"
#include "platform/mounts.h"

namespace test {
namespace {

using testing::HasSubstr;

// Unsigned long long, so that products such as 20'000 * kGiB are reckoned in 64 bits.
constexpr unsigned long long kGiB = 1ULL << 30;

using Mounting = DriveTest;
INSTANTIATE_FOR_KINDS(Mounting, kRealIds);

// Goes through the export itself and not the fixture's Mount, so that null arguments arrive as
// they are.
AERROR MountAt(const char* path, IFileSystem_V2** out) {
  return ::Mount(path, "Other", 0, out, nullptr, nullptr, nullptr, nullptr);
}

TEST_P(Mounting, RefusesWhatCannotWork) {
  const TempDir folder;
  IFileSystem_V2* other = nullptr;
  FS_Initialize("");
  EXPECT_EQ(MountAt(nullptr, nullptr), AERROR::FS_INITIALIZE_FIRST);
  FS_Initialize("Tessara3");
  EXPECT_EQ(MountAt(nullptr, &other), AERROR::INVALID_PARAMETER);
  EXPECT_EQ(MountAt((folder / "no queue").c_str(), &other), AERROR::FS_INITIALIZE_FIRST);
  // A path where nothing was ever mounted is refused, even with force.
  EXPECT_EQ(::Unmount((folder / "never").c_str(), true), AERROR::FS_INVALID_LETTER);

  Mount();
  EXPECT_EQ(MountAt(drive.path().c_str(), &other), AERROR::FS_ALREADY_MOUNTED);
  // Though the mount is refused, the caller gets the volume that is already there.
  EXPECT_EQ(other, drive.operator->());
  EXPECT_EQ(drive->AddProtocol(server, nullptr), AERROR::FS_ALREADY_AUTHORIZED);
  EXPECT_EQ(drive->GetProtocolCount(), 1);
}

TEST_P(Mounting, NeverStacksOnAnotherVolume) {
  // The -m option makes the mount point if it is missing. A foreign volume now lies where the
  // drive wants to go.
  ASSERT_EQ(Shell("mount -m -t tmpfs none '" + drive.path() + "'").status, 0);
  EXPECT_THROW(Mount(), std::runtime_error);
  EXPECT_EQ(platform::FindMount(drive.path()).value().type, "tmpfs");
  // The foreign volume must go first. That the same path then takes the drive shows that the
  // volume was the reason for the refusal.
  ASSERT_EQ(platform::Unmount(drive.path(), false), 0);

  Mount();
  const platform::MountEntry volume = platform::FindMount(drive.path()).value();
  EXPECT_EQ(volume.type, "tessara");
  EXPECT_EQ(volume.source, "Vozovid");
}

TEST_P(Mounting, AReadOnlyDriveRefusesEveryChange) {
  server->Put("f", "content");
  Mount({.flags = MT_READ_ONLY});
  EXPECT_EQ(ReadFile(drive / "f"), "content");
  // Writing, deleting and making a folder each go by their own system call, and each must give
  // EROFS, not just a lack of permission.
  EXPECT_EQ(ErrnoOf(open((drive / "f").c_str(), O_WRONLY)), EROFS);
  EXPECT_EQ(ErrnoOf(unlink((drive / "f").c_str())), EROFS);
  EXPECT_EQ(ErrnoOf(mkdir((drive / "d").c_str(), 0755)), EROFS);
}

TEST_P(Mounting, OtherUsersMayOnlyReadAndOnlyALocalDrive) {
  server->Put("f", "content");
  // The chmod opens the folder above the mount point to everybody. Without it the other user would
  // fail on the way there, and the first check would prove nothing about the drive.
  const std::string as_nobody = "chmod 755 '" + drive / ".." + "'; setpriv --reuid=65534 ";
  Mount();
  EXPECT_NE(Shell(as_nobody + "cat '" + drive / "f" + "'").status, 0);
  Remount({.flags = MT_LOCAL_DRIVE});
  EXPECT_EQ(Shell(as_nobody + "cat '" + drive / "f" + "'").output, "content");
  EXPECT_THAT(Shell(as_nobody + "rm -f '" + drive / "f" + "'").output, HasSubstr("denied"));
  EXPECT_THAT(Shell(as_nobody + "touch '" + drive / "g" + "'").output, HasSubstr("denied"));
}

TEST_P(Mounting, ScratchFilesStayLocalAsTheFlagsSay) {
  const std::vector<std::string> names = {".DS_Store", "Thumbs.db", "a.$$$",  "a.bak",
                                          "a.swp",     "a.TMP",     "~$a.doc"};
  // Without flags ".DS_Store", "Thumbs.db", "a.swp" and "a.TMP" stay local. With the three flags
  // the two office names and "a.bak" stay as well, and only "a.TMP" goes up.
  const std::pair<MOUNTTYPE, Tree> cases[] = {
      {0, {{"a.$$$", "x"}, {"a.bak", "x"}, {"~$a.doc", "x"}}},
      {MT_PREVENT_OFFICE_TEMP | MT_PREVENT_HWP_TEMP | MT_ALLOW_UPLOAD_TMP, {{"a.TMP", "x"}}},
  };
  for (const auto& [flags, uploaded] : cases) {
    Mount({.flags = flags});
    for (const std::string& name : names) WriteFile(drive / name, "x");
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->Content(), uploaded);
    // Files kept local must work like the others. Deleting all of them also clears the way for the
    // next case, which expects an exact tree.
    for (const std::string& name : names) {
      EXPECT_EQ(ReadFile(drive / name), "x");
      EXPECT_EQ(ErrnoOf(unlink((drive / name).c_str())), 0);
    }
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

TEST_P(Mounting, DotFilesAreMarkedHiddenWhenAsked) {
  server->Put(".profile", "x");
  server->Put("plain", "x");
  const auto hidden = [&](const char* path) {
    // Asks the engine's own node for its attributes, as the hidden mark isn't among what a Linux
    // stat returns.
    const auto node = static_cast<FileSystem*>(drive.operator->())->Exists(path, "", false);
    return (node->Attributes() & kAttrHidden) != 0;
  };
  Mount();
  EXPECT_FALSE(hidden(".profile"));
  Remount({.flags = MT_HIDE_DOT_FILES});
  EXPECT_TRUE(hidden(".profile"));
  EXPECT_FALSE(hidden("plain"));
}

TEST_P(Mounting, ANameThatTheKernelCannotTakeDoesNotSpoilItsFolder) {
  // Linux takes at most 255 bytes for a name. This one must be left out without failing the
  // listing of its neighbour.
  server->Put(std::string(5000, 'n'), "x");
  server->Put("plain", "x");
  Mount();
  EXPECT_THAT(Names(drive.path()), testing::ElementsAre("plain"));
}

TEST_P(Mounting, ANameThatWasJustMissingIsFoundOnceAListingShowsIt) {
  Mount();
  // This look may leave a note that the name is missing. The server doesn't report the Put below,
  // so the listing has to overrule that note.
  EXPECT_FALSE(Exists(drive / "new"));
  server->Put("new", "x");
  ASSERT_EQ(drive->ExistsPath("/new"), AERROR::SUCCESS);
  EXPECT_EQ(ReadFile(drive / "new"), "x");
}

TEST_P(Mounting, NewTokensReachTheConnector) {
  Mount();
  // The connector is chosen by what its GetPID returns, "memory", so another name finds none.
  EXPECT_EQ(drive->UpdateProtocolInfo("other", "{}"), AERROR::PATH_NOT_FOUND);
  EXPECT_EQ(drive->UpdateProtocolInfo("memory", "no json"), AERROR::NOT_SUPPORTED);
  drive->UpdateProtocolInfo("memory",
                            R"({"access_token": "a", "refresh_token": "r", "password": "p"})");
  EXPECT_EQ(server->Option("access_token"), "a");
  EXPECT_EQ(server->Option("refresh_token"), "r");
  EXPECT_EQ(server->Option("password"), "p");
}

TEST_P(Mounting, ARefusedAccessTokenDoesNotHoldBackTheRefreshToken) {
  // Refuses only the first of the two options, so a hand-over that stopped at an error would lose
  // the refresh token.
  server->RefuseOption("access_token");
  Mount();
  drive->UpdateProtocolInfo("memory", R"({"access_token": "a", "refresh_token": "r"})");
  EXPECT_EQ(server->Option("refresh_token"), "r");
}

TEST_P(Mounting, ARefusedSignInIsTold) {
  // The refusal shows in the feature word, not as a failed call, so the drive has to look there to
  // report it.
  server->ShowFeature(kFeatureSignInRefused);
  Mount();
  EXPECT_TRUE(Eventually([&] { return !drive.events().Of(Event::kError).empty(); }));
  EXPECT_EQ(drive.events().Of(Event::kError).front().result, AERROR::AUTH_FAILED);
}

TEST_P(Mounting, FreeSpaceIsTheServersAndOutlastsItsSilence) {
  const auto free_bytes = [&] {
    struct statvfs space = {};
    EXPECT_EQ(statvfs(drive.path().c_str(), &space), 0);
    // Free blocks times block size give bytes, which compare directly with the quota.
    return space.f_bavail * space.f_frsize;
  };
  server->SetQuota(100 * kGiB, 96 * kGiB);
  Mount();
  // 100 GiB in all less 96 used leaves 4, which must be right from the start and low enough for a
  // warning. Later 20,000 less 1,000 makes 19,000.
  EXPECT_EQ(free_bytes(), 4 * kGiB);
  EXPECT_TRUE(Eventually([&] { return !drive.events().Of(Event::kInsufficientQuota).empty(); }));
  server->SetQuota(20'000 * kGiB, 1'000 * kGiB);
  EXPECT_TRUE(Eventually([&] { return free_bytes() == 19'000 * kGiB; }));

  // With all calls held, statvfs must answer from the last known quota instead of waiting for the
  // server.
  server->Hold(Op::kAny);
  EXPECT_EQ(free_bytes(), 19'000 * kGiB);
}

TEST_P(Mounting, AFileThatOutgrowsTheCacheIsReportedOnce) {
  Mount({.cache_limit = 1 << 20});
  const std::string content = RandomBytes(5 << 20);
  WriteFile(drive / "big", content);
  ASSERT_TRUE(drive.Settle());
  // The file is five times the limit of 1 MiB, so a report at each crossing or each further write
  // would make more than one event.
  EXPECT_EQ(drive.events().Of(Event::kExceededWriteCache, "big").size(), 1u);
  EXPECT_TRUE(server->ContentOf("big") == content);
}

TEST_P(Mounting, AProgramHearsAtOnceThatTheTopTakesOnlyFolders) {
  server->ShowFeature(kFeatureRootTakesNoFiles);
  server->MakeFolder("own");
  server->Put("shared", "theirs");
  Mount();
  EXPECT_EQ(ErrnoOf(open((drive / "a").c_str(), O_WRONLY | O_CREAT, 0644)), EACCES);
  EXPECT_THAT(Names(drive.path()), testing::ElementsAre("own", "shared"));
  WriteFile(drive / "own/a", "1");
  WriteFile(drive / "own/shared.new", "mine");
  const auto move = [&](const char* from, const char* to) {
    return ErrnoOf(rename((drive / from).c_str(), (drive / to).c_str()));
  };
  // Refused because "a" would be a new file in the top. The moves below pass, since "shared" is
  // there already and may be renamed or replaced.
  EXPECT_EQ(move("own/a", "a"), EACCES);
  EXPECT_EQ(move("shared", "shared~"), 0);  // What is there is no new file.
  EXPECT_EQ(move("shared~", "shared"), 0);
  EXPECT_EQ(move("own/shared.new", "shared"), 0);
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"own/", ""}, {"own/a", "1"}, {"shared", "mine"}}));
}

// Also by a program that saves by rename, and before its file has gone up.
TEST_P(Mounting, AProgramHearsAtOnceThatAFileMayOnlyBeRead) {
  server->Put("shared", "theirs");
  server->ShareForReading("shared");
  Mount();
  EXPECT_EQ(ErrnoOf(open((drive / "shared").c_str(), O_WRONLY)), EACCES);
  // Held so that the first attempt meets a file that isn't on the server yet; the second, after
  // Settle, meets one that is. They may take different ways, and both must be refused.
  const auto upload = server->Hold(Op::kUpload);
  WriteFile(drive / "new", "mine");
  const auto replace = [&] {
    return ErrnoOf(rename((drive / "new").c_str(), (drive / "shared").c_str()));
  };
  EXPECT_EQ(replace(), EACCES);
  upload->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(replace(), EACCES);
  EXPECT_EQ(server->Content(), (Tree{{"new", "mine"}, {"shared", "theirs"}}));
}

// Some services must see a new file at once, to tell whether they take it.
using NewFiles = DriveTest;
INSTANTIATE_FOR_KINDS(NewFiles, kStoredPaths | kFeatureUploadOnCreate,
                      kPathIds | kFeatureProbeWritable);

TEST_P(NewFiles, AFolderThatRefusesThemFailsTheCreate) {
  server->MakeFolder("closed");
  // Fails for this one path however often it is tried, so retries can't hide the refusal, and
  // files elsewhere go up as usual.
  server->Fail(Op::kUpload, AERROR::ACCESS_DENIED, CallScript::kAlways, "closed/a");
  Mount();
  EXPECT_EQ(ErrnoOf(open((drive / "closed/a").c_str(), O_WRONLY | O_CREAT, 0644)), EROFS);
  EXPECT_THAT(Names(drive / "closed"), testing::IsEmpty());

  WriteFile(drive / "a", "1");
  WriteFile(drive / "b", "2");
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(server->Content(), (Tree{{"a", "1"}, {"b", "2"}, {"closed/", ""}}));
  // Where creating uploads at once, "b" goes up empty and then with its content, which makes 2.
  // The probing kind sends it once: as the second file written to the top, it must cost no probe
  // of its own.
  EXPECT_EQ(server->Count(Op::kUpload, "b"), Has(kFeatureUploadOnCreate) ? 2 : 1);
}

}  // namespace
}  // namespace test
