// Writes to a really mounted file with a realtime buffer. The test plays the upload.
#include <future>

#include "filesystem/dormant/realtime/ev_cache.h"
#include "filesystem/dormant/realtime/realtime_upload.h"
#include "filesystem/engine/file_system.h"
#include "filesystem/tests/upload_fixture.h"
#include "filesystem/tree/file.h"

namespace test {
namespace {

constexpr long long kPiece = 4096;

class RealtimeWrite : public UploadTest {
 protected:
  // The file is opened past the kernel, since the upload must tell its handle how far it is.
  void Attach(long long pieces, const std::string& ini = {}) {
    server->Put("a", "");
    Mount({.ini = ini + "\nrealtime_buffer_limit=" + std::to_string(kPiece)});
    ASSERT_EQ(static_cast<FileSystem*>(drive.operator->())->GetFile("a", node), AERROR::SUCCESS);
    ASSERT_EQ(node->Open('w', "test", handle), AERROR::SUCCESS);
    handle->position = 0;
    const auto upload = std::make_shared<_FS_HANDLE_EXT>();
    buffer = std::make_shared<EvCache>(pieces * kPiece, upload);
    ASSERT_TRUE(RealtimeUpload::Of(*node).AttachEvCache(buffer, upload));
  }
  void TearDown() override {
    if (node) RealtimeUpload::Of(*node).ClearEvCache();
  }

  static std::string Piece(int index) { return RandomBytes(kPiece, index + 1); }
  std::future<AERROR> Write(int index) {
    return std::async([this, index] {
      return node->WriteFile(handle.get(), Piece(index).data(), kPiece, nullptr, index * kPiece);
    });
  }
  static bool Waits(const std::future<AERROR>& write) {
    return write.wait_for(std::chrono::milliseconds(50)) == std::future_status::timeout;
  }
  // The piece, or nothing after a failure.
  std::string Send(int index) {
    std::string data(kPiece, '\0');
    _READDATA request{.buffer = data.data(), .offset = index * kPiece, .length = kPiece};
    return buffer->Read(&request) == AERROR::SUCCESS ? data : "";
  }

  std::shared_ptr<File> node;
  std::shared_ptr<_FS_HANDLE_EXT> handle;
  std::shared_ptr<EvCache> buffer;
};
INSTANTIATE_FOR_KINDS(RealtimeWrite, kRealIds);

TEST_P(RealtimeWrite, TheWriterWaitsForRoomAndItsLastWriteForTheResult) {
  Attach(2);
  EXPECT_EQ(Write(0).get(), AERROR::SUCCESS);
  auto last = Write(1);
  EXPECT_TRUE(Waits(last));
  EXPECT_EQ(buffer->Unconsumed(), kPiece);
  EXPECT_TRUE(Send(0) == Piece(0));
  EXPECT_TRUE(Send(1) == Piece(1));
  EXPECT_TRUE(Eventually([&] { return node->GetUploadState() == UPLOAD_STATE::BUFFERED; }));
  EXPECT_TRUE(Waits(last));
  node->SetUploadState(UPLOAD_STATE::FAILED);
  EXPECT_EQ(last.get(), AERROR::FILE_WRITE_FAILED);
}

TEST_P(RealtimeWrite, ADemotedUploadGoesTheOrdinaryWayWithAllItsBytes) {
  Attach(3);
  EXPECT_EQ(Write(0).get(), AERROR::SUCCESS);
  auto waiting = Write(1);
  EXPECT_TRUE(Waits(waiting));
  EXPECT_TRUE(RealtimeUpload::Of(*node).DemoteRealtimeUpload());
  EXPECT_EQ(waiting.get(), AERROR::SUCCESS);
  node->Cleanup(handle.get());
  ExpectEverywhere({{"a", Piece(0) + Piece(1)}});
}

TEST_P(RealtimeWrite, WithoutTheCopyInTheCacheThereIsNoFallingBack) {
  Attach(3, "realtime_tee_cache=0\nupload_drain_timeout=50");
  EXPECT_EQ(Write(0).get(), AERROR::SUCCESS);
  EXPECT_EQ(Write(1).get(), AERROR::FILE_WRITE_FAILED);
  EXPECT_FALSE(RealtimeUpload::Of(*node).DemoteRealtimeUpload());
  EXPECT_TRUE(node->IsPutInFlight());
  node->AbortUploads();
  EXPECT_EQ(Send(0), "");
}

}  // namespace
}  // namespace test
