#include <gtest/gtest.h>

#include <future>

#include "filesystem/dormant/realtime/file_cache_for_hash.h"
#include "filesystem/dormant/realtime/memory_buffer.h"
#include "tests/support/support.h"

namespace test {
namespace {

using namespace std::chrono_literals;

AERROR Write(ICacheIO& buffer, long long offset, std::string_view data) {
  _WRITEDATA request{.buffer = data.data(), .offset = offset, .length = std::ssize(data)};
  return buffer.Write(&request);
}

// The bytes, or the failure's name.
std::string Read(ICacheIO& buffer, long long offset, long long length, long long budget_ms = 0) {
  std::string data(length, '\0');
  _READDATA request{
      .buffer = data.data(), .offset = offset, .length = length, .wait_budget_ms = budget_ms};
  const AERROR result = buffer.Read(&request);
  return result == AERROR::SUCCESS ? data.substr(0, request.done) : GetAERRORA(result);
}

class RealtimeBuffers : public testing::Test {
 protected:
  const std::shared_ptr<_FS_HANDLE_EXT> handle = std::make_shared<_FS_HANDLE_EXT>();
};

TEST_F(RealtimeBuffers, AStreamGoesThroughOnceAndInOrder) {
  EvCache stream(6, handle);
  EXPECT_EQ(Read(stream, 0, 4, 20), GetAERRORA(AERROR::FAILED));
  auto first = std::async([&] { return Read(stream, 0, 2); });
  EXPECT_EQ(Write(stream, 0, "abc"), AERROR::SUCCESS);
  EXPECT_EQ(first.get(), "ab");
  EXPECT_EQ(handle->upload_read_mark, 3);
  EXPECT_EQ(Write(stream, 4, "ef"), AERROR::FILE_WRITE_FAILED);
  EXPECT_EQ(Write(stream, 3, "defg"), AERROR::FILE_WRITE_FAILED);
  EXPECT_EQ(Write(stream, 3, "def"), AERROR::SUCCESS);
  EXPECT_TRUE(stream.IsAllWritten());
  EXPECT_EQ(stream.Unconsumed(), 4);
  EXPECT_EQ(Read(stream, 2, 100), "cdef");
  EXPECT_EQ(Read(stream, 6, 100), "");
  EXPECT_EQ(Read(stream, 0, 100), GetAERRORA(AERROR::FILE_READ_FAILED));
}

TEST_F(RealtimeBuffers, PiecesInAnyOrderComeOutAsTheFile) {
  MemoryBuffer buffer(10, handle, 20ms);
  Write(buffer, 6, "GHij");
  Write(buffer, 0, "aBCd");
  EXPECT_EQ(Read(buffer, 0, 5), GetAERRORA(AERROR::TIMEDOUT));
  Write(buffer, 1, "bc");
  EXPECT_FALSE(buffer.IsAllWritten());
  Write(buffer, 4, "efgh");
  EXPECT_TRUE(buffer.IsAllWritten());
  EXPECT_EQ(Read(buffer, 3, 2), GetAERRORA(AERROR::FILE_READ_FAILED));
  EXPECT_EQ(Read(buffer, 0, 5), "abcde");
  EXPECT_EQ(buffer.Unconsumed(), 5);
  EXPECT_EQ(Write(buffer, 4, "too late"), AERROR::FILE_WRITE_FAILED);
  EXPECT_EQ(Read(buffer, 5, 100), "fghij");
  EXPECT_EQ(Read(buffer, 10, 100), "");
}

TEST_F(RealtimeBuffers, AnAbortEndsAWaitingRead) {
  EvCache stream(1, handle);
  MemoryBuffer pieces(1, handle, 1h);
  auto from_stream = std::async([&] { return Read(stream, 0, 1); });
  auto from_pieces = std::async([&] { return Read(pieces, 0, 1); });
  EXPECT_TRUE(pieces.AbortUpload());
  EXPECT_EQ(from_pieces.get(), GetAERRORA(AERROR::UPLOAD_CANCELED));
  EXPECT_EQ(from_stream.get(), GetAERRORA(AERROR::FAILED));
  EXPECT_FALSE(stream.AbortUpload());
}

TEST_F(RealtimeBuffers, AReadForTheHashWaitsForItsSource) {
  FileCacheForHash file(4, std::make_shared<MemoryBuffer>(4, handle, 0ms), handle);
  EXPECT_EQ(Read(file, 0, 3, 20), GetAERRORA(AERROR::FAILED));
  auto read = std::async([&] { return Read(file, 0, 3); });
  EXPECT_EQ(Write(file, 0, "abcd"), AERROR::SUCCESS);
  EXPECT_EQ(read.get(), "abc");
  EXPECT_EQ(handle->upload_read_mark, 3);
  EXPECT_EQ(Write(file, 4, "e"), AERROR::FILE_WRITE_FAILED);
  EXPECT_EQ(Read(file, 4, 1), "");
}

}  // namespace
}  // namespace test
