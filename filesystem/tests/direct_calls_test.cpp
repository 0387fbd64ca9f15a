// The operations of a drive that no request of the kernel leads to.
#include <atomic>
#include <thread>

#include "filesystem/engine/file_system.h"
#include "filesystem/tests/upload_fixture.h"
#include "filesystem/tree/file.h"

namespace test {
namespace {

using testing::ElementsAre;

class DirectCalls : public UploadTest {
 protected:
  // The cast isn't checked at run time, so it holds only while the drive is a FileSystem.
  FileSystem& file_system() { return *static_cast<FileSystem*>(drive.operator->()); }

  // The handle is left open with three bytes written, and whoever calls this has to close it by
  // Cleanup.
  std::shared_ptr<_FS_HANDLE_EXT> OpenAndWrite(const char* path) {
    std::shared_ptr<_FS_HANDLE_EXT> handle;
    const std::shared_ptr<File> node = file_system().Exists(path, "", false);
    EXPECT_EQ(node->Open('w', "test", handle), AERROR::SUCCESS);
    EXPECT_EQ(node->WriteFile(handle.get(), "new", 3, nullptr, 0), AERROR::SUCCESS);
    return handle;
  }
  static AERROR DeleteOnClose(const std::shared_ptr<_FS_HANDLE_EXT>& handle) {
    return handle->node->Cleanup(handle.get(), /*delete_on_close=*/true);
  }
};
INSTANTIATE_FOR_KINDS(DirectCalls, kRealIds, kPathIds);

TEST_P(DirectCalls, CancellingOneFileKeepsItAndLetsTheOthersGoOn) {
  Mount();
  // The gate of this one isn't kept, since the cancellation must end its upload and not the
  // opening of a gate.
  WriteAndHold("cut", Document(1));
  const auto gate = WriteAndHold("other", Document(2));
  EXPECT_EQ(file_system().GetPendingWork().uploads, 2u);

  EXPECT_FALSE(file_system().DebugCancelUploadingsFor("/missing"));
  // Written with a capital on purpose: the file is found whatever the case of its name.
  EXPECT_TRUE(file_system().DebugCancelUploadingsFor("/Cut"));
  EXPECT_EQ(file_system().GetPendingWork().uploads, 1u);
  // Cancelled is not lost: what was written stays on this side, and only the other file reaches
  // the server.
  EXPECT_EQ(Summary(drive.Kept()), Summary({{"cut", Document(1)}}));
  gate->Open();
  ASSERT_TRUE(drive.Settle());
  EXPECT_EQ(Summary(server->Content()), Summary({{"other", Document(2)}}));
}

TEST_P(DirectCalls, ADeleteOnCloseSendsNothingAndSparesTheNextFileOfThatName) {
  server->Put("gone", "old");
  server->Put("taken", "old");
  Mount();
  EXPECT_EQ(DeleteOnClose(OpenAndWrite("gone")), AERROR::SUCCESS);

  const auto handle = OpenAndWrite("taken");
  // Takes the file out of the tree while its handle is still open. The next question finds it on
  // the server again, so the old handle now belongs to a file that is no longer the one of that
  // name, and its delete must not hit the new one.
  ASSERT_TRUE(file_system().Exists("", "", false)->RemoveChild("taken", true));
  ASSERT_EQ(drive->ExistsPath("/taken"), AERROR::SUCCESS);
  EXPECT_EQ(DeleteOnClose(handle), AERROR::SUCCESS);
  ExpectEverywhere({{"taken", "old"}});
  EXPECT_EQ(server->Count(Op::kUpload), 0);
}

// By the time that the rename has waited for the listing, the drive knows of a colleague's save.
TEST_P(DirectCalls, ARenameReplacesNothingThatWasNotThereWhenItWasAskedFor) {
  // Once the colleague changes a target that the drive knew, and once he creates one where the
  // name was free.
  for (const char* name : {"doc", "free"}) {
    server->Put("doc", "old");
    server->Put("new", "new");
    Mount();
    // Makes the drive read the folder, so that it knows the state from before the colleague's
    // save.
    EXPECT_EQ(Names(drive.path()).size(), 2u);
    server->Put(name, "a colleague's");
    server->OnCall(Op::kList, [](const Call&) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      return AERROR::SUCCESS;
    });
    // After an hour the listing is too old, and the rename has to wait for a new one, which the
    // hook delays by 100 ms.
    platform::AdvanceClockForTest(std::chrono::hours(1));
    EXPECT_EQ(file_system().Rename("/new", ("/" + std::string(name)).c_str(), "test"), -EEXIST);
    ASSERT_TRUE(drive.Settle());
    EXPECT_EQ(server->ContentOf(name), "a colleague's");
    EXPECT_EQ(server->ContentOf("new"), "new");
    // The next round mounts again and must start without what this one has learned.
    ASSERT_EQ(drive.Unmount(false), AERROR::SUCCESS);
  }
}

// Another version's record is there a moment before its cache object.
TEST_P(DirectCalls, AFileThatHasJustBecomeShorterIsNotFilledUpWithZeros) {
  server->PutDated("a", RandomBytes(2 << 20),
                   time(nullptr) - 60);  // Else the open asks for the size.
  Mount();
  const std::shared_ptr<File> node = file_system().Exists("a", "", false);
  std::shared_ptr<_FS_HANDLE_EXT> handle;
  ASSERT_EQ(node->Open('r', "test", handle), AERROR::SUCCESS);
  constexpr long long kBehindWhatTheOpenHasFetched = 600'000;
  // Only the record shrinks, to 601,000 bytes, while the cache object isn't told. The read below
  // asks for 2,000 bytes at 600,000, of which the record has just 1,000.
  node->EditData([](_FS_FILE_EXT& data) {
    data.size = data.server_size = kBehindWhatTheOpenHasFetched + 1000;
  });
  std::string bytes(2000, '?');
  _READDATA request{.buffer = bytes.data(),
                    .offset = kBehindWhatTheOpenHasFetched,
                    .length = std::ssize(bytes),
                    .fetch = node.get()};
  // An error, because a success would pass off bytes that were never fetched as content.
  EXPECT_EQ(node->GetCacheObject()->Read(&request), AERROR::FILE_READ_FAILED);
  EXPECT_EQ(node->Cleanup(handle.get(), false), AERROR::SUCCESS);
}

// As after a loss of power, which shows only when the server is back.
TEST_P(DirectCalls, AReadThatIsMadeAgainHasAllOfItsTime) {
  constexpr long long kMiB = 1 << 20;
  const std::string content = RandomBytes(8 * kMiB);
  server->Put("a", content);
  // The first attempt takes 2.2 s and the second 1.5 s. Each fits into the 3 s, but both together,
  // 3.7 s, don't, so the time must start anew with the second.
  Mount({.ini = "read_timeout=3000"});
  const std::shared_ptr<File> node = file_system().Exists("a", "", false);
  std::shared_ptr<_FS_HANDLE_EXT> handle;
  ASSERT_EQ(node->Open('r', "test", handle), AERROR::SUCCESS);
  ShortenPatience();
  std::atomic<bool> is_lost = true;
  server->OnCall(Op::kRead, [&](const Call&) {
    // Read before the sleep, so that reads which begin while the first is still on its way are
    // lost with it.
    const bool fails = is_lost;
    std::this_thread::sleep_for(std::chrono::milliseconds(fails ? 2200 : 1500));
    is_lost = false;
    return fails ? AERROR::TIMEDOUT : AERROR::SUCCESS;
  });
  std::string bytes(kMiB, '?');
  EXPECT_EQ(node->ReadFile(handle.get(), bytes.data(), bytes.size(), nullptr, 4 * kMiB),
            AERROR::SUCCESS);
  EXPECT_TRUE(bytes == content.substr(4 * kMiB, kMiB));
  EXPECT_EQ(node->Cleanup(handle.get(), false), AERROR::SUCCESS);
}

TEST_P(DirectCalls, AReadOfAnyLengthEndsWhenTheServerSaysNothing) {
  server->Put("a", RandomBytes(8 << 20));
  Mount({.ini = "read_timeout=1000"});
  const std::shared_ptr<File> node = file_system().Exists("a", "", false);
  std::shared_ptr<_FS_HANDLE_EXT> handle;
  ASSERT_EQ(node->Open('r', "test", handle), AERROR::SUCCESS);
  ShortenPatience();
  server->Hold(Op::kAny);
  std::string bytes(4096, '?');
  // Real time and not the platform's, as the test is about a program that hangs. 15 s leave a slow
  // machine room above the timeout of 1 s.
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(node->ReadFile(handle.get(), bytes.data(), bytes.size(), nullptr, 4 << 20),
            AERROR::TIMEDOUT);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(15));
  // Before the handle is closed, so that no call is still held at the gate.
  server->Heal();
  EXPECT_EQ(node->Cleanup(handle.get(), false), AERROR::SUCCESS);
}

TEST_P(DirectCalls, OnlyTheKernelSeesAFolderAboveTheRoot) {
  server->Put("a", "x");
  Mount();
  const DirFiller collect = [](void* names, const char* name, const struct stat*, long long) {
    static_cast<std::vector<std::string>*>(names)->push_back(name);
    // Zero asks for the next name.
    return 0;
  };
  std::vector<std::string> plain, for_kernel;
  EXPECT_EQ(file_system().ReadDir(&plain, "/", "test", collect), 0);
  EXPECT_EQ(file_system().ReadDirFuse(&for_kernel, "/", "test", collect), 0);
  // The plain listing leaves out the parent of the root, where there is nothing to go to; the one
  // for the kernel has it.
  EXPECT_THAT(plain, ElementsAre(".", "a"));
  EXPECT_THAT(for_kernel, ElementsAre(".", "..", "a"));
}

}  // namespace
}  // namespace test
